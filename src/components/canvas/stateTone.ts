import type { CanvasNodeState, CanvasRunItem, CanvasRunStatus } from '@/services/canvas/canvasRecords'

type State = CanvasNodeState | CanvasRunStatus
/** "asks" is what waits for the user. */
type Tone = 'quiet' | 'going' | 'asks' | 'done' | 'failed'

const TONES: Partial<Record<State, Tone>> = {
  PENDING: 'going',
  READY: 'going',
  SUBMITTED: 'going',
  RUNNING: 'going',
  AWAITING_INPUT: 'asks',
  AWAITING_SELECTION: 'asks',
  AWAITING_IMAGE_SET: 'asks',
  SUCCESS: 'done',
  FAILED: 'failed',
  PARTIAL_FAILED: 'failed',
}

export const stateTone = (state?: State | null) => (state && TONES[state]) ?? 'quiet'

/** The first node of an item that waits for the user. */
export const askingNode = (item?: CanvasRunItem) =>
  item?.nodes.find(({ state }) => stateTone(state) === 'asks')
