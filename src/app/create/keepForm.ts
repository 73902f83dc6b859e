import { watch } from 'vue'
import type { BatchTaskStore } from '@/services/tasks/BatchTaskStore'
import type { PersonSwapStore } from '@/services/tasks/PersonSwapStore'
import type { TaskForm } from '@/services/tasks/TaskForm'
import type { AssetRecord } from '@/session/records'
import type { SessionFlow } from '@/session/SessionFlow'

/** All that is chosen for a task. Whoever is in the portrait is agreed to anew. */
export type KeptForm = Partial<TaskForm> & { assets: AssetRecord[] }

interface Models {
  batch: BatchTaskStore
  flow: SessionFlow
  personSwap: PersonSwapStore
  taskForm: TaskForm
}

/** What is chosen for a video stands in its record, so that neither comes back without the other. Gives what fills the form. */
export function keepForm({ batch, flow, personSwap, taskForm }: Models) {
  const rest = { choices: undefined, portraitAgreed: undefined, tool: undefined }
  const chosen = () => JSON.stringify(Object.assign({ assets: batch.assets }, taskForm, rest))
  watch(
    // What is still on its way would be missing.
    [() => flow.recovery, () => flow.video && !taskForm.choices.waiting && chosen()],
    ([record, form]) => {
      if (!record || !flow.video) return
      // Where the phone has no room for the new form, the old one must not come back either.
      record.form = null
      flow.note()
      if (!form) return
      record.form = JSON.parse(form) as KeptForm
      flow.note()
    },
  )
  const fill = () => {
    const { recovery, video } = flow
    if (video || !recovery?.assetId || !recovery.form) return
    // The portrait's picture has to be asked for.
    const { assets, portrait, regions, ...options } = recovery.form as KeptForm
    taskForm.clear()
    Object.assign(taskForm, options)
    // A form may still be stored from before each tool had its own.
    if (regions) taskForm.drawn = { erase: regions, translate: regions }
    if (taskForm.faceMode !== 'face') personSwap.mode = taskForm.faceMode
    batch.assets = assets
  }
  watch(() => flow.recovery, fill, { flush: 'sync' })
  return fill
}
