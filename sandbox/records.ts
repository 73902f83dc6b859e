import type { AssetKind, FailureInfo } from '../src/session/records.ts'

export interface User {
  id: number
  name: string
  /** Mainland numbers as eleven digits, others with "+"; empty for an account made through WeChat. */
  phone: string
  email: string
  /** The linked WeChat account. */
  wechatId?: string
  /** When WeChat last confirmed who the user is. */
  reauthTime?: number
  /** Salted hash; empty while the account has no password. */
  password: string
  createTime: number
  /** Today's uses, by service day. */
  eraseDay: string
  eraseUses: number
}

export interface StoredFile {
  id: number
  owner: number
  name: string
  format: string
  kind: AssetKind
  size: number
  /** Where the bytes are; absent until they have arrived. */
  data?: number
}

/** What a look into a media file tells. */
export interface MediaFacts {
  width?: number
  height?: number
  codec?: string
  sampleRate?: number
}

export interface Asset {
  id: number
  owner: number
  name: string
  kind: AssetKind
  format: string
  /** Seconds as the client gave them. */
  timeSpan: string
  size: number
  fileId: number
  groupId: number
  createTime: number
  media: MediaFacts
}

export interface Group {
  id: number
  owner: number
  name: string
  description: string
  isDefault: boolean
}

export interface Role {
  id: number
  groupId: number
  name: string
  /** A text, since it may have more digits than a number holds. */
  timbreId: string | null
  timbreName: string
  timbreNameEn?: string | null
  gender: number | null
}

export interface LedgerEntry {
  id: number
  owner: number
  time: string
  type: 'grant' | 'purchase' | 'checkin' | 'charge' | 'refund'
  /** Credits added, or taken when negative. */
  amount: number
  /** How much of the amount moved in the plan's credits; the rest moved in the packs'. */
  planAmount: number
  balance: number
  taskId: number | null
  taskType: number | null
  title: string
}

/** What a submission asks for, checked and priced. */
export interface TaskPlan {
  taskType: number
  name: string
  cost: number
  /** The whole request, as it will be read again by the step that makes the result. */
  params: Record<string, unknown>
  asset?: Asset
  product?: string
  workMode?: string
  text?: string
  /** How long the task runs, where that differs from most. */
  runMs?: number
  /** The task stops for the speakers' roles, and is paid when they are confirmed. */
  waitsForRoles?: boolean
}

export interface Task {
  id: number
  owner: number
  requestId: string
  plan: TaskPlan
  /** 0 running, 1 succeeded, 2 failed, 3 expired, 4 cancelled. */
  status: number
  castStatus?: number
  /** What the speakers say and in which voices, once their roles are confirmed. */
  castLines?: { bg: number; eg: number; text: string; timbreId: string }[]
  startedAt: number
  length: number
  attempts: number
  createTime: number
  groupId?: number
  seconds: number
  format: string
  coverFileId?: number
  sourceFileId?: number
  resultFileId?: number
  failure?: FailureInfo
}
