import type { AccountLibrary } from '@/session/AccountLibrary'
import { Model } from '@/session/Model'
import type { AssetRecord } from '@/session/records'

/** The pictures of listed image assets: asked for once a page, and kept while the list is open. */
export class AssetPreviews extends Model {
  /** Addresses by asset id. */
  addresses: Record<string, string> = {}

  constructor(private readonly library: AccountLibrary) {
    super()
  }

  async load(records: AssetRecord[]) {
    const images = records.filter(({ id, kind }) => kind === 'image' && !this.addresses[id])
    if (!images.length) return
    const urls = await this.library.mediaUrls(images.map((image) => image.originalFileS3Id))
    const found = images.map(({ id, originalFileS3Id }) => [id, urls[String(originalFileS3Id)] ?? ''])
    this.addresses = { ...this.addresses, ...Object.fromEntries(found) }
  }

  /** An address that no longer works; the next load asks for a new one. */
  forget({ id }: AssetRecord) {
    this.addresses = { ...this.addresses, [id]: '' }
  }
}
