import { appLocale, localizedMessage, lookupText } from '@/i18n/texts'
import { confirmQuestion } from './dialogs'

/** A line that answers later than this counts as none. */
const LINE_ANSWERS_MS = 10_000

/** Fetches each piece of late code, and tells whether it is there. */
export const lateLoads: (() => Promise<boolean>)[] = []

/** Code that is fetched at rest, or when it is first needed; one that the line has lost is asked for twice. */
export function lateCode<T>(load: () => Promise<T>) {
  lateLoads.push(async () => Boolean(await load().catch(() => false)))
  return () =>
    load()
      .catch(load)
      .catch(async () => {
        throw new Error(lookupText(await offerReload(), appLocale.value))
      })
}

/**
 * Firefox never asks again for code that it has missed, and a new release may have taken it away. Gives the key of the text
 * that says what is wrong: without a line it is only that.
 */
export async function offerReload() {
  if (!(await lineStands())) return 'authConnectionFailed'
  void confirmReload().then((agreed) => agreed && location.reload())
  return 'reloadTitle'
}

export const lineStands = () =>
  fetch('/', { method: 'HEAD', cache: 'no-store', signal: AbortSignal.timeout(LINE_ANSWERS_MS) }).then(
    ({ ok }) => ok,
    () => false,
  )

const confirmReload = () =>
  confirmQuestion({
    title: lookupText('reloadTitle', appLocale.value),
    text: lookupText('reloadText', appLocale.value),
    confirm: localizedMessage('myProjects.failures.loadFailedRetry', appLocale.value),
    cancel: lookupText('cancel', appLocale.value),
  })
