import { watch } from 'vue'
import { languageOf } from '@/i18n/locale'
import { appLocale } from '@/i18n/texts'
import type { PlatformAdapter } from '@/platform/types'
import { AccountExtras } from '@/services/account/AccountExtras'
import { AccountSecurity } from '@/services/account/AccountSecurity'
import { DeveloperStore } from '@/services/account/DeveloperStore'
import { PurchaseStore } from '@/services/account/PurchaseStore'
import { AgentSession } from '@/services/agent/AgentSession'
import { SupportChat } from '@/services/agent/SupportChat'
import { AvatarStore } from '@/services/avatar/AvatarStore'
import { CanvasModel } from '@/services/canvas/CanvasModel'
import { CastModel } from '@/services/editor/cast/CastModel'
import { GenerationStore } from '@/services/generation/GenerationStore'
import { SpeechDraft } from '@/services/speech/SpeechDraft'
import { VoiceCreationStore } from '@/services/speech/VoiceCreationStore'
import { VoiceStore } from '@/services/speech/VoiceStore'
import { BatchTaskStore } from '@/services/tasks/BatchTaskStore'
import { CollectionsStore } from '@/services/tasks/CollectionsStore'
import { MediaImport } from '@/services/tasks/MediaImport'
import { PersonSwapStore } from '@/services/tasks/PersonSwapStore'
import { TaskForm } from '@/services/tasks/TaskForm'
import { AccountLibrary } from '@/session/AccountLibrary'
import { AuthForm } from '@/session/AuthForm'
import type { SessionCredential } from '@/session/records'
import { SessionFlow } from '@/session/SessionFlow'
import { SessionGuard } from '@/session/SessionGuard'
import { keepForm } from './create/keepForm'

/** Builds every model once. A new feature adds its row here, and its `clear` runs when the session ends. */
export function createModels(device: PlatformAdapter, expired: () => void) {
  const session = (): SessionCredential => ({ token: flow.token, owner: flow.owner })
  const owner = () => flow.owner
  const guard = new SessionGuard(device, session, expired)
  const platform: PlatformAdapter = { ...device, request: guard.request }
  const flow: SessionFlow = new SessionFlow(platform)
  const library = new AccountLibrary(platform, session)
  const avatar = new AvatarStore(platform, library, session, (): string => avatarSpeech.signature())
  const avatarSpeech = new SpeechDraft(avatar, library)
  const collections = new CollectionsStore(library)

  const features = {
    library,
    auth: new AuthForm(flow),
    account: new AccountSecurity(platform, session, (token) => flow.rotateToken(token), library),
    accountExtras: new AccountExtras(library),
    developer: new DeveloperStore(library),
    purchase: new PurchaseStore(platform, library, owner),
    cast: new CastModel(library, platform, owner),
    castVoices: new VoiceStore(library),
    collections,
    canvas: new CanvasModel(library, platform, owner),
    canvasMedia: new MediaImport(platform, library),
    canvasVoices: new VoiceStore(library),
    mediaImport: new MediaImport(platform, library, owner),
    voices: new VoiceStore(library),
    voiceCreation: new VoiceCreationStore(library),
    generation: new GenerationStore(platform, library, session),
    agent: new AgentSession(platform, library, expired),
    agentMedia: new MediaImport(platform, library),
    support: new SupportChat(platform, library),
    editorVoices: new VoiceStore(library),
    taskForm: new TaskForm(() => collections.groups),
    speech: new SpeechDraft(flow, library),
    avatar,
    avatarSpeech,
    batch: new BatchTaskStore(platform, library, owner),
    personSwap: new PersonSwapStore(platform, library, session),
  }
  // A voice that was chosen somewhere follows its new name.
  watch(
    () => library.voices,
    (voices) => {
      for (const { voice } of [features.taskForm, features.speech, avatarSpeech]) {
        const { name } = voices.find(({ id }) => id === voice?.id) ?? {}
        if (voice && name) voice.name = name
      }
    },
  )
  // An empty script is taken to be in the language of the screens. Designed voices speak it until another is chosen.
  watch(
    appLocale,
    (locale, before = 'zh-CN') => {
      const { code } = languageOf(locale)
      for (const draft of [features.speech, avatarSpeech]) {
        if (!draft.text && !draft.voice) draft.language = code
      }
      const { voiceCreation } = features
      if (voiceCreation.language === languageOf(before).code) voiceCreation.language = code
    },
    { immediate: true },
  )
  const fillForm = keepForm({ flow, ...features })
  return { guard, flow, fillForm, ...features, features: Object.values(features) }
}
