/** The service's ids are whole numbers above 0. */
export const isId = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) > 0

export const isCredits = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Number(value) >= 0

export const isFilledText = (value: unknown): value is string => typeof value === 'string' && value !== ''
