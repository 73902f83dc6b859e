import type { Translate } from '@/i18n/texts'
import { grouped } from '@/session/format'
import { hundredths } from './amounts'
import type { LedgerTab } from './RightsLedger'

/** A row of any of the ledger's lists; each list fills the fields it needs. */
export interface RightsLedgerRow {
  id: number
  name?: string | null
  taskName?: string | null
  /** "RELEASED" and "REFUNDED" mean that the credits went back. */
  billingStatus?: string | null
  /** "REFUND" for credits given back. */
  entryType?: string | null
  /** "AGENT" for a chat with the agent. */
  consumeType?: string | null
  /** The task that the credits were spent on. */
  targetId?: number | null
  consumeQuota?: number | null
  consumeTime?: string | null
  createTime?: string | null
  updateTime?: string | null
  orderNo?: string | null
  paySuccessTime?: string | null
  /** Fen. */
  payAmount?: number | null
  /** Hundredths of `currency`. */
  currencyAmount?: number | null
  currency?: string | null
  productSpecInfo?: { name?: string | null; includedQuota?: number | null } | null
  expireTime?: string | null
  /** The invited friend's number, masked by the service. */
  phone?: string | null
  rewardCount?: number | null
  creditsAwarded?: number | null
}

/** What a row says on the screen. */
export interface LedgerLine {
  title: string
  /** The credits with their sign. */
  change: string
  gain: boolean
  /** What kind of change it is. */
  note?: string
  time?: string | null
  facts?: [label: string, value: string][]
  /** The task that a tap opens; 0 for a row without one in a list that has some. */
  taskId?: number
}

const gained = (credits: number | null | undefined) => ({ change: `+${grouped(credits ?? 0)}`, gain: true })

function consumeLine(row: RightsLedgerRow, t: Translate): LedgerLine {
  const unnamed = row.consumeType === 'AGENT' ? t('rightsDrawer.agentReasoning') : `#${row.targetId ?? ''}`
  const line = {
    title: row.name || row.taskName || unnamed,
    time: row.consumeTime || row.createTime || row.updateTime,
  }
  if (row.entryType === 'REFUND') {
    return { ...line, ...gained(row.consumeQuota), note: t('rightsDrawer.ledger.refunded'), taskId: 0 }
  }
  const returned = row.billingStatus === 'RELEASED' || row.billingStatus === 'REFUNDED'
  return {
    ...line,
    change: `−${grouped(row.consumeQuota ?? 0)}`,
    note: t('rightsDrawer.consumePoints'),
    gain: false,
    taskId: returned ? 0 : (row.targetId ?? 0),
  }
}

function purchaseLine(row: RightsLedgerRow, t: Translate): LedgerLine {
  const { currency, currencyAmount, payAmount, productSpecInfo } = row
  const inDollars = currency === 'USD' && currencyAmount != null
  const paid = inDollars ? `$ ${hundredths(currencyAmount)}` : `¥ ${hundredths(payAmount ?? 0)}`
  return {
    title: productSpecInfo?.name || row.orderNo || '',
    ...gained(productSpecInfo?.includedQuota),
    note: t('rightsDrawer.ledger.deltaCredits'),
    time: row.paySuccessTime,
    facts: [
      [t('rightsDrawer.orderNo'), row.orderNo || '—'],
      [t('rightsDrawer.payAmount'), paid],
      [t('rightsDrawer.ledger.expireTime'), row.expireTime || '—'],
    ],
  }
}

function inviteLine(row: RightsLedgerRow): LedgerLine {
  return { title: row.phone || '—', ...gained(row.rewardCount), time: row.updateTime || row.createTime }
}

function checkinLine(row: RightsLedgerRow, t: Translate): LedgerLine {
  const time = `${t('rightsDrawer.ledger.expireTime')} ${row.expireTime || '—'}`
  return { title: row.createTime || '—', ...gained(row.creditsAwarded), time }
}

export const LEDGER_LINES: Record<LedgerTab, (row: RightsLedgerRow, t: Translate) => LedgerLine> = {
  consume: consumeLine,
  purchase: purchaseLine,
  invite: inviteLine,
  checkin: checkinLine,
}
