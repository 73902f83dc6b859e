import { ref, watch } from 'vue'
import { mediaSource } from './mediaFiles'

/** The address under which a local file is shown; empty while unknown or when the file is gone. */
export function useMediaSource(path: () => string | null | undefined) {
  const source = ref('')
  watch(
    path,
    async (wanted, _, onCleanup) => {
      let current = true
      onCleanup(() => (current = false))
      source.value = ''
      const address = wanted ? await mediaSource(wanted).catch(() => '') : ''
      if (current) source.value = address
    },
    { immediate: true },
  )
  return source
}
