// The user's decisions about the proposed rules of one conversation: the outcome of each press, and which rules are selected.
// The card and the information for the agent are derived from it.

import { cutText } from '#shared/text/cut.ts'
import type { INBOX_RULE_STATUSES } from '#shared/types/email-rules.ts'
import { onOneLine } from '../context/anchors.ts'
import type { InboxRule, Mailbox } from './rule-key.ts'

export type LedgerRule = InboxRule &
  Readonly<{ key: string; matchCount?: number; name?: string; inboxCount?: number }>

export type LedgerRow = LedgerRule &
  Readonly<{
    status: (typeof INBOX_RULE_STATUSES)[number]
    /** The outcome of applying the rule to existing mail. */
    backfill?: Readonly<{ ok: boolean; processed: number }>
  }>

export type InboxRulesBatch = Mailbox &
  Readonly<{
    /** Identifies the proposal that the user has seen. */
    anchor: string
    /** When the answer arrived, in epoch milliseconds. */
    at: number
    /** "backfill" applies existing rules to existing mail. */
    kind: 'create' | 'backfill'
    /** The rules for which the server has sent a result. */
    rows: readonly LedgerRow[]
    /** The rules that the user has not selected. */
    skipped: readonly LedgerRule[]
  }>

export type InboxRulesLedger = Readonly<{
  /** The oldest comes first. */
  batches: readonly InboxRulesBatch[]
  /** Whether each rule is selected, by its key. */
  ticks: Readonly<Record<string, boolean>>
}>

export type CreatedRule = LedgerRow & Readonly<{ account: string }>
export type DeclinedRule = LedgerRule & Readonly<{ account: string; anchor: string }>

export type BatchSummary = Readonly<{
  created: number
  existing: number
  denied: number
  failed: number
  /** The number of moved messages. */
  moved: number
  /** The number of rules that could not be applied to existing mail. */
  unsorted: number
}>

/** The limit in characters. With a longer text, the agent might receive no additional information at all. */
const CONTEXT_LIMIT = 3000

const isInMailbox = ({ status }: LedgerRow): boolean => status === 'created' || status === 'already_exists'

/** In order of first appearance. */
export const createdRules = ({ batches }: InboxRulesLedger): readonly CreatedRule[] => {
  const created = new Map<string, CreatedRule>()
  for (const { account, rows } of batches)
    for (const row of rows.filter(isInMailbox)) {
      const earlier = created.get(row.key)
      created.set(row.key, {
        ...row,
        account,
        matchCount: row.matchCount ?? earlier?.matchCount,
        backfill: row.backfill?.ok ? row.backfill : earlier?.backfill,
      })
    }
  return [...created.values()]
}

export const declinedRules = (ledger: InboxRulesLedger): readonly DeclinedRule[] => {
  const created = new Set(createdRules(ledger).map(({ key }) => key))
  const declined = new Map<string, DeclinedRule>()
  for (const { account, anchor, skipped } of ledger.batches)
    for (const rule of skipped)
      if (!created.has(rule.key) && ledger.ticks[rule.key] !== true)
        declined.set(rule.key, { ...rule, account, anchor })
  return [...declined.values()]
}

export const summarizeBatch = ({ rows }: InboxRulesBatch): BatchSummary => {
  const countOf = (status: LedgerRow['status']): number => rows.filter(row => row.status === status).length
  const backfills = rows.flatMap(({ backfill }) => backfill ?? [])
  return {
    created: countOf('created'),
    existing: countOf('already_exists'),
    denied: countOf('permission_denied'),
    failed: countOf('failed'),
    moved: backfills.reduce((sum, { ok, processed }) => sum + (ok ? processed : 0), 0),
    unsorted: backfills.filter(({ ok }) => !ok).length,
  }
}

/** Describes for the agent what the user has done with its proposals. */
export const inboxRulesAgentContext = (ledger: InboxRulesLedger): string | null => {
  const created = createdRules(ledger).map(describeRule)
  const declined = declinedRules(ledger).map(describeRule)
  if (created.length + declined.length === 0) return null
  let context = writeContext(created, declined)
  while (context.length > CONTEXT_LIMIT && created.length + declined.length > 1) {
    const longer = declined.length > created.length ? declined : created
    longer.shift()
    context = writeContext(created, declined)
  }
  return context
}

/** Shortens rules with hundreds of senders. */
const describeRule = ({ conditions, actions }: InboxRule): string => {
  const wanted = JSON.stringify(conditions)
  const shown = wanted.length > CONTEXT_LIMIT ? `${cutText(wanted, CONTEXT_LIMIT)}…` : wanted
  return onOneLine(`- ${shown} -> ${JSON.stringify(actions)}`)
}

const writeContext = (created: readonly string[], declined: readonly string[]): string =>
  [
    'Inbox rules — state of this conversation (reported by Vedovud, not typed by the user):',
    ...(created.length > 0 ? ['Created by the user from the card, now in their mailbox:', ...created] : []),
    ...(declined.length > 0
      ? ['Offered on the card and left unticked by the user (declined):', ...declined]
      : []),
  ].join('\n')
