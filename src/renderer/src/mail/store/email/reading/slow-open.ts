// Opens a message that the store does not have yet: with `openEmail`, and if that fails with `readEmail`.

import { watch } from 'vue'
import { useNetworkStatus } from '#renderer/composables/network-status.ts'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { EmailOpenResponse, EmailRow } from '#shared/types/email.ts'
import { isEmailGoneError } from '../../../mail-error.ts'
import type { changeErrors } from '../change-errors.ts'
import type { EmailContext } from '../context.ts'
import type { emailGone } from '../email-gone.ts'
import type { MessageReader } from './message-reads.ts'
import type { threadCache } from './thread-cache.ts'
import type { threadMembers } from './thread-members.ts'

export type SlowOpenContext = EmailContext<
  typeof threadCache | typeof threadMembers | typeof emailGone | typeof changeErrors
>

export type Opening = Readonly<{
  row: EmailRow
  reader: MessageReader
  /** False once another message is selected, a later open has started or the user has signed out. */
  isCurrent(): boolean
}>

/** What `openEmail` has answered, or will answer. */
export type Prefetched = EmailOpenResponse | Promise<EmailOpenResponse>

/** How long a read may take without a network: enough for a message that is stored on this device. */
const OFFLINE_READ_LIMIT_MS = 2000

/** Opens and shows a message. Never rejects: later openings wait for it. */
export const runSlowOpen = async (
  store: SlowOpenContext,
  opening: Opening,
  prefetched?: Prefetched,
): Promise<void> => {
  const { row, reader, isCurrent } = opening
  if (!isCurrent()) return
  if (reader.isGroupMessage && !prefetched) return readInstead(store, opening)
  try {
    // An answer that is here already must show at once, without a render before it.
    const hasArrived = prefetched && !(prefetched instanceof Promise)
    await showOpened(store, opening, hasArrived ? prefetched : await (prefetched ?? reader.open()))
  } catch (error) {
    if (isEmailGoneError(error)) return closeGoneMessage(store, opening)
    store.log.warn(
      `[EmailStore] openEmail primary failed (will fall back to readEmail) ${describeRow(store, row)} reason:${messageOf(error)}`,
    )
    if (isCurrent()) await readInstead(store, opening)
  }
}

const showOpened = async (
  { state, mail, actions, viewedFolder }: SlowOpenContext,
  { row, reader, isCurrent }: Opening,
  answer: EmailOpenResponse,
): Promise<void> => {
  if (!isCurrent()) return
  const threadId = answer.email.threadId || row.threadId
  const email = reader.withGroupId(answer.email)
  state.detail = email
  state.detailLoading = false
  if (!answer.isThread || !answer.threadMessages?.length || !threadId || !showsConversations()) {
    state.thread = null
    return
  }
  const members = await mail.getLocalThreadMembers({
    threadId,
    accountId: row.accountId,
    folderId: viewedFolder(),
    headersOnly: true,
  })
  if (!isCurrent() || !showsConversations()) return
  // Not `email`: the message may have been marked read or starred during the wait.
  state.thread = members.map(member => (member.id === state.detail?.id ? state.detail : member))
  actions.cacheThreadMembers(threadId, members)
}

const readInstead = async (store: SlowOpenContext, opening: Opening): Promise<void> => {
  const { state, log, actions } = store
  const { row, isCurrent } = opening
  try {
    const email = await readWhileOnline(opening)
    if (!isCurrent()) return
    const threadId = email.threadId || row.threadId
    state.detail = email
    state.detailLoading = false
    if (threadId && showsConversations()) void showFetchedThread(store, opening, threadId)
    else state.thread = null
  } catch (error) {
    if (isEmailGoneError(error)) return closeGoneMessage(store, opening)
    log.error(
      `[EmailStore] openReadingEmail giving up ${describeRow(store, row)} reason:${messageOf(error)}`,
      error,
    )
    if (!isCurrent()) return
    actions.reportActionError(error)
    state.detailLoading = false
  }
}

/**
 * Gives up soon when the network is gone: the request itself would go on for minutes. An IMAP server can be in reach
 * all the same, and its reads have shorter limits.
 */
const readWhileOnline = ({ row, reader }: Opening): Promise<EmailRow> => {
  if (isImapAccountId(row.accountId)) return reader.read()
  const offline = Promise.withResolvers<never>()
  const stopWatching = watch(
    useNetworkStatus().state,
    (network, _, onCleanup) => {
      if (network !== 'offline') return
      const timer = setTimeout(() => offline.reject(new Error('No network')), OFFLINE_READ_LIMIT_MS)
      onCleanup(() => clearTimeout(timer))
    },
    { immediate: true },
  )
  return Promise.race([reader.read(), offline.promise]).finally(stopWatching)
}

/** Adds the conversation to the open message. After a failure the message shows without it. */
const showFetchedThread = async (
  { state, actions }: SlowOpenContext,
  { row, isCurrent }: Opening,
  threadId: string,
): Promise<void> => {
  const members = await actions
    .fetchThreadMembers(threadId, row.accountId, { folderId: row.folderId })
    .catch(() => null)
  if (members && isCurrent() && showsConversations()) state.thread = members.length > 0 ? members : null
}

const closeGoneMessage = ({ actions }: SlowOpenContext, { row, isCurrent }: Opening): void => {
  if (isCurrent()) actions.handleEmailGone(row.id, 'removed')
}

const showsConversations = (): boolean => appPreferences.conversationViewEnabled

const describeRow = (
  { findAccount }: EmailContext,
  { id, accountId, folderId, threadId }: EmailRow,
): string =>
  `email_id:${id} account_id:${accountId} folder_id:${folderId ?? ''} thread_id:${threadId ?? ''} platform:${findAccount(accountId)?.platform ?? ''}`
