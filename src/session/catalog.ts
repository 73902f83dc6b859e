import { localizedMessage, lookupText } from '@/i18n/texts'
import { AUDIO_SEPARATION, SPEECH_TASKS } from './taskTypes'

export interface ToolEntry {
  key: string
  /** The task type that stands for the tool; 0 for tools that stand for none. */
  code: number
  icon: string
  route: string
  native: boolean
}

export interface TaskTypeGroup {
  key: string
  labelKey: string
  product?: string
  /** The order matters: the works list recognises its filter by it. */
  taskTypes: number[]
}

const tool = (key: string, code: number, icon: string, route: string): ToolEntry => ({
  key,
  code,
  icon,
  route,
  native: true,
})

/** Every tool, in the order of the all-tools sheet. */
export const TOOL_CATALOG: ToolEntry[] = [
  tool('erase', 12, 'smart_erase', '/smart-erase'),
  tool('translate', 1, 'video_translation', '/video-translation'),
  tool('face', 15, 'face_swap', '/face-swap'),
  tool('tts', 2, 'text_to_speech', '/text-to-speech'),
  tool('lip', 10, 'lip_sync', '/lip-sync'),
  tool('clone', 0, 'voice_clone', '/voice-clone/fast-create'),
  tool('generate', 20, 'video_generate', '/video-generation'),
  tool('canvas', 0, 'canvas', '/agent?mode=canvas'),
  tool('image', 21, 'image_generate', '/image-generation'),
  tool('voice', 0, 'voice_design', '/voice-design'),
  tool('avatar', 24, 'video_generate', '/avatar'),
]

export const HOME_TOOLS = ['translate', 'erase', 'face', 'tts'].map((key) =>
  TOOL_CATALOG.find((entry) => entry.key === key)!,
)

const group = (key: string, taskTypes: number[], product?: string): TaskTypeGroup => ({
  key,
  labelKey: `myProjects.taskTypeName.${key}`,
  taskTypes,
  ...(product && { product }),
})

export const TASK_TYPE_CATALOG: TaskTypeGroup[] = [
  group('videoTranslation', [1, 18, 17, 13]),
  group('smartErase', [12]),
  group('lipSync', [10]),
  group('faceSwap', [15], 'FACE_SWAP'),
  group('headSwap', [25, 19], 'HEAD_SWAP'),
  group('personSwap', [26], 'PERSON_SWAP'),
  group('avatar', [24]),
  group('videoGeneration', [20], 'VIDEO_GENERATION'),
  group('imageGeneration', [21]),
  group('videoAssembly', [22]),
  group('videoDubbing', [55]),
  group('tts', [2, 23]),
  group('audioSeparation', [16]),
]

/** Task types that belong to a tool without being its own code. */
const TOOL_OF_TASK_TYPE: Record<number, string> = {
  23: 'tts',
  13: 'translate',
  17: 'translate',
  18: 'translate',
  19: 'face',
  25: 'face',
  26: 'face',
}

export function toolKeyForTaskType(taskType: number) {
  const entry = taskType ? TOOL_CATALOG.find((item) => item.code === taskType) : undefined
  return TOOL_OF_TASK_TYPE[taskType] ?? entry?.key ?? 'other'
}

export function isAudioTaskType(taskType: number) {
  return [AUDIO_SEPARATION, ...SPEECH_TASKS].includes(taskType)
}

export function taskTypeLabel(taskType: number, locale: string) {
  const found = TASK_TYPE_CATALOG.find((item) => item.taskTypes.includes(taskType))
  return found ? localizedMessage(found.labelKey, locale) : lookupText(toolKeyForTaskType(taskType), locale)
}

/** The flat text key of a tool's name. */
export function toolNameKey(key: string) {
  return key === 'image' ? 'imageGenerate' : key
}

/** The packaged picture of a tool, of "my_works" for works that belong to none. */
export function toolPicture(key: string) {
  const entry = TOOL_CATALOG.find((item) => item.key === key)
  return `/static/icons/${entry?.icon ?? 'my_works'}_active.svg`
}
