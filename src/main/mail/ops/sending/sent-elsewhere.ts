// Finds out whether another device has sent a message that has waited here for the network: its draft lay open there to
// be sent.

import { VURaziError, type VURaziErrorCode } from '#main/foundation/http/errors.ts'
import type { SendResult } from '#main/mail-api/sending/send.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { isVedovudIntentMessageId } from '#shared/mail/message-ids.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { QueuedOp } from '#shared/types/op-queue.ts'
import type { Dispatch } from '../dispatch/dispatch-context.ts'
import { addressesOf, isSameText } from './draft-letters.ts'
import { CLOCK_DIFFERENCE_MS } from './unanswered-drafts.ts'

type Server = Pick<Dispatch, 'api' | 'cache'>

/** Longer than any time in which a send can be taken back. */
const LONG_WAIT_MS = 60_000
const NEWEST_MESSAGES = 50
const WITHOUT_NETWORK: ReadonlySet<VURaziErrorCode> = new Set(['NetworkOffline', 'NetworkError'])

/**
 * Returns null also when the server does not answer, as that must not hold up a message. Fails only without a network.
 */
export const findSentElsewhere = async (
  dispatch: Dispatch,
  data: ComposeEmailData,
): Promise<SendResult | null> => {
  const { op, clock, log } = dispatch
  const { accountId, draftId, deliveryMode } = data
  if (!draftId || isImapAccountId(accountId) || deliveryMode === 'outlook_group_reply') return null
  if (clock.now() - op.createdAt < LONG_WAIT_MS) return null
  try {
    const messageId = await findSentCopy(dispatch, data, draftId)
    if (!messageId) return null
    log.info('Send dispatch skipped reason:sent_elsewhere', { opId: op.id, sentId: messageId })
    return { messageId, platform: '', deduplicated: true }
  } catch (error) {
    if (isNetworkFailure(error)) throw error
    log.warn('findSentElsewhere failed', { opId: op.id, reason: error })
    return null
  }
}

export const isNetworkFailure = (error: unknown): boolean =>
  error instanceof VURaziError && WITHOUT_NETWORK.has(error.errorCode)

/**
 * Looks for the copy in Sent. The same text can be meant to go out twice, such as each week. So it counts only when it
 * has left since this message waits, and when the draft is gone from the server as well.
 */
const findSentCopy = async (
  { api, cache, op, target: { accountEmail } }: Dispatch,
  data: ComposeEmailData,
  draftId: string,
): Promise<string | null> => {
  const drafts = await listNewest({ api, cache }, data.accountId, 'drafts')
  if (drafts.some(draft => draft.draftId === draftId || draft.id === data.emailId)) return null
  return findInSent({ api, cache, op, accountEmail }, data)
}

/**
 * Returns the id of the message's copy in Sent. Where its own Message-ID is not known, or a relay has replaced it, the
 * copy is recognised by all that it says.
 */
export const findInSent = async (
  { api, cache, op, accountEmail }: Server & Readonly<{ op: QueuedOp; accountEmail: string }>,
  data: ComposeEmailData,
  ownMessageId?: string,
): Promise<string | null> => {
  const { accountId } = data
  for (const { id, messageId, subject, to, date } of await listNewest({ api, cache }, accountId, 'sent')) {
    if (ownMessageId && isVedovudIntentMessageId(messageId)) {
      if (messageId === ownMessageId) return id
      // This is another message, perhaps with the same text.
      continue
    }
    if (Date.parse(date) < op.createdAt - CLOCK_DIFFERENCE_MS) continue
    if ((subject ?? '').trim() !== data.subject.trim() || addressesOf(to) !== addressesOf(data.to)) continue
    if (isWhole(await api.readEmail({ emailId: id, accountId, accountEmail }), data)) return id
  }
  return null
}

const listNewest = async ({ api, cache }: Server, accountId: string, key: 'drafts' | 'sent') => {
  const folderId = cache?.resolveWellKnownFolderId(accountId, key) ?? key
  return (await api.listEmails({ accountId, folderId, limit: NEWEST_MESSAGES, includeBody: false })).emails
}

/**
 * Whether the copy contains the whole message. The other device may not have known of a file or a recipient that was
 * added here.
 */
const isWhole = (sent: EmailRow, data: ComposeEmailData): boolean => {
  const sentFiles = new Set(sent.attachments?.map(({ filename }) => filename))
  return (
    isSameText(sent, data) &&
    addressesOf(sent.cc) === addressesOf(data.cc) &&
    addressesOf(sent.bcc) === addressesOf(data.bcc) &&
    (data.attachments ?? []).every(({ filename }) => sentFiles.has(filename))
  )
}
