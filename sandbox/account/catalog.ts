/*
 * Holds the price list as short rows and expands them once, on loading, into the items that the
 * rest of the account code sells and delivers. Lookups hand out these same objects, and orders and
 * plans keep them, so an item must not be changed after loading.
 */
import type { ServiceLanguage } from '../refusals.ts'
import type { Names } from '../Seed.ts'

/**
 * This order is also the order of the items in `CATALOG`.
 */
export const CATEGORIES = ['monthly', 'yearly', 'pointsPackages', 'timbrePackages'] as const

/** A plan or a pack. */
export interface Item {
  code: string
  category: (typeof CATEGORIES)[number]
  names: Names
  /** 10, 100 or 1000 for a plan; 0 for a pack. */
  level: number
  /**
   * In fen: 3900 is 39.00 yuan.
   */
  fen: number
  /** Without a dollar price it is sold on the mainland only. */
  cents?: number
  credits: number
  voices: number
  days: number
  soldOut?: boolean
}

/**
 * Read by position. The last six are all numbers, so the type check won't notice two of them
 * swapped.
 */
type Row = [
  code: string,
  names: Names,
  level: number,
  fen: number,
  cents: number,
  credits: number,
  voices: number,
  days: number,
]

const ROWS: Record<Item['category'], Row[]> = {
  monthly: [
    ['BASE_MONTH', ['基础版月度套餐', 'Basic, monthly'], 10, 3900, 599, 3900, 5, 30],
    ['SENIOR_MONTH', ['高级版月度套餐', 'Advanced, monthly'], 100, 9900, 1499, 11_000, 15, 30],
    ['PRO_MONTH', ['专业版月度套餐', 'Pro, monthly'], 1000, 29_900, 4499, 36_000, 50, 30],
  ],
  yearly: [
    ['BASE_YEAR', ['基础版年度套餐', 'Basic, yearly'], 10, 39_000, 5990, 46_800, 5, 365],
    ['SENIOR_YEAR', ['高级版年度套餐', 'Advanced, yearly'], 100, 99_000, 14_990, 132_000, 15, 365],
    ['PRO_YEAR', ['专业版年度套餐', 'Pro, yearly'], 1000, 299_000, 44_990, 432_000, 50, 365],
  ],
  pointsPackages: [
    ['POINTS_800', ['800 积分包', '800 credit pack'], 0, 990, 0, 800, 0, 30],
    ['POINTS_5000', ['5000 积分包', '5,000 credit pack'], 0, 5900, 899, 5000, 0, 180],
  ],
  timbrePackages: [
    ['VOICES_3', ['3 个音色名额', '3 voice slots'], 0, 1900, 299, 0, 3, 365],
    ['VOICES_10', ['10 个音色名额', '10 voice slots'], 0, 4900, 799, 0, 10, 365],
  ],
}

/**
 * Stays in the catalog, but `actionFor` answers UNAVAILABLE for it and no order can be placed.
 */
const SOLD_OUT = 'VOICES_10'

export const CATALOG: Item[] = CATEGORIES.flatMap((category) =>
  ROWS[category].map(([code, names, level, fen, cents, credits, voices, days]) => {
    // A 0 in the cents column means no dollar price and becomes undefined, as for POINTS_800.
    return {
      code,
      category,
      names,
      level,
      fen,
      cents: cents || undefined,
      credits,
      voices,
      days,
      soldOut: code === SOLD_OUT,
    }
  }),
)

/**
 * Undefined for an unknown code, which `offer` turns into a refusal.
 */
export const itemOf = (code: string) => CATALOG.find((item) => item.code === code)
export const named = ([zh, en]: Names, language: ServiceLanguage) => (language === 'en' ? en : zh)
/**
 * Keeps two decimals: 990 gives 9.90.
 */
export const yuan = (fen: number) => (fen / 100).toFixed(2)
