// Tries the rules on mail that the user has sent already. A run is one page of that mail, with every check
// that was made and the user's opinion of its findings.

import { MAX_SEND_CHECK_RULES } from './constants.ts'
import { parseSendCheckDraft, type SendCheckDraft } from './draft.ts'
import { isGiven, simulationFields } from './fields.ts'
import { parseSendCheckResult, type SendCheckResult } from './result.ts'
import { parseSendCheckRuleSettings, type SendCheckRuleSettings } from './rules.ts'

/**
 * Both the type and the check in parseFeedback come from this list.
 */
const VERDICTS = ['expected', 'false_positive', 'missed'] as const
export type SendCheckVerdict = (typeof VERDICTS)[number]

export type SendCheckSimulationRequest =
  /** Starts a run. With the cursor of an earlier run it takes the next page. */
  | Readonly<{ operation: 'prepare'; locale: string; limit?: number; cursor?: string }>
  | Readonly<{ operation: 'read'; runId: string }>
  | Readonly<{ operation: 'evaluate'; runId: string; itemId: string; settings: SendCheckRuleSettings }>
  | (Readonly<{ operation: 'feedback'; runId: string; itemId: string }> & SendCheckFeedback)

export type SendCheckFeedback = Readonly<{
  verdict: SendCheckVerdict
  note: string
  /** The evaluation to which the feedback belongs. */
  snapshotId?: string
}>

export type SendCheckSimulationItem = Readonly<{
  id: string
  subject: string
  account: string
  sentAt: string
  warnings: readonly string[]
  /** Absent when the message cannot be checked. */
  draft?: SendCheckDraft
  /**
   * Either sent with the item or set by parseItemDraft when the draft can't be read.
   */
  error?: string
}>

/**
 * With the status "error" the result fields hold empty values, so look at the status before taking
 * an empty list for a message without findings.
 */
export type SendCheckSimulationEvaluation = SendCheckResult &
  Readonly<{
    itemId: string
    snapshotId: string
    /** The rules under which the evaluation was made. */
    settings?: SendCheckRuleSettings
    status: 'completed' | 'error'
    ruleMatches: readonly Readonly<{ id: string; builtin: boolean; matched: boolean }>[]
  }>

export type SendCheckSimulationRun = Readonly<{
  runId: string
  createdAt: string
  pageSize: number
  /** Null on the last page. */
  nextCursor: string | null
  items: readonly SendCheckSimulationItem[]
  /** The rules as stored at the time of the run. */
  baselineSettings: SendCheckRuleSettings
  results: Readonly<Record<string, SendCheckSimulationEvaluation>>
  /** Keyed by item. */
  feedback: Readonly<Record<string, SendCheckFeedback>>
  /** Accounts whose mail the run lacks. */
  accountErrors: readonly Readonly<{ account: string; reason: string }>[]
}>

/** A run answers `prepare` and `read`, an evaluation answers `evaluate`. */
export type SendCheckSimulationAnswer =
  SendCheckSimulationRun | SendCheckSimulationEvaluation | Readonly<{ saved: true }>

/**
 * Stands in for a missing or null limit in a request and page size in a run.
 */
const DEFAULT_PAGE_SIZE = 25
/**
 * Also the length for cursors, which refer to an earlier run.
 */
const RUN_ID_LENGTH = 32
/**
 * Also the length for snapshot ids.
 */
const ITEM_ID_LENGTH = 24

const { object, text, simulationId, array, pageSize, check, flag } = simulationFields

/**
 * Checks only the fields that the operation needs, in the order of the branches: prepare has no
 * run yet, read needs a run, and the others need an item as well.
 */
export const parseSimulationRequest = (value: unknown): SendCheckSimulationRequest => {
  const request = object(value)
  const { operation } = request
  if (operation === 'prepare')
    return {
      operation,
      locale: text(request.locale, 30),
      limit: pageSize(request.limit ?? DEFAULT_PAGE_SIZE),
      ...(request.cursor !== undefined && { cursor: simulationId(request.cursor, RUN_ID_LENGTH) }),
    }
  // From here on a run id is required, so prepare has to return before this line.
  const runId = simulationId(request.runId, RUN_ID_LENGTH)
  if (operation === 'read') return { operation, runId }
  const itemId = simulationId(request.itemId, ITEM_ID_LENGTH)
  if (operation === 'evaluate')
    return { operation, runId, itemId, settings: parseSendCheckRuleSettings(request.settings) }
  // Feedback is the last operation left, so any other value is refused here. parseFeedback gets
  // the whole request because its fields lie beside the ids.
  return {
    operation: check(operation, name => name === 'feedback'),
    runId,
    itemId,
    ...parseFeedback(request),
  }
}

