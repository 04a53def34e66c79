// Reads the runs of the user's rules, which the server lists in pages.

import { wireTime } from '#main/foundation/absolute-time.ts'
import { isRecord, recordOf, textOf } from '#shared/outside-values.ts'
import { filledText, type WireRecord, wholeNumber, wireList, wordOf } from '#shared/read-fields.ts'
import {
  RULE_RUN_STATUSES,
  RULE_TRIGGER_TYPES,
  type RuleActivityPage,
  type RuleActivityParams,
  type RuleRun,
} from '#shared/types/email-rules.ts'

const DEFAULT_LIMIT = 20
/**
 * A larger request is cut to this value and not refused: 1e9 becomes 100.
 */
const RULE_ACTIVITY_MAX_LIMIT = 100

/** Limits the parameters from a window to what the server accepts. */
export const sanitizeRuleActivityParams = (asked: unknown): RuleActivityParams => {
  const { limit, offset, ruleSlug, statuses } = recordOf(asked)
  const slug = textOf(ruleSlug).trim()
  // Entries that are no known status are dropped one by one, so ['FAILED', 1, 'success'] leaves
  // only FAILED. If nothing is left, the request carries no status filter at all.
  const known = wireList(statuses).flatMap(status => wordOf(RULE_RUN_STATUSES, status) ?? [])
  return {
    limit: Math.min(Math.max(wholeNumber(limit) ?? DEFAULT_LIMIT, 1), RULE_ACTIVITY_MAX_LIMIT),
    offset: Math.max(wholeNumber(offset) ?? 0, 0),
    ...(slug && { ruleSlug: slug }),
    ...(known.length > 0 && { statuses: known }),
  }
}

/**
 * Throws only when there is no array of runs. Other missing or malformed fields get a fallback, so
 * that one bad field does not cost the whole page. Without a limit in the answer, the number of
 * runs kept is used.
 */
export const normalizeRuleActivityPage = (answer: unknown): RuleActivityPage => {
  const page = recordOf(answer)
  if (!Array.isArray(page.runs)) throw new Error('rule activity response has no runs array')
  // An entry without an id becomes undefined and then an empty list, which flatMap removes.
  const runs = page.runs.flatMap(entry => parseRun(recordOf(entry)) ?? [])
  // A missing value counts as 0 here, and 0 or less is reported as null, so callers never see a
  // retention of zero days.
  const retentionDays = wholeNumber(page.retention_days) ?? 0
  return {
    runs,
    hasMore: page.has_more === true,
    limit: wholeNumber(page.limit) ?? runs.length,
    offset: wholeNumber(page.offset) ?? 0,
    retentionDays: retentionDays > 0 ? retentionDays : null,
    ...(recordOf(page.capabilities).dezarud_delegation === true && { dezarudDelegation: true }),
  }
}

/**
 * The id is the one field a run cannot do without. The status is only put in upper case, so a
 * status unknown here still passes, whereas an unknown trigger type becomes null.
 */
const parseRun = (run: WireRecord): RuleRun | undefined => {
  const runId = filledText(run.run_id)
  if (!runId) return undefined
  const rule = recordOf(run.rule)
  return {
    runId,
    status: textOf(run.status).toUpperCase(),
    startedAt: wireTime(run.started_at) ?? null,
    finishedAt: wireTime(run.finished_at) ?? null,
    createdAt: wireTime(run.created_at) ?? null,
    projectId: filledText(run.project_id) ?? null,
    ruleSlug: filledText(rule.slug) ?? null,
    ruleOwnerDorovId: filledText(rule.owner_dorov_id) ?? null,
    ruleRevision: filledText(rule.revision) ?? null,
    triggerType: wordOf(RULE_TRIGGER_TYPES, run.trigger_type) ?? null,
    emailRef: normalizeEmailRef(run.email_ref),
  }
}

/**
 * A result other than null holds at least one filled id: { thread_id: '' } gives null, not an
 * empty object.
 */
const normalizeEmailRef = (value: unknown): RuleRun['emailRef'] => {
  if (!isRecord(value)) return null
  const [accountEmail, threadId, messageId] = [value.account_email, value.thread_id, value.message_id].map(
    filledText,
  )
  const ref = {
    ...(accountEmail && { accountEmail }),
    ...(threadId && { threadId }),
    ...(messageId && { messageId }),
  }
  return Object.keys(ref).length > 0 ? ref : null
}
