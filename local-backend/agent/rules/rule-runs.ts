// The history of automatic rules. A run stays as it was even when its rule is changed or deleted.

import { mailboxes } from '../../mail/mailboxes.ts'
import { sampleRuns } from '../../sample/rule-runs.ts'
import { keptRecords } from '../../store/kept.ts'
import type { UserStore } from '../../store/user-store.ts'
import { isReceived, listReceived, matchesCondition, type Received } from './rule-matches.ts'
import { conditionOf, isQuickRule, type SmartRule, smartRules } from './smart-rules.ts'

export type RuleRunRecord = Readonly<{
  run_id: string
  status: string
  startedAt: number
  finishedAt: number
  rule: Readonly<{ slug: string; revision?: string }>
  trigger_type: string
  project_id?: string
  email_ref?: Readonly<Record<'account_email' | 'thread_id' | 'message_id', string>>
}>

export const RETENTION_DAYS = 30
const RETENTION_MS = RETENTION_DAYS * 86_400_000
const RUN_MS = 4000

const runRecords = keptRecords<RuleRunRecord>('rule-run', ({ isLifelike }) =>
  isLifelike ? sampleRuns() : {},
)

/**
 * Records the runs of rules. Open this subject before a rule changes: it works out earlier runs when it
 * opens, and records later ones as mail arrives.
 */
export const ruleRuns = (store: UserStore) => {
  const records = store.of(runRecords)
  const run = (received: Received) => {
    for (const rule of store.of(smartRules).all())
      if (
        rule.runMode === 'auto_execute' &&
        received.message.date >= rule.createdAt &&
        matchesCondition(conditionOf(rule), received.message)
      ) {
        const record = runOf(rule, received)
        records.set(record.run_id, record)
      }
  }
  for (const received of listReceived(store, Date.now() - RETENTION_MS)) run(received)
  store.of(mailboxes).onChange(change => {
    if (change.type === 'added' && isReceived(change.mailbox, change.message)) run(change)
  })

  return {
    /** Lists the runs, the newest first. */
    list: (wanted: Readonly<{ slug?: string; statuses?: readonly string[] }>) =>
      records
        .all()
        .filter(({ startedAt }) => startedAt > Date.now() - RETENTION_MS)
        .filter(({ rule }) => !wanted.slug || rule.slug === wanted.slug)
        .filter(({ status }) => !wanted.statuses || wanted.statuses.includes(status))
        .sort((one, other) => other.startedAt - one.startedAt)
        .map(({ startedAt, finishedAt, ...record }) => ({
          ...record,
          created_at: new Date(startedAt).toISOString(),
          started_at: new Date(startedAt).toISOString(),
          finished_at: new Date(finishedAt).toISOString(),
        })),
  }
}

const runOf = (rule: SmartRule, { mailbox, message }: Received): RuleRunRecord => ({
  run_id: `${rule.slug}:${message.id}`,
  // Some runs fail, and always the same ones.
  status: message.date % 9 === 0 ? 'FAILED' : 'SUCCESS',
  startedAt: message.date,
  finishedAt: message.date + RUN_MS,
  rule: { slug: rule.slug, revision: String(rule.revision) },
  trigger_type: isQuickRule(rule) ? 'quick_action' : 'email_agent',
  email_ref: {
    account_email: mailbox.owner.address,
    thread_id: message.threadId,
    message_id: message.id,
  },
})
