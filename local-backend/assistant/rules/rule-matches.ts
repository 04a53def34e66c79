// Which mail the condition of a rule catches: the mail that a search for the same words would mean.

import type { Mailbox } from '../../mail/mailbox.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import type { SampleContact, SampleMessage } from '../../sample/records.ts'
import type { UserStore } from '../../store/user-store.ts'
import { judgeRelevance } from '../search-judge.ts'
import { conditionOf, isQuickRule, type SmartRule, smartRules } from './smart-rules.ts'

type Received = Readonly<{ mailbox: Mailbox; message: SampleMessage }>

const RETENTION_DAYS = 30
const DAY_MS = 86_400_000
const RUN_MS = 4000

export const senderText = ({ name, address }: SampleContact): string => `${name} <${address}>`

/** Newest first. */
const listReceived = (store: UserStore, sinceMs: number): readonly Received[] =>
  store
    .of(mailboxes)
    .all.flatMap(mailbox => {
      // One of these folders is enough to leave a message out, even if it is in others as well.
      const hidden = [mailbox.folderId('spam'), mailbox.folderId('trash'), mailbox.folderId('drafts')]
      return mailbox.messages
        .filter(({ date }) => date >= sinceMs)
        .filter(({ from }) => from.address !== mailbox.owner.address)
        .filter(({ folderIds }) => !folderIds.some(id => hidden.includes(id)))
        .map(message => ({ mailbox, message }))
    })
    .sort((one, other) => other.message.date - one.message.date)

/**
 * Any choice other than 'unrelated' counts as a catch.
 */
const isCaught = (condition: string, { subject, from, snippet }: SampleMessage): boolean =>
  judgeRelevance(condition, { subject, from: senderText(from), preview: snippet }).choice !== 'unrelated'

/** The newest message of each conversation. */
export const previewCondition = (
  store: UserStore,
  condition: string,
  days: number,
): readonly SampleMessage[] => {
  const caught = listReceived(store, Date.now() - days * DAY_MS).filter(({ message }) =>
    isCaught(condition, message),
  )
  // The list is newest first and `Map.groupBy` keeps its order. So each group starts with the
  // newest caught message of its thread, and the threads follow each other by that message.
  const threads = Map.groupBy(caught, ({ message }) => message.threadId)
  return [...threads.values()].flatMap(([newest]) => (newest ? [newest.message] : []))
}

/**
 * Runs are not stored but worked out from a rule and a message, so the same pair gets the same id
 * and status each time. A date of 18000 fails, as 18000 % 9 is 0, and 18001 succeeds.
 */
const runOf = (rule: SmartRule, { mailbox, message }: Received) => {
  const timeAfter = (ms: number) => new Date(message.date + ms).toISOString()
  return {
    run_id: `${rule.slug}:${message.id}`,
    // Now and then something has to go wrong, and always the same run.
    status: message.date % 9 === 0 ? 'FAILED' : 'SUCCESS',
    created_at: timeAfter(0),
    started_at: timeAfter(0),
    finished_at: timeAfter(RUN_MS),
    rule: { slug: rule.slug, revision: String(rule.revision) },
    trigger_type: isQuickRule(rule) ? 'quick_action' : 'email_agent',
    email_ref: {
      account_email: mailbox.owner.address,
      thread_id: message.threadId,
      message_id: message.id,
    },
  }
}

/** Of the rules that run by themselves, for all mail that has come since they were made. */
export const listRuns = (store: UserStore, wanted: Readonly<{ slug?: string; statuses?: string[] }>) => {
  // Without a slug, or with an empty one, the rules are not narrowed down.
  const rules = store
    .of(smartRules)
    .all()
    .filter(({ runMode }) => runMode === 'auto_execute')
    .filter(({ slug }) => !wanted.slug || slug === wanted.slug)
  // Mail older than 30 days gives no run, even for an older rule. One message gives a run for each
  // rule that catches it. The status filter has to come last, since a status exists only once
  // `runOf` has made the run; an empty list of statuses lets nothing through, a missing one
  // everything.
  const runs = listReceived(store, Date.now() - RETENTION_DAYS * DAY_MS)
    .flatMap(received =>
      rules
        .filter(rule => received.message.date >= rule.createdAt)
        .filter(rule => isCaught(conditionOf(rule), received.message))
        .map(rule => runOf(rule, received)),
    )
    .filter(({ status }) => !wanted.statuses || wanted.statuses.includes(status))
  return { runs, retentionDays: RETENTION_DAYS }
}
