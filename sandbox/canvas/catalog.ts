import type { CatalogEntry, InputPort, ParamSchema } from '../../src/services/canvas/canvasRecords.ts'
import { IMAGE_RATES } from '../generation/catalogue.ts'

const text: ParamSchema = { type: 'string' }
const id: ParamSchema = { type: 'integer' }
const whole = (minimum: number, maximum: number): ParamSchema => ({ type: 'integer', minimum, maximum })
const oneOf = (...values: string[]): ParamSchema => ({ type: 'string', enum: values })

const port = (key: string, media: string, argumentKey: string, more: Partial<InputPort> = {}): InputPort => ({
  key,
  mediaTypes: media.split(' '),
  argumentKey,
  ...more,
})
const needed = (key: string, media: string, argumentKey: string) =>
  port(key, media, argumentKey, { required: true })

function entry(
  capability: string,
  output: string,
  inputPorts: InputPort[],
  properties: Record<string, ParamSchema> = {},
  requiredKeys: string[] = [],
): CatalogEntry {
  return {
    capability,
    inputPorts,
    outputPort: { mediaTypes: [output] },
    inputSchema: { properties },
    requiredKeys,
  }
}

const source = needed('source', 'video', 'assetId')
const face = needed('targetFace', 'image', 'imageS3Id')
const translation = { assetId: id, originalLang: text, destLang: text, burnSubtitle: whole(0, 1) }
const references = (key: string, media: string, maxCount: number) =>
  port(key, media, 'referenceAssetIds', { maxCount })

/** The steps that a canvas can hold. */
export const CATALOG: CatalogEntry[] = [
  {
    ...entry(
      'image.generate',
      'image',
      [],
      {
        prompt: text,
        genModel: oneOf('seedream_5_lite', 'seedream_5_pro'),
        resolution: text,
        imageCount: whole(1, 15),
        aspectRatio: oneOf('adaptive', '1:1', '9:16', '16:9', '3:4', '4:3'),
        refImageAssetId: id,
        referencePolicy: oneOf('identity', 'edit'),
      },
      ['prompt'],
    ),
    intents: [{ key: 'create', inputPorts: [port('referenceImage', 'image', 'refImageAssetId')] }],
    imageResolutionCredits: IMAGE_RATES,
  },
  {
    ...entry(
      'video.generate',
      'video',
      [],
      {
        genMode: whole(0, 1),
        referenceMode: oneOf('omni', 'first_last'),
        genModel: text,
        prompt: text,
        refImageAssetId: id,
        endFrameAssetId: id,
        referenceAssetIds: { type: 'array' },
        resolution: text,
        duration: whole(1, 30),
        aspectRatio: text,
      },
      ['prompt'],
    ),
    intents: [
      {
        key: 'create',
        inputPorts: [
          { ...references('referenceImage', 'image', 9), taskKey: 'refImageAssetId' },
          references('referenceVideo', 'video', 3),
        ],
      },
      {
        key: 'restyle',
        inputPorts: [needed('referenceVideo', 'video', 'assetId'), references('referenceImage', 'image', 9)],
      },
    ],
  },
  entry('video.translate', 'video', [source], { ...translation, timbre: text }, ['destLang']),
  entry('subtitle.translate', 'video', [source], translation, ['destLang']),
  entry('multispeaker.translate', 'video', [source], { ...translation, expectedSpeakerCount: whole(1, 10) }, [
    'destLang',
  ]),
  entry('video.lip_sync', 'video', [source], { assetId: id }),
  entry('video.erase', 'video', [source], { assetId: id, subtitleRemoval: whole(1, 2) }),
  entry('video.face_swap', 'video', [source, face], { assetId: id, imageS3Id: id }),
  entry('video.head_swap', 'video', [source, face], { assetId: id, imageS3Id: id }),
  entry('video.dub', 'video', [
    needed('originalVideo', 'video', 'assetId'),
    needed('source', 'audio', 'audioS3Id'),
  ]),
  entry('video.assemble', 'video', [{ ...needed('segments', 'video', 'segmentTaskIds'), maxCount: 20 }], {
    burnSubtitle: whole(0, 1),
  }),
  entry(
    'audio.tts',
    'audio',
    [],
    { text, lang: text, timbre: text, emotion: text, textNormalization: text },
    ['text', 'timbre'],
  ),
  entry('audio.separate', 'audio', [needed('source', 'video audio', 'assetId')], { assetId: id }),
]

export const catalogEntry = (capability?: string) => CATALOG.find((known) => known.capability === capability)
