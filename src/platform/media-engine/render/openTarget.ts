import { BufferTarget, StreamTarget, type StreamTargetChunk } from 'mediabunny'
import type { MediaPlace } from '../../mediaFiles'

/** Small enough that writing one holds no frame up. */
const CHUNK_BYTES = 256 * 1024

/** Offered to workers only. */
interface WorkerFileHandle extends FileSystemFileHandle {
  createSyncAccessHandle: () => Promise<{
    write: (data: Uint8Array, options: { at: number }) => number
    flush: () => void
    close: () => void
  }>
}

/** Where a render is written: piece by piece to its place on the device, else to memory, which `finish` then gives. */
export async function openTarget(place: MediaPlace | undefined, type: string) {
  if (!place) {
    const target = new BufferTarget()
    return { target, finish: () => new Blob([target.buffer!], { type }) }
  }
  const folder = await (await navigator.storage.getDirectory()).getDirectoryHandle(place.folder)
  const entry = (await folder.getFileHandle(place.name)) as WorkerFileHandle
  const file = await entry.createSyncAccessHandle()
  const writer = new WritableStream<StreamTargetChunk>({
    write({ data, position }) {
      try {
        if (file.write(data, { at: position }) === data.length) return
      } catch {
        // A full disk has the same name as a codec that was taken away, and must not be told as one.
      }
      throw new Error('EDITOR_EXPORT_FAILED')
    },
  })
  const finish = () => {
    file.flush()
    file.close()
    return undefined
  }
  return { target: new StreamTarget(writer, { chunked: true, chunkSize: CHUNK_BYTES }), finish }
}
