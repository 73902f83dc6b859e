import { reactive } from 'vue'
import { messageOf } from '@/session/messageOf'

/** Runs what the user asked for and keeps why it failed. What follows a success belongs inside the work. */
export function useAction() {
  const action = reactive({
    running: false,
    error: '',
    async run(work: () => Promise<unknown>) {
      if (action.running) return
      action.running = true
      action.error = ''
      try {
        await work()
      } catch (error) {
        const message = messageOf(error)
        if (message !== 'AUTH_CANCELLED') action.error = message
      } finally {
        action.running = false
      }
    },
  })
  return action
}

export type Action = ReturnType<typeof useAction>
