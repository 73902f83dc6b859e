/** The numbers that the service knows its tasks by. */
export const TRANSLATION = 1
export const SPEECH = 2
export const LIP_SYNC = 10
export const ERASE = 12
export const SUBTITLE_TRANSLATION = 13
export const FACE_SWAP = 15
export const AUDIO_SEPARATION = 16
/** A translation whose speakers are given roles first. */
export const ROLE_TRANSLATION = 17
const SINGLE_VOICE_TRANSLATION = 18
export const VIDEO_GENERATION = 20
export const IMAGE_GENERATION = 21
export const TRANSLATED_SPEECH = 23
export const AVATAR = 24
export const HEAD_SWAP = 25
export const PERSON_SWAP = 26
const VIDEO_DUBBING = 55

export const TRANSLATIONS = [TRANSLATION, SUBTITLE_TRANSLATION, ROLE_TRANSLATION]
/** What the basic video tools make of a single video. */
export const VIDEO_TASKS = [...TRANSLATIONS, ERASE, FACE_SWAP, LIP_SYNC]
export const SPEECH_TASKS = [SPEECH, TRANSLATED_SPEECH]
/** What is sent one at a time, with a record of it on the device. */
export const RECORDED_TASKS = [...VIDEO_TASKS, ...SPEECH_TASKS]
/** One voice speaks the whole video. */
export const SINGLE_VOICE_TASK_TYPES = [TRANSLATION, SINGLE_VOICE_TRANSLATION, VIDEO_DUBBING]
/** What opens in the editor once it is finished. */
export const EDITOR_TASK_TYPES = [
  TRANSLATION,
  SINGLE_VOICE_TRANSLATION,
  ROLE_TRANSLATION,
  VIDEO_DUBBING,
  SUBTITLE_TRANSLATION,
]
