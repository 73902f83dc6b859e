import { appLocale, localizedMessage, lookupText } from '@/i18n/texts'
import { confirmQuestion } from './dialogs'
import { transportFailure } from './request'

/** Fetches each piece of late code, and tells whether it is there. */
export const lateLoads: (() => Promise<boolean>)[] = []

/** Code that is fetched at rest, or when it is first needed; one that the line has lost is asked for twice. */
export function lateCode<T>(load: () => Promise<T>) {
  lateLoads.push(async () => Boolean(await load().catch(() => false)))
  return () =>
    load()
      .catch(load)
      .catch((error: unknown) => {
        void offerReload()
        throw new Error(transportFailure(error))
      })
}

/** Firefox never asks again for code that it has missed, and a new release may have taken it away. */
export async function offerReload() {
  if ((await lineStands()) && (await confirmReload())) location.reload()
}

export const lineStands = () =>
  fetch('/', { method: 'HEAD', cache: 'no-store' }).then(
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
