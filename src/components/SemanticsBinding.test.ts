import { expect, test } from 'vitest'
import { semanticAttributes } from './semanticAttributes'
import { SemanticsBinding, type SemanticBindReply, type SemanticState } from './SemanticsBinding'

/** An accessibility service whose binds wait until the test answers them. */
function slowService() {
  const calls: string[] = []
  const replies: ((reply: SemanticBindReply) => void)[] = []
  const reported: string[] = []
  const binding = new SemanticsBinding(
    {
      bind: (_, state) => {
        calls.push(`bind ${state.role} ${state.label}`)
        return new Promise((resolve) => replies.push(resolve))
      },
      update: async (token, state) => {
        calls.push(`update ${token} ${state.label}`)
        return true
      },
      unbind: (token) => calls.push(`unbind ${token}`),
    },
    (status) => reported.push(status),
  )
  const answer = async (reply: SemanticBindReply) => {
    replies.shift()?.(reply)
    await new Promise((resolve) => setTimeout(resolve))
  }
  return { binding, calls, reported, answer }
}

const control = {} as Element
const state = (label: string, role = 'button'): Partial<SemanticState> => ({ label, role, enabled: true })

test('only the last of several quick changes is sent, a new role binds again', async () => {
  const { binding, calls, reported, answer } = slowService()
  for (const label of ['a', 'b', 'c']) binding.set(control, state(label))
  await answer({ status: 'bound', token: '1' })
  expect(calls).toEqual(['bind button a', 'update 1 c'])

  binding.set(control, state('c', 'tab'))
  await answer({ status: 'bound', token: '2' })
  expect(calls.slice(2)).toEqual(['unbind 1', 'bind tab c'])
  await binding.settled()
  expect(reported).toEqual(['bound', 'bound', 'bound'])
})

test('a reply that comes too late is released, a bound reply without a token failed', async () => {
  const { binding, calls, reported, answer } = slowService()
  binding.set(control, state('a'))
  await answer({ status: 'bound', token: '' })
  binding.set(control, state('b'))
  binding.dispose()
  await answer({ status: 'bound', token: '9' })
  expect(calls.at(-1)).toBe('unbind 9')
  expect(reported).toEqual(['failed', 'disposed'])
})

test.each([
  [{ role: 'togglebutton' }, { role: 'button', 'aria-pressed': 'false' }],
  [
    { role: 'checkbox', checked: true },
    { role: 'checkbox', 'aria-checked': 'true' },
  ],
  [
    { role: 'tab', selected: true },
    { role: 'tab', 'aria-selected': 'true' },
  ],
  [
    { role: 'button', enabled: false },
    { role: 'button', 'aria-disabled': 'true' },
  ],
])('%o is written as %o', (changes, attributes) => {
  const full = { label: '', enabled: true, selected: false, checked: false, ...changes }
  expect(semanticAttributes(full)).toEqual(attributes)
})
