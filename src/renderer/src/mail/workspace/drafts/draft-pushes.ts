// Follows what happens to the open draft elsewhere: a server gives it new ids, another device changes its text, or it
// is deleted.

import { useEventListener, useTimeoutFn } from '@vueuse/core'
import { onScopeDispose, watch } from 'vue'
import { addrArraysEqual } from '#renderer/compose/unedited-rule.ts'
import type { EmailRow } from '#shared/types/email.ts'
import {
  isDeleting,
  listenToNewTexts,
  listenToSentDrafts,
  markDraftSending,
} from '../../draft-coordination.ts'
import { findMovedNames, moveOpenNames } from '../../open-names.ts'
import { useAccountsStore } from '../../store/accounts.ts'
import { isShownInDraft } from '../../thread-files.ts'
import type { createAfterSend } from '../sending/after-send.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import type { createAutosave } from './autosave.ts'
import type { createComposerSession } from './composer-session.ts'
import { applyNewIds, contentEqualsBaseline, extractLetters, toDraftContent } from './draft-content.ts'
import type { DraftContent, DraftSession } from './draft-session.ts'
import type { createDraftStatus } from './draft-status.ts'
import type { createLastSaves } from './last-saves.ts'
import type { createLateFiles } from './late-files.ts'
import type { createReopenDraft } from './reopen-draft.ts'
import type { createWriterPanelParking } from './writer-panel-parking.ts'

type Context = WorkspaceContext<
  | typeof createComposerSession
  | typeof createLateFiles
  | typeof createDraftStatus
  | typeof createWriterPanelParking
  | typeof createAutosave
  | typeof createAfterSend
  | typeof createLastSaves
  | typeof createReopenDraft
>

/** How long after a save a server may still report an earlier text of this device. */
const ECHO_MS = 300_000
/** How long to wait after a save before another text counts as newer: nobody continues on another computer sooner. */
const SETTLE_MS = 3000

