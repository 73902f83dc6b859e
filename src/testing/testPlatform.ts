import { serviceStream } from '@/platform/eventStream'
import type { Exchange } from '@/platform/exchange'
import { holdMedia } from '@/platform/mediaFiles'
import { fileFormat, kindOfFormat } from '@/platform/mediaFormats'
import { inspectAudio } from '@/platform/recordingGrade'
import { serviceRequest, transportFailure, type Send } from '@/platform/request'
import { deviceStorage, draftStorageKey, type KeyValueStore, type SecureStore } from '@/platform/storage'
import type { PickedFile, PickedMedia, PlatformAdapter } from '@/platform/types'
import { fileUpload, supportImageUpload } from '@/platform/upload'
import { uuid4 } from '@/platform/uuid4'

/** The local service in process. */
interface LocalService {
  fetch: (request: Request) => Response | Promise<Response>
}

/** A file as a test names it; what is left out is filled in to fit. */
export type TestMedia = Partial<PickedFile> & { bytes?: Uint8Array<ArrayBuffer> }

interface TestPlatform extends PlatformAdapter {
  /** Queues the answer of the next picker; a picker without an answer is closed by the user. */
  pick: (...media: TestMedia[]) => void
  /** What stands readable in the plain key-value store. */
  items: Map<string, string>
  /** What the user saved to the phone: addresses and names. */
  saved: { url: string; name: string }[]
}

/**
 * One phone over the local service, for tests of models. Its storage is its own: a reload is a new set of models over
 * the same phone.
 */
export function testPlatform(service: LocalService, overrides: Partial<PlatformAdapter> = {}): TestPlatform {
  const send: Send = async (address, init) => service.fetch(new Request(address, init))
  const exchange = exchangeInProcess(send)
  const items = new Map<string, string>()
  const answers: PickedFile[][] = []
  const saved: TestPlatform['saved'] = []

  const pickNext = async () => {
    const answer = answers.shift()
    if (!answer) throw new Error('USER_CANCELLED')
    return answer
  }
  const pickOne = async () => (await pickNext())[0]!
  const save = async (url: string, name: string) => void saved.push({ url, name })

  return {
    ...deviceStorage(plainStore(items), protectedStore()),
    async readLargeDrafts(owner, prefix) {
      const start = draftStorageKey(owner, prefix)
      return [...items]
        .filter(([name]) => name.startsWith(start))
        .map(([name, text]) => [prefix + name.slice(start.length), JSON.parse(text)])
    },
    request: serviceRequest(send),
    stream: serviceStream(send),
    inspectAudio,
    nativePaymentChannels: (channels) => channels,
    async payNative(_channel, payload) {
      await send('http://localhost/sandbox/cashier/pay', { method: 'POST', body: payload })
      return 'success'
    },
    upload: fileUpload(exchange),
    supportImage: supportImageUpload(exchange),
    recordAudio(onStart) {
      onStart()
      const end = new AbortController()
      const done = new Promise<PickedMedia>((resolve, reject) => {
        end.signal.addEventListener('abort', () => {
          if (end.signal.reason === 'stop')
            resolve(answers.shift()?.[0] ?? pickedFile({ name: 'recording.wav' }))
          else reject(new Error('RECORDING_CANCELLED'))
        })
      })
      return { done, stop: () => end.abort('stop'), cancel: () => end.abort('cancel') }
    },
    chooseFiles: pickNext,
    chooseAlbum: pickNext,
    chooseVideo: pickOne,
    chooseImage: pickOne,
    saveVideo: save,
    saveImage: save,
    exportAudio: async (url, name) => {
      await save(url, name)
      return true
    },
    ...overrides,
    pick: (...media) => void answers.push(media.map(pickedFile)),
    items,
    saved,
  }
}

interface Phone {
  phone: PlatformAdapter
  service: { fault: (fault: { method: string; path: string; effect: Trouble }) => void }
}

type Trouble = 'lose-reply' | 'never-arrives' | 'refuse'

/** Lets one trouble meet the phone's n-th request from now on. */
export function troubleAt({ phone, service }: Phone, n: number, effect: Trouble) {
  const { request } = phone
  let sent = 0
  phone.request = (path, method, ...rest) => {
    if (++sent === n) service.fault({ method, path: path.split('?')[0]!, effect })
    return request(path, method, ...rest)
  }
}

function pickedFile({ bytes, ...media }: TestMedia): PickedFile {
  const name = media.name ?? 'clip.mp4'
  const format = media.format ?? fileFormat({ name, type: '' })
  const kind = media.kind ?? kindOfFormat(format)
  const content = bytes ?? new Uint8Array(Math.min(media.size ?? 2048, 65_536))
  const moving = kind === 'video' || kind === 'audio'
  return {
    path: holdMedia(new Blob([content]), format),
    name,
    format,
    size: content.length,
    duration: moving ? 12 : 0,
    ...(kind === 'video' && { width: 1080, height: 1920 }),
    kind,
    ...media,
  }
}

const exchangeInProcess =
  (send: Send): Exchange =>
  async (address, { body, headers, signal, onProgress = () => {} }) => {
    const cancelled = new Promise<never>((_, reject) =>
      signal?.addEventListener('abort', () => reject(signal.reason)),
    )
    onProgress(0)
    try {
      const sent = send(address, { method: 'POST', headers, body })
      const reply = await Promise.race([sent, cancelled])
      onProgress(100)
      return { status: reply.status, file: await reply.blob() }
    } catch (error) {
      throw new Error(transportFailure(error), { cause: error })
    }
  }

function plainStore(items: Map<string, string>): KeyValueStore {
  return {
    getItem: (key) => items.get(key) ?? null,
    setItem: (key, value) => void items.set(key, value),
    removeItem: (key) => void items.delete(key),
    key: (index) => [...items.keys()][index] ?? null,
    get length() {
      return items.size
    },
  }
}

function protectedStore(): SecureStore {
  const values = new Map<string, string>()
  return {
    createGuestId: async () => `guest-${uuid4()}`,
    readSession: async (key) => (values.has(key) ? `v1:value:${values.get(key)}` : 'v1:none'),
    writeSession: async (key, value) => {
      values.set(key, value)
      return 'v1:ok'
    },
    removeSession: async (key) => {
      values.delete(key)
      return 'v1:ok'
    },
  }
}
