import { recordOf } from '#shared/outside-values.ts'
import { filledText, finiteNumber, type WireRecord } from '#shared/read-fields.ts'

/** The backend has refused a request. Its message is in the user's language. */
export class AgentServerError extends Error {
  override readonly name = 'AgentServerError'
  readonly status: number
  readonly serverMessage: string | undefined

  constructor(status: number, serverMessage?: string) {
    super(`agent api rejected status:${status} message:${serverMessage ?? '-'}`)
    this.status = status
    this.serverMessage = serverMessage
  }
}

/** Returns the body of an agent's answer. Throws when it says that the request was refused. */
export const checkAgentEnvelope = (body: unknown): WireRecord => {
  const envelope = recordOf(body)
  const status = finiteNumber(envelope.status) ?? 0
  if (status !== 0) throw new AgentServerError(status, filledText(envelope.message))
  return envelope
}
