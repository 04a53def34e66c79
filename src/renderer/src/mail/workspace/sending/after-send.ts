// Closes the composer and reports the outcome once its message was sent or scheduled.

import { ref, watch } from 'vue'
import type { Departure, ScheduledMessage, SentMessage } from '#renderer/compose/composer-context.ts'
import { callMainPlain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { ScheduledEmail } from '#shared/types/scheduled-email.ts'
import { formatSendTime } from '../../send-time.ts'
import type { createComposerSession } from '../drafts/composer-session.ts'
import { discardServerDraft } from '../drafts/discard-server-draft.ts'
import type { AnsweredMail, DraftSession } from '../drafts/draft-session.ts'
import type { createLateFiles } from '../drafts/late-files.ts'
import type { createWriterPanelParking } from '../drafts/writer-panel-parking.ts'
import type { createListPosition } from '../list-position.ts'
import type { createDrainToasts } from '../queue/drain-toasts.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import type { createArchiveAnswered } from './archive-answered.ts'
import type { createUndoSend } from './undo-send.ts'

type Context = WorkspaceContext<
  | typeof createArchiveAnswered
  | typeof createComposerSession
  | typeof createLateFiles
  | typeof createWriterPanelParking
  | typeof createDrainToasts
  | typeof createListPosition
  | typeof createUndoSend
>

export const createAfterSend = (context: Context) => {
  const { store, state, mail, composerRef, actions, log } = context
  const user = useUserScope()
  const canScheduleSend = ref(false)
  /**
   * Sessions that were sent before their first save had ended. The send does not know that draft, so delete it later.
   */
  const sentUnnamed = new WeakSet<DraftSession>()

  watch(
    () => state.composerSending,
    isSending => {
      const { session } = state
      if (!isSending || !session) return
      if (session.emailId) sentUnnamed.delete(session)
      else sentUnnamed.add(session)
    },
    { flush: 'sync' },
  )

  const refreshScheduleSendGate = async (): Promise<void> => {
    const session = await callMainPlain(main => main.auth?.getSession())
    if (!session.success)
      log.warn(`[MailWorkspace] getSession failed for schedule-send gate reason:${session.error.message}`)
    canScheduleSend.value = session.success && session.data?.gkAiInboxScheduleSend === true
  }
  void refreshScheduleSendGate()

  const reportScheduled = ({ scheduledAt }: Pick<ScheduledMessage, 'scheduledAt'>): void => {
    const { t, locale } = i18n.global
    const when = formatSendTime(scheduledAt, locale.value)
    const logKey = 'mail.scheduleSend.scheduled'
    user.showToast({ tone: 'success', text: t('mail.scheduleSend.scheduled', { when }), logKey })
    void store.probeScheduledVisibility()
  }

  const reportSent = (
    { opId, undoUntil, accountId, subject }: SentMessage,
    answered: AnsweredMail | null,
  ) => {
    store.scheduleUnreadCountsRefresh()
    if (opId && undoUntil) actions.trackPendingSend({ opId, accountId, undoUntil, subject, answered })
    else void actions.archiveAnswered(answered)
  }

  /** Reports a failed send whose composer is closed. */
  const reportNotSent = (
    subject: string,
    emailId: string | null = null,
    logKey: 'agent.vedovud.scheduleOutcomeUnknown' | 'mail.toast.sendFailed' = 'mail.toast.sendFailed',
  ): void => {
    const { t } = i18n.global
    const text = t(logKey, { subject: subject || t('mail.toast.untitledSubject') })
    const toastId = user.showToast({ tone: 'error', text, logKey })
    // The user can still send it from Drafts.
    actions.keepSendFailure({ emailId }, toastId)
  }

  /** The reported messages. Before a quit both the open composer and `followSend` report the same one. */
  const reported = new WeakSet<Departure['message']>()

  /** Call it while the composer is open. The returned function reports the outcome of its send. */
  const prepareReport = () => {
    const { session, pendingArchiveAfterSend: answered } = state
    return ({ kind, message }: Departure): void => {
      if (reported.has(message)) return
      reported.add(message)
      if (session) actions.forgetLateFiles(session)
      if (session && sentUnnamed.has(session)) void discardServerDraft(mail, { ...session, isReplaced: true })
      if (kind === 'sent') reportSent(message, answered)
      else reportScheduled(message)
    }
  }

  const onDeparture = (departure: Departure): void => {
    const report = prepareReport()
    // A message that the user has chosen meanwhile replaces the composer once it is loaded.
    const hasChosenNext = store.detailLoading && store.selectedEmailId !== state.composerEmailId
    actions.endComposeFunnel(departure.kind === 'sent' ? 'ok' : undefined)
    actions.forgetParkedAiWrite()
    actions.emptyComposer()
    if (!hasChosenNext) actions.leaveOpenEmail()
    report(departure)
  }

  return {
    canScheduleSend,

    onComposerSent: (message: SentMessage): void => onDeparture({ kind: 'sent', message }),
    onComposerScheduled: (message: ScheduledMessage): void => onDeparture({ kind: 'scheduled', message }),

    /** Reports that a message was scheduled after all, once its draft is gone. `search` looks for it on the server. */
    async reportLateSchedule(search: Promise<ScheduledEmail | undefined>): Promise<void> {
      const isSameUser = user.fence()
      const scheduled = await search.catch(() => undefined)
      if (!scheduled || !isSameUser()) return
      reportScheduled(scheduled)
    },

    /** Reports that nothing was sent when a composer closes during the check: the user has pressed Send. */
    reportUnsentReview(): void {
      if (composerRef.value?.isSendUnderReview)
        reportNotSent(composerRef.value.snapshot().subject, state.session?.emailId)
    },

    /** Waits for the send of a composer that closes before it has ended. Returns whether the message has left. */
    async followSend(): Promise<boolean> {
      const [isSameUser, report] = [user.fence(), prepareReport()]
      const { session } = state
      const composer = composerRef.value
      const subject = composer?.snapshot().subject ?? ''
      const departure = await composer?.waitForSendEnd()
      if (!isSameUser()) return Boolean(departure)
      if (departure) report(departure)
      else if (state.session !== session) {
        const logKey = composer?.isMaybeScheduled() ? 'agent.vedovud.scheduleOutcomeUnknown' : undefined
        reportNotSent(subject, session?.emailId, logKey)
      }
      return Boolean(departure)
    },
  }
}
