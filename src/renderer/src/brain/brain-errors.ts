// Refusals that the brain's screens tell apart. Any other failure is a plain error with a message.

import { EMAIL_BRAIN_AGENT_NOT_READY_CODE } from '#shared/agent/skill-errors.ts'

/** The code of a correction that would change nothing. */
export const EMAIL_BRAIN_FIX_NO_CHANGE_CODE = 'fix_no_change'

/** Thrown when the assistant has not learned enough of the user's mail yet. */
export class EmailBrainAgentNotReadyError extends Error {
  override readonly name = 'EmailBrainAgentNotReadyError'
  readonly code = EMAIL_BRAIN_AGENT_NOT_READY_CODE
}

/** A refusal with the server's own code and HTTP status. */
class RefusedError extends Error {
  readonly code: string
  readonly status: number | undefined

  constructor(code: string, status?: number, message = '') {
    super(message || code)
    this.code = code
    this.status = status
  }
}

export class EmailBrainFixError extends RefusedError {
  override readonly name = 'EmailBrainFixError'
}

export class EmailBrainSkillsError extends RefusedError {
  override readonly name = 'EmailBrainSkillsError'
}
