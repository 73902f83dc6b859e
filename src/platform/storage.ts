import { phoneText } from './phoneTexts'
import { SERVICE_BASE_URL } from './settings'
import type { PlatformAdapter, SecureSlot, SubmissionRecovery } from './types'
import { isUuid4 } from './uuid4'

/** The plain key-value store of the phone. */
export type KeyValueStore = Pick<Storage, 'getItem' | 'setItem' | 'removeItem' | 'key' | 'length'>

/**
 * The protected store of the phone. Reads answer "v1:none" or "v1:value:" and the value, writes and removals "v1:ok";
 * any other reply is a failure.
 */
export interface SecureStore {
  createGuestId: () => Promise<string>
  readSession: (key: string) => Promise<string>
  writeSession: (key: string, value: string) => Promise<string>
  removeSession: (key: string) => Promise<string>
}

const NO_VALUE = 'v1:none'
const VALUE = 'v1:value:'
const DONE = 'v1:ok'
const SECURE_FAILURE = 'SECURE_STORAGE_ERROR'

export function readSecureValue(reply: unknown) {
  if (reply === NO_VALUE) return undefined
  if (typeof reply === 'string' && reply.startsWith(VALUE) && reply.length > VALUE.length) {
    return reply.slice(VALUE.length)
  }
  throw new Error(SECURE_FAILURE)
}

export function checkSecureWrite(reply: unknown) {
  if (reply !== DONE) throw new Error(SECURE_FAILURE)
}

export const recoveryStorageKey = (owner: number) => `wembix-app-recovery:${owner}`
export const draftStorageKey = (owner: number, key: string) => `wembix-app-draft:${owner}:${key}`
const speechKey = (owner: number) => `${SERVICE_BASE_URL}/pending-speech/${owner}`
const vaultMarker = (key: string) => `wembix-vault-installed:${key}`

type StorageMembers = Required<
  Pick<
    PlatformAdapter,
    | 'supportGuestVault'
    | 'supportGuestId'
    | 'secureSession'
    | 'secureSpeechSubmission'
    | 'loadDraft'
    | 'storeDraft'
    | 'removeDraft'
    | 'forgetOwner'
    | 'load'
    | 'store'
    | 'remove'
  >
>

/** Everything the app keeps on the phone. */
export function deviceStorage(items: KeyValueStore, secure: SecureStore): StorageMembers {
  /** What could not be written must never look written: a paid request may depend on it. */
  function write(key: string, value: string, failure?: string) {
    try {
      items.setItem(key, value)
    } catch (error) {
      throw new Error(failure ?? phoneText('storageFull'), { cause: error })
    }
  }

  function readJson(key: string): unknown {
    try {
      return JSON.parse(items.getItem(key) || 'null') ?? undefined
    } catch {
      return undefined
    }
  }

  /** A protected value without its plain marker was left by an earlier installation and is dropped. */
  function slot(key: string, marker: string, markOnWrite: boolean): SecureSlot {
    return {
      async read() {
        if (items.getItem(marker) !== 'true') {
          checkSecureWrite(await secure.removeSession(key))
          write(marker, 'true', SECURE_FAILURE)
        }
        return readSecureValue(await secure.readSession(key))
      },
      async write(text) {
        checkSecureWrite(await secure.writeSession(key, text))
        if (markOnWrite) write(marker, 'true', SECURE_FAILURE)
      },
      async remove() {
        checkSecureWrite(await secure.removeSession(key))
      },
    }
  }

  const vaultSlot = (key: string) => slot(key, vaultMarker(key), true)

  return {
    supportGuestVault: slot(
      `${SERVICE_BASE_URL}/support-guest`,
      `wembix-support-installed:${SERVICE_BASE_URL}`,
      false,
    ),
    supportGuestId: () => secure.createGuestId(),
    secureSession: vaultSlot(SERVICE_BASE_URL),
    secureSpeechSubmission: (owner) => vaultSlot(speechKey(owner)),
    loadDraft: (owner, key) => readJson(draftStorageKey(owner, key)),
    storeDraft: (owner, key, value) => write(draftStorageKey(owner, key), JSON.stringify(value ?? null)),
    removeDraft: (owner, key) => items.removeItem(draftStorageKey(owner, key)),
    async forgetOwner(owner) {
      const keys = Array.from({ length: items.length }, (_, index) => items.key(index)!)
      const drafts = keys.filter((key) => key.startsWith(draftStorageKey(owner, '')))
      const records = [...drafts, recoveryStorageKey(owner), vaultMarker(speechKey(owner))]
      for (const key of records) items.removeItem(key)
      checkSecureWrite(await secure.removeSession(speechKey(owner)))
    },
    load(owner, taskTypes) {
      const record = readJson(recoveryStorageKey(owner))
      return isRecoveryOf(owner, taskTypes, record) ? record : undefined
    },
    store: (record) => write(recoveryStorageKey(record.owner), JSON.stringify(record)),
    remove: (owner) => items.removeItem(recoveryStorageKey(owner)),
  }
}

const isId = (value: unknown) => Number.isSafeInteger(value) && Number(value) > 0
const isIdOrNone = (value: unknown) => value === 0 || isId(value)

function isRecoveryOf(owner: number, taskTypes: number[], value: unknown): value is SubmissionRecovery {
  const record = Object(value) as SubmissionRecovery
  return (
    record.owner === owner &&
    [record.fileId, record.assetId, record.taskId].every(isIdOrNone) &&
    typeof record.submitStarted === 'boolean' &&
    (record.requestId == null || isUuid4(record.requestId)) &&
    (record.taskType == null || taskTypes.includes(record.taskType)) &&
    (record.priorTaskIds == null || (Array.isArray(record.priorTaskIds) && record.priorTaskIds.every(isId)))
  )
}
