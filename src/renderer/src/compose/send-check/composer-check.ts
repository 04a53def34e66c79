// Reviews the message of a composer before it is sent, and leads the user to what a finding is about.

import { until } from '@vueuse/core'
import { computed, nextTick, proxyRefs, shallowRef } from 'vue'
import { listenToMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useEmailStore } from '#renderer/mail/store/email/email-store.ts'
import { RECIPIENT_NAMES_WAIT_MS } from '#shared/mail/limits.ts'
import type { SendCheckInput } from '#shared/send-check/draft.ts'
import type { createCloudAttachments } from '../attachments/cloud-attachments.ts'
import type { ComposerContext } from '../composer-context.ts'
import type { createFromIdentity } from '../message/from-identity.ts'
import type { createSendReadiness } from '../message/send-readiness.ts'
import type { createWireBody } from '../message/wire-body.ts'
import type { createRecipientNaming } from '../recipients/recipient-naming.ts'
import { releaseWrittenLines } from '../signatures/signature-placement.ts'
import { useSignatures } from '../store/signature-store.ts'
import { useSendCheckFeature } from './feature.ts'
import { buildSendCheckInput, sendCheckThreadUpdate } from './input.ts'
import { useSendCheck } from './session.ts'
import type { SendCheckAction, SendCheckIntent } from './session-contract.ts'
import { sendCheckActionTelemetry } from './telemetry.ts'
import { createFileDescriptions, sendCheckLocalVersion } from './version.ts'

type Needed =
  | typeof createCloudAttachments
  | typeof createSendReadiness
  | typeof createFromIdentity
  | typeof createRecipientNaming
  | typeof createWireBody

export const createComposerCheck = (composer: ComposerContext<Needed>) => {
  const { inputs, state, root, editor, recipientRows, recipientsOf, selectedAccount, actions } = composer
  const { enabled: sendCheckEnabled } = useSendCheckFeature()
  const signatures = useSignatures()

  const findThreadUpdate = (selfAddresses: readonly string[]) => {
    const origin = inputs.originMail ?? null
    const { thread, threadMessagesCache } = useEmailStore()
    const cached = threadMessagesCache.get(origin?.threadId ?? '') ?? []
    const messages = [...(thread ?? []), ...cached]
    return sendCheckThreadUpdate(origin, state.sendCheckComposeStartedAt, messages, selfAddresses)
  }

  const describeFiles = createFileDescriptions()
  /**
   * Reads the body as it will arrive. The editor's own HTML changes with each picture that it loads, and holds labels
   * of its own.
   */
  const readBody = (): string => actions.wireBody('send')

  const currentSendCheckInput = (): SendCheckInput => {
    const { mode, quoteMode, originMail } = inputs
    const selfAddresses = state.sessionSelfAddrs ?? actions.identityCtx.value.selfAddrs
    const isOwnDraft = mode === 'draft' && !quoteMode
    const knownSignatures = signatures.signatures.map(({ content }) => content)
    return buildSendCheckInput({
      locale: i18n.global.locale.value,
      mode: mode === 'draft' && quoteMode ? quoteMode : mode,
      from: actions.selectedFromAddress.value || selectedAccount.value?.email || '',
      selfAddresses,
      to: recipientsOf('to'),
      cc: recipientsOf('cc'),
      bcc: recipientsOf('bcc'),
      subject: state.subject,
      bodyHtml: releaseWrittenLines(readBody(), knownSignatures),
      attachments: describeFiles(state.attachments),
      original: isOwnDraft ? null : (originMail ?? null),
      threadUpdate: findThreadUpdate(selfAddresses),
    })
  }

  const readVersion = () =>
    sendCheckLocalVersion(state.fromAccountId ?? '', readBody(), describeFiles(state.attachments))

  const session = useSendCheck(currentSendCheckInput, sendCheckEnabled, readVersion)
  const returnFocus = shallowRef<HTMLElement | null>(null)
  /** Set from the request for a review until it has ended, with the user's answer. */
  const runningReview = shallowRef<SendCheckIntent | null>(null)
  // A user who quits after pressing Send would believe that the message was sent, so the application asks first.
  listenToMain(main =>
    main.app?.registerQuitDraftFlush(() => (runningReview.value === 'send' ? 'send' : undefined)),
  )

  const canReview = () =>
    actions.canSend.value &&
    sendCheckEnabled.value &&
    session.state.value === 'idle' &&
    !state.composerUnmounted

  const review = async (intent: SendCheckIntent): Promise<boolean> => {
    const focused = document.activeElement
    if (!actions.commitForSend() || !canReview()) return false
    returnFocus.value = focused instanceof HTMLElement && focused !== document.body ? focused : null
    // The rows first take over what was committed, and then the names.
    await nextTick()
    await Promise.all([
      actions.settleRecipientNames(RECIPIENT_NAMES_WAIT_MS),
      // The first message of a window can be sent before its signature is there.
      until(() => signatures.loading).toBe(false, { timeout: RECIPIENT_NAMES_WAIT_MS }),
    ])
    await nextTick()
    if (!canReview()) return false
    state.holdRecipientNames = true
    try {
      return await session.review(intent)
    } finally {
      // Waits until after the send, which compares the message with what was reviewed.
      setTimeout(() => {
        state.holdRecipientNames = false
      })
    }
  }

  return {
    sendCheck: proxyRefs(session),
    sendCheckEnabled,
    sendCheckBusy: computed(() => runningReview.value !== null),
    /** True when the user has pressed Send, and so believes the message sent. */
    isSendUnderReview: computed(() => runningReview.value === 'send'),
    sendCheckReturnFocus: returnFocus,
    currentSendCheckInput,
    cancelSendCheck: session.cancel,
    isSendCheckCurrent: session.stillCurrent,

    /** Returns whether the message may be sent now. */
    async reviewBeforeSend(intent: SendCheckIntent = 'check'): Promise<boolean> {
      if (runningReview.value) return false
      runningReview.value = intent
      try {
        return await review(intent)
      } finally {
        runningReview.value = null
      }
    },

    async fixSendCheckFinding(action: SendCheckAction): Promise<void> {
      sendCheckActionTelemetry(action)
      session.cancel()
      if (action === 'attachment') return actions.attachFromSource('local')
      if (action !== 'body') state.headerCollapsed = false
      // The dialog first gives the focus back to where it was.
      await nextTick()
      const find = (selector: string) => root.value?.querySelector<HTMLElement>(selector)
      if (action === 'recipients') recipientRows.to.value?.focusInput()
      else if (action === 'sender') find('.from-trigger')?.focus()
      else if (action === 'subject') find('.subject-input')?.focus()
      else editor.value?.focus()
    },
  }
}
