// What happens around the composer once its message has left, or waits on the server for its time.

import { ref, watch } from 'vue'
import type { Departure, ScheduledMessage, SentMessage } from '#renderer/compose/composer-context.ts'
import { callMainPlain, listenToMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { resolveActiveFolderId, resolveFolderId } from '#shared/mail/folder-tree.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { ScheduledEmail } from '#shared/types/scheduled-email.ts'
import { formatSendTime } from '../../send-time.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import type { AnsweredMail, DraftSession } from './draft-session.ts'

type AnsweredPlace = Readonly<{ emailId: string; accountId: string; folderId: string | null }>

type Context = WorkspaceContext<
  | 'archiveAnswered'
  | 'archivePendingAnswer'
  | 'discardServerDraft'
  | 'emptyComposer'
  | 'endComposeFunnel'
  | 'forgetLateFiles'
  | 'forgetParkedAiWrite'
  | 'keepSendFailure'
  | 'leaveOpenEmail'
  | 'trackPendingSend'
>

export const createAfterSend = (context: Context) => {
  const { store, state, mail, composerRef, findAccount, actions, log } = context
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
      if (session && sentUnnamed.has(session))
        void actions.discardServerDraft({ ...session, isReplaced: true })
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

  /** The origin of a reopened draft is the draft itself, which only names the message that it answers. */
  const findAnswered = (origin: EmailRow, accountId: string): AnsweredPlace | null => {
    const account = findAccount(accountId)
    if (state.composer?.mode === 'draft') {
      const emailId = state.session?.replyToMessageId
      return emailId ? { emailId, accountId, folderId: resolveFolderId(account, 'inbox') } : null
    }
    const { activeFolderKey, activeFolderId } = store
    // A listed row names no folder of its own.
    const folderId = origin.folderId || resolveActiveFolderId(account, activeFolderKey, activeFolderId)
    return { emailId: origin.id, accountId, folderId }
  }

  /** The message may lie in another folder than the one on screen. */
  const findFolderToLeave = async (answered: AnsweredPlace, threadId: string): Promise<string | null> => {
    const { emailId, accountId, folderId } = answered
    const query = { threadId, accountId, headersOnly: true }
    // A draft that is opened again comes without its conversation.
    const members =
      store.threadMessagesCache.get(threadId) ?? (await mail.getLocalThreadMembers(query).catch(() => []))
    const member = members.find(({ id }) => id === emailId)
    const account = findAccount(accountId)
    const inboxId = resolveFolderId(account, 'inbox')
    const known = member?.folders?.length ? member.folders : null
    // Archived mail keeps its labels there, and stays in their lists. What a search has found may have none here yet.
    if (providerKindFromAccountId(accountId) === 'gmail')
      return !known || known.some(id => id === inboxId) ? inboxId : null
    const folderIds = known ?? [folderId ?? inboxId]
    const keepers = [resolveFolderId(account, 'sent'), resolveFolderId(account, 'archive')]
    return folderIds.find(id => !keepers.includes(id)) ?? null
  }

  listenToMain(main => main.app?.registerQuitDraftFlush(() => actions.archivePendingAnswer(), 'last'))

  return {
    canScheduleSend,

    onComposerSent: (message: SentMessage): void => onDeparture({ kind: 'sent', message }),
    onComposerScheduled: (message: ScheduledMessage): void => onDeparture({ kind: 'scheduled', message }),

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

    /** The message that is answered goes once the answer cannot be taken back any more. */
    async sendAndArchive(): Promise<void> {
      const origin = state.composer?.originMail
      const accountId = origin?.accountId || store.activeAccountId
      if (!origin?.id || !accountId || !composerRef.value) return
      const found = findAnswered(origin, accountId)
      // The message leaves meanwhile.
      const answered = found && {
        emailId: found.emailId,
        accountId,
        folderToLeave: findFolderToLeave(found, origin.threadId ?? ''),
      }
      const ofRunningSend = state.pendingArchiveAfterSend
      state.pendingArchiveAfterSend = answered
      await composerRef.value.send()
      // After a failure the next send may be an ordinary one. A second press sends nothing, and takes nothing back.
      if (state.pendingArchiveAfterSend === answered) state.pendingArchiveAfterSend = ofRunningSend
    },

    async archiveAnswered(answered: AnsweredMail | null): Promise<void> {
      const folderId = await answered?.folderToLeave
      if (!answered || !folderId) return
      const { emailId, accountId } = answered
      try {
        await mail.archive({ emailId, accountId, folderId })
      } catch (error) {
        log.warn(`[MailWorkspace] archive after send failed email_id:${emailId} reason:${messageOf(error)}`)
      }
    },
  }
}
