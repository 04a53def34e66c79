// Opens a message in the reading pane. Clicks, keys, retries and requests of other screens all use `selectEmail`.

import { nextTick, watch } from 'vue'
import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import { mailTelemetry } from '#renderer/core/telemetry/mail-telemetry.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { resolveFolderId } from '#shared/mail/folder-tree.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { EMAIL_DETAIL_WINDOW_OPEN_SOURCES } from '#shared/types/window-start.ts'
import { isGroupEmailInView } from '../group-read.ts'
import type { createAutosave } from './drafts/autosave.ts'
import type { createComposerSlot } from './drafts/composer-slot.ts'
import type { createReopenDraft } from './drafts/reopen-draft.ts'
import type { SelectOptions, WorkspaceContext } from './workspace-context.ts'

type Context = WorkspaceContext<typeof createReopenDraft | typeof createComposerSlot | typeof createAutosave>
type WindowSource = (typeof EMAIL_DETAIL_WINDOW_OPEN_SOURCES)[number]

export const createOpenEmail = (context: Context) => {
  const { store, state, mail, list, isShown, actions, log, findAccount } = context

  /** True while the open message is not visible: the pane of several selected messages covers it, or another screen. */
  const isCovered = () => state.bulkSelection.count >= 2 || !isShown.value
  /** A message that was opened while covered. It is marked as read when it becomes visible. */
  let coveredId: string | null = null
  watch([isCovered, () => store.selection], ([covered, opened]) => {
    if (opened?.id !== coveredId || !opened?.unread) coveredId = null
    else if (!covered) markOpenedRead(context, opened)
  })

  const selectEmail = async (email: EmailRow, options: SelectOptions = {}): Promise<void> => {
    if (!email.id) return
    store.consumePendingRestore()
    if (email.isDraft && email.id === state.session?.emailId) {
      store.markSelected(email)
      // This stops the opening of another draft that was chosen meanwhile.
      store.detailLoading = false
      return
    }
    // The composer stays until the next draft has been read.
    if (email.isDraft) void actions.triggerSave()
    else actions.stashComposer()
    // Otherwise the bulk pane would cover the message that a notification or a link opens.
    if (options.source === 'deep_link') list.value?.clearSelection()
    store.markSelected(email)
    if (email.threadId && !options.keepCollapsed) list.value?.openThread(email.threadId)
    if (!options.skipReveal) void nextTick().then(() => list.value?.scrollSelectedIntoView())
    store.detailLoading = true
    store.detailError = null

    reportOpening(context, email, options)
    if (email.isDraft) {
      featureFunnel.ok('thread_open', describeUse(email, 'mail_list'))
      return actions.openDraftForEditing(email, options)
    }
    void store.acknowledgeResurfaced(email)
    if (isCovered() && !options.keepUnread) coveredId = email.id
    const shown = options.keepUnread || isCovered() ? email : markOpenedRead(context, email)
    await store.openReadingEmail(shown, options.prefetched ?? options.readAhead)
    reportOutcome(context, email)
  }

  watch(
    () => store.pendingRestoreEmailId && store.emails.find(({ id }) => id === store.pendingRestoreEmailId),
    row => {
      if (!row) return
      // A notification or a link has selected the row already. Otherwise the message was open before, and if it is
      // unread, the user has marked it so.
      const wasAskedFor = store.selectedEmailId === row.id
      void selectEmail(row, wasAskedFor ? { source: 'deep_link' } : { source: 'watcher', keepUnread: true })
    },
  )

  // A user who scrolls on before the row has arrived wants other mail. Synchronous: the next rows may contain it.
  watch(
    () => store.emails.length > 0 && (store.listLoadingMore || store.windowHeadGap > 0),
    hasScrolledOn => {
      if (hasScrolledOn && store.selectedEmailId !== store.pendingRestoreEmailId)
        store.consumePendingRestore()
    },
    { flush: 'sync' },
  )

  // An invitation may have been answered in the calendar meanwhile.
  watch(isShown, shown => {
    if (shown && store.detail?.calendarInvitation) void store.revalidateDetail()
  })

  return {
    selectEmail,
    /** Keeps an open message unread that is removed before it was visible. */
    keepCoveredUnread(): void {
      coveredId = null
    },

    /** Opens the newest message of a conversation that was closed around the open one. */
    onThreadCollapsed(representative: EmailRow): void {
      // The open message was the draft of a reply, and the user is still writing.
      if (state.composer) return
      void selectEmail(representative, { source: 'row_click', keepCollapsed: true, skipReveal: true })
    },

    openEmailInWindow(email = store.selection ?? store.detail, source: WindowSource = 'header_button'): void {
      if (!email?.id || !email.accountId || email.isDraft || store.isScheduledView) return
      const { id: emailId, accountId } = email
      // The window closes when the message leaves this folder, so the id must not be empty.
      const folderId =
        email.folderId ||
        resolveFolderId(findAccount(accountId), store.activeFolderKey) ||
        store.activeFolderId
      mail
        .openEmailDetailWindow({ accountId, emailId, threadId: email.threadId || null, folderId, source })
        .catch(error => log.warn(`[MailWorkspace] openEmailDetailWindow failed reason:${messageOf(error)}`))
    },
  }
}

/** Marks an opened message as read, and returns the changed row. A group mailbox has no read state. */
const markOpenedRead = ({ store, mail, log }: Context, email: EmailRow): EmailRow => {
  const { id: emailId, accountId } = email
  const needsRead = (email.unread || email.folderReadMasked) && !email.isDraft
  if (!needsRead || !accountId || isGroupEmailInView(email, store.activeFolderId)) return email
  store.noteUnreadStickyRead(emailId, email.threadId ?? null)
  mail
    .markRead({ emailId, accountId, isRead: true, source: 'auto_read' })
    .catch(error => log.warn(`[MailWorkspace] automatic read failed reason:${messageOf(error)}`))
  const read = { unread: false, folderReadMasked: false }
  store.patchEmailRow(emailId, read)
  return { ...email, ...read }
}

const describeUse = (email: EmailRow, surface: 'mail_list' | 'mail_detail') => ({
  surface,
  accountProvider: providerKindFromAccountId(email.accountId),
})

const reportOpening = ({ store }: Context, email: EmailRow, options: SelectOptions): void => {
  const { id: emailId, threadId, accountId } = email
  mailTelemetry.emailOpened({
    source: options.source ?? 'unknown',
    isDraft: email.isDraft,
    wasUnread: email.unread,
    hasAttachment: email.hasAttachments === true,
    threadSize: store.threadsMetadata.get(threadId ?? '')?.messageCount ?? 1,
    folder: store.activeFolderId ?? store.activeFolderKey,
    provider: providerKindFromAccountId(accountId),
    bodyCached: options.prefetched !== undefined,
    emailId,
    threadId,
    accountId,
  })
  featureFunnel.start('thread_open', describeUse(email, 'mail_list'))
}

const reportOutcome = ({ store }: Context, email: EmailRow): void => {
  const use = describeUse(email, 'mail_list')
  if (store.detailError) featureFunnel.fail('thread_open', { ...use, reason: 'error' })
  else featureFunnel.ok('thread_open', use)
  if (store.detailError) return
  for (const feature of ['reply', 'reply_all', 'forward'] as const)
    featureFunnel.view(feature, describeUse(email, 'mail_detail'))
}
