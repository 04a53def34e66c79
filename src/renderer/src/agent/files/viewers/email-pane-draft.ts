// Keeps an answer that is written beside the agent as a draft of the mailbox. One save runs at a time.

import { promiseTimeout } from '@vueuse/core'
import { computed, onBeforeUnmount, type Ref, shallowRef } from 'vue'
import type { SentMessage } from '#renderer/compose/composer-context.ts'
import type InlineComposer from '#renderer/compose/inline-composer.vue'
import { buildRfcReplyHeaders } from '#renderer/compose/reply-headers.ts'
import { groupIdOfAnswer } from '#renderer/compose/reply-recipients.ts'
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
  | 'untilSendEnds'
  | 'untilUploadsEnd'
>

/** The main process waits three seconds for all windows. */
const MAX_QUIT_WAIT_MS = 1500

type FailureKey = 'composer.draftFailed' | 'mail.toast.sendFailed'

const log = getLogger('AgentEmailPane')

/** For the component around the composer: the last words are saved when that goes, and when the application quits. */
export const useAnswerDraft = (
  { mode, origin }: EmailAnswer,
  composer: Readonly<Ref<Composer | null>>,
  isSending: Readonly<Ref<boolean>>,
) => {
  const mail = useMail()
  const openDrafts = useOpenDrafts()
  const signatureStore = useSignatures()
  const isSameUser = openDrafts.fence()
  const running = shallowRef<Promise<boolean> | null>(null)
  /** It stays in the mailbox of the answered message, because the sender does. */
  const stored = shallowRef<SavedDraft | null>(null)
  /** The user has changed something since the last save has begun. */
  let isDirty = false
  /** It was sent, scheduled or thrown away. */
  let hasEnded = false

  const isUnedited = (snapshot: ComposeDraftSnapshot): boolean =>
    composerIsUnedited({
      ...snapshot,
      mode,
      originMail: origin,
      signatures: signatureStore.loaded ? signatureStore.signatures.map(({ content }) => content) : undefined,
    })

  const reportFailure = (logKey: FailureKey, subject: string): void => {
    const { t } = i18n.global
    const text = t(logKey, { subject: subject || t('mail.toast.untitledSubject') })
    if (isSameUser()) openDrafts.showToast({ tone: 'error', text, logKey })
  }

  /** Or scheduled. */
  const noteSent = (): void => {
    hasEnded = true
  }

  const store = async (snapshot: ComposeDraftSnapshot): Promise<void> => {
    const { openNames } = snapshot
    const request = mail.upsertDraft(describeDraft({ mode, origin }, snapshot, stored.value))
    const formerId = stored.value?.emailId
    if (formerId) startSave(formerId, request)
    // The server can still take an earlier save while the user opens the draft in Drafts.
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

  /** For as long as the main process holds the message back. */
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
    const stopHearing = listenToCancelledSends(cancelledId => {
      if (cancelledId === opId) dismissToast(toastId)
    })
    setTimeout(stopHearing, leftMs)
  }

  /**
   * Reads the composer before it waits, because that may go. A save that runs may lack the last words. False when words
   * would be lost.
   */
  const saveLastWords = async (maxWaitMs?: number): Promise<boolean> => {
    const shown = composer.value
    if (!shown || hasEnded || !isSameUser()) return true
    shown.flushPendingForClose()
    const snapshot = shown.snapshot()
    const isWanted = (isDirty || running.value !== null) && !isUnedited(snapshot)
    if (isSending.value || shown.isSendUnderReview) {
      const departure = isSending.value && (await shown.untilSendEnds())
      if (departure) {
        // A composer that has gone meanwhile does not tell.
        if (!hasEnded && departure.kind === 'sent' && isSameUser()) offerUndo(departure.message)
        noteSent()
        return true
      }
      // The composer that would have said so is gone. Before a quit it is still there, and may go on sending.
      if (!maxWaitMs) reportFailure('mail.toast.sendFailed', snapshot.subject)
    }
    await Promise.race([running.value, ...(maxWaitMs ? [promiseTimeout(maxWaitMs)] : [])])
    if (!isWanted || !isSameUser()) return true
    // The save takes longer than a quit can wait, and may lack the last words.
    return running.value ? !isDirty : save(snapshot)
  }

  const saveLateFiles = async (left: Composer, uploads: Promise<readonly unknown[]>): Promise<void> => {
    const files = await uploads
    if (files.length > 0 && !hasEnded && isSameUser()) await save(left.snapshot())
  }

  listenToMain(main =>
    main.app?.registerQuitDraftFlush(async () => (await saveLastWords(MAX_QUIT_WAIT_MS)) || 'draft'),
  )
  listenToMain(main =>
    main.app?.registerQuitDraftFlush(() =>
      !hasEnded && composer.value?.untilUploadsEnd() ? 'draft' : undefined,
    ),
  )
  onBeforeUnmount(() => {
    const left = composer.value
    const uploads = hasEnded ? null : left?.untilUploadsEnd()
    if (uploads) openDrafts.followUploads(uploads)
    const saving: Promise<unknown> = saveLastWords()
    void openDrafts.finishBeforeQuit(
      left && uploads ? saving.then(() => saveLateFiles(left, uploads)) : saving,
    )
  })

  mail.onDraftIdRewired(rewire => {
    const { accountId, oldId, newId, draftId, attachments, savedAttachments, isSavedElsewhere } = rewire
    if (stored.value?.emailId !== oldId || accountId !== origin.accountId) return
    if (isSavedElsewhere) {
      // Neither text may replace the other: what the user writes from now on becomes a new draft.
      composer.value?.copyFilesFromDraft(newId)
      stored.value = null
      return
    }
    stored.value = { emailId: newId, draftId: draftId || stored.value.draftId }
    // Otherwise the next save would add them once more.
    if (attachments) composer.value?.applyReconciledAttachments(attachments, savedAttachments)
  })
  // What the user writes after that becomes a new draft.
  mail.onEmailRemoved(({ accountId, emailId }) => {
    if (stored.value?.emailId === emailId && (!accountId || accountId === origin.accountId))
      stored.value = null
  })

  return {
    /** A send that names it leaves no draft behind, and the server finds the files that only the draft has. */
    stored,
    isSaving: computed(() => running.value !== null),
    noteChange(): void {
      isDirty = true
    },
    noteSent,
    /** Thrown away. What was saved of it goes too. */
    async discard(): Promise<void> {
      hasEnded = true
      await running.value
      if (!stored.value) return
      const { emailId, draftId } = stored.value
      try {
        await quiesceDeletes([emailId])
        await mail.deleteDraft({ accountId: origin.accountId, emailId, draftId })
      } catch (error) {
        // The draft is still listed then, and can be deleted there.
        log.warn(`[AgentEmailPane] draft not deleted reason:${messageOf(error)}`)
      } finally {
        clearDeleting(emailId)
      }
    },

    offerUndo,

    /** The composer has gone before it could send. Who has thrown the answer away knows. */
    reportNotSent(subject: string): void {
      if (!hasEnded) reportFailure('mail.toast.sendFailed', subject)
    },

    /** However it ends. */
    async untilSaved(): Promise<void> {
      await running.value
    },

    /** Also what the user has not changed. False when it has failed, or while another save runs. */
    async saveNow(): Promise<boolean> {
      composer.value?.flushPendingForClose()
      return composer.value !== null && !running.value && save(composer.value.snapshot())
    },

    /** Whether the composer can go without a loss. */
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
    // One that is still on its way, or has failed, has no bytes that a server could read.
    attachments: attachments?.filter(({ status }) => !status || status === 'uploaded'),
    autoSave: true,
    emailId: stored?.emailId,
    draftId: stored?.draftId ?? undefined,
    originalMessageId: stored?.emailId ?? null,
    threadId: origin.threadId,
    conversationId: origin.conversationId ?? null,
    groupId: isForward ? null : groupIdOfAnswer({ to, cc, bcc }, origin),
    ...(isForward ? { inReplyTo: null, references: [] } : buildRfcReplyHeaders(origin)),
    replyToMessageId: isForward ? null : origin.id,
    forwardFromMessageId: isForward ? origin.id : null,
    isReplyAll: mode === 'replyAll',
  }
}
