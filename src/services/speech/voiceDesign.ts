import { lateCode } from '@/platform/lateCode'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { SPEECH_LANGUAGES } from './speechLanguages'

/** One preview of a designed voice; its sound is an artifact, an address or Base64. */
export interface VoiceDesignCandidate {
  generatedVoiceId: string
  artifactId?: number | string | null
  audioUrl?: string | null
  audioBase64?: string | null
  mediaType?: string | null
  durationSecs: number
}

export type DesignGender = '' | 'female' | 'male'

const DESIGN_PATH = '/user/timbre/info/design'
export const DESCRIPTION_LENGTH = { min: 20, max: 1000 }
const GENDER_PREFIXES = { '': '', female: 'Female voice. ', male: 'Male voice. ' }
const CANDIDATES_KEPT = 2
const samples = lateCode(() => import('./voiceDesignSamples'))

export function isVoiceDescription(text: string) {
  return text.trim().length >= DESCRIPTION_LENGTH.min && text.length <= DESCRIPTION_LENGTH.max
}

export async function designCandidates(
  library: AccountLibrary,
  { description, gender, language }: { description: string; gender: DesignGender; language: string },
) {
  const text = await sampleText(library, description, language)
  const body = { voiceDescription: GENDER_PREFIXES[gender] + description, text }
  const reply = await library.api<{ previews?: VoiceDesignCandidate[] } | null>(
    `${DESIGN_PATH}/generate`,
    'POST',
    body,
  )
  if (!reply?.previews?.length) throw new Error('NO_VOICE_CANDIDATES')
  return reply.previews.slice(0, CANDIDATES_KEPT)
}

/** Temporary addresses of the previews that are stored as artifacts, by artifact id. */
export async function previewUrls(library: AccountLibrary, candidates: VoiceDesignCandidate[]) {
  const artifactIds = candidates.flatMap(({ artifactId }) => artifactId ?? [])
  if (!artifactIds.length) return {}
  const body = { artifactIds, bizType: 'voice_design_preview' }
  return library.api<Record<string, string>>('/media-artifact/create/temporary/urls', 'POST', body)
}

export async function expandedDescription(library: AccountLibrary, userInput: string) {
  const path = `${DESIGN_PATH}/assist-description`
  return (await library.api<{ description: string }>(path, 'POST', { userInput })).description
}

export function saveCandidate(
  library: AccountLibrary,
  { generatedVoiceId, artifactId, audioBase64 }: VoiceDesignCandidate,
  name: string,
  description: string,
) {
  const body = {
    generatedVoiceId,
    artifactId,
    audioBase64,
    name: name.trim(),
    description: description.trim(),
  }
  return library.api(`${DESIGN_PATH}/save`, 'POST', body)
}

/** What the candidates read aloud. */
async function sampleText(library: AccountLibrary, userInput: string, code: string) {
  const { VOICE_DESIGN_SAMPLES } = await samples()
  const packaged = VOICE_DESIGN_SAMPLES[code]
  if (packaged) return packaged
  const language = SPEECH_LANGUAGES.find((row) => row.code === code)?.en ?? code
  const body = { userInput, language }
  return (await library.api<{ text: string }>(`${DESIGN_PATH}/assist-preview-text`, 'POST', body)).text
}
