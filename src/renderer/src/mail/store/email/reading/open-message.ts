// Shows the selected message. A member of the open conversation shows at once. Any other is read from the main process,
// one at a time, so that a burst of clicks costs one read for the message where the user stops.

import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { extractReferencedCids } from '#shared/mail/attachment-url.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { EmailOpenResponse, EmailRow } from '#shared/types/email.ts'
import type { EmailContext } from '../context.ts'
import type { scheduled } from '../scheduled.ts'
import { createMessageReader, type MessageReader } from './message-reads.ts'
import { type Opening, type Prefetched, runSlowOpen, type SlowOpenContext } from './slow-open.ts'
import type { threadMembers } from './thread-members.ts'

/** A user who walks through a conversation by key should not fetch the files of every message on the way. */
const INLINE_ATTACHMENT_TOP_UP_SETTLE_MS = 250

/** Without a network a read takes minutes, and the next message may be stored on this device. */
const LONGEST_WAIT_FOR_EARLIER_READ_MS = 500

export const openMessage = (
  store: SlowOpenContext & EmailContext<typeof threadMembers | typeof scheduled>,
) => {
  const { state, user, log, actions } = store
  const work = user.state(() => ({
    lastSlowOpen: null as Promise<void> | null,
    runningTopUps: new Set<string>(),
  }))
  let lastFastOpening: Opening | null = null

  /** Opens a message, whose row must be selected before. `prefetched` replaces the read. Never rejects. */
  const openReadingEmail = async (row: EmailRow, prefetched?: Prefetched | null): Promise<void> => {
    if (store.isScheduledView.value) {
      showAsListed(row)
      return actions.showScheduledPictures(row)
    }
    if (!canOpen(row)) {
      state.detailLoading = false
      return
    }
    const opening = startOpening(row)
    const member = appPreferences.conversationViewEnabled && state.thread?.find(({ id }) => id === row.id)
    if (member && hasBody(member)) return showHeldMember(opening, member)
    if (member && (await showMemberAndReadBody(opening, member)) === 'ended') return

    state.detail = null
    state.thread = null
    state.detailLoading = true
    state.awaitedTextId = null
    state.detailError = null
    if (row.threadId) void actions.loadLocalThreadMembers(row.threadId, row.accountId)
    await (prefetched ? runSlowOpen(store, opening, prefetched) : queueSlowOpen(opening))
  }

  /** Reads a message that is about to open. Undefined where `openReadingEmail` would not need this answer. */
  const readAhead = (row: EmailRow): Promise<EmailOpenResponse> | undefined => {
    const reader = createMessageReader(store, row)
    const isHeld = state.thread?.some(({ id }) => id === row.id)
    const isOpenedOtherwise = row.isDraft || store.isScheduledView.value || reader.isGroupMessage || isHeld
    if (isOpenedOtherwise || !store.findAccount(row.accountId)) return undefined
    const answer = reader.open()
    // The code that opens the message handles the failure, and it may never be opened.
    answer.catch(() => {})
    return answer
  }

  /** Reads the shown message again from its server. */
  const revalidateDetail = async (): Promise<void> => {
    const { detail } = state
    if (!detail || store.isScheduledView.value) return
    const reader = createMessageReader(store, detail)
    if (reader.isGroupMessage) return
    const isSameUser = user.fence()
    const email = await reader.open().then(
      answer => answer.email,
      () => null,
    )
    // An answer with a text comes from the cache, and a push with the fresh message follows.
    if (email && !hasBody(email) && isSameUser() && state.selectedEmailId === detail.id) showInThread(email)
  }

  const showAsListed = (row: EmailRow): void => {
    state.detail = row
    state.thread = null
    state.detailLoading = false
    state.detailError = null
  }

  const canOpen = ({ id, accountId }: EmailRow): boolean => {
    if (!id) return false
    if (store.findAccount(accountId)) return true
    const details = accountId
      ? `account_not_registered email_id:${id} account_id:${accountId}`
      : `row_missing_account_id email_id:${id}`
    log.error(`[EmailStore] openReadingEmail aborted reason:${details}`)
    return false
  }

  const startOpening = (row: EmailRow): Opening => {
    const isLatest = user.fenceLatest('open')
    state.awaitedTextId = null
    state.detailError = null
    return {
      row,
      reader: createMessageReader(store, row),
      isCurrent: () => isLatest() && state.selectedEmailId === row.id,
    }
  }

  const showHeldMember = ({ row, reader, isCurrent }: Opening, member: EmailRow): void => {
    state.detail = reader.withGroupId(member)
    state.detailLoading = false
    if (!lacksAttachmentList(member)) return
    user.setTimeout(() => {
      if (isCurrent()) void topUpAttachments(row, reader)
      else log.debug(`[EmailStore] inline top-up skipped stale email_id:${row.id}`)
    }, INLINE_ATTACHMENT_TOP_UP_SETTLE_MS)
  }

  const topUpAttachments = async (row: EmailRow, reader: MessageReader): Promise<void> => {
    const { runningTopUps } = work
    const key = `${row.accountId}\0${row.id}`
    if (runningTopUps.has(key))
      return log.debug(`[EmailStore] inline top-up skipped duplicate email_id:${row.id}`)
    const isSameUser = user.fence()
    runningTopUps.add(key)
    const email = await reader.fetch({ forceRemote: true }).catch(() => null)
    runningTopUps.delete(key)
    // A later opening of the same message relies on this read, so only the selection counts.
    if (email?.attachments && isSameUser() && state.selectedEmailId === row.id) showInThread(email)
  }

  const showMemberAndReadBody = async (opening: Opening, member: EmailRow): Promise<'ended' | 'failed'> => {
    state.detailLoading = false
    if (state.detail?.id === member.id && hasBody(state.detail)) return 'ended'
    state.detail = member
    state.awaitedTextId = member.id
    lastFastOpening = opening
    const endWait = (): 'ended' => {
      if (lastFastOpening === opening) state.awaitedTextId = null
      return 'ended'
    }
    try {
      const email = await opening.reader.fetch()
      if (opening.isCurrent()) showInThread(email)
      return endWait()
    } catch (error) {
      if (!opening.isCurrent()) return endWait()
      log.warn(
        `[EmailStore] same-thread body fetch failed, falling back to slow path email_id:${member.id} reason:${messageOf(error)}`,
      )
      return 'failed'
    }
  }

  const showInThread = (email: EmailRow): void => {
    state.thread &&= state.thread.map(member => (member.id === email.id ? email : member))
    state.detail = email
  }

  const waitForEarlierOpen = (earlier: Promise<void>): Promise<void> =>
    new Promise(resolve => {
      const stopWaiting = user.setTimeout(resolve, LONGEST_WAIT_FOR_EARLIER_READ_MS)
      void earlier.then(() => {
        stopWaiting()
        resolve()
      })
    })

  const queueSlowOpen = async (opening: Opening): Promise<void> => {
    const run = async () =>
      opening.isCurrent()
        ? runSlowOpen(store, opening)
        : log.debug(`[EmailStore] openReadingEmail skipped stale queued email_id:${opening.row.id}`)
    // The first read starts at once, and not after the window has drawn the selection.
    const open = work.lastSlowOpen ? waitForEarlierOpen(work.lastSlowOpen).then(run) : run()
    work.lastSlowOpen = open
    await open
    if (work.lastSlowOpen === open) work.lastSlowOpen = null
  }

  return { openReadingEmail, readAhead, revalidateDetail }
}

const hasBody = ({ htmlBody, textBody }: EmailRow): boolean => Boolean(htmlBody || textBody)

const lacksAttachmentList = ({ attachments, hasAttachments, htmlBody }: EmailRow): boolean =>
  !attachments?.length && (hasAttachments === true || extractReferencedCids(htmlBody).size > 0)
