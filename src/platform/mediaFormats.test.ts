import { expect, test } from 'vitest'
import { fileFormat } from './mediaFormats'

test.each([
  ['Clip.MP3', 'audio/mpeg', 'mp3'],
  ['IMG_0001', 'video/quicktime', 'mov'],
  ['Trip to Dr. Smith', 'video/mp4', 'mp4'],
  ['notes.txt', 'text/plain', 'txt'],
  ['README', '', 'readme'],
])('the format of "%s" (%s) is %s', (name, type, format) => expect(fileFormat({ name, type })).toBe(format))
