// Sends the message, at once or at a chosen time. A failure leaves the composer whole, with a line that says why.

import { computed, watch } from 'vue'
import { localizedFailure } from '#renderer/core/failure-text.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { lookup, primaryBindingFor } from '#renderer/core/keymap/bindings.ts'
import { parseEvent } from '#renderer/core/keymap/combo.ts'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { belongsToInputMethod } from '#renderer/core/keymap/input-method.ts'
import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import { showToast } from '#renderer/core/toasts.ts'
import { imapUnsupportedI18nKey } from '#renderer/mail/account-rules.ts'
import { MailIpcError } from '#renderer/mail/mail-error.ts'
import { forgetOpenNames } from '#renderer/mail/open-names.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { errorNameOf, messageOf } from '#shared/outside-values.ts'
import { bucketCount } from '#shared/telemetry/values.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import { recordAiDraftEditFireAndForget } from '../ai-draft-edits.ts'
import { isInsideAiWriteAnchor } from '../ai-write/marks.ts'
import type { AcceptedAiDraft, ComposerContext, Departure } from '../composer-context.ts'
import { RECIPIENT_FIELDS } from '../recipients/chip-moves.ts'
import { extractFirstRecipientName } from '../reply-recipients.ts'
import { createScheduleIntent, mayBeScheduled } from '../schedule-intent.ts'
import { scheduleSendSlots } from '../schedule-slots.ts'
import type { createComposerCheck } from '../send-check/composer-check.ts'
import type { SendCheckIntent } from '../send-check/session-contract.ts'
import { bodyAlreadyHasPromoSignature } from '../signatures/signature-placement.ts'
import type { createComposePayload } from './compose-payload.ts'
import type { createDraftChanges } from './draft-changes.ts'
import type { createSendReadiness } from './send-readiness.ts'
import type { createWireBody } from './wire-body.ts'

type Needed =
  | typeof createComposePayload
  | typeof createSendReadiness
  | typeof createDraftChanges
  | typeof createComposerCheck
  | typeof createWireBody

