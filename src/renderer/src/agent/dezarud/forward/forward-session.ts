// Forwards one message into the team chat. Each recipient gets it only once, however often the user has to try.

import { callMain } from '#renderer/core/bridge.ts'
import { i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'
import { openWebPage } from '#renderer/core/open-link.ts'
import { mailTelemetry } from '#renderer/core/telemetry/mail-telemetry.ts'
import { showToast } from '#renderer/core/toasts.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { deriveGroupReadParams } from '#renderer/mail/group-read.ts'
import { classifyTelemetryError } from '#shared/telemetry/error-class.ts'
import type { DezarudSelection } from '#shared/types/dezarud.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { IpcError } from '#shared/types/ipc-result.ts'
import { toPlainDezarudSelection } from '../destination.ts'
import {
  type ForwardRecipient,
  MAX_FORWARD_DEZARUD_RECIPIENTS,
  recipientFor,
  recipientLabel,
  targetKindOf,
} from './recipients.ts'

type ForwardState = {
  phase: 'compose' | 'sending'
  recipients: readonly ForwardRecipient[]
  /** In the language of the UI. */
  error: string
}

type ForwardedEmail = Readonly<{
  detail: EmailRow
  provider: string
  viewFolderId: string | null
  /** Called when all recipients have the message. */
  onDone(): void
}>

const SUCCESS_TOAST_MS = 6000

/** Exists as long as the component that calls it. */
export const useForwardSession = ({ detail, provider, viewFolderId, onDone }: ForwardedEmail) => {
  const { t } = i18n.global
  const user = useUserScope()
  const state = user.state<ForwardState>(() => ({ phase: 'compose', recipients: [], error: '' }))
  /** The channel of each recipient who has received the message. */
  const deliveries = new Map<string, DezarudSelection>()
  // The latest attempt for each recipient, by the recipient's key. Entries stay when a recipient
  // is removed, so choosing the same one again with the same note still repeats the earlier
  // attempt.
  const attempts = new Map<string, Readonly<{ idempotencyKey: string; caption: string }>>()
  let attemptCount = 0

  /** With the same key, the server recognises a repeated attempt, even if the answer to the first was lost. */
  const idempotencyKeyFor = (key: string, caption: string): string => {
    // Sending "Look" twice gives one key, and "Look at this" gives a new one. Going back to "Look"
    // gives a third, because only the latest note is remembered.
    const earlier = attempts.get(key)
    if (earlier?.caption === caption) return earlier.idempotencyKey
    const idempotencyKey = crypto.randomUUID()
    attempts.set(key, { idempotencyKey, caption })
    return idempotencyKey
  }

  /** Returns the error, or null. */
  const sendTo = async ({ key, selection }: ForwardRecipient, caption: string): Promise<IpcError | null> => {
    const idempotencyKey = idempotencyKeyFor(key, caption)
    // Taken before the first wait, so that it stands for the user who confirmed.
    const isSameUser = user.fence()
    const resolved = await callMain(main => main.nativeAgent?.dezarudResolve(selection))
    if (!resolved.success) return resolved.error
    const { channelId } = resolved.data
    // A change of user ends in the same error as a missing channel. It is not shown, because
    // `confirm` checks its own fence right after this returns.
    if (!channelId || !isSameUser()) return { message: 'destination_resolve_failed' }
    const forward = {
      accountId: detail.accountId,
      messageId: detail.id,
      channelId,
      caption,
      idempotencyKey,
      ...groupIdsOf(detail, viewFolderId),
    }
    const posted = await callMain(main => main.mail?.forwardToDezarud(forward))
    if (!posted.success) return posted.error
    // Recorded only once the post has succeeded, since this entry is what keeps later attempts
    // from sending again. The resolved selection is stored, as it has the channel that the toast
    // opens.
    deliveries.set(key, toPlainDezarudSelection(resolved.data))
    return null
  }

  const finish = (): void => {
    // A map keeps the order of insertion, so this is the earliest delivery.
    const [first] = deliveries.values()
    const names = state.recipients.map(({ selection }) => recipientLabel(selection))
    state.phase = 'compose'
    onDone()
    showToast({
      tone: 'success',
      text: t('mail.forwardDezarud.successBody', { target: new Intl.ListFormat(uiLocale()).format(names) }),
      logKey: 'mail.forwardDezarud.successBody',
      duration: SUCCESS_TOAST_MS,
      ...createOpenAction(first),
    })
  }

  return {
    state,

    toggleRecipient(selection: DezarudSelection): void {
      // A recipient added now would be missing from the running loop, yet `finish` would name them
      // as having received the message.
      if (state.phase === 'sending') return
      const chosen = recipientFor(selection)
      const others = state.recipients.filter(({ key }) => key !== chosen.key)
      // If filtering removed nothing, the recipient was not in the list. With five chosen, a sixth
      // leaves 5 of 5 and is refused, while one of the five leaves 4 of 5 and is removed, so the
      // limit never prevents a removal.
      const isNew = others.length === state.recipients.length
      if (isNew && others.length >= MAX_FORWARD_DEZARUD_RECIPIENTS) {
        state.error = t('mail.forwardDezarud.recipientCap', { max: MAX_FORWARD_DEZARUD_RECIPIENTS })
        return
      }
      state.recipients = isNew ? [...others, chosen] : others
      // Removing a recipient leaves the last error in place.
      if (isNew) state.error = ''
    },

    /** Whether some of the chosen recipients have not received the message yet. */
    hasPending: (): boolean => state.recipients.some(({ key }) => !deliveries.has(key)),

    async confirm(caption: string): Promise<void> {
      if (state.phase === 'sending' || state.recipients.length === 0) return
      // Whoever has the message is left out, even if the note has changed since or they were
      // removed and chosen again.
      const pending = state.recipients.filter(({ key }) => !deliveries.has(key))
      state.error = ''
      const [first] = pending
      // Happens when the recipients that failed were removed: the others have the message, so the
      // forward is complete without another attempt.
      if (!first) return finish()

      const use = {
        provider,
        targetKind: targetKindOf(first.selection),
        retry: attemptCount++ > 0,
        recipientCount: pending.length,
      }
      const startedAtMs = performance.now()
      mailTelemetry.forwardToDezarudConfirm(use)
      state.phase = 'sending'
      const isSameUser = user.fence()
      const failures = new Map<string, IpcError>()
      // One after another, in the order of choosing. A failure is noted and does not keep the rest
      // from being tried.
      for (const recipient of pending) {
        const failure = await sendTo(recipient, caption)
        // After a change of user, nothing more is sent and neither the state nor a toast reports
        // the result.
        if (!isSameUser()) return
        if (failure) failures.set(recipient.key, failure)
      }
      const durationMs = performance.now() - startedAtMs
      // Set anew for everyone, so that a mark from an earlier attempt disappears once the message
      // has arrived.
      state.recipients = state.recipients.map(recipient => ({
        ...recipient,
        failed: failures.has(recipient.key),
      }))

      const [firstFailure] = failures.values()
      if (!firstFailure) {
        mailTelemetry.forwardToDezarudSuccess({ ...use, durationMs })
        return finish()
      }
      state.phase = 'compose'
      state.error =
        deliveries.size > 0
          ? t('mail.forwardDezarud.partiallyFailed', { count: failures.size }, failures.size)
          : t('mail.forwardDezarud.failed')
      // The failure is a plain object, so its fields are copied onto an error before it is
      // classified. Only the first failure is reported.
      const errorType = classifyTelemetryError(Object.assign(new Error(), firstFailure))
      mailTelemetry.forwardToDezarudFailure({ ...use, durationMs, errorType })
    },
  }
}

/** Returns either both ids or neither. */
const groupIdsOf = (email: EmailRow, viewFolderId: string | null) => {
  const groupId = email.groupId || deriveGroupReadParams(email, null, viewFolderId)?.groupId
  return groupId && email.conversationId ? { groupId, conversationId: email.conversationId } : {}
}

/** The conversation can only be opened in a workspace that has a slug. */
const createOpenAction = (delivery: DezarudSelection | undefined) => {
  // An empty object adds nothing when it is spread, so the toast then has no button.
  if (!delivery?.channelId || !delivery.workspace.slug) return {}
  const channel = { workspaceSlug: delivery.workspace.slug, channelId: delivery.channelId }
  const onClick = () => void openWebPage(main => main.mail?.openDezarudChannel(channel))
  return { action: { label: i18n.global.t('mail.forwardDezarud.openConversation'), onClick } }
}
