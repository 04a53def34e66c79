// What happens around the composer once its message has left, or waits on the server for its time.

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
  /** Handed over before the first save had answered, so the send names no draft. */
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

  /** The composer that would have said so is gone. */
  const reportNotSent = (
    subject: string,
    emailId: string | null = null,
    logKey: 'agent.vedovud.scheduleOutcomeUnknown' | 'mail.toast.sendFailed' = 'mail.toast.sendFailed',
  ): void => {
    const { t } = i18n.global
    const text = t(logKey, { subject: subject || t('mail.toast.untitledSubject') })
    const toastId = user.showToast({ tone: 'error', text, logKey })
    // It can still leave from the drafts.
    actions.keepSendFailure({ emailId }, toastId)
  }

  /** A composer that stays open, as before a quit, tells of its send, and so does whoever follows that. */
  const reported = new WeakSet<Departure['message']>()

  /** Take it while the composer is there. */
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
    // Another message takes the composer's place once it has been read.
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

    /** Its draft has gone. `search` tells whether the server has scheduled it. */
    async reportLateSchedule(search: Promise<ScheduledEmail | undefined>): Promise<void> {
      const isSameUser = user.fence()
      const scheduled = await search.catch(() => undefined)
      if (!scheduled || !isSameUser()) return
      reportScheduled(scheduled)
    },

    /** Who has pressed Send and leaves while the message is still reviewed believes it sent. */
    reportUnsentReview(): void {
      if (composerRef.value?.isSendUnderReview)
        reportNotSent(composerRef.value.snapshot().subject, state.session?.emailId)
    },

    /** For a composer that goes before its send has ended. Returns whether the message has left. */
    async followSend(): Promise<boolean> {
      const [isSameUser, report] = [user.fence(), prepareReport()]
      const { session } = state
      const composer = composerRef.value
      const subject = composer?.snapshot().subject ?? ''
      const departure = await composer?.untilSendEnds()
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
