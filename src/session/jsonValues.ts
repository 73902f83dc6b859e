export type JsonObject = Record<string, unknown>

/** A copy of what JSON can hold of a value. */
export function deepCopy<T>(value: T): T {
  return JSON.parse(JSON.stringify(value))
}

export function jsonObjectOrEmpty(value: unknown): JsonObject {
  return value && typeof value === 'object' && !Array.isArray(value) ? (value as JsonObject) : {}
}

/** The object in a JSON text, unchecked; an empty one when the text holds none. */
export function parseJsonObject<T = JsonObject>(text: unknown) {
  try {
    return jsonObjectOrEmpty(JSON.parse(typeof text === 'string' ? text : '')) as Partial<T>
  } catch {
    return {} as Partial<T>
  }
}
