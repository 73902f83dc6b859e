import type { AccountLibrary } from '@/session/AccountLibrary'
import { Model } from '@/session/Model'
import type { AssetRecord } from '@/session/records'

/** What listed images and videos show of themselves: asked for once a page, and kept while the list is open. */
export class AssetPreviews extends Model {
  /** Addresses by asset id. */
  addresses: Record<string, string> = {}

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

  /** An address that no longer works; the next load asks for a new one. */
  forget = ({ id }: AssetRecord) => {
    this.addresses = { ...this.addresses, [id]: '' }
  }
}