export const createComposeSend = (composer: ComposerContext<Needed>) => {
  const { inputs, emit, state, mail, log, aiWrite, selectedAccount, actions } = composer
  const scheduleIntent = createScheduleIntent(mail)

  let departure: Promise<Departure | null> = Promise.resolve(null)
  let isMaybeScheduled = false

  const canLeave = () => selectedAccount.value !== null && actions.canSend.value

  /** Takes the focus back into the text if a field or a button has lost it by being disabled. */
  const restoreLostFocus = (): void => {
    if (document.activeElement === document.body) composer.editor.value?.focus()
  }

  // The message is already fixed while the host sends it, so the user cannot change it then.
  watch(
    () => inputs.sending === true,
    isSending => {
      state.isSending = isSending
      if (!isSending) restoreLostFocus()
    },
  )

  /**
   * Sends or schedules with `work`. Until that has settled, nothing else can send or schedule. Returns the error, or
   * null.
   */
  const runDeparture = async (work: () => Promise<Departure>): Promise<unknown> => {
    const { promise, resolve } = Promise.withResolvers<Departure | null>()
    departure = promise
    state.isSending = true
    state.error = null
    actions.stopAutosave()
    try {
      resolve(await work())
      if (inputs.currentEmailId) forgetOpenNames(inputs.currentEmailId)
      state.hasLeft = true
      return null
    } catch (error) {
      isMaybeScheduled = mayBeScheduled(error)
      resolve(null)
      state.error = describeFailure(error, state.subject)
      actions.resumeAutosave()
      restoreLostFocus()
      return error
    } finally {
      state.isSending = false
    }
  }

  const consumeAiDraftBaseline = (): AcceptedAiDraft | null => {
    const accepted = state.aiDraftBaseline
    state.aiDraftBaseline = null
    return accepted
  }

  /** Reports how the user has changed an accepted text, from which the assistant learns. */
  const reportAiDraftEdit = ({ body, subject, to, cc, bcc }: ComposeEmailData): void => {
    const baseline = consumeAiDraftBaseline()
    if (!baseline) return
    const edit = {
      aiOriginalHtml: baseline.aiHtml,
      finalHtml: body,
      mode: inputs.mode,
      subject,
      toCount: to.length,
      ccCount: cc?.length ?? 0,
      bccCount: bcc?.length ?? 0,
      firstRecipientName: extractFirstRecipientName(to),
    }
    recordAiDraftEditFireAndForget(edit, log, 'InlineComposer')
  }

  const describeUse = () => {
    actions.syncBody()
    const provider = providerKindFromAccountId(state.fromAccountId)
    const dims = {
      recipient_count: bucketCount(RECIPIENT_FIELDS.flatMap(field => state[field]).length),
      has_attachments: state.attachments.length > 0,
      has_promo_signature: bodyAlreadyHasPromoSignature(state.body),
      compose_kind: inputs.mode === 'replyAll' ? 'reply_all' : inputs.mode,
    }
    return { surface: 'composer', accountProvider: provider === 'unknown' ? undefined : provider, dims }
  }

  const sendNow = async (requireCurrentCheck: boolean): Promise<void> => {
    actions.sendCheck.cancel()
    if (actions.stopAtOpenName() || !actions.commitForSend()) return
    if (requireCurrentCheck && !actions.sendCheck.stillCurrent()) {
      showToast({ text: i18n.global.t('sendCheck.stale'), tone: 'warn', logKey: 'sendCheck.stale' })
      return
    }
    if (!canLeave()) return
    aiWrite.forgetLookups()
    const { dims, ...use } = describeUse()
    featureFunnel.start('send', use)
    const failure = await runDeparture(async () => {
      const message = actions.buildComposePayload()
      const { messageId, platform, opId, undoUntil } = await mail.send(message)
      reportAiDraftEdit(message)
      const sent = {
        messageId,
        platform,
        ...(opId && { opId }),
        ...(typeof undoUntil === 'number' && { undoUntil }),
        subject: message.subject,
        accountId: message.accountId,
      }
      emit('sent', sent)
      return { kind: 'sent', message: sent }
    })
    if (failure) featureFunnel.fail('send', { ...use, dims, reason: 'error' })
    else featureFunnel.ok('send', { ...use, dims })
  }

  const sendReviewed = async (intent: SendCheckIntent): Promise<void> => {
    if (!actions.stopAtOpenName() && (await actions.reviewBeforeSend(intent))) await sendNow(true)
  }

  const send = async (): Promise<void> => {
    // A shortcut can come before the message may be sent. Continuing would close the assistant's panel and lose its
    // conversation.
    if (aiWrite.isOpen() && !canLeave()) return void actions.stopAtOpenName()
    if (actions.sendCheckEnabled.value) await sendReviewed('send')
    else await sendNow(false)
  }

  return {
    scheduleAllowed: computed(() => !actions.postsToGroupConversation.value),

    /** The last text of the assistant that the user has accepted. */
    peekAiDraftBaseline: (): AcceptedAiDraft | null => state.aiDraftBaseline,
    consumeAiDraftBaseline,

    /**
     * Settles with the running send, since a composer that is closed meanwhile emits no event any more. Null when the
     * send has failed.
     */
    waitForSendEnd: (): Promise<Departure | null> => departure,

    /** Whether the last send has failed without telling what became of the message. */
    isMaybeScheduled: (): boolean => isMaybeScheduled,

    findLateSchedule: scheduleIntent.findLateSchedule,

    send,

    /**
     * Reviews the message and shows the result, also when nothing was found. The user can send the message from there.
     */
    checkMessage: (): Promise<void> => sendReviewed('check'),

    async scheduleSend(targetIso: string): Promise<void> {
      if (actions.sendCheckBusy.value || actions.stopAtOpenName()) return
      actions.sendCheck.cancel()
      if (!actions.commitForSend() || !canLeave()) return
      const target = new Date(targetIso)
      const refusal = actions.postsToGroupConversation.value
        ? 'compose.groupReplyScheduleUnsupported'
        : // Time has passed since the choice. An invalid date fails the comparison too.
          !(target >= scheduleSendSlots.earliest(new Date())) && 'compose.scheduleTimePassed'
      if (refusal) {
        state.error = i18n.global.t(refusal)
        return
      }
      await runDeparture(async () => {
        const payload = actions.buildComposePayload(target.toISOString())
        const intentId = await scheduleIntent.idFor(payload, target.toISOString())
        const message = {
          ...payload,
          clientSendId: `sched-${payload.accountId}-${intentId}-${target.getTime()}`,
        }
        const scheduled = await mail.scheduleSend(message)
        reportAiDraftEdit(message)
        emit('scheduled', scheduled)
        return { kind: 'scheduled', message: scheduled }
      })
    },

    /** The application's shortcuts come first: a press that one of them has used arrives with its default prevented. */
    onKeydown(event: KeyboardEvent): void {
      if (event.defaultPrevented || belongsToInputMethod(event)) return
      if (event.key === 'Escape' && !state.isSending) {
        event.preventDefault()
        emit('close')
      }
      if (!isSendKey(event) || !actions.canSend.value || state.showTranslatePreview) return
      // A user who is writing to the assistant has not finished the message.
      if (isInsideAiWriteAnchor(event.target as Node)) return
      event.preventDefault()
      // The user has not yet read what the first press has shown.
      if (event.repeat) return
      if (inputs.externalSend) emit('sendShortcut')
      else void send()
    },
  }
}

