import { errorText } from '@/app/errorText'
import { localizedMessage, lookupText, textOf } from '@/i18n/texts'

/** Failures that are told by their wording; the first match counts. */
const WORDINGS: [RegExp, string][] = [
  [/^EDITOR_DOCUMENT_EXPORT_FAILED$/, 'fileSaveFailed'],
  [/^Manifest(V\d+)?\b/, 'editorProjectInconsistent'],
  [/^(invalid subtitle segments|subtitle segmentation)/, 'videoEditor.smartSplitFailed'],
  [/^HTTP_5\d\d$/, 'editorServiceUnavailable'],
  [/timeout|timed out|超时/i, 'editorRequestTimeout'],
  [
    /request:fail|server system error|network|connection|connect failed|unable to resolve host|failed to fetch|socket|网络/i,
    'editorNetworkFailed',
  ],
]
const EDITOR_CODE = /^(EDITOR|NATIVE|INVALID|MEDIA|VIDEO|AUDIO|TEXT_RENDER|PREVIEW|EXPORT|RENDER)_/

/** A failure of the editor in the user's words. */
export function editorErrorText(message: string, locale: string): string {
  const [, failure, number] = /^(.+)#(\d+)$/s.exec(message) ?? []
  if (failure)
    return localizedMessage('editor.ofSubtitle', locale, {
      number,
      failure: editorErrorText(failure, locale),
    })
  const wording = WORDINGS.find(([pattern]) => pattern.test(message))
  if (wording) return textOf(wording[1], locale)
  const ownKey = `editorError${message}`
  const ownText = lookupText(ownKey, locale)
  if (ownText !== ownKey) return ownText
  if (/^(videoEditor|editor)\./.test(message)) return localizedMessage(message, locale)
  return EDITOR_CODE.test(message) ? lookupText('editorOperationFailed', locale) : errorText(message, locale)
}
