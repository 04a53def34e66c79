// Keeps an answer that is written beside the agent as a draft in the mailbox. Only one save runs at a time.

import { promiseTimeout } from '@vueuse/core'
import { computed, onBeforeUnmount, type Ref, shallowRef } from 'vue'
import type { SentMessage } from '#renderer/compose/composer-context.ts'
import type InlineComposer from '#renderer/compose/inline-composer.vue'
import { buildRfcReplyHeaders } from '#renderer/compose/reply-headers.ts'
import { resolvePostGroupId } from '#renderer/compose/reply-recipients.ts'
import { useSignatures } from '#renderer/compose/store/signature-store.ts'
import { composerIsUnedited } from '#renderer/compose/unedited-rule.ts'
import { listenToMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { isolate } from '#renderer/core/i18n/isolate.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { dismissToast } from '#renderer/core/toasts.ts'
import {
  clearDeleting,
  listenToCancelledSends,
  quiesceDeletes,
  startSave,
} from '#renderer/mail/draft-coordination.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { keepOpenNames } from '#renderer/mail/open-names.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { Account } from '#shared/types/account.ts'
import type { ComposeDraftSnapshot, ComposeEmailData, SavedDraft } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { useOpenDrafts } from '../../drafts/open-drafts.ts'

export type EmailAnswer = Readonly<{ mode: 'reply' | 'replyAll' | 'forward'; origin: EmailRow }>

type Composer = Pick<
  InstanceType<typeof InlineComposer>,
  | 'applyReconciledAttachments'
  | 'copyFilesFromDraft'
  | 'flushPendingForClose'
  | 'isSendUnderReview'
  | 'snapshot'
  | 'waitForSendEnd'
  | 'waitForUploads'
>

/** Less than the three seconds that the main process waits for all windows. */
const MAX_QUIT_WAIT_MS = 1500

type FailureKey = 'composer.draftFailed' | 'mail.toast.sendFailed'

const log = getLogger('AgentEmailPane')

/** For the component around the composer. Saves the latest text when the component closes, and when the application quits. */
export const useAnswerDraft = (
  { mode, origin }: EmailAnswer,
  composer: Readonly<Ref<Composer | null>>,
  isSending: Readonly<Ref<boolean>>,
  accounts: Readonly<Ref<readonly Account[]>>,
) => {
  const mail = useMail()
  const openDrafts = useOpenDrafts()
  const signatureStore = useSignatures()
  const isSameUser = openDrafts.fence()
  const running = shallowRef<Promise<boolean> | null>(null)
  /** The saved draft. It stays in the account of the answered message, because the sender cannot change. */
  const stored = shallowRef<SavedDraft | null>(null)
  /** The user has changed something since the last save began. */
  let isDirty = false
  /** The answer was sent, scheduled or discarded. */
  let hasEnded = false

  const isUnedited = (snapshot: ComposeDraftSnapshot): boolean =>
    composerIsUnedited({
      ...snapshot,
      mode,
      originMail: origin,
      groupEmail: accounts.value
        .find(({ id }) => id === origin.accountId)
        ?.groups?.find(({ id }) => id === origin.groupId)?.email,
      signatures: signatureStore.loaded ? signatureStore.signatures.map(({ content }) => content) : undefined,
    })

  const reportFailure = (logKey: FailureKey, subject: string): void => {
    const { t } = i18n.global
    const text = t(logKey, { subject: subject || t('mail.toast.untitledSubject') })
    if (isSameUser()) openDrafts.showToast({ tone: 'error', text, logKey })
  }

  /** Also called for a scheduled answer. */
  const markSent = (): void => {
    hasEnded = true
  }

  const store = async (snapshot: ComposeDraftSnapshot): Promise<void> => {
    const { openNames } = snapshot
    const request = mail.upsertDraft(describeDraft({ mode, origin }, snapshot, stored.value))
    const formerId = stored.value?.emailId
    if (formerId) startSave(formerId, request)
    // Stored before the request too: the user may open the draft in Drafts while the save is running.
    if (formerId && openNames) keepOpenNames(formerId, openNames)
    stored.value = await request
    if (stored.value.emailId !== formerId && openNames) keepOpenNames(stored.value.emailId, openNames)
  }

  const save = (snapshot: ComposeDraftSnapshot): Promise<boolean> => {
    const saving = (async () => {
      isDirty = false
      try {
        await store(snapshot)
        return true
      } catch (error) {
        isDirty = true
        log.warn(`[AgentEmailPane] draft save failed reason:${messageOf(error)}`)
        reportFailure('composer.draftFailed', snapshot.subject)
        return false
      } finally {
        running.value = null
      }
    })()
    running.value = saving
    return saving
  }

  /** Offers to undo the send for as long as the main process holds the message back. */
  const offerUndo = ({ opId, undoUntil = 0, subject }: SentMessage): void => {
    const leftMs = undoUntil - Date.now()
    if (!opId || leftMs <= 0) return
    const { t } = i18n.global
    const takeBack = async (): Promise<void> => {
      const isTakenBack = await mail.opsDiscardHeldSend(opId).catch(() => false)
      const logKey = isTakenBack ? 'mail.toast.undoSendDone' : 'mail.toast.undoSendTooLate'
      if (isSameUser())
        openDrafts.showToast({ tone: isTakenBack ? 'success' : 'warn', text: t(logKey), logKey })
    }
    const toastId = openDrafts.showToast({
      text: t('mail.toast.undoSendPending'),
      logKey: 'mail.toast.undoSendPending',
      duration: leftMs,
      ...(subject && { subtext: isolate(subject) }),
      action: { label: t('mail.toast.undoSend'), onClick: takeBack },
    })
    const stopListening = listenToCancelledSends(cancelledId => {
      if (cancelledId === opId) dismissToast(toastId)
    })
    setTimeout(stopListening, leftMs)
  }

  /**
   * Reads the composer before it waits, because the composer may close. A running save may lack the latest changes. Returns
   * false if text would be lost.
   */
  const saveLatestText = async (maxWaitMs?: number): Promise<boolean> => {
    const shown = composer.value
    if (!shown || hasEnded || !isSameUser()) return true
    shown.flushPendingForClose()
    const snapshot = shown.snapshot()
    const isWanted = (isDirty || running.value !== null) && !isUnedited(snapshot)
    if (isSending.value || shown.isSendUnderReview) {
      const departure = isSending.value && (await shown.waitForSendEnd())
      if (departure) {
        // A composer that has closed in the meantime does not report the send.
        if (!hasEnded && departure.kind === 'sent' && isSameUser()) offerUndo(departure.message)
        markSent()
        return true
      }
      // The composer that would have reported the failure has closed. Before a quit it still exists, and may continue to
      // send.
      if (!maxWaitMs) reportFailure('mail.toast.sendFailed', snapshot.subject)
    }
    await Promise.race([running.value, ...(maxWaitMs ? [promiseTimeout(maxWaitMs)] : [])])
    if (!isWanted || !isSameUser()) return true
    // Before a quit, a save that is still running takes too long, and may lack the latest changes.
    return running.value ? !isDirty : save(snapshot)
  }

  const saveLateFiles = async (left: Composer, uploads: Promise<readonly unknown[]>): Promise<void> => {
    const files = await uploads
    if (files.length > 0 && !hasEnded && isSameUser()) await save(left.snapshot())
  }

  listenToMain(main =>
    main.app?.registerQuitDraftFlush(async () => (await saveLatestText(MAX_QUIT_WAIT_MS)) || 'draft'),
  )
  listenToMain(main =>
    main.app?.registerQuitDraftFlush(() =>
      !hasEnded && composer.value?.waitForUploads() ? 'draft' : undefined,
    ),
  )
  onBeforeUnmount(() => {
    const left = composer.value
    const uploads = hasEnded ? null : left?.waitForUploads()
    if (uploads) openDrafts.trackUploads(uploads)
    const saving: Promise<unknown> = saveLatestText()
    void openDrafts.finishBeforeQuit(
      left && uploads ? saving.then(() => saveLateFiles(left, uploads)) : saving,
    )
  })

  mail.onDraftIdRewired(rewire => {
    const { accountId, oldId, newId, draftId, attachments, savedAttachments, isSavedElsewhere } = rewire
    if (stored.value?.emailId !== oldId || accountId !== origin.accountId) return
    if (isSavedElsewhere) {
      // Neither text may replace the other, so the user's further changes become a new draft.
      composer.value?.copyFilesFromDraft(newId)
      stored.value = null
      return
    }
    stored.value = { emailId: newId, draftId: draftId || stored.value.draftId }
    // Otherwise the next save would add the files a second time.
    if (attachments) composer.value?.applyReconciledAttachments(attachments, savedAttachments)
  })
  // The user's further changes become a new draft.
  mail.onEmailRemoved(({ accountId, emailId }) => {
    if (stored.value?.emailId === emailId && (!accountId || accountId === origin.accountId))
      stored.value = null
  })

  return {
    /** A send includes these ids, so that the server removes the draft and finds files that only the draft has. */
    stored,
    isSaving: computed(() => running.value !== null),
    markChanged(): void {
      isDirty = true
    },
    markSent,
    /** Discards the answer, including its saved draft. */
    async discard(): Promise<void> {
      hasEnded = true
      await running.value
      if (!stored.value) return
      const { emailId, draftId } = stored.value
      try {
        await quiesceDeletes([emailId])
        await mail.deleteDraft({ accountId: origin.accountId, emailId, draftId })
      } catch (error) {
        // The draft then stays in the list, where the user can delete it.
        log.warn(`[AgentEmailPane] draft not deleted reason:${messageOf(error)}`)
      } finally {
        clearDeleting(emailId)
      }
    },

    offerUndo,

    /** Reports that the composer has closed before it could send. Says nothing if the user has discarded the answer. */
    reportNotSent(subject: string): void {
      if (!hasEnded) reportFailure('mail.toast.sendFailed', subject)
    },

    /** Waits for the running save, whether it succeeds or not. */
    async untilSaved(): Promise<void> {
      await running.value
    },

    /** Saves even without changes. Returns false when the save has failed, or when another one is running. */
    async saveNow(): Promise<boolean> {
      composer.value?.flushPendingForClose()
      return composer.value !== null && !running.value && save(composer.value.snapshot())
    },

    /** Returns whether the composer can close without losing anything. */
    async saveChanges(): Promise<boolean> {
      composer.value?.flushPendingForClose()
      if (!isDirty || !composer.value) return true
      if (running.value) return false
      const snapshot = composer.value.snapshot()
      if (!isUnedited(snapshot)) return save(snapshot)
      isDirty = false
      return true
    },
  }
}

const describeDraft = (
  { mode, origin }: EmailAnswer,
  { accountId, fromAddress, to, cc, bcc, subject, body, attachments }: ComposeDraftSnapshot,
  stored: SavedDraft | null,
): ComposeEmailData => {
  const isForward = mode === 'forward'
  return {
    accountId,
    fromAddress,
    to,
    cc,
    bcc,
    subject,
    body,
    contentType: 'html',
    // Other files are still uploading or have failed, so a server could not read them.
    attachments: attachments?.filter(({ status }) => !status || status === 'uploaded'),
    autoSave: true,
    emailId: stored?.emailId,
    draftId: stored?.draftId ?? undefined,
    originalMessageId: stored?.emailId ?? null,
    threadId: origin.threadId,
    conversationId: origin.conversationId ?? null,
    groupId: isForward ? null : resolvePostGroupId({ to, cc, bcc }, origin),
    ...(isForward ? { inReplyTo: null, references: [] } : buildRfcReplyHeaders(origin)),
    replyToMessageId: isForward ? null : origin.id,
    forwardFromMessageId: isForward ? origin.id : null,
    isReplyAll: mode === 'replyAll',
  }
}
