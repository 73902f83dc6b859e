/** Fen or cents as whole units with two decimals. */
export const hundredths = (amount: number) => (amount / 100).toFixed(2)

export const yuan = (fen: number) => `¥${hundredths(fen)}`

/** A count with its thousands set apart; "—" when there is none. */
export const grouped = (count: number | null | undefined) => count?.toLocaleString('en-US') ?? '—'
