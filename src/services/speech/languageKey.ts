/** Two codes name the same language when their keys are equal. */
export const languageKey = (code: string) => code.trim().toLowerCase()

export const isChineseLanguage = (code: string) => languageKey(code).startsWith('zh')
