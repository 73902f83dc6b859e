// The media engine as the editor reaches it, with test media to give it and instruments to judge what it makes.
import type { CompositionJob, PreviewEvent } from '@/platform/compositionJob'
import { holdMedia, tidyMedia } from '@/platform/mediaFiles'
import { nativeEditor as editor } from '@/platform/nativeEditor'
import type { AudioRenderMode } from '@/platform/types'
import * as bench from './benchMedia'
import * as examine from './examine'
import { clockClip, foreignSound, tone, tornTone } from './testClips'

const events: PreviewEvent[] = []
const progress: number[] = []
const onProgress = (fraction: number) => void progress.push(fraction)

const open = (job: CompositionJob) =>
  editor.open(JSON.stringify(job), (event) => events.push(JSON.parse(event)))

const lab = {
  ...editor,
  ...examine,
  ...bench,
  clockClip,
  foreignSound,
  tone,
  tornTone,
  open,
  tidyMedia,
  brokenFile: () => holdMedia(new Blob(['no medium']), 'wav'),
  update: (id: string, job: CompositionJob) => editor.update(id, JSON.stringify(job)),
  attach: (id: string) => editor.attach(id, document.querySelector('#surface')),
  /** Those since the last call. */
  events: () => events.splice(0),
  lastEvent: () => events.at(-1),
  progress: () => progress.splice(0),
  render: (id: string) => editor.render(id, onProgress),
  /** A render that is stopped as soon as it has made something. */
  renderUntil: (id: string, stop: 'cancel' | 'close') =>
    editor.render(id, (done) => done && editor[stop](id)),

  async exported(job: CompositionJob, mode?: AudioRenderMode) {
    const id = await open(job)
    try {
      return await (mode ? editor.renderAudio!(id, mode, onProgress) : editor.render(id, onProgress))
    } finally {
      editor.close(id)
    }
  },

  async storedFiles() {
    const folder = await (await navigator.storage.getDirectory()).getDirectoryHandle('media')
    let count = 0
    for await (const _ of folder.keys()) count++
    return count
  },
}

export type Lab = Required<typeof lab>

Object.assign(window, { lab })
