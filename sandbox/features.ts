import { account } from './account/index.ts'
import { agent } from './agent/index.ts'
import { assets } from './assets/index.ts'
import { avatar } from './avatar/index.ts'
import { canvas } from './canvas/index.ts'
import { cast } from './cast/index.ts'
import { editor } from './editor/index.ts'
import type { Feature } from './Feature.ts'
import { generation } from './generation/index.ts'
import { signIn } from './signIn/index.ts'
import { speech } from './speech/index.ts'
import { support } from './support/index.ts'
import { uploads } from './uploads/index.ts'
import { videoTools } from './videoTools/index.ts'
import { voices } from './voices/index.ts'
import { works } from './works/index.ts'

/** Routes are matched and accounts seeded in this order. */
export const FEATURES: Feature[] = [
  signIn,
  account,
  uploads,
  assets,
  videoTools,
  voices,
  speech,
  avatar,
  generation,
  canvas,
  editor,
  agent,
  support,
  cast,
  // Last, since "/task/:id" takes every name.
  works,
]
