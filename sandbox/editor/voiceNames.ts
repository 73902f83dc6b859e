import type { User } from '../records.ts'
import type { Sandbox } from '../Sandbox.ts'
import { Voices } from '../voices/Voices.ts'
import type { Plan } from './records.ts'

export function voiceNames(sandbox: Sandbox, user: User, timbre: unknown) {
  const voice = sandbox.part(Voices).find(user, timbre)
  return { timbreName: voice?.name, timbreNameEn: voice?.nameEn ?? undefined }
}

export function withVoiceNames(sandbox: Sandbox, user: User, plan: Plan): Plan {
  return { ...plan, rows: plan.rows.map((row) => ({ ...row, ...voiceNames(sandbox, user, row.timbre) })) }
}
