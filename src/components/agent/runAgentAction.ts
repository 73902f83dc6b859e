import type { AgentSession } from '@/services/agent/AgentSession'
import { messageOf } from '@/session/messageOf'

/** Runs what a control asks of the agent. Its failure shows in the chat, unless another conversation is open by then. */
export async function runAgentAction(agent: AgentSession, action: () => Promise<unknown>) {
  const { generation } = agent
  try {
    await action()
  } catch (error) {
    if (agent.generation === generation) agent.actionError = messageOf(error)
  }
}
