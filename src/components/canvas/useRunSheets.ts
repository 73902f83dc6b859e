import { onMounted, reactive, watch } from 'vue'
import type { PartialMode, RecordId } from '@/services/canvas/canvasRecords'
import type { CanvasScreen } from './CanvasScreen'

export type RunSheets = ReturnType<typeof useRunSheets>

/** Which sheet of a run is open in the editor, and what follows each answer of the service. */
export function useRunSheets(screen: CanvasScreen) {
  const { canvas } = screen
  const open = reactive({ launch: false, run: false, recovery: false, history: false })

  function openLaunch() {
    screen.error = ''
    open.launch = true
  }

  function closeLaunch() {
    open.launch = false
    canvas.invalidateQuote()
  }

  function showRun() {
    if (!screen.alive) return
    // Whoever has come to a run before the canvas was wholly loaded wants no other one.
    canvas.launchRequested = ''
    screen.selectedKey = ''
    open.history = false
    open.run = true
    canvas.resume()
  }

  /** Confirms a launch, or sends a pending one again. One that stays pending goes on in the recovery sheet. */
  async function send(launch: () => Promise<string | undefined>) {
    const runId = await screen.attempt(launch)
    if (!runId && !canvas.pending) return
    closeLaunch()
    screen.selectedKey = ''
    if (runId) showRun()
  }

  async function runPartial(key: string, mode: PartialMode) {
    const fromRun = open.run
    open.run = false
    await screen.attempt(() => canvas.preparePartial(key, mode, fromRun))
    if (canvas.quote) screen.selectedKey = ''
  }

  /** Only the shown run is followed, so the others may have gone on since the canvas was opened. */
  function openHistory() {
    open.history = true
    void canvas.refreshRuns()
  }

  const openRun = (runId: RecordId) => screen.attempt(() => canvas.loadRun(runId).then(showRun))

  async function showRunOfSelected() {
    const runId = canvas.materials.nodes.find(({ nodeKey }) => nodeKey === screen.selectedKey)?.runId
    if (canvas.run) showRun()
    else if (runId) await openRun(runId)
  }

  watch(
    () => [canvas.pending, canvas.busy],
    () => {
      if (!canvas.pending || !canvas.busy) open.recovery = Boolean(canvas.pending)
    },
    { immediate: true },
  )

  // "Run" in the list asks for the launch sheet before this editor is there.
  watch(
    () => [canvas.loading, canvas.launchRequested],
    () => {
      if (canvas.loading || !canvas.launchRequested) return
      if (canvas.launchRequested === canvas.id && screen.editable && !canvas.error) openLaunch()
      canvas.launchRequested = ''
    },
    { immediate: true },
  )

  onMounted(canvas.resume)

  return { open, openLaunch, closeLaunch, send, runPartial, openHistory, openRun, showRunOfSelected }
}
