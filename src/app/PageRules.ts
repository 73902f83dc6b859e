import type { ToolEntry } from '@/session/catalog'
import type { AssetRecord } from '@/session/records'
import type { TabName } from './state'

/** Something that the back key closes while it is open. */
export type BackStep = [open: unknown, close: () => void]

/** How a page was reached; "again" is a tap on the tab that is open. */
export type Way = 'go' | 'back' | 'tab' | 'again'

interface Poll {
  delay: number
  /** Whether what the page shows still runs on the service. */
  due: () => boolean
  tick: () => Promise<unknown>
}

/** A page's paid task, as the submit dock and the confirmation show it. */
export interface Submission {
  /** The tool with those of its options that may be out of sight, and what the task is made of, as texts. */
  tool: string
  subject: string
  /** Absent without a quote. */
  credits?: number
  /** A quote is being worked out. */
  pricing: boolean
  label: string
  ready: boolean
  /** The dock makes room for something else. */
  hidden?: boolean
  /** Opens the confirmation. */
  submit: () => void
  confirm: () => unknown
}

/** All that the frame needs to know of one page. Navigation, the timer and the top bar only read it. */
export interface PageRules {
  /** Without one, the flat text of the page's name. */
  title?: () => string
  /** The page has the tab bar and no way back. The four tabs always have. */
  root?: () => boolean
  /** The page has the tab bar beside its way back. */
  tabBar?: boolean
  /** The tab that is lit, for a page that is no tab itself. */
  tab?: TabName
  /** The screen fills the frame and scrolls by itself. */
  fullHeight?: () => boolean
  /** The screen offers sign-in itself, so the top bar doesn't. */
  offersSignIn?: () => boolean
  /** While it is above 0, the frame ends above the keyboard and the top bar offers to put that away. */
  keyboardHeight?: () => number
  submission?: () => Submission

  /** The page was opened, or gone back to. */
  enter?: (way: Way) => void
  /** Notes what the page shows when another opens over it. The answer shows that again on the way back. */
  bookmark?: () => () => unknown
  /** Stops what the page was doing. */
  leave?: () => void
  /** The app is in sight again, with its session checked; `late` when addresses that the page shows may have run out. */
  shown?: (late: boolean) => unknown
  hidden?: () => void
  /** Somebody signed in while the page was open. */
  signedIn?: () => unknown
  poll?: Poll

  /** What the back key closes even while a submission runs. */
  pickers?: () => BackStep[]
  /** What it closes when none does. */
  sheets?: () => BackStep[]
  /** Goes back inside the page; true when it did. */
  back?: () => boolean

  /** Selects a tool that lives on this page and goes there, unless something stands in the way. */
  openTool?: (tool: ToolEntry) => unknown
  /** Takes assets of the library into the tool that was just opened. */
  useAssets?: (assets: AssetRecord[], tool: ToolEntry) => unknown
}
