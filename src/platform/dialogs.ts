import { shallowReactive, shallowRef } from 'vue'
import { appLocale, lookupText } from '@/i18n/texts'

export interface Dialog {
  id: number
  title: string
  text: string
  /** A list offers one action a row; else the first action is the main button. */
  list: boolean
  actions: string[]
  /** The button that answers nothing; without one the dialog has only its actions. */
  cancel: string
  danger: boolean
  /** A tap beside it does nothing. */
  firm?: boolean
  answer: (action?: number) => void
}

interface Question {
  title: string
  text?: string
  confirm: string
  cancel?: string
  /** The confirmation deletes something. */
  danger?: boolean
}

const TOAST_MS = 2000

/** The dialogs that wait for an answer, the latest last. */
export const openDialogs = shallowReactive<Dialog[]>([])
/** The short message on show; empty when there is none. */
export const toastText = shallowRef('')

let lastId = 0
let toastEnd: ReturnType<typeof setTimeout> | undefined

export function toast(text: string) {
  clearTimeout(toastEnd)
  toastText.value = text
  toastEnd = setTimeout(() => (toastText.value = ''), TOAST_MS)
}

function ask(dialog: Omit<Dialog, 'id' | 'answer'>) {
  const id = ++lastId
  return new Promise<number | undefined>((resolve) => {
    const answer = (action?: number) => {
      const index = openDialogs.findIndex((open) => open.id === id)
      if (index >= 0) openDialogs.splice(index, 1)
      resolve(action)
    }
    openDialogs.push({ ...dialog, id, answer })
  })
}

const cancelText = () => lookupText('cancel', appLocale.value)

/** Lets the user choose one of some actions; the answer is its index, or nothing when cancelled. */
export function chooseAction(actions: string[], title = '', firm = false) {
  return ask({ title, text: '', list: true, actions, cancel: cancelText(), danger: false, firm })
}

/** A question with several answers as buttons; gives the index of the answer, or nothing when cancelled. */
export function chooseButton(title: string, text: string, actions: string[]) {
  return ask({ title, text, list: false, actions, cancel: cancelText(), danger: false })
}

export async function confirmQuestion({ title, text = '', confirm, cancel = '', danger = false }: Question) {
  return (await ask({ title, text, list: false, actions: [confirm], cancel, danger })) === 0
}

/** Waits for a tap, without which a browser opens no file chooser; false when cancelled. */
export async function awaitTap({ title, button, firm }: { title: string; button: string; firm?: boolean }) {
  const actions = [button]
  const dialog = { title, text: '', list: false, actions, cancel: cancelText(), danger: false, firm }
  return (await ask(dialog)) === 0
}

/** Stands on the screen until the work has ended or the user cancels it. */
export async function awaitWork(title: string, work: Promise<unknown>) {
  const cancelled = chooseAction([], title, true)
  void work.finally(openDialogs.at(-1)!.answer)
  await cancelled
}

/** Cancels the dialog on top; false when none is open. */
export function closeTopDialog() {
  const top = openDialogs.at(-1)
  top?.answer()
  return top !== undefined
}
