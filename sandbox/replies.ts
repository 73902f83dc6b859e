import type { Context } from 'hono'
import { everyField } from './everyField.ts'
import { Input } from './Input.ts'
import type { User } from './records.ts'
import { Refusal, type ServiceLanguage } from './refusals.ts'

export interface ServiceEnv {
  Variables: { user?: User; token: string }
}
export type ServiceContext = Context<ServiceEnv>

/** A good answer; some lists have their counts beside the result. */
export const ok = (context: ServiceContext, result: unknown = null, counts: object = {}) =>
  context.body(JSON.stringify({ code: 0, message: 'success', result, ...counts }, everyField), 200, {
    'content-type': 'application/json',
  })

/** The signed-in user of a request; without one the session counts as expired. */
export function userOf(context: ServiceContext) {
  const user = context.get('user')
  if (!user) throw new Refusal('sessionExpired')
  return user
}

export function languageOf(context: ServiceContext): ServiceLanguage {
  return context.req.header('accept-language')?.toLowerCase().startsWith('en') ? 'en' : 'zh'
}

export const originOf = (context: ServiceContext) => new URL(context.req.url).origin

export const queryOf = (context: ServiceContext) => new Input(context.req.query())

/** The id in the path. */
export const idOf = (context: ServiceContext, name = 'id') => new Input(context.req.param()).id(name)

/** The body of a request, sent as JSON or as a form. */
export async function bodyOf(context: ServiceContext) {
  const text = await context.req.text()
  if (context.req.header('content-type')?.startsWith('application/x-www-form-urlencoded')) {
    return new Input(Object.fromEntries(new URLSearchParams(text)))
  }
  try {
    return new Input(text ? JSON.parse(text) : {})
  } catch {
    throw new Refusal('invalid', { field: 'body' })
  }
}

/** Which page a query asks for, and how long. */
export function askedPage(query: Input) {
  return {
    current: query.optionalWhole('page', { min: 1 }) ?? 1,
    size: query.optionalWhole('size', { min: 1, max: 200 }) ?? 20,
  }
}

/** One page of a list that is already filtered and ordered. */
export function pageOf<T, R>(query: Input, all: T[], describe: (item: T) => R) {
  const { current, size } = askedPage(query)
  const records = all.slice((current - 1) * size, current * size).map(describe)
  return { records, total: all.length, current, size }
}
