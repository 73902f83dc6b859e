import type { AccountLibrary } from '@/session/AccountLibrary'
import { Model } from '@/session/Model'
import type { AssetRecord } from '@/session/records'

/** An address that fails so soon after it was given is not at its end: the file is gone. */
const ADDRESS_HOLDS_MS = 60_000

/** What listed images and videos show of themselves: asked for once a page, and kept while the list is open. */
export class AssetPreviews extends Model {
  /** Addresses by asset id. */
  addresses: Record<string, string> = {}
  /** When a lost one was asked for again, by asset id; milliseconds since 1970. */
  readonly #renewedAt = new Map<number, number>()

  constructor(private readonly library: AccountLibrary) {
    super()
  }

  async load(records: AssetRecord[]) {
    const seen = records.filter(({ id, kind }) => kind !== 'audio' && !this.addresses[id])
    if (!seen.length) return
    const urls = await this.library.mediaUrls(seen.map((asset) => asset.originalFileS3Id))
    const found = seen.map(({ id, originalFileS3Id }) => [id, urls[String(originalFileS3Id)] ?? ''])
    this.addresses = { ...this.addresses, ...Object.fromEntries(found) }
  }

  /** An address runs out, and is asked for again. One that fails then too waits for the next load. */
  forget = async (asset: AssetRecord) => {
    this.addresses = { ...this.addresses, [asset.id]: '' }
    if (Date.now() - (this.#renewedAt.get(asset.id) ?? 0) < ADDRESS_HOLDS_MS) return
    this.#renewedAt.set(asset.id, Date.now())
    await this.load([asset]).catch(() => {})
  }
}
