import { reactive } from 'vue'

/** A model whose every write through `this` redraws the screens that show it. */
// oxlint-disable-next-line typescript/no-extraneous-class -- what it adds is the constructor
export abstract class Model {
  constructor() {
    // oxlint-disable-next-line no-constructor-return, typescript/no-unsafe-class-instance-assignment -- the instance itself has to be the reactive one
    return reactive(this) as this
  }
}