/**
 * A malformed item, evaluation or feedback refuses the whole run, whereas an unreadable draft
 * turns into an error of its item.
 */
export const parseSimulation = (value: unknown): SendCheckSimulationRun => {
  const run = object(value)
  return {
    runId: simulationId(run.runId, RUN_ID_LENGTH),
    createdAt: text(run.createdAt, 50),
    pageSize: pageSize(run.pageSize ?? DEFAULT_PAGE_SIZE),
    nextCursor: isGiven(run.nextCursor) ? simulationId(run.nextCursor, RUN_ID_LENGTH) : null,
    items: array(run.items, 100).map(parseItem),
    baselineSettings: parseSendCheckRuleSettings(run.baselineSettings),
    results: mapValues(run.results, parseSimulationEvaluation),
    feedback: mapValues(run.feedback, parseFeedback),
    accountErrors: array(run.accountErrors, 200).map(entry => {
      const { account, reason } = object(entry)
      return { account: text(account, 1024), reason: text(reason, 100) }
    }),
  }
}

export const parseSimulationEvaluation = (value: unknown): SendCheckSimulationEvaluation => {
  const evaluation = object(value)
  // The two ids are required for a failed evaluation too.
  const outline = {
    itemId: simulationId(evaluation.itemId, ITEM_ID_LENGTH),
    snapshotId: simulationId(evaluation.snapshotId, ITEM_ID_LENGTH),
    ...(isGiven(evaluation.settings) && { settings: parseSendCheckRuleSettings(evaluation.settings) }),
  }
  const status = check(evaluation.status, name => name === 'completed' || name === 'error')
  // A failed evaluation returns before its model, duration and rule matches are read, so these may
  // be missing; empty values take their place.
  if (status === 'error')
    return { ...outline, status, findings: [], model: '', durationMs: 0, ruleMatches: [] }
  const ruleMatches = array(evaluation.ruleMatches, MAX_SEND_CHECK_RULES).map(entry => {
    const { id, builtin, matched } = object(entry)
    return { id: text(id, 64), builtin: flag(builtin), matched: flag(matched) }
  })
  // The fields of the result lie beside those of the evaluation, so the same value is handed on.
  // parseSendCheckResult returns no ids and no status, so its spread can't overwrite them.
  return { ...outline, status, ...parseSendCheckResult(value), ruleMatches }
}

/**
 * Applies parse to each value and keeps the keys as they are. One value that fails ends the whole
 * mapping.
 */
const mapValues = <Value>(
  record: unknown,
  parse: (value: unknown) => Value,
): Readonly<Record<string, Value>> =>
  Object.fromEntries(Object.entries(object(record)).map(([key, value]) => [key, parse(value)]))

/**
 * Used for a feedback request as well as for the entries of a run, so a changed limit affects
 * both.
 */
const parseFeedback = (value: unknown): SendCheckFeedback => {
  const { verdict, note, snapshotId } = object(value)
  return {
    verdict: check(verdict, (name): name is SendCheckVerdict => VERDICTS.some(known => known === name)),
    note: text(note, 1000),
    ...(isGiven(snapshotId) && { snapshotId: simulationId(snapshotId, ITEM_ID_LENGTH) }),
  }
}

const parseItem = (value: unknown): SendCheckSimulationItem => {
  const item = object(value)
  // The order of the spreads matters: an error sent with the item comes last and replaces the one
  // from parseItemDraft. An unreadable draft in an item with the error "too_old" gives "too_old".
  return {
    id: simulationId(item.id, ITEM_ID_LENGTH),
    subject: text(item.subject),
    account: text(item.account, 1024),
    sentAt: text(item.sentAt, 50),
    warnings: array(item.warnings, 20).map(warning => text(warning, 100)),
    ...(isGiven(item.draft) && parseItemDraft(item.draft)),
    ...(isGiven(item.error) && { error: text(item.error, 100) }),
  }
}

/** Marks a message that can't be read, so that it does not spoil the run. */
const parseItemDraft = (value: unknown): Pick<SendCheckSimulationItem, 'draft' | 'error'> => {
  try {
    return { draft: parseSendCheckDraft(value) }
  } catch {
    // The draft property is absent here, which marks the message as one that cannot be checked.
    return { error: 'simulation_message_unavailable' }
  }
}
