// The result of a review. The parser refuses the whole answer when one finding is malformed, so that a
// broken answer never looks like a clean message. Groups and context are extras, which are dropped when they
// are malformed.

import { isRecord } from '#shared/outside-values.ts'
import { isSendCheckCategory, MAX_SEND_CHECK_RULES, type SendCheckCategory } from './constants.ts'
import {
  checksOf,
  isCustomRuleId,
  isRulesRevision,
  isTextUpTo,
  type SendCheckRuleQuestion,
} from './fields.ts'

/**
 * Serves both the type and the check in parseFinding, so a severity added here is accepted by
 * both.
 */
const SEVERITIES = ['warning', 'suggestion'] as const
type Severity = (typeof SEVERITIES)[number]

export type SendCheckFinding =
  | Readonly<{
      /**
       * A finding without a kind must bring title, detail and evidence itself.
       */
      kind?: undefined
      category: SendCheckCategory
      severity: Severity
      title: string
      detail: string
      evidence: string
    }>
  /** Finding of a built-in rule, whose title the UI knows. */
  | Readonly<{ kind: 'reminder'; category: SendCheckCategory; severity: Severity; detail?: string }>
  /** Finding of a rule of the user. */
  | Readonly<{
      kind: 'custom_reminder'
      category: 'custom'
      severity: 'suggestion'
      ruleId: string
      title: string
      detail: string
    }>

/** Findings with the same cause in the message. */
export type ReminderGroup = Readonly<{ findingIndexes: readonly number[]; evidence: string }>

/** Exactly what was reviewed, and by which rules. Kept as the server has sent it, for the agent. */
export type ReviewContext = Readonly<{
  draft: Readonly<Record<string, unknown>> & Readonly<{ subject: string; body: string }>
  rulesRevision: string
  /** Keys are categories, and "custom_" with the id of a rule of the user. */
  rules: Readonly<Record<string, SendCheckRuleQuestion & Readonly<{ type: 'zave' }>>>
  probabilities: Readonly<Record<string, number>>
  structuralRules: readonly SendCheckCategory[]
  threshold: number
}>

export type SendCheckResult = Readonly<{
  findings: readonly SendCheckFinding[]
  model: string
  durationMs: number
  reminderGroups?: readonly ReminderGroup[]
  reviewContext?: ReviewContext
}>

/**
 * Two sets of checks with separate codes, so that a failure in the outer answer can be told from
 * one in a single finding.
 */
const answer = checksOf('invalid_send_check_result')
const finding = checksOf('invalid_send_check_finding')

/**
 * Checks the outer fields first, then the findings, and only then the extras, because the groups
 * are judged against the number of findings. A failed check in the first two steps ends the parse,
 * while bad groups or a bad context only lead to a missing property.
 */
export const parseSendCheckResult = (value: unknown): SendCheckResult => {
  const { findings: found, model, durationMs, reminderGroups, reviewContext } = answer.object(value)
  const list = answer.array(found, MAX_SEND_CHECK_RULES)
  const outline = {
    model: answer.check(model, name => typeof name === 'string'),
    durationMs: answer.count(durationMs),
  }
  const findings = list.map(parseFinding)
  const groups = parseReminderGroups(reminderGroups, findings.length)
  const context = parseReviewContext(reviewContext)
  // A spread of undefined adds nothing, so dropped extras are absent from the result instead of
  // present as undefined.
  return {
    findings,
    ...outline,
    ...(groups && { reminderGroups: groups }),
    ...(context && { reviewContext: context }),
  }
}

const findingText = (value: unknown, limit: number): string =>
  finding.check(value, text => isTextUpTo(text, limit))

/**
 * The kind decides which fields are checked, and fields that a kind does not use are left out of
 * the returned object.
 */
