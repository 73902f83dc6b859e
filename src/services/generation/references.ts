import type { AssetKind, AssetRecord } from '@/session/records'
import type { GenerationStore } from './GenerationStore'
import type { ReferenceSlot } from './records'
import { isOversized, mentionTag, ofKind } from './referenceRules'

/** Makes the first asset a frame, or adds those to the references that are not among them. */
export function addReferences(form: GenerationStore, assets: AssetRecord[], slot: ReferenceSlot) {
  if (form.kind === 'video' && assets.some(isOversized)) throw new Error('INVALID_ASSET')
  if (slot === 'references') {
    const added = assets.filter((asset) => !form.references.some(({ id }) => id === asset.id))
    form.references = [...form.references, ...added]
  } else {
    if (assets[0]?.kind !== 'image') throw new Error('INVALID_IMAGE')
    form[`${slot}Frame`] = assets[0]
    form.choices.drop(slot)
  }
  void showPictures(form, assets)
}

/** The prompt goes on naming the others; where it names this one, it will name the next of its kind that is added. */
export function removeReference(form: GenerationStore, position: number) {
  const { references } = form
  const others = references.filter((_, index) => index !== position)
  const order = [...others, references[position]!]
  const tags = new Map(
    references.map((asset, index) => [
      mentionTag(references, index),
      mentionTag(order, order.indexOf(asset)),
    ]),
  )
  form.prompt = form.prompt.replace(/@\D{2}\d+/g, (tag) => tags.get(tag) ?? tag)
  form.references = others
}

/** Loads the addresses of the images among some assets. A picture that can't be had is shown by its name. */
export async function showPictures(form: GenerationStore, assets: AssetRecord[]) {
  // The other kind may show by the time that they arrive.
  const { urls } = form
  const images = ofKind(assets, 'image')
  const ids = images.map(({ originalFileS3Id }) => originalFileS3Id)
  const found: Record<string, string> = await form.library.mediaUrls(ids).catch(() => ({}))
  for (const { id, originalFileS3Id } of images) urls[id] = found[originalFileS3Id] ?? ''
}

/** Lets the user pick files, brings them into the library and adds them to a slot. */
export async function uploadReferences(form: GenerationStore, kind: AssetKind, slot: ReferenceSlot) {
  const { choices, media } = form
  if (form.busy || choices.waiting || media.locked) throw new Error('BUSY')
  const room = form.room(slot)
  if (!room) throw new Error('REFERENCE_LIMIT')
  const current = form.follow()
  media.clear()
  await media.choose(kind, room)
  if (!current() || !media.files.length) return
  for (const file of media.files) file.projectId = undefined
  const assets = await choices.fetch(slot, () => media.uploadAll())
  if (assets) addReferences(form, assets, slot)
}
