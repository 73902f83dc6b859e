import { ADTS, BlobSource, FLAC, Input, MATROSKA, MP3, MP4, OGG, QTFF, WAVE, WEBM } from 'mediabunny'

/** The kinds of file that the service takes and gives. */
export const MEDIA_FORMATS = [MP4, QTFF, WEBM, MATROSKA, WAVE, MP3, OGG, FLAC, ADTS]

/** Enough to read ahead, and little when many files are open. */
const CACHE_BYTES = 4 * 1024 * 1024

export function openInput(file: Blob) {
  return new Input({ source: new BlobSource(file, { maxCacheSize: CACHE_BYTES }), formats: MEDIA_FORMATS })
}
