import type { SpeechInput } from '@/session/pendingSpeech'

export interface AvatarConfig {
  enabled: boolean
  minDurationSeconds?: number | null
  maxDurationSeconds?: number | null
  /** Each as "W:H", in the order in which they are offered. */
  aspectRatios: string[]
  maxAudioSizeMB?: number | null
  maxTextCharacters?: number | null
  maxPromptCharacters?: number | null
  /** The instruction that applies when the user gives none, by locale. */
  defaultPrompts?: Record<string, string> | null
}

/** What the price of a video depends on; an id is 0 while its asset is missing. */
export interface AvatarInput {
  imageAssetId: number
  audioAssetId: number
  aspectRatio: string
}

export interface AvatarQuote {
  credits: number
  /** The billed seconds. */
  duration: number
  resolution: string
}

/** A video that may have been paid for; kept on the device and sent as it is until the service accepts it. */
export interface AvatarSubmission extends AvatarInput {
  owner: number
  /** Absent for the default instruction. */
  prompt?: string
  maxAuthorizedCredits: number
  idempotencyKey: string
}

/** Speech that may have been paid for; kept on the device until its sound is an asset. */
export interface AvatarSpeechSubmission {
  owner: number
  requestId: string
  input: SpeechInput
  /** The price that the user confirmed. */
  credits: number
  /** 0 until the service names the task. */
  taskId: number
  /** The speech draft's signature when it was submitted. */
  fingerprint: string
}
