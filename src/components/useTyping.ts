import { onBeforeUnmount } from 'vue'
import { watchTyping } from '@/platform/keyboardHeight'

/** Reports the keyboard's height for as long as the screen is there, and 0 when it goes. */
export function useTyping(report: (height: number) => void) {
  const stop = watchTyping(report)
  onBeforeUnmount(() => {
    stop()
    report(0)
  })
}