export const createDraftPushes = (context: Context) => {
  const { store, state, mail, queue, composerRef, draftSaved, findOpenDraft, actions } = context
  /** The texts that were written on this device lately. */
  let ownTexts: readonly Readonly<{ savedAtMs: number; draft: ComparedDraft }>[] = []
  const rememberOwnText = (draft: ComparedDraft): void => {
    const savedAtMs = Date.now()
    ownTexts = [...ownTexts.filter(text => savedAtMs - text.savedAtMs < ECHO_MS), { savedAtMs, draft }]
  }
  draftSaved.on(({ content }) => rememberOwnText(savedDraftOf(content)))
  const settling = useTimeoutFn(() => void showNewerText(), SETTLE_MS, { immediate: false })
  queue.onDraftSyncState(({ state: syncState }) => {
    if (syncState !== 'saved') return
    settling.start()
    void rememberStoredText()
  })

  /** The last text that was taken over from the server. It must not be taken over again after a later change. */
  let lastServerText: ComparedDraft | null = null

  const isBeingSent = (): boolean => state.composerSending || composerRef.value?.sendCheckBusy === true

  /** Notes how the server has stored the draft: a renamed file or a missing recipient is no newer text. */
  const rememberStoredText = async (): Promise<void> => {
    const { emailId, senderAccountId: accountId } = state.session ?? {}
    if (!emailId || !accountId || isBeingSent()) return
    const stored = await mail.readEmail({ emailId, accountId, cacheOnly: true }).catch(() => null)
    if (stored) rememberOwnText(draftOf(stored))
  }

  /** The open draft, if nothing has changed since its last save. */
  const findUnchangedDraft = (): DraftSession | null => {
    const { session, composer } = findOpenDraft() ?? {}
    if (!session?.emailId || !composer || session.discarding || isBeingSent()) return null
    const isUnchanged =
      composer.listOwnUploads().length === 0 &&
      contentEqualsBaseline(toDraftContent(composer.snapshot()), session.baseline)
    // Nothing is selected after the list was filtered or searched.
    const isChosen = (store.selectedEmailId ?? session.emailId) === session.emailId
    return isUnchanged && isChosen ? session : null
  }

  /** The open draft, if its last save was long enough ago. */
  const findSavedDraft = (): DraftSession | null =>
    state.composerSaveStatus === 'saved' && !settling.isPending.value && !isBeingSent() ? state.session : null

  /**
   * Shows a newer text of the open draft. At Outlook a draft keeps its id when another device saves it, and saving
   * here would replace the newer text. So what was written here meanwhile becomes a new draft.
   */
  const showNewerText = async (): Promise<void> => {
    const session = findSavedDraft()
    const { emailId, senderAccountId: accountId } = session ?? {}
    if (!session || !emailId || !accountId) return
    const stored = await mail.readEmail({ emailId, accountId, cacheOnly: true }).catch(() => null)
    if (!stored?.htmlBody) return
    const { baseline, originMail } = session
    const newer = draftOf(stored)
    const ownDrafts = ownTexts.map(({ draft }) => draft)
    const known = [savedDraftOf(baseline), originMail && draftOf(originMail), lastServerText, ...ownDrafts]
    if (known.some(draft => draft && isSameDraft(draft, newer))) return
    // A save that still waits for its server is newer than any other text.
    if (await mail.getPendingDraft(emailId).catch(() => true)) return
    await actions.showChangedDraft(stored, () => {
      const isAtRest = findSavedDraft() === session && findUnchangedDraft() === session
      if (isAtRest) {
        lastServerText = newer
        // Forget the earlier texts: when another device reverts its change, the result is newer but equals one of
        // them.
        ownTexts = []
      }
      return isAtRest
    })
    if (findSavedDraft() === session) keepInNewDraft(session)
  }

  const keepInNewDraft = (session: DraftSession): boolean => {
    // Save even if only a file is still uploading: its later save would replace the text, too.
    session.forceSaveOnce ||= Boolean(composerRef.value?.listOwnUploads().length)
    return actions.keepAsNewDraft()
  }

  /** Shows a text that the user has written in the agent's card, or keeps both when this one has changed too. */
  const followCard = async (emailId: string): Promise<void> => {
    const { session } = state
    if (session?.emailId !== emailId || !session.senderAccountId) return
    const { senderAccountId: accountId } = session
    const stored = await mail.readEmail({ emailId, accountId, cacheOnly: true }).catch(() => null)
    if (!stored?.htmlBody || state.session !== session || isBeingSent()) return
    if (isSameSave(session.baseline, stored)) return
    if (!session.updateInFlight && keepInNewDraft(session)) return
    // Not `showNewerText`: the card's save may still wait for its server, as with IMAP.
    await actions.showChangedDraft(stored, () => findUnchangedDraft() === session)
  }

  mail.onEmailDetailUpdated(({ emailId }) => {
    if (emailId === state.composerEmailId) void showNewerText()
  })
  onScopeDispose(listenToNewTexts(emailId => void followCard(emailId)))
  watch(isBeingSent, isBusy => isBusy || void showNewerText())
  useEventListener('focus', () => {
    const { emailId, senderAccountId: accountId } = findSavedDraft() ?? {}
    if (!emailId || !accountId) return
    void showNewerText()
    // Reading a cached message also checks on its server whether it has changed.
    mail.readEmail({ emailId, accountId }).catch(() => null)
  })

  mail.onDraftIdRewired(rewire => {
    const { oldId, newId } = rewire
    actions.moveAiWriteOfDraft(oldId, newId)
    moveOpenNames(oldId, newId)
    const { session } = state
    if (session) {
      applyNewIds({ session, composer: composerRef.value }, rewire)
      state.composerEmailId = session.emailId
      state.composerDraftId = session.draftId
    }
    if (!isDeleting(oldId)) {
      // The list is read again a moment later. Until then, a deletion would miss the draft.
      const rename = (row: EmailRow) =>
        row.id === oldId ? { ...row, id: newId, draftId: rewire.draftId } : row
      store.emails = store.emails.map(rename)
      if (store.selectedEmailId === oldId) store.markSelectedById(newId, store.selectedThreadId)
    }
    if (!rewire.isSavedElsewhere || session?.emailId !== newId) return
    // The text is newer, also when it equals an earlier one of this device.
    ownTexts = []
    settling.stop()
    void showNewerText()
  })
  const roster = useAccountsStore()
  // Ask for new ids, as the queue begins before this window listens. Once for each set of accounts is enough.
  watch(
    () => [roster.userId, ...roster.accounts.map(({ id }) => id)].join(),
    () => {
      for (const { id } of roster.accounts) void findMovedNames(mail, id)
    },
    { immediate: true },
  )

  const leaveDraft = (emailId: string, accountId?: string | null): void => {
    const { session } = state
    actions.forgetAiWriteOfDraft(emailId)
    // Two accounts can use the same id.
    if (session?.emailId !== emailId || (accountId && accountId !== session.senderAccountId)) return
    // A text that no server has taken is kept as a new draft already.
    session.forceSaveOnce = false
    // Gmail also removes the old message of a draft that another device has saved.
    if (actions.keepAsNewDraft()) return
    // A running send goes on, but this composer can no longer report its end.
    if (state.composerSending) actions.saveBeforeLeaving()
    const lateSchedule = state.composerSending ? null : composerRef.value?.findLateSchedule()
    if (lateSchedule) void actions.reportLateSchedule(lateSchedule)
    // The store itself reports only mail of the accounts in view.
    if (accountId && store.activeAccountId && store.activeAccountId !== accountId)
      store.handleEmailGone(emailId, 'removed')
    actions.emptyComposer()
  }
  mail.onEmailRemoved(({ accountId, emailId }) => leaveDraft(emailId, accountId))
  // The server may report that the draft is gone before it answers the send.
  watch(
    () => (state.composerSending ? state.composerEmailId : null),
    (emailId, _before, onCleanup) => {
      if (emailId) onCleanup(markDraftSending(emailId))
    },
    { flush: 'sync' },
  )
  const stopListening = listenToSentDrafts(formerId => {
    // A save of this composer may have given the draft another id since.
    const { emailId } = actions.findCurrentIds({ emailId: formerId, draftId: null })
    const endLeaving = markDraftSending(emailId)
    store.handleEmailGone(emailId, 'removed')
    endLeaving()
    leaveDraft(emailId)
    // Count again: the agent may have scheduled it, and the sidebar shows Scheduled only when there is something in
    // it.
    void store.probeScheduledVisibility()
  })
  onScopeDispose(stopListening)

  return {
    /** Takes the editor's first content as the saved one, as the editor rewrites old markup while it is filled. */
    onBaselineReady(): void {
      const open = findOpenDraft()
      if (!open) return
      const { session, composer } = open
      actions.expectLateFiles(open)
      session.baseline = toDraftContent(composer.snapshot())
      session.baselineReady = true
      // A sync may have brought a newer text while the composer opened.
      void showNewerText()
    },
  }
}

