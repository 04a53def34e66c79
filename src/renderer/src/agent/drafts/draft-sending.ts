// Sends the draft of the card, now or at a chosen time. Only the request itself can fail. Once the server has the message,
// nothing may suggest that the user send it again.

import { tryOnScopeDispose } from '@vueuse/core'
import { dropLocalAddresses } from '#renderer/compose/local-addresses.ts'
import { buildRfcReplyHeaders } from '#renderer/compose/reply-headers.ts'
import {
  createScheduleIntent,
  findScheduled,
  mayBeScheduled,
  recipientsOf,
} from '#renderer/compose/schedule-intent.ts'
import { scheduleSendSlots } from '#renderer/compose/schedule-slots.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { localizedFailure } from '#renderer/core/failure-text.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { announceSentDraft, markDraftSending } from '#renderer/mail/draft-coordination.ts'
import { MailIpcError, unwrap } from '#renderer/mail/mail-error.ts'
import { uncertainSendKey } from '#renderer/mail/uncertain-send.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { VedovudSendResult } from '#shared/types/agent-mail.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { ScheduledEmail, ScheduleResult } from '#shared/types/scheduled-email.ts'
import type { AgentDraftParams, DraftCardContext } from './card-context.ts'
import { type AttemptedSend, markBeingSent, readInterruptedSend } from './draft-binding.ts'
import type { createDraftElsewhere } from './draft-elsewhere.ts'
import type { createDraftParams } from './draft-params.ts'
import type { createDraftSaving } from './draft-saving.ts'
import type { createEditLearning } from './edit-learning.ts'
import { markDraftTerminal } from './end-states.ts'
import type { createFileWriteBack } from './file-write-back.ts'
import { useOpenDrafts } from './open-drafts.ts'
import type { createRealDraft } from './real-draft.ts'
import { trackDraftSave } from './save-gate.ts'
import type { createStoredDraft } from './stored-draft.ts'

type Needed =
  | typeof createDraftParams
  | typeof createRealDraft
  | typeof createDraftElsewhere
  | typeof createFileWriteBack
  | typeof createEditLearning
  | typeof createDraftSaving
  | typeof createStoredDraft

type ErrorKey =
  'compose.errNoAccount' | 'compose.errNoRecipient' | 'compose.scheduleTimePassed' | 'sendCheck.stale'

type OutcomeKey =
  | 'agent.vedovud.scheduleOutcomeUnknown'
  | 'compose.errSendFailed'
  | 'mail.toast.sendFailed'
  | ReturnType<typeof uncertainSendKey>

const REFUSAL_MS = 6000
const SUCCESS_MS = 4000

