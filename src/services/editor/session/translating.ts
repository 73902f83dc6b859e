import type { AccountLibrary } from '@/session/AccountLibrary'
import type { EditorSession } from '../EditorSession'
import type { VoiceChoice } from '../edits/dubEdits'
import type { EditorProject, EditorTask } from '../project'
import { isSubtitleOnlyTask, rowId } from '../projectValues'
import { rewriteRow, voiceOfRow } from '../rowText'

/** The service's number for the translation of videos. */
const VIDEO_TRANSLATION = 3
const LONGEST_SENTENCE = 1000
const INCOMPLETE = 'EDITOR_TRANSLATION_INCOMPLETE'

/** A Chinese rendering only helps where neither side is Chinese. */
export function offersChineseComparison({ originalLang, destLang }: EditorTask) {
  return ![originalLang, destLang].some((code) => /^zh/i.test(code ?? ''))
}

/** Changes whenever the Chinese rendering would. */
export function sourceKeyOf({ task, rows }: EditorProject) {
  return JSON.stringify([task.originalLang, rows.map((row) => [row.cueId, row.originalText])])
}

export async function toggleChineseComparison(editor: EditorSession) {
  const project = editor.editableProject
  if (!project || !editor.canCompareChinese) return
  const key = editor.sourceKey()
  if (editor.comparisonKey === key) {
    editor.sourceComparison = !editor.sourceComparison
    return
  }
  await editor.whileBusy(async (valid) => {
    const texts = await translateRows(editor.library, project, 'zh')
    if (!valid() || editor.sourceKey() !== key) return
    editor.comparisonRows = texts
    editor.comparisonKey = key
    editor.sourceComparison = true
  })
}

/** Every row's original in another language, by row id. */
async function translateRows(library: AccountLibrary, { task, rows }: EditorProject, destLang: string) {
  const originTextList = rows.map((row, index) => ({ id: rowId(row, index), originText: row.originalText }))
  const reply = await library.api<{ id: string | number; translatedText: string }[] | null>(
    '/subtitle/translationBatch',
    'POST',
    { originalLang: task.originalLang, destLang, originTextList, type: VIDEO_TRANSLATION },
  )
  const answers = Array.isArray(reply) ? reply : []
  const texts = new Map(answers.map(({ id, translatedText }) => [String(id), translatedText]))
  if (originTextList.some(({ id }) => typeof texts.get(id) !== 'string')) throw new Error(INCOMPLETE)
  return texts
}

/** Translates every row into another language. Gives the first row whose voice can't speak it, or -1. */
export async function translateLanguage(editor: EditorSession, lang: string) {
  const { library, editableProject: project } = editor
  if (!project || project.task.destLang === lang) return -1
  const valid = editor.follow()
  editor.pause()
  const found = await editor.whileBusy(async () => {
    const offered = await library.api<{ value: string }[]>(`/common/option/video?type=${VIDEO_TRANSLATION}`)
    if (!offered.some(({ value }) => value === lang)) throw new Error('INVALID_LANGUAGE')
    const unusable = await voicesThatCannotSpeak(library, project, lang)
    return valid() ? { unusable, texts: await translateRows(library, project, lang) } : undefined
  })
  if (!found || !valid() || editor.project !== project) return -1

  const { unusable, texts } = found
  const losesVoice = project.rows.map((row) => unusable.has(voiceOfRow(project, row)))
  editor.change((copy) => {
    copy.task.destLang = lang
    if (unusable.has(String(copy.task.timbre))) copy.task.timbre = ''
    project.rows.forEach((row, index) => rewriteRow(copy, index, 'target', texts.get(rowId(row, index))!))
    for (const [index, row] of copy.rows.entries()) {
      row.ttsText = ''
      if (losesVoice[index]) row.timbre = ''
    }
  })
  return losesVoice.indexOf(true)
}

async function voicesThatCannotSpeak(library: AccountLibrary, project: EditorProject, lang: string) {
  const inUse = isSubtitleOnlyTask(project.task) ? [] : project.rows.map((row) => voiceOfRow(project, row))
  const voices = await Promise.all([...new Set(inUse)].filter(Boolean).map((id) => library.voice(id)))
  const speaks = (voice: VoiceChoice) =>
    (voice.supportedLanguages?.length ? voice.supportedLanguages : [voice.lang]).includes(lang)
  return new Set(voices.filter((voice) => !speaks(voice)).map((voice) => voice.id))
}

/** Makes one row of all that share the row's source sentence, with a fresh translation of it. */
export async function retranslate(editor: EditorSession, index: number) {
  const project = editor.editableProject
  const group = editor.translationGroup(index)
  const [head, ...others] = group
  if (!project || head === undefined) return
  if (project.rows[head]!.originalText.length > LONGEST_SENTENCE) throw new Error('EDITOR_RANGE_INVALID')
  const valid = editor.follow()
  editor.pause()
  const text = await editor.whileBusy(() => translateGroup(editor.library, project, head, group.length))
  if (!valid() || editor.project !== project) return
  editor.asOneStep(() => {
    others.forEach(() => editor.merge(head))
    editor.text(head, 'target', text)
  })
}

async function translateGroup(
  library: AccountLibrary,
  { task, rows }: EditorProject,
  head: number,
  size: number,
) {
  const { originalText } = rows[head]!
  const { originalLang, destLang } = task
  if (!originalText.trim() || originalLang === destLang) return originalText
  const pieces = await library.api<{ index: number; translatedText: string }[] | null>(
    '/subtitle/translation4Vad',
    'POST',
    {
      originalNewText: originalText,
      originalLang,
      destText: rows
        .slice(head, head + size)
        .map((row) => row.targetText)
        .join(''),
      destLang,
      type: VIDEO_TRANSLATION,
      prevText: rows[head - 1]?.originalText ?? null,
      nextText: rows[head + size]?.originalText ?? null,
      keepFinalPunctuation: false,
    },
  )
  if (
    !Array.isArray(pieces) ||
    pieces.length === 0 ||
    pieces.some((piece) => typeof piece?.translatedText !== 'string')
  ) {
    throw new Error(INCOMPLETE)
  }
  return pieces
    .toSorted((first, second) => first.index - second.index)
    .map((piece) => piece.translatedText)
    .join('')
}
