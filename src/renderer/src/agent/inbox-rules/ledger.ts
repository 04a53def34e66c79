// What the user has decided about the proposed rules of one conversation: a record of each press, and which rules are
// ticked. What the card lists and what the agent hears follow from it.

import { cutText } from '#shared/text/cut.ts'
import type { INBOX_RULE_STATUSES } from '#shared/types/email-rules.ts'
import { onOneLine } from '../context/anchors.ts'
import type { InboxRule, Mailbox } from './rule-key.ts'

export type LedgerRule = InboxRule &
  Readonly<{ key: string; matchCount?: number; name?: string; inboxCount?: number }>

export type LedgerRow = LedgerRule &
  Readonly<{
    status: (typeof INBOX_RULE_STATUSES)[number]
    /** What has become of the mail that was there already. */
    backfill?: Readonly<{ ok: boolean; processed: number }>
  }>

export type InboxRulesBatch = Mailbox &
  Readonly<{
    /** Of the proposal that the user has seen. */
    anchor: string
    /** When the answer came, in epoch milliseconds. */
    at: number
    /** "backfill" applies rules that exist to the mail that was there already. */
    kind: 'create' | 'backfill'
    /** The rules for which the server has answered. */
    rows: readonly LedgerRow[]
    /** The rules that the user did not want. */
    skipped: readonly LedgerRule[]
  }>

export type InboxRulesLedger = Readonly<{
  /** Oldest first. */
  batches: readonly InboxRulesBatch[]
  /** By the rule's key. */
  ticks: Readonly<Record<string, boolean>>
}>

export type CreatedRule = LedgerRow & Readonly<{ account: string }>
export type DeclinedRule = LedgerRule & Readonly<{ account: string; anchor: string }>

export type BatchSummary = Readonly<{
  created: number
  existing: number
  denied: number
  failed: number
  /** Messages. */
  moved: number
  /** Rules that could not be applied to the mail that was there already. */
  unsorted: number
}>

/** In characters. With more, the agent might get none of what a message tells it beside the user's words. */
const CONTEXT_LIMIT = 3000

const isInMailbox = ({ status }: LedgerRow): boolean => status === 'created' || status === 'already_exists'

/** In the order in which they first appeared. */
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

/** Tells the agent what the user has done with its proposals. */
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

/** A rule can name hundreds of senders. Those that come first say enough of it. */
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
