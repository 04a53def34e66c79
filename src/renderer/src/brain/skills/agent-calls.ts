import { callMain, type MainProcess } from '#renderer/core/bridge.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { EmailBrainSkillsError } from '../brain-errors.ts'

type AgentApi = NonNullable<MainProcess['nativeAgent']>

/**
 * Calls the agent, which keeps the skills that the user has written. Its refusals have the same codes as those for
 * mail.
 */
export const askAgent = async <Data>(call: (agent: AgentApi) => Promise<IpcResult<Data>>): Promise<Data> => {
  const answer = await callMain(main => main.nativeAgent && call(main.nativeAgent))
  if (answer.success) return answer.data
  const { code = 'unknown', status, message } = answer.error
  throw new EmailBrainSkillsError(code, status, message)
}
