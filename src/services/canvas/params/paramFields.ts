/*
 * Decides from a step's form and its catalog schema which fields are shown, in what order, with
 * which texts and whether they are required, and turns typed text into stored numbers.
 * `paramEntries` filters the schema's properties and then sorts them; its entries are also what
 * `enteredNumber` takes. Labels and descriptions come from tables that map a parameter key to a
 * text name, and the special cases for videos, image sets and restyling win over the general
 * tables. A property newly added to a schema is shown unless `isShown` rejects it.
 */
import type { Translate } from '@/i18n/texts'
import { clampValue } from '@/session/clampValue'
import type { ParamSchema } from '../canvasRecords'
import { catalogPorts } from '../connections'
import type { ParamForm } from './paramForm'
import { followsFirstFrame, usesReference } from './videoParams'

export interface ParamEntry {
  key: string
  schema: ParamSchema
}

const words = (text: string) => text.trim().split(/\s+/)

/** What the service or an edge fills in. */
const HIDDEN_PARAM_KEYS = words(`
  assetId segmentTaskIds llmModel needLipSync negativePrompt sourceUrl sourceTaskId videoUrl audioS3Id audioUrl imageUrl
  imageAssetId referenceImageAssetId durationSec soundCloneId muteOriginal dubbingText subtitleInfo speakerTimbreMap
  speakerMode bgmOperateType provider normalizedRegions referencePolicy name`)

const ADVANCED_PARAM_KEYS = ['emotion', 'textNormalization', 'expectedSpeakerCount']
/**
 * Shown or hidden by the video method, whereas `imageS3Id` in the wider list below depends only on
 * edges and ports.
 */
const VIDEO_REFERENCE_KEYS = ['refImageAssetId', 'referenceAssetIds', 'endFrameAssetId']
export const ASSET_REFERENCE_KEYS = [...VIDEO_REFERENCE_KEYS, 'imageS3Id']
export const MOST_PRO_IMAGES = 9

/** The keys that come first, in their order. */
const PARAM_FIELD_ORDER: Record<string, string[]> = {
  'image.generate': words('genModel resolution imageCount aspectRatio prompt refImageAssetId'),
  'audio.tts': words('lang timbre text emotion textNormalization'),
  other: words(
    'genModel prompt refImageAssetId endFrameAssetId referenceAssetIds resolution duration aspectRatio',
  ),
}

/** By key, the name of its text below "canvas.param.field". */
const PARAM_FIELD_LABELS: Record<string, string> = {
  ...namedAsThemselves(`
    originalLang destLang prompt genModel imageCount genMode referenceMode refImageAssetId referenceAssetIds
    endFrameAssetId aspectRatio text lang emotion textNormalization imageS3Id subtitleRemoval expectedSpeakerCount
    burnSubtitle duration resolution`),
  sourceLang: 'originalLang',
  timbre: 'voiceSource',
}

/** By key, the name of its text below "canvas.param.description". */
const PARAM_FIELD_DESCRIPTIONS: Record<string, string> = {
  ...namedAsThemselves(`
    originalLang destLang timbre lang emotion textNormalization imageS3Id subtitleRemoval genModel imageCount aspectRatio
    burnSubtitle`),
  sourceLang: 'originalLang',
}

/**
 * Looked up before the general descriptions, and for video steps only, so `resolution` on an image
 * step doesn't get the video text.
 */
const VIDEO_DESCRIPTIONS: Record<string, string> = {
  refImageAssetId: 'firstFrame',
  endFrameAssetId: 'endFrame',
  referenceAssetIds: 'omniReferences',
  resolution: 'videoResolution',
  duration: 'videoDuration',
}

/**
 * Has to be a function declaration, because the tables above call it while the module loads.
 * `words` is a constant and so must stay above them.
 */
function namedAsThemselves(keys: string) {
  return Object.fromEntries(words(keys).map((key) => [key, key]))
}

export const isAdvanced = ({ capability }: ParamForm, key: string) =>
  ADVANCED_PARAM_KEYS.includes(key) || (key === 'burnSubtitle' && capability !== 'video.assemble')

/** The fields that the form shows: the main ones first, then the advanced ones. */
export function paramEntries(form: ParamForm): ParamEntry[] {
  const order = PARAM_FIELD_ORDER[form.capability] ?? PARAM_FIELD_ORDER.other!
  // A key that isn't listed ranks behind the listed ones. None of the fields of `video.translate`
  // is in the `other` list of eight, so they all rank 8, and the stable sort keeps them in schema
  // order within the main and the advanced group.
  const rank = (key: string) => (order.includes(key) ? order.indexOf(key) : order.length)
  return Object.entries(form.catalogEntry?.inputSchema?.properties ?? {})
    .filter(([key]) => isShown(form, key))
    .toSorted(([a], [b]) => Number(isAdvanced(form, a)) - Number(isAdvanced(form, b)) || rank(a) - rank(b))
    .map(([key, schema]) => ({ key, schema: schema ?? {} }))
}

