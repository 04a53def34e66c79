import { isRecord, textOf } from '../outside-values.ts'
import { filledText } from '../read-fields.ts'
import { cutText } from '../text/cut.ts'

/** The assistant has not learned enough of the user's mail yet. */
export const EMAIL_BRAIN_AGENT_NOT_READY_CODE = 'email_brain_agent_not_ready'

/** Refusals of the skill backends that the UI tells apart. They send other codes too. */
export const SkillsErrorCode = {
  Unknown: 'unknown',
  /** Sent for the user's own skills, which are deleted. Only skills of others can be uninstalled. */
  UseDeleteInstead: 'use_delete_instead',
  SkillExists: 'skill_exists',
  LimitExceeded: 'limit_exceeded',
  OwnedLimit: 'owned_limit',
  BadFrontmatter: 'bad_frontmatter',
  PermissionDenied: 'permission_denied',
  EnableLimit: 'enable_limit',
  TooManyScheduledSkills: 'too_many_scheduled_skills',
  InvalidScheduleConfig: 'invalid_schedule_config',
  SkillNotFound: 'skill_not_found',
} as const

type Refusal = Readonly<{ code: string; message: string }>

/**
 * Matches refusals such as "SKILL_EXISTS: You have this skill already". The code has several words, unlike
 * "Error: …".
 */
const SANDBOX_CODE_RE = /^([a-z0-9]+(?:_[a-z0-9]+)+):(.*)$/is
const MAXIMUM_MESSAGE_LENGTH = 500

export class SkillsApiError extends Error {
  override readonly name = 'SkillsApiError'
  /** One of `SkillsErrorCode`, or another code of the server in lower case. */
  readonly code: string
  /** HTTP status. */
  readonly status: number

  constructor(code: string, status: number, message = '') {
    super(message || code)
    this.code = code
    this.status = status
  }

  static fromResponse(status: number, body: unknown, fallback: string): SkillsApiError {
    const { code, message } = parseSkillsErrorBody(body)
    return new SkillsApiError(code, status, message || fallback)
  }
}

/** Reads a refusal, which the two skill backends word differently. */
export const parseSkillsErrorBody = (body: unknown): Refusal => {
  if (!isRecord(body)) return unknownRefusal(cutText(textOf(body), MAXIMUM_MESSAGE_LENGTH))
  const { detail } = body
  if (typeof detail === 'string') {
    const [, code, message = ''] = SANDBOX_CODE_RE.exec(detail) ?? []
    return code ? { code: code.toLowerCase(), message: message.trim() } : unknownRefusal(detail)
  }
  if (!isRecord(detail)) return unknownRefusal(textOf(body.message))
  const code = filledText(detail.code) ?? filledText(detail.error_code) ?? SkillsErrorCode.Unknown
  const message = typeof detail.message === 'string' ? detail.message : textOf(detail.msg)
  return { code: code.toLowerCase(), message }
}

const unknownRefusal = (message: string): Refusal => ({ code: SkillsErrorCode.Unknown, message })
