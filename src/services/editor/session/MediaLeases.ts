import { markRaw } from 'vue'
import type { TransferHandle } from '@/platform/types'
import type { AccountLibrary } from '@/session/AccountLibrary'
import type { MediaPaths } from '../job/buildCompositionJob'
import { signedDownloadAddress, type OssDownloadTicket } from './signedDownloadAddress'

/** A downloaded file, which is deleted when it is released. */
export interface MediaLease {
  path: string
  /** Of audio. */
  durationMs?: number
  /** Of video, in pixels. */
  width?: number
  height?: number
  release: () => void
}

export type MediaDownloader = (
  address: string,
  isVideo: boolean,
  onProgress: (percent: number) => void,
) => TransferHandle<MediaLease>

/** The local copies of a project's media. Each file is fetched once and released once. */
export class MediaLeases {
  readonly #leases = new Map<number, MediaLease>()
  readonly #transfers = new Set<TransferHandle>()

  constructor(
    private readonly library: AccountLibrary,
    private readonly downloader: MediaDownloader,
  ) {
    markRaw(this)
  }

  get paths(): MediaPaths {
    return Object.fromEntries([...this.#leases].map(([fileId, { path }]) => [fileId, path]))
  }

  held(fileId: number) {
    return this.#leases.get(fileId)
  }

  async fetch(fileId: number, isVideo: boolean, valid: () => boolean, onProgress: (percent: number) => void) {
    const ticket = await this.library.api<OssDownloadTicket | null>(`/file/download/${fileId}`)
    const address = await signedDownloadAddress(ticket, Date.now())
    if (!valid()) throw new Error('SESSION_CHANGED')
    const transfer = this.downloader(address, isVideo, (percent) => valid() && onProgress(percent))
    this.#transfers.add(transfer)
    const lease = await transfer.done.finally(() => this.#transfers.delete(transfer))
    if (!valid()) {
      lease.release()
      throw new Error('SESSION_CHANGED')
    }
    this.#leases.set(fileId, lease)
    return lease
  }

  keepOnly(fileIds: number[]) {
    const needed = new Set(fileIds)
    for (const [fileId, lease] of this.#leases) {
      if (needed.has(fileId)) continue
      this.#leases.delete(fileId)
      lease.release()
    }
  }

  stop() {
    for (const transfer of this.#transfers) transfer.cancel()
    this.#transfers.clear()
  }
}
