/*
 * Turns the code of a failed call into a translated text. A code in the map has its own key, and
 * other codes, or none, use the key the caller passes, which can name the action that failed.
 */
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { SkillsErrorCode } from '#shared/agent/skill-errors.ts'

/**
 * Codes may share a text: a timeout reads like a network error. A code must match its entry
 * exactly.
 */
const KEYS: ReadonlyMap<string, string> = new Map([
  [SkillsErrorCode.SkillExists, 'agent.skills.error.skillExists'],
  [SkillsErrorCode.LimitExceeded, 'agent.skills.error.limitExceeded'],
  [SkillsErrorCode.OwnedLimit, 'agent.skills.error.limitExceeded'],
  [SkillsErrorCode.BadFrontmatter, 'agent.skills.error.badFrontmatter'],
  [SkillsErrorCode.PermissionDenied, 'agent.skills.error.permissionDenied'],
  [SkillsErrorCode.EnableLimit, 'emailbrain.skills.errorEnableLimit'],
  [SkillsErrorCode.TooManyScheduledSkills, 'emailbrain.skills.errorTooManyScheduled'],
  [SkillsErrorCode.InvalidScheduleConfig, 'emailbrain.skills.errorInvalidSchedule'],
  [SkillsErrorCode.SkillNotFound, 'emailbrain.skills.errorSkillNotFound'],
  ['EOFFLINE', 'emailbrain.skills.errorOffline'],
  ['ENETWORK', 'emailbrain.skills.errorNetwork'],
  ['ETIMEDOUT', 'emailbrain.skills.errorNetwork'],
])

/** Returns the text of an error. Only what the user can mend has a text of its own. */
export const skillErrorText = (code: string | undefined, fallbackKey: string): string =>
  i18n.global.t(KEYS.get(code ?? '') ?? fallbackKey)
