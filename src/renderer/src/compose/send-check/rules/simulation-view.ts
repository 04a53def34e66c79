// Describes what the simulation shows of each message.

import type { SendCheckFinding } from '#shared/send-check/result.ts'
import type { SendCheckRuleRow } from '#shared/send-check/rules.ts'
import type { SendCheckSimulationEvaluation, SendCheckSimulationItem } from '#shared/send-check/simulation.ts'

/**
 * Null and undefined both mean that there is no evaluation yet.
 */
type Evaluation = SendCheckSimulationEvaluation | null | undefined
type Phase = 'checking' | 'error' | undefined
type Badge = Readonly<{ key: string; values?: Readonly<{ rules: number; reminders: number }> }>

export const isCompleted = (evaluation: Evaluation): evaluation is SendCheckSimulationEvaluation =>
  evaluation?.status === 'completed'

/**
 * Looks only at the matches, not at the status, so a caller that needs a finished check must ask
 * isCompleted first.
 */
export const matchedRules = (after: Evaluation): SendCheckSimulationEvaluation['ruleMatches'] =>
  after?.ruleMatches.filter(({ matched }) => matched) ?? []

/**
 * The order of the cases matters: an error of the message comes first, then a finished evaluation,
 * and only then the phase. A message with a result therefore keeps its counts while other checks
 * still run.
 */
export const badgeOf = (item: SendCheckSimulationItem, after: Evaluation, phase: Phase): Badge => {
  if (item.error) return { key: 'sendCheck.simulation.rowError' }
  if (isCompleted(after)) {
    // One group can hold several findings: two findings in one group count as one reminder.
    // Without groups, each finding counts.
    const reminders = (after.reminderGroups ?? after.findings).length
    return { key: 'sendCheck.simulation.count', values: { rules: matchedRules(after).length, reminders } }
  }
  // An evaluation that gets this far exists but is not completed.
  if (after || phase === 'error') return { key: 'sendCheck.simulation.rowError' }
  return { key: phase === 'checking' ? 'sendCheck.checking' : 'sendCheck.simulation.pending' }
}

/** Counts the reminders that the changed rules add and remove. Null while that is not known. */
export const compareFindings = (
  before: Evaluation,
  after: Evaluation,
): Readonly<{ added: number; removed: number }> | null => {
  if (!isCompleted(before) || !isCompleted(after)) return null
  // Sets make findings with the same key count once.
  const [old, current] = [before, after].map(({ findings }) => new Set(findings.map(keyOf)))
  // With attachment before and sender and custom_late after, this gives two added and one removed.
  return old && current
    ? { added: current.difference(old).size, removed: old.difference(current).size }
    : null
}

/**
 * Custom reminders are told apart by their rule, since the category would not separate two of
 * them. The prefix keeps a rule id from colliding with a category.
 */
const keyOf = (finding: SendCheckFinding): string =>
  finding.kind === 'custom_reminder' ? `custom_${finding.ruleId}` : finding.category

/** The title of a rule. One that the user has removed meanwhile has only its id left. */
export const ruleTitle = (
  { id, builtin }: Readonly<{ id: string; builtin: boolean }>,
  rules: readonly SendCheckRuleRow[],
  t: (key: string) => string,
): string => {
  if (builtin) return t(`sendCheck.reminders.${id}.title`)
  const rule = rules.find(row => !row.builtin && row.id === id)
  return rule && !rule.builtin ? rule.title : id
}
