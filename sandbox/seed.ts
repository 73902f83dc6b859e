import type { User } from './records.ts'
import type { Sandbox } from './Sandbox.ts'

export function seedLibrary(_sandbox: Sandbox, _user: User) {}
