import { Refusal } from './refusals.ts'

interface TextRule {
  min?: number
  max?: number
  pattern?: RegExp
}

interface NumberRule {
  min?: number
  max?: number
}

/** The fields of one request; whatever is out of form is refused by name. */
export class Input {
  readonly fields: Record<string, unknown>

  constructor(fields: unknown) {
    this.fields = fields && typeof fields === 'object' && !Array.isArray(fields) ? { ...fields } : {}
  }

  has(name: string) {
    const value = this.fields[name]
    return value !== undefined && value !== null && value !== ''
  }

  text(name: string, { min = 1, max = 255, pattern }: TextRule = {}) {
    const value = this.fields[name]
    if (typeof value !== 'string' || value.trim().length < min || value.length > max) return this.refuse(name)
    if (pattern && !pattern.test(value)) return this.refuse(name)
    return value
  }

  optionalText(name: string, rule: TextRule = {}) {
    return this.has(name) ? this.text(name, rule) : ''
  }

  /** A number, also as its decimal text. */
  number(name: string, { min = 0, max = Number.MAX_SAFE_INTEGER }: NumberRule = {}) {
    const raw = this.fields[name]
    const value = typeof raw === 'string' && raw.trim() ? Number(raw) : raw
    if (typeof value !== 'number' || !Number.isFinite(value) || value < min || value > max) {
      return this.refuse(name)
    }
    return value
  }

  whole(name: string, rule: NumberRule = {}) {
    const value = this.number(name, rule)
    return Number.isSafeInteger(value) ? value : this.refuse(name)
  }

  optionalWhole(name: string, rule: NumberRule = {}) {
    return this.has(name) ? this.whole(name, rule) : undefined
  }

  id(name: string) {
    return this.whole(name, { min: 1 })
  }

  ids(name: string, max = 1000) {
    const value = this.fields[name]
    if (!Array.isArray(value) || value.length > max) return this.refuse(name)
    return value.map((item) => new Input({ [name]: item }).id(name))
  }

  texts(name: string, max = 1000) {
    const value = this.fields[name]
    if (!Array.isArray(value) || value.length > max) return this.refuse(name)
    return value.map((item) => new Input({ [name]: item }).text(name))
  }

  record(name: string) {
    const value = this.fields[name]
    return value && typeof value === 'object' && !Array.isArray(value) ? new Input(value) : this.refuse(name)
  }

  refuse(field: string): never {
    throw new Refusal('invalid', { field })
  }
}