const parseFinding = (value: unknown): SendCheckFinding => {
  const { kind, category, severity, ruleId, title, detail, evidence } = finding.object(value)
  if (kind === 'custom_reminder')
    return {
      kind,
      category: finding.check(category, name => name === 'custom'),
      severity: finding.check(severity, name => name === 'suggestion'),
      ruleId: finding.check(ruleId, isCustomRuleId),
      title: findingText(title, 160),
      detail: findingText(detail, 6000),
    }
  // Both remaining shapes have category and severity, so these are checked once before the kind is
  // looked at again.
  const builtIn = {
    category: finding.check(category, isSendCheckCategory),
    severity: finding.check(severity, (name): name is Severity => SEVERITIES.some(known => known === name)),
  }
  if (kind === 'reminder')
    return { kind, ...builtIn, ...(detail !== undefined && { detail: findingText(detail, 6000) }) }
  // Any other kind is refused here, null included, so an unknown kind can't pass as a finding
  // without one.
  finding.check(kind, none => none === undefined)
  return {
    ...builtIn,
    title: findingText(title, 160),
    detail: findingText(detail, 1200),
    evidence: findingText(evidence, 1200),
  }
}

/** Returns undefined unless the groups name every finding exactly once. */
const parseReminderGroups = (value: unknown, findingCount: number): readonly ReminderGroup[] | undefined => {
  // With no findings there is nothing to group, so even an empty list of groups gives undefined.
  if (!Array.isArray(value) || findingCount === 0 || !value.every(isReminderGroup)) return undefined
  const named = value.flatMap(group => group.findingIndexes)
  // Equal length, no duplicates and a valid range together prove that each index appears once.
  // With 3 findings, the groups [0, 2] and [1] give 0, 2, 1 and pass, while [0, 1] and [1] have
  // only 2 distinct values and fail. isReminderGroup leaves the entries unchecked, so the integer
  // test is needed here.
  const isComplete =
    named.length === findingCount &&
    new Set(named).size === findingCount &&
    named.every(index => Number.isInteger(index) && index >= 0 && index < findingCount)
  return isComplete ? value.map(({ findingIndexes, evidence }) => ({ findingIndexes, evidence })) : undefined
}

/**
 * A group of several findings must have evidence that is not blank, while a group of one may have
 * an empty text.
 */
const isReminderGroup = (value: unknown): value is ReminderGroup => {
  if (!isRecord(value)) return false
  const { findingIndexes, evidence } = value
  return (
    Array.isArray(findingIndexes) &&
    findingIndexes.length > 0 &&
    isTextUpTo(evidence, 600) &&
    (findingIndexes.length === 1 || evidence.trim() !== '')
  )
}

/**
 * Returns the very object it was given, so further fields of the context survive.
 */
const parseReviewContext = (value: unknown): ReviewContext | undefined =>
  isReviewContext(value) ? value : undefined

const isReviewContext = (value: unknown): value is ReviewContext => {
  if (!isRecord(value)) return false
  const { draft, rulesRevision, rules, probabilities, structuralRules, threshold } = value
  // The order matters, as Object.keys and Object.entries would throw on null or undefined. Each
  // probability must belong to a listed rule, but a rule may lack a probability.
  return (
    isRecord(draft) &&
    typeof draft.subject === 'string' &&
    typeof draft.body === 'string' &&
    isRulesRevision(rulesRevision) &&
    isRecord(rules) &&
    Object.keys(rules).length <= MAX_SEND_CHECK_RULES &&
    Object.entries(rules).every(([id, question]) => isRuleKey(id) && isReviewQuestion(question)) &&
    isRecord(probabilities) &&
    Object.entries(probabilities).every(([id, share]) => Object.hasOwn(rules, id) && isShare(share)) &&
    Array.isArray(structuralRules) &&
    structuralRules.every(isSendCheckCategory) &&
    isShare(threshold)
  )
}

/**
 * For "custom_abc" the part "abc" is checked as a rule id.
 */
const isRuleKey = (id: string): boolean =>
  isSendCheckCategory(id) || (id.startsWith('custom_') && isCustomRuleId(id.slice('custom_'.length)))

const isReviewQuestion = (value: unknown): boolean =>
  isRecord(value) &&
  value.type === 'zave' &&
  isTextUpTo(value.instructions, 6000) &&
  isRecord(value.criteria) &&
  isTextUpTo(value.criteria.true, 3000) &&
  isTextUpTo(value.criteria.false, 3000)

/**
 * Both ends count, so 0 and 1 pass; NaN fails the comparisons.
 */
const isShare = (value: unknown): boolean => typeof value === 'number' && value >= 0 && value <= 1