function isShown(form: ParamForm, key: string) {
  const { isVideo, method, model } = form
  if (HIDDEN_PARAM_KEYS.includes(key)) return false
  // An edge already supplies this reference, so a field for it would compete with the edge.
  if (ASSET_REFERENCE_KEYS.includes(key) && form.wiredArgumentKeys.includes(key)) return false
  // The choice of the method stands for these two.
  if (isVideo && (key === 'genMode' || key === 'referenceMode')) return false
  // A restyle step shows none of the three reference fields; other video steps show those that
  // their method uses.
  if (isVideo && VIDEO_REFERENCE_KEYS.includes(key)) return !form.isRestyle && usesReference(method, key)
  // Nothing can be chosen when the ratio comes from the first frame, or when the model is unknown
  // or lists no ratios.
  if (isVideo && key === 'aspectRatio')
    return !followsFirstFrame(model, method) && Boolean(model?.aspectRatios?.length)
  if (key !== 'imageS3Id' && key !== 'refImageAssetId') return true
  // These two image keys get a field only if no port of the step provides them. A port's `taskKey`
  // counts before its `argumentKey`, so a port that has both is compared by `taskKey` alone.
  return !catalogPorts(form.catalogEntry, form.intent).some(
    (port) => (port.taskKey ?? port.argumentKey) === key,
  )
}

export function isRequired(form: ParamForm, key: string) {
  const isMainReference = key === 'refImageAssetId' || key === 'referenceAssetIds'
  // The method can require a reference that the schema doesn't list as required. The end frame
  // isn't among these, so it is required only if the catalog says so.
  if (form.isVideo && isMainReference && usesReference(form.method, key)) return true
  return form.catalogEntry?.requiredKeys?.includes(key) ?? false
}

export function fieldLabel(form: ParamForm, key: string, translate: Translate) {
  let name = PARAM_FIELD_LABELS[key]
  if (key === 'imageCount' && form.isImageSet) name = 'imageSetCount'
  if (key === 'prompt' && form.isRestyle) name = 'restyleInstruction'
  // A key without a label name is shown as it is, so a new schema property is still recognisable
  // before it has a text.
  return name ? translate(`canvas.param.field.${name}`) : key
}

export function fieldDescription(form: ParamForm, key: string, translate: Translate) {
  const { isVideo, model } = form
  if (isVideo && key === 'genModel') {
    // The translated description comes first, then the one sent with the model. Until the model is
    // found in the list the description is empty.
    return model
      ? (knownText(`videoGeneration.models.${model.code}.description`, translate) ?? model.description ?? '')
      : ''
  }
  const name = descriptionName(form, key)
  return name ? translate(`canvas.param.description.${name}`) : ''
}

function descriptionName(form: ParamForm, key: string) {
  if (key === 'imageCount' && form.isImageSet) return 'imageSetCount'
  if (key === 'prompt' && form.isRestyle) return 'restyleInstruction'
  if (key === 'resolution' && form.isImage)
    return form.isProImage ? 'imageResolutionPro' : 'imageResolutionLite'
  return (form.isVideo && VIDEO_DESCRIPTIONS[key]) || PARAM_FIELD_DESCRIPTIONS[key]
}

/** The text of a key that may have none. */
export function knownText(key: string | undefined, translate: Translate) {
  // A missing text is recognised by `translate` giving back the key itself, so a text equal to its
  // own key would count as missing too.
  const text = key && translate(key)
  return text && text !== key ? text : undefined
}

/** What is stored for the text of a number field; nothing for a text that is no number. */
export function enteredNumber(form: ParamForm, { key, schema }: ParamEntry, text: string) {
  // `Number('')` is 0, so blank text is turned into NaN first; otherwise clearing the field would
  // store a zero.
  const number = text.trim() ? Number(text) : NaN
  if (!Number.isFinite(number)) return undefined
  // The pro model's limit replaces the schema's maximum. For an integer count on that model, 3.7
  // is stored as 3 and 50 as 9.
  const most = key === 'imageCount' && form.isProImage ? MOST_PRO_IMAGES : schema.maximum
  const value = schema.type === 'integer' ? Math.floor(number) : number
  return clampValue(value, schema.minimum ?? -Infinity, most ?? Infinity)
}

export function burnsSubtitles({ capability, params: { burnSubtitle } }: ParamForm) {
  // An unset value means subtitles are burned in, except when assembling. Once set, only 1, '1'
  // and true mean yes, so 0 or 'false' mean no.
  if (burnSubtitle == null || burnSubtitle === '') return capability !== 'video.assemble'
  return burnSubtitle === 1 || burnSubtitle === '1' || burnSubtitle === true
}
