import { expect, test, vi } from 'vitest'
import type { EditorProject, MediaStream } from '../editor/project'
import { exportConfigFor } from './exportConfigFor'
import { DEFAULT_EXPORT_SETTINGS, type ExportSettings } from './exportSettings'

vi.spyOn(console, 'log').mockImplementation(() => {})
vi.spyOn(console, 'warn').mockImplementation(() => {})

function configOf([width, height]: number[], stream: MediaStream, settings: Partial<ExportSettings> = {}) {
  const task = { mediaInnerParam: JSON.stringify({ streams: [{ codec_type: 'video', ...stream }] }) }
  return exportConfigFor({ width, height, task } as EditorProject, {
    ...DEFAULT_EXPORT_SETTINGS,
    ...settings,
  })
}

const FULL_HD = [1920, 1080]
const AT_30 = { avg_frame_rate: '30/1', bit_rate: '8000000', codec_name: 'h264' }
const AT_60 = { ...AT_30, avg_frame_rate: '60/1' }
const HIGH_60 = { profile: 'High', fps: 60 } as const

test.each<[string, number[], MediaStream, Partial<ExportSettings>, number[]]>([
  ['the source size', FULL_HD, AT_30, {}, [30, 4.2, 6.8, 8]],
  ['720p', FULL_HD, AT_30, { resolution: '720p' }, [30, 2.3, 3.7, 5]],
  ['480p', FULL_HD, AT_30, { resolution: '480p' }, [30, 1, 1.7, 2.5]],
  ['a custom rate beyond the range', FULL_HD, AT_30, { bitrate: 12 }, [30, 4.2, 8, 8]],
  [
    'HEVC of unknown rate',
    FULL_HD,
    { avg_frame_rate: '60/1', codec_name: 'HEVC' },
    HIGH_60,
    [60, 7.5, 11, 12],
  ],
  ['60 fps with Main', FULL_HD, AT_60, { fps: 60 }, [30, 3.4, 5.5, 7.4]],
  ['60 fps with High', FULL_HD, AT_60, HIGH_60, [60, 6.6, 9.7, 12]],
  ['an unbelievable source rate', [720, 1280], { bit_rate: 60_000_000 }, {}, [30, 3.2, 5.1, 6]],
  [
    'an average rate of 0/0',
    FULL_HD,
    { ...AT_30, avg_frame_rate: '0/0', r_frame_rate: '60/1' },
    HIGH_60,
    [30, 5, 7.4, 8],
  ],
])('frame rate and lowest, chosen and highest bit rate for %s', (_, size, stream, settings, expected) => {
  const { fpsConfig, bitrateConfig } = configOf(size, stream, settings)
  expect([fpsConfig.value, bitrateConfig.min, bitrateConfig.value, bitrateConfig.max]).toEqual(expected)
})

test.each([
  [FULL_HD, '720p', ['1920x1080', '1280x720', '852x480']],
  [[720, 1280], 'source', ['720x1280', '480x852']],
  [[1081, 721], 'source', ['1080x720', '720x480']],
  [[640, 360], 'source', ['640x360']],
])('a video of %j is offered in even, smaller sizes only', (size, selected, sizes) => {
  const { resolutionConfig } = configOf(size, {}, { resolution: '720p' })
  expect(resolutionConfig.options.map(({ width, height }) => `${width}x${height}`)).toEqual(sizes)
  expect(resolutionConfig.selected).toBe(selected)
})
