export type JsonObject = Record<string, unknown>

/** A copy of what JSON can hold of a value. */
export function deepCopy<T>(value: T): T {
  return JSON.parse(JSON.stringify(value))
}

export const isJsonObject = (value: unknown): value is JsonObject =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export const jsonObjectOrEmpty = (value: unknown): JsonObject => (isJsonObject(value) ? value : {})

/** The object in a JSON text, unchecked; an empty one when the text holds none. */
export function parseJsonObject<T = JsonObject>(text: unknown) {
  try {
    return jsonObjectOrEmpty(JSON.parse(typeof text === 'string' ? text : '')) as Partial<T>
  } catch {
    return {} as Partial<T>
  }
}