type ComparedDraft = Pick<DraftContent, 'to' | 'cc' | 'subject' | 'body'> &
  Readonly<{
    /** The names of the files that are no pictures of the text. Null when a cached draft lacks them. */
    files: readonly string[] | null
  }>

const draftOf = ({ to, cc, subject, htmlBody, hasAttachments, attachments }: EmailRow): ComparedDraft => ({
  to: to ?? [],
  cc: cc ?? [],
  subject,
  body: htmlBody ?? '',
  files:
    hasAttachments && !attachments?.length
      ? null
      : (attachments ?? []).filter(file => !isShownInDraft(file, htmlBody)).map(({ filename }) => filename),
})

const savedDraftOf = (saved: DraftContent): ComparedDraft => ({
  ...saved,
  files: (saved.attachments ?? []).filter(({ isInline }) => !isInline).map(({ filename }) => filename),
})

const isSameDraft = (one: ComparedDraft, other: ComparedDraft): boolean =>
  extractLetters(one.body) === extractLetters(other.body) &&
  one.subject.trim() === other.subject.trim() &&
  addrArraysEqual(one.to, other.to) &&
  addrArraysEqual(one.cc, other.cc) &&
  (!one.files ||
    !other.files ||
    JSON.stringify(one.files.toSorted()) === JSON.stringify(other.files.toSorted()))

const isSameSave = (saved: DraftContent, stored: EmailRow): boolean =>
  isSameDraft(savedDraftOf(saved), draftOf(stored)) && addrArraysEqual(saved.bcc, stored.bcc ?? [])
