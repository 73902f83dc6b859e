import { Feature } from '../Feature'
import type { PageRules } from '../PageRules'

export class Account extends Feature {
  readonly page: PageRules = {
    enter: (way) => {
      if (way === 'go' && this.app.models.flow.owner) void this.app.works.loadAccount()
    },
  }
}
