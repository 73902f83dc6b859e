/** Fen or cents as whole units with two decimals. */
export const hundredths = (amount: number) => (amount / 100).toFixed(2)

export const yuan = (fen: number) => `¥${hundredths(fen)}`
