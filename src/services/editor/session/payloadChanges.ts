import { computed } from 'vue'
import { editorConfigPayload } from '../editorConfigPayload'
import type { EditorProject } from '../project'
import { jsonOfPart } from './jsonOfPart'

/** Tells whether a project's save payload differs from an earlier one's text, cheaply enough for every keystroke. */
export function payloadChanges(project: () => EditorProject | null) {
  const payload = computed(() => {
    const present = project()
    return present ? Object.entries(editorConfigPayload(present, jsonOfPart)) : []
  })
  return (earlierText: () => string) => {
    const earlier = computed<Record<string, unknown>>(() => JSON.parse(earlierText() || '{}'))
    return computed(() => payload.value.some(([field, value]) => !isSame(value, earlier.value[field])))
  }
}

function isSame(first: unknown, second: unknown) {
  return first === second || (first instanceof Object && JSON.stringify(first) === JSON.stringify(second))
}
