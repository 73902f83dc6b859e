import type { ArtifactReference } from '@/app/canvas/Canvas'
import type { CanvasRunNode } from '@/services/canvas/canvasRecords'

/** What a run asks of the app. */
export interface RunEvents {
  task: [taskId: number]
  audio: [url: string]
  'stop-audio': []
  download: [ArtifactReference]
  'download-all': [CanvasRunNode]
}
