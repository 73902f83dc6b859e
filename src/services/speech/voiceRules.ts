import type { RightsRecord, VoiceRecord } from '@/session/records'

export function speaksLanguage(voice: VoiceRecord, language: string) {
  return (voice.supportedLanguages ?? [voice.lang]).includes(language)
}

/** Cloned and designed voices share the slots of the plan and of packs. */
export function voiceSlots(rights: RightsRecord | undefined) {
  return {
    used: rights?.timbreCloneUsed ?? 0,
    total: (rights?.maxTimbreCloneQuota ?? 0) + (rights?.packageTimbreCloneQuota ?? 0),
  }
}
