import type { SemanticAdapter, SemanticState } from './SemanticsBinding'

const elements = new Map<string, Element>()
let lastToken = 0

const SELECTABLE_ROLES = ['tab', 'option', 'row', 'gridcell', 'treeitem']
const CHECKABLE_ROLES = ['checkbox', 'radio', 'switch', 'menuitemcheckbox', 'menuitemradio']
const ATTRIBUTES = [
  'role',
  'aria-label',
  'aria-disabled',
  'aria-selected',
  'aria-current',
  'aria-checked',
  'aria-pressed',
]

/** The attributes that tell assistive tools a control's state; a control without a label is named by its content. */
export function semanticAttributes(state: SemanticState): Record<string, string> {
  const { label, role, enabled, selected, checked } = state
  const toggle = role === 'togglebutton'
  const selectable = SELECTABLE_ROLES.includes(role)
  return {
    role: toggle ? 'button' : role,
    ...(label && { 'aria-label': label }),
    ...(!enabled && { 'aria-disabled': 'true' }),
    ...(selectable && { 'aria-selected': String(selected) }),
    ...(selected && !selectable && { 'aria-current': 'true' }),
    ...(CHECKABLE_ROLES.includes(role) && { 'aria-checked': String(checked) }),
    ...(toggle && { 'aria-pressed': String(checked) }),
  }
}

function write(element: Element, attributes: Record<string, string>) {
  for (const name of ATTRIBUTES) {
    const value = attributes[name]
    if (value === undefined) element.removeAttribute(name)
    else element.setAttribute(name, value)
  }
}

/** On a web page a control's semantics are attributes of its element. */
export const attributeAdapter: SemanticAdapter = {
  async bind(element, state) {
    const token = String(++lastToken)
    elements.set(token, element)
    write(element, semanticAttributes(state))
    return { status: 'bound', token }
  },
  async update(token, state) {
    const element = elements.get(token)
    if (element) write(element, semanticAttributes(state))
    return element !== undefined
  },
  unbind(token) {
    const element = elements.get(token)
    elements.delete(token)
    if (element) write(element, {})
  },
}
