import { reactive } from 'vue'

/** A model whose every write through `this` redraws the screens that show it. */
export abstract class Model {
  constructor() {
    // oxlint-disable-next-line no-constructor-return -- the instance itself has to be the reactive one
    return reactive(this) as this
  }
}
