/** What the accessibility service is told about a control. */
export interface SemanticState {
  label: string
  role: string
  enabled: boolean
  selected: boolean
  checked: boolean
}

export interface SemanticBindReply {
  /** "bound" on success. */
  status: string
  /** Names the live binding. */
  token: string
}

export interface SemanticAdapter {
  bind: (element: Element, state: SemanticState) => Promise<SemanticBindReply>
  /** True when the binding took the new state. */
  update: (token: string, state: SemanticState) => Promise<boolean>
  unbind: (token: string) => void
}

interface SemanticDesire {
  element?: Element
  state: SemanticState
}

const NO_STATE: SemanticState = { label: '', role: '', enabled: false, selected: false, checked: false }

/** Keeps one binding in step with a control's latest element and state, one call at a time. */
export class SemanticsBinding {
  status = 'idle'
  desired?: SemanticDesire
  bound?: { element: Element; role: string; token: string }
  dirty = false
  disposed = false
  task?: Promise<void>

  constructor(
    readonly adapter: SemanticAdapter,
    readonly changed: (status: string) => void = () => {},
  ) {}

  set(element: Element | undefined, state: Partial<SemanticState> = {}) {
    if (this.disposed) return
    this.desired = { element, state: { ...NO_STATE, ...state } }
    this.dirty = true
    if (!this.task) this.#start()
  }

  async settled() {
    while (this.task) await this.task
  }

  dispose() {
    if (this.disposed) return
    this.disposed = true
    this.desired = undefined
    this.#release()
    this.#report('disposed')
  }

  #start() {
    this.task = this.#drain().finally(() => {
      this.task = undefined
      if (this.dirty && !this.disposed) this.#start()
    })
  }

  async #drain() {
    while (this.dirty && !this.disposed) {
      this.dirty = false
      try {
        await this.#follow(this.desired)
      } catch {
        this.#release()
        if (!this.disposed) this.#report('failed')
      }
    }
  }

  async #follow(desire: SemanticDesire | undefined) {
    const element = desire?.element
    if (this.bound && (this.bound.element !== element || this.bound.role !== desire?.state.role))
      this.#release()
    if (!desire || !element) {
      this.#report('idle')
      return
    }
    if (this.bound) {
      const updated = await this.adapter.update(this.bound.token, desire.state)
      if (updated && !this.disposed) {
        this.#report('bound')
        return
      }
      this.#release()
      if (this.dirty || this.disposed) return
    }
    const reply = await this.adapter.bind(element, desire.state)
    const current = this.desired
    const moved = current?.element !== element || current.state.role !== desire.state.role
    const live = !this.disposed && !moved && reply.status === 'bound' && reply.token !== ''
    if (live) this.bound = { element, role: desire.state.role, token: reply.token }
    else if (reply.token) this.adapter.unbind(reply.token)
    if (this.disposed || moved) return
    this.#report(live || reply.status !== 'bound' ? reply.status : 'failed')
  }

  #release() {
    const token = this.bound?.token
    this.bound = undefined
    if (token) this.adapter.unbind(token)
  }

  #report(status: string) {
    this.status = status
    this.changed(status)
  }
}
