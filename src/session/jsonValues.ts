export type JsonObject = Record<string, unknown>

/** A copy of what JSON can hold of a value. */
export function deepCopy<T>(value: T): T {
  return JSON.parse(JSON.stringify(value))
}

export const isJsonObject = (value: unknown): value is JsonObject =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export const jsonObjectOrEmpty = (value: unknown): JsonObject => (isJsonObject(value) ? value : {})

/** All that a value of the service says, but for where its files lie: that is told anew each time. */
export const contentOf = (value: unknown) =>
  JSON.stringify(value, (key, part) => (/url$/i.test(key) ? Boolean(part) : part))

/** The object in a JSON text, unchecked; an empty one when the text holds none. */
export function parseJsonObject<T = JsonObject>(text: unknown) {
  try {
    return jsonObjectOrEmpty(JSON.parse(typeof text === 'string' ? text : '')) as Partial<T>
  } catch {
    return {} as Partial<T>
  }
}