/** Ctrl+Enter, with or without Shift, unless the user has chosen other keys, or none. */
const isSendKey = (event: KeyboardEvent): boolean => {
  if (!hasOwnKeys(CommandId.ComposeSend)) {
    const isTaken = event.shiftKey && hasOwnKeys(CommandId.ComposeSendAndArchive)
    return event.key === 'Enter' && (event.ctrlKey || event.metaKey) && !isTaken
  }
  const press = parseEvent(event)
  // A key without Ctrl or Alt writes into the text.
  return !press.bare && lookup(press).some(({ binding }) => binding.commandId === CommandId.ComposeSend)
}

/** Whether the user has chosen other keys for a command, or none. */
const hasOwnKeys = (command: CommandId): boolean => primaryBindingFor(command)?.source === 'user'

/**
 * Whether something else has answered in place of the server. The error's message is then our own, and written for the
 * log.
 */
const isOutage = (error: unknown): boolean =>
  error instanceof MailIpcError && (error.code ? /^http_\d/i.test(error.code) : error.status === -1)

const describeFailure = (error: unknown, subject: string): string => {
  const { t } = i18n.global
  const unsupportedKey = imapUnsupportedI18nKey(error)
  if (unsupportedKey) return t(unsupportedKey)
  if (error instanceof MailIpcError && error.code === 'rate_limited') return t('compose.errRateLimited')
  // Only a request to schedule can end this way, because a send does not wait for a server.
  if (mayBeScheduled(error))
    return t('agent.vedovud.scheduleOutcomeUnknown', { subject: subject || t('mail.toast.untitledSubject') })
  if (!(error instanceof MailIpcError) || error.code !== 'unauthorized_from_identity') {
    // The server's own words say best what is wrong with the message. Without a network there are none.
    const failure = error instanceof Error ? error : String(error)
    const text = isOutage(error) ? t('compose.errSendFailed') : messageOf(error)
    return localizedFailure(failure, text, '[InlineComposer] send', errorNameOf(error))
  }
  if (error.fromIdentitySource === 'group') return t('compose.errUnauthorizedFromGroup')
  return t(
    error.fromIdentitySource === 'shared'
      ? 'compose.errUnauthorizedFromShared'
      : 'compose.errUnauthorizedFromIdentity',
  )
}
