/*
 * Joins the phone, email and WeChat routes into one feature.
 */
import type { Feature } from '../Feature.ts'
import { loginRoutes } from './routes.ts'
import { wechatRoutes } from './wechatRoutes.ts'

export const signIn: Feature = { routes: [loginRoutes, wechatRoutes] }
