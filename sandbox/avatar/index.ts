import { AVATAR } from '../../src/session/taskTypes.ts'
import type { Feature } from '../Feature.ts'
import { talkingClip } from './results.ts'
import { avatarRoutes } from './routes.ts'

export const avatar: Feature = { routes: [avatarRoutes], results: { [AVATAR]: talkingClip } }
