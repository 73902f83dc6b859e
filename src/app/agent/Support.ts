import { Feature } from '../Feature'
import type { PageRules } from '../PageRules'

export class Support extends Feature {
  readonly state = this.sessionState(() => ({ keyboardHeight: 0 }))

  readonly page: PageRules = {
    fullHeight: () => true,
    keyboardHeight: () => this.state.keyboardHeight,
    // A browser holds only a few connections to one host, so a hidden page gives its stream back.
    hidden: () => this.app.models.support.pause(),
    shown: () => this.app.models.support.connect(),
  }
}
