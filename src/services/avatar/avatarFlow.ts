import type { SpeechFlow } from '@/services/speech/SpeechDraft'
import { SPEECH } from '@/session/taskTypes'
import type { AvatarStore } from './AvatarStore'

/** Lets a speech draft submit through the avatar, which keeps the job and adopts its sound. */
export function avatarFlow(avatar: AvatarStore, owner: () => number, signature: () => string): SpeechFlow {
  return {
    get owner() {
      return owner()
    },
    get busy() {
      return avatar.busy
    },
    get recovery() {
      const { pending } = avatar.speech
      if (!pending) return undefined
      const { requestId, taskId } = pending
      return {
        owner: owner(),
        fileId: 0,
        assetId: 0,
        taskId,
        submitStarted: true,
        taskType: SPEECH,
        requestId,
      }
    },
    submitSpeech: (input, credits) => avatar.submitSpeech(input, credits, signature()),
  }
}