export const createDraftSending = (card: DraftCardContext<Needed>) => {
  const { scope, parsed, state, isClosed, composer, mail, log, actions } = card
  const { t } = i18n.global
  const { track } = useTracking()
  const openDrafts = useOpenDrafts()
  const isSameUser = openDrafts.fence()
  const scheduleIntent = createScheduleIntent(mail)
  /** The user knows that the message may already have been sent. Sending it again is then their decision. */
  let isUserWarned = false
  let hasLeftScreen = false
  tryOnScopeDispose(() => {
    hasLeftScreen = true
  })

  const isRefused = (): boolean =>
    isClosed.value ||
    state.discarding ||
    state.senderSwitching ||
    state.sendState === 'sending' ||
    openDrafts.isBeingSent(scope) ||
    composer.value?.stopAtOpenName() === true

  const showError = (logKey: ErrorKey): void =>
    void openDrafts.showToast({ tone: 'error', text: t(logKey), duration: REFUSAL_MS, logKey })

  /** Keeps the current text, so that the next card of the file can show it if the send fails. */
  const begin = (params: AgentDraftParams): void => {
    state.sendState = 'sending'
    if (state.isEdited) actions.keepOnDevice(params)
  }

  /** Adds the ids of the draft in the mailbox, which the server removes after sending. */
  const prepareDraftForTransport = async (params: AgentDraftParams): Promise<AgentDraftParams> => {
    const { draftPersistence } = actions
    const prepare = async () => {
      await actions.verifyIdentity()
      await actions.waitForSaves()
      const draft = await draftPersistence.prepareTransport(params)
      return { ...draft, body: dropLocalAddresses(draft.body) }
    }
    const ready = prepare()
    // `flush` also fails when only the agent's file lacks the latest text. That must not delay the send.
    if (scope.projectId && scope.path)
      trackDraftSave(
        scope.projectId,
        scope.path,
        ready.then(() => draftPersistence.flush()),
      )
    return ready
  }

  const subjectParam = (subject: string | undefined) => ({
    subject: subject || t('mail.toast.untitledSubject'),
  })

  const showOutcome = (logKey: OutcomeKey, subject: string | undefined): void =>
    openDrafts.showFailure(scope, 'send', t(logKey, subjectParam(subject)), logKey)

  const describeFailure = (
    error: unknown,
    { subject, accountId }: AgentDraftParams,
    stage: string,
  ): string => {
    if (error instanceof MailIpcError && error.code === 'send_outcome_unknown') {
      const isPartlySent = error.reason === 'recipients_refused'
      return t(isPartlySent ? 'agent.vedovud.partlySent' : uncertainSendKey(accountId), subjectParam(subject))
    }
    if (stage === 'draft_schedule' && mayBeScheduled(error))
      return t('agent.vedovud.scheduleOutcomeUnknown', subjectParam(subject))
    const failure = error instanceof Error ? error : String(error)
    return localizedFailure(failure, t('compose.errSendFailed'), '[AgentComposerHost]', stage)
  }

  const reportFailure = async (error: unknown, params: AgentDraftParams, stage: string): Promise<void> => {
    if (!isSameUser()) return
    const text = describeFailure(error, params, stage)
    isUserWarned ||= mayHaveLeft(error, stage)
    openDrafts.showFailure(scope, 'send', text, 'compose.errSendFailed')
    // The server may have removed the draft, so the next save has to restore it even without changes.
    Object.assign(state, { isEdited: true, saveBaseline: null })
    if (hasLeftScreen) await actions.saveDraft({ manual: false })
  }

  /** Runs a step whose failure must not make the send fail. */
  const runLogged = async (step: () => unknown): Promise<void> => {
    try {
      await step()
    } catch (error) {
      log.warn(`[AgentComposerHost] step beside a send failed reason:${messageOf(error)}`)
    }
  }

  /** The user can have sent it from Drafts or on another device, which the file does not show. */
  const mayBeSentAlready = async ({ subject }: AgentDraftParams): Promise<boolean> => {
    // If the check fails, the send itself fails for the same reason and reports it.
    const hasLeft = await actions.checkSentElsewhere().catch(() => false)
    if (!hasLeft || isUserWarned) return false
    state.sendState = 'idle'
    if (isSameUser()) showOutcome('mail.toast.sendOutcomeUnknown', subject)
    return true
  }

  const reportSent = ({ subject }: AgentDraftParams, missingFiles: readonly string[]): void => {
    const logKey = 'mail.toast.sendSucceeded'
    const text = t(logKey, subjectParam(subject))
    if (missingFiles.length === 0)
      return void openDrafts.showToast({ tone: 'success', text, duration: SUCCESS_MS, logKey })
    const names = missingFiles.map(name => name || t('mail.detail.unnamedAttachment')).join(', ')
    const subtext = `${names}: ${t('compose.attachFrom.resolveFailed')}`
    openDrafts.showToast({ tone: 'warn', text, subtext, duration: 0, logKey })
  }

  const finishSend = async (
    params: AgentDraftParams,
    sentMessageId: string | null,
    missingFiles: readonly string[],
  ): Promise<void> => {
    const { email, accountId, to } = params
    const sentAt = new Date().toISOString()
    card.finish({
      kind: 'sent',
      at: sentAt,
      to: to.join(', '),
      messageId: sentMessageId,
      accountId,
      email,
    })
    const writing = actions.writeBackFile(params, { sent: true, sentAt, sentMessageId })
    markDraftTerminal(scope.projectId, scope.path, 'sent')
    actions.recordCommittedAgentDraftEdit(params, 'send')
    track('mail_message_sent', { surface: 'agent', platform: card.platformOf(email) })
    reportSent(params, missingFiles)
    await writing
  }

  const sendMessage = async (message: AgentDraftParams): Promise<VedovudSendResult> => {
    const endLeaving = markDraftSending(message.emailId ?? '')
    const answer = await callMain(main => main.nativeAgent?.vedovudSend(message))
    endLeaving()
    return unwrap(answer, 'vedovudSend')
  }

  const deliver = async (params: AgentDraftParams): Promise<void> => {
    begin(params)
    if (await mayBeSentAlready(params)) return
    let sent: VedovudSendResult
    try {
      const message = await prepareDraftForTransport(params)
      await runLogged(() => markBeingSent(scope, describeAttemptedSend(message)))
      sent = await sendMessage(message)
    } catch (error) {
      state.sendState = 'error'
      markBeingSent(scope, null)
      return reportFailure(error, params, error instanceof MailIpcError ? 'send' : 'send_threw')
    }
    state.sendState = 'sent'
    const { messageId, missingFiles = [] } = sent
    const sentMessageId = messageId || null
    const finishing = isSameUser() && runLogged(() => finishSend(params, sentMessageId, missingFiles))
    if (!finishing)
      actions.keepOnDevice(params, { sent: true, sentAt: new Date().toISOString(), sentMessageId })
    // From here on, the stored text says that the message was sent.
    markBeingSent(scope, null)
    await finishing
  }

  /** With `requireCurrentCheck`, sends only the text that was reviewed. */
  const sendNow = async (requireCurrentCheck: boolean): Promise<void> => {
    composer.value?.cancelSendCheck()
    if (isRefused() || state.uploading) return
    const params = actions.buildParams(true)
    // If the composer holds the message back, it says why.
    if (!params) return actions.buildParams() ? undefined : showError('compose.errNoAccount')
    // The accepted suggestion of the assistant can contain recipients without addresses.
    if (composer.value?.stopAtOpenName()) return
    if (requireCurrentCheck && !composer.value?.isSendCheckCurrent()) return showError('sendCheck.stale')
    if ([params.to, params.cc, params.bcc].every(list => !list?.length))
      return showError('compose.errNoRecipient')
    await openDrafts.trackSend(scope, deliver(params))
  }

  const sendReviewed = async (intent: 'send' | 'check'): Promise<void> => {
    if (isRefused() || state.uploading) return
    const subject = composer.value?.snapshot().subject
    if (await composer.value?.reviewBeforeSend(intent)) return sendNow(true)
    // A user who pressed Send and left during the review believes that the message was sent.
    if (intent === 'check' || !hasLeftScreen || !isSameUser()) return
    showOutcome('mail.toast.sendFailed', subject)
  }

  const describeScheduled = (params: AgentDraftParams, target: Date, intentId: string): ComposeEmailData => {
    const { email: _, fromAddress, emailId, draftId, autoSave: __, ...message } = params
    const origin = state.originMail
    return {
      ...message,
      ...(fromAddress && { fromAddress }),
      ...(origin && { threadId: origin.threadId, conversationId: origin.conversationId }),
      ...(origin && params.replyToMessageId && buildRfcReplyHeaders(origin)),
      isReplyAll: parsed?.replyAll ?? false,
      ...(emailId && { emailId, originalMessageId: emailId }),
      ...(draftId && { draftId }),
      scheduledTime: target.toISOString(),
      clientSendId: `sched-${intentId}-${target.getTime()}`,
    }
  }

  const recordSchedule = (
    params: AgentDraftParams,
    { scheduledAt, scheduledActionId }: Pick<ScheduleResult, 'scheduledAt' | 'scheduledActionId'>,
  ): Promise<void> => {
    card.finish({ kind: 'scheduled', at: scheduledAt, actionId: scheduledActionId })
    const writing = actions.writeBackFile(params, { sent: false, scheduledAt, scheduledActionId })
    markDraftTerminal(scope.projectId, scope.path, 'scheduled')
    return writing
  }

  const finishSchedule = async (params: AgentDraftParams, scheduled: ScheduleResult): Promise<void> => {
    const writing = recordSchedule(params, scheduled)
    actions.recordCommittedAgentDraftEdit(params, 'send')
    await writing
  }

  const schedule = async (params: AgentDraftParams, target: Date): Promise<void> => {
    begin(params)
    if (await mayBeSentAlready(params)) return
    try {
      const message = await prepareDraftForTransport(params)
      const scheduledAt = target.toISOString()
      const intentId = await scheduleIntent.idFor(message, scheduledAt)
      await runLogged(() => markBeingSent(scope, { ...describeAttemptedSend(message), scheduledAt }))
      const scheduled = await mail.scheduleSend(describeScheduled(message, target, intentId))
      announceSentDraft(message.emailId ?? '')
      const finishing = isSameUser() && runLogged(() => finishSchedule(params, scheduled))
      const { scheduledAt: at, scheduledActionId } = scheduled
      if (!finishing) actions.keepOnDevice(params, { sent: false, scheduledAt: at, scheduledActionId })
      markBeingSent(scope, null)
      await finishing
    } catch (error) {
      state.sendState = 'idle'
      markBeingSent(scope, null)
      return reportFailure(error, params, 'draft_schedule')
    }
    state.sendState = 'idle'
  }

  /** Asks the server whether it has received a scheduled message. */
  const findInterruptedSchedule = async (begun: AttemptedSend, scheduledAt: string): Promise<void> => {
    const { accountId } = begun
    const waiting = await mail.listScheduled({ accountId }).catch(() => null)
    if (!isSameUser()) return
    // The next card tries again.
    if (!waiting) return showOutcome('agent.vedovud.scheduleOutcomeUnknown', begun.subject)
    const found = findScheduled(waiting, { ...begun, scheduledAt })
    const isAhead = Date.parse(scheduledAt) > Date.now()
    if (found) void runLogged(() => recordSchedule(describeWaiting(found, accountId), found))
    else showOutcome(isAhead ? 'compose.errSendFailed' : 'mail.toast.sendOutcomeUnknown', begun.subject)
    markBeingSent(scope, null)
  }

  return {
    sendNow,

    /**
     * Reports a send that was interrupted by the end of the application. Otherwise the draft would look as if it had never
     * been sent.
     */
    async reportInterruptedSend(): Promise<void> {
      const begun = readInterruptedSend(scope)
      if (!begun) return
      isUserWarned = true
      if (begun.scheduledAt) return findInterruptedSchedule(begun, begun.scheduledAt)
      markBeingSent(scope, null)
      showOutcome(uncertainSendKey(begun.accountId), begun.subject)
    },

    /** Called by the send button. */
    async send(): Promise<void> {
      if (composer.value?.sendCheckEnabled) await sendReviewed('send')
      else await sendNow(false)
    },

    /** Shows the result of a review, even if it has found nothing. The user can send the message from there. */
    checkMessage: (): Promise<void> => sendReviewed('check'),

    async scheduleSend(targetIso: string): Promise<void> {
      if (composer.value?.sendCheckBusy) return
      composer.value?.cancelSendCheck()
      if (isRefused() || !state.canScheduleSend || !composer.value?.scheduleAllowed) return
      const target = new Date(targetIso)
      // Also refuses an invalid date, for which the comparison is false.
      if (!(target >= scheduleSendSlots.earliest(new Date()))) return showError('compose.scheduleTimePassed')
      const params = actions.buildParams(true)
      if (params && state.canSend && !composer.value?.stopAtOpenName())
        await openDrafts.trackSend(scope, schedule(params, target))
    },
  }
}

const mayHaveLeft = (error: unknown, stage: string): boolean =>
  (error instanceof MailIpcError && error.code === 'send_outcome_unknown') ||
  (stage === 'draft_schedule' && mayBeScheduled(error))

const describeAttemptedSend = (params: AgentDraftParams): AttemptedSend => {
  const { subject, accountId } = params
  return { subject, accountId, recipients: recipientsOf(params) }
}

const describeWaiting = (email: ScheduledEmail, accountId: string): AgentDraftParams => {
  const { accountEmail, fromAddress, to, cc, bcc, subject, body, contentType, attachments } = email
  const content = { to, cc, bcc, subject, body, contentType, attachments }
  return { ...content, accountId, email: accountEmail ?? '', fromAddress }
}
