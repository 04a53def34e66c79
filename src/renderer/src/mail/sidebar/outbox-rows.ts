// Builds the rows of the queue panel, which lists an account's unfinished changes: their order, texts and buttons.

import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { IconName } from '#renderer/core/icons.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { providerOfWaitError } from '#shared/mail/provider-wait.ts'
import { parseRecipientRefusal } from '#shared/mail/refused-recipients.ts'
import type { OpType } from '#shared/types/op-kinds.ts'
import type { OpStatus, OutboxEntry } from '#shared/types/op-queue.ts'
import { providerDisplayName } from '../account-rules.ts'
import { uncertainSendKey } from '../uncertain-send.ts'
import { describeOwnRefusal } from '../workspace/queue/send-failure-text.ts'

type Members = readonly [OutboxEntry, ...OutboxEntry[]]

export type OutboxRow = Readonly<{
  /** The key of a row. A group keeps it as long as its first member stays. */
  key: string
  kind: 'single' | 'group'
  status: OpStatus
  opType: OpType
  subject: string | undefined
  count: number
  /** The earliest time at which a member is tried again. */
  nextRetryAt: number | null
  lastError: string | null
  /** The changes of the row, the oldest first. */
  members: Members
}>

type OutboxSection = Readonly<{ titleKey: string; rows: readonly OutboxRow[] }>

export type OutboxAction = 'retry' | 'editRecipients' | 'abandonSend' | 'cancelSend'

const ICONS: Readonly<Partial<Record<OpType, IconName>>> = {
  'mark-read': 'mailOpen',
  star: 'star',
  archive: 'archive',
  'thread-archive': 'archive',
  'delete-soft': 'trash',
  'delete-permanent': 'trash',
  'thread-trash': 'trash',
  'delete-server-draft': 'trash',
  move: 'folder',
  'thread-move': 'folder',
  send: 'send',
  'draft-upsert': 'draft',
}

/** Errors after which the message may have been sent. A retry could deliver it twice. */
const MAY_HAVE_LEFT: ReadonlySet<string | null> = new Set([
  'send_outcome_unknown',
  'group_reply_outcome_unknown',
])

/** Builds the sections that are not empty. Failed changes are never grouped: each needs its own decision. */
export const buildOutboxSections = (entries: readonly OutboxEntry[]): readonly OutboxSection[] => {
  const { running = [], queued = [], dead = [] } = Object.groupBy(entries, ({ status }) => status)
  const newestFirst = dead.toSorted((one, other) => other.createdAt - one.createdAt)
  return [
    { titleKey: 'mail.opsQueue.sectionRunning', rows: foldGroupedSection(running) },
    { titleKey: 'mail.opsQueue.sectionQueued', rows: foldGroupedSection(queued) },
    { titleKey: 'mail.opsQueue.sectionDead', rows: newestFirst.map(entry => buildRow([entry])) },
  ].filter(({ rows }) => rows.length > 0)
}

export const iconOfOpType = (opType: OpType): IconName => ICONS[opType] ?? 'mail'

export const describeStatus = (row: OutboxRow, now: number): string => {
  const { t } = i18n.global
  if (row.status === 'dead') return describeFailure(row.members[0])
  if (row.status === 'running') return t('mail.opsQueue.statusRunning')

  const awaited = providerOfWaitError(row.lastError)
  if (awaited !== null) {
    const provider = providerDisplayName(awaited)
    if (row.opType === 'send') return t('mail.providerHealth.sendWaiting', { provider })
    return t('mail.providerHealth.queuedChanges', { count: row.count, provider })
  }
  const sec = Math.ceil(((row.nextRetryAt ?? now) - now) / 1000)
  return sec > 0 ? t('mail.outbox.statusRetryIn', { sec }) : t('mail.outbox.statusQueued')
}

/** The buttons of a row. A waiting send can be cancelled, as it may wait long for a network or a sign-in. */
export const selectActions = ({ status, opType, lastError, members }: OutboxRow): readonly OutboxAction[] => {
  const isSend = opType === 'send'
  const isUnsent = providerOfWaitError(lastError) !== null || !members[0].mayHaveLeft
  if (status === 'queued' && isSend && isUnsent) return ['cancelSend']
  if (status !== 'dead') return []
  const actions = selectSecondTry(members[0])
  return isSend ? [...actions, 'abandonSend'] : actions
}

const selectSecondTry = ({ lastErrorCode }: OutboxEntry): readonly OutboxAction[] => {
  if (lastErrorCode === 'unresolved_recipient') return ['editRecipients']
  return MAY_HAVE_LEFT.has(lastErrorCode) ? [] : ['retry']
}

/** Groups changes of the same kind that follow each other. The row that is tried next comes first. */
const foldGroupedSection = (entries: readonly OutboxEntry[]): readonly OutboxRow[] => {
  const runs: [OutboxEntry, ...OutboxEntry[]][] = []
  for (const entry of entries.toSorted((one, other) => one.createdAt - other.createdAt)) {
    const run = runs.at(-1)
    if (run?.[0].coalesceKey === entry.coalesceKey) run.push(entry)
    else runs.push([entry])
  }
  return runs.map(buildRow).toSorted((one, other) => (one.nextRetryAt ?? 0) - (other.nextRetryAt ?? 0))
}

const buildRow = (members: Members): OutboxRow => {
  const [{ id, status, opType, subject }] = members
  const isGroup = members.length > 1
  const retryTimes = members.flatMap(({ nextRetryAt }) => nextRetryAt ?? [])
  return {
    key: isGroup ? `group:${status}:${id}` : `row:${id}`,
    kind: isGroup ? 'group' : 'single',
    status,
    opType,
    subject,
    count: members.length,
    nextRetryAt: retryTimes.length > 0 ? retryTimes.reduce((one, other) => Math.min(one, other)) : null,
    lastError: members.find(({ lastError }) => lastError)?.lastError ?? null,
    members,
  }
}

const describeFailure = (entry: OutboxEntry): string => {
  const { accountId, opType, lastError, lastErrorCode, fromIdentitySource, subject = '' } = entry
  const { t } = i18n.global
  const recipients = parseRecipientRefusal(lastError)
  if (recipients) return t('mail.toast.recipientsRefused', { subject, recipients })
  const code = lastErrorCode ?? ''
  switch (code) {
    case 'unauthorized_from_identity':
      if (fromIdentitySource === 'group') return t('mail.outbox.errorGroupSendAsGrant')
      if (fromIdentitySource === 'shared') return t('mail.outbox.errorUseOwnerAccount')
      return t('mail.outbox.errorVerifyAlias')
    // The service has failed while it was sending the message.
    case 'http_5xx':
      return t('mail.toast.sendOutcomeUnknown', { subject })
    case 'send_outcome_unknown':
      return t(uncertainSendKey(accountId), { subject })
    case 'group_reply_outcome_unknown':
      return t('mail.toast.groupReplyOutcomeUnknown', { subject })
    case 'attachment_unavailable':
      return t('mail.toast.attachmentUnavailable')
    case 'needs_reauth':
      return t('settings.accounts.imapConnect.authRetryTitle')
    default: {
      const isOwnSend = opType === 'send' && isImapAccountId(accountId)
      const refusal = isOwnSend ? describeOwnRefusal({ code, message: lastError ?? '' }, subject, t) : null
      return refusal?.subtext ?? t('mail.outbox.statusFailed')
    }
  }
}
