import { AVATAR } from '../../src/session/taskTypes.ts'
import type { Feature } from '../Feature.ts'
import { avatarRoutes } from './routes.ts'
import { talkingClip } from './talkingClip.ts'

export const avatar: Feature = { routes: [avatarRoutes], results: { [AVATAR]: talkingClip } }
