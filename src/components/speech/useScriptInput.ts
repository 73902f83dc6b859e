import { onBeforeUnmount, onMounted } from 'vue'
import type { SpeechDraft } from '@/services/speech/SpeechDraft'

const PAUSE_MS = 400

/** The input handler of a script's field: the price is asked for when the typing pauses. */
export function useScriptInput(speech: () => SpeechDraft) {
  let timer: ReturnType<typeof setTimeout> | undefined
  // The field may have been left within the pause.
  onMounted(() => void speech().ensureQuote())
  onBeforeUnmount(() => clearTimeout(timer))
  return (event: Event) => {
    speech().updateText((event.target as HTMLTextAreaElement).value)
    clearTimeout(timer)
    timer = setTimeout(() => void speech().ensureQuote(), PAUSE_MS)
  }
}
