// Runs what happens when a composer opens and when it closes, in order.

import { until } from '@vueuse/core'
import { nextTick, watch } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { createAiWriteOpening } from '../ai-write/host/open.ts'
import type { createAiWriteParking } from '../ai-write/host/parking.ts'
import type { createAttachmentList } from '../attachments/attachment-list.ts'
import type { createForwardedFiles } from '../attachments/forwarded-files.ts'
import type { createSavedAttachments } from '../attachments/saved-attachments.ts'
import type { ComposerContext, FocusedPlace } from '../composer-context.ts'
import type { createBodySync } from '../editor/body-sync.ts'
import type { createImageBinding } from '../pictures/image-binding.ts'
import type { createImageWatcher } from '../pictures/image-watcher.ts'
import type { createPictureUrls } from '../pictures/picture-urls.ts'
import type { QuoteMode } from '../quote-block.ts'
import { useSignatures } from '../store/signature-store.ts'
import type { createFromIdentity } from './from-identity.ts'
import type { createInitialFill } from './initial-fill.ts'
import type { createSendReadiness } from './send-readiness.ts'

/**
 * The creators whose actions this part calls. The imports above bring in types alone, so nothing
 * here loads those modules at run time.
 */
type Needed =
  | typeof createImageWatcher
  | typeof createSavedAttachments
  | typeof createSendReadiness
  | typeof createAiWriteOpening
  | typeof createBodySync
  | typeof createForwardedFiles
  | typeof createImageBinding
  | typeof createFromIdentity
  | typeof createAttachmentList
  | typeof createInitialFill
  | typeof createAiWriteParking
  | typeof createPictureUrls

/**
 * Creating the lifecycle already starts the watchers below. Filling the editor, showing pictures
 * and setting the focus wait for `mount`.
 */
export const createLifecycle = (composer: ComposerContext<Needed>) => {
  const { inputs, emit, state, root, editor, recipientRows, isReply, effectiveQuoteKind, log, actions } =
    composer
  const { track } = useTracking()
  const signatures = useSignatures()

  // Immediate, so the host learns the present value at once and need not assume one until the
  // first change.
  watch(actions.canSend, canSend => emit('canSendChange', canSend), { immediate: true })
  watch(
    () => state.isSending,
    isSending => emit('sendingChange', isSending),
    { immediate: true },
  )
  watch(actions.isUploading, isUploading => emit('uploadingChange', isUploading), { immediate: true })

  // Handles only later changes of the mode, since `mount` deals with the first one. With the flush
  // after rendering, the callback finds the page already updated for the new mode.
  watch(
    () => inputs.mode,
    mode => {
      if (isReply.value) void actions.fireAutoReplyOpenOnce(mode)
      else actions.closeAiWrite('bail')
    },
    { flush: 'post' },
  )

  // The subject wins over the mode. Otherwise a new or forwarded message starts at the recipients
  // even when the focused place is 'text', while a reply goes to the editor unless the recipients
  // are asked for.
  const focusFirstField = (): void => {
    const { mode, focusedPlace, focusRecipients } = inputs
    if (focusedPlace === 'elsewhere') return
    const startsWithPeople =
      mode === 'new' || mode === 'forward' || focusRecipients || focusedPlace === 'people'
    if (focusedPlace === 'subject') root.value?.querySelector<HTMLElement>('.subject-input')?.focus()
    else if (startsWithPeople) recipientRows.to.value?.focusInput()
    else editor.value?.focus()
  }

  const inheritFromOrigin = (origin: EmailRow, mode: QuoteMode): void => {
    // Read first, because binding the pictures removes their citations.
    const citedCids = actions.collectCitedCidsFromEditor()
    const converted = actions.referToOriginalFiles(origin)
    const pictures = actions.inheritInlineImagesFromOrigin(origin)
    // Only a forwarded message takes over files. The cited ids go along because the editor no
    // longer shows them at this point.
    const files = mode === 'forward' ? actions.inheritForwardedFiles(origin, citedCids) : 0
    // Nothing taken over means no event. With 0 converted, 2 pictures and 1 file the sum is 3, and
    // the event carries '0', '2' and '1'.
    if (converted + pictures + files === 0) return
    track('compose_inherit_attachments', {
      mode,
      provider: providerKindFromAccountId(state.fromAccountId),
      inline_count: String(pictures),
      regular_count: String(files),
      converted_count: String(converted),
      zero_upload: 'true',
    })
  }

  // Needs the filled editor, because the citations are read from it. A draft that has a quote kind
  // takes the second path, not the first.
  const showCitedPictures = (): void => {
    const { mode, originMail } = inputs
    if (!effectiveQuoteKind.value && mode === 'draft') actions.resolveInlineCidsInDraft()
    if (effectiveQuoteKind.value && originMail) inheritFromOrigin(originMail, effectiveQuoteKind.value)
    actions.rehydrateStorageBackedInlineImages()
  }

  // Catches its own failure, so callers may drop the promise. The message then simply stays
  // without a signature.
  const placeLateSignature = async (): Promise<void> => {
    try {
      await signatures.ensureLoaded()
      // A running review has read the message without the signature.
      await until(() => state.holdRecipientNames).toBe(false)
      actions.signUntouchedBody()
    } catch (error) {
      log.warn(`Signatures not loaded, the message goes without one reason:${messageOf(error)}`)
    }
  }
  // A second chance after a failed load. Once the signatures are loaded, the callback does
  // nothing.
  whenServersAnswerAgain(() => signatures.loaded || void placeLateSignature())

  return {
    // The order matters: account and fields come before the editor, and the editor before its
    // pictures and the focus.
    async mount(): Promise<void> {
      // Read before anything is awaited, because the signatures can finish loading meanwhile, and
      // the last step must know whether they were there for `signNewMessage`.
      const isSigned = signatures.loaded
      actions.initAccount()
      actions.primeFromMode()
      actions.signNewMessage()
      actions.fillEditor()
      void actions.restoreAiWriteState()
      // From now on the editing commands write styles, which mail programs keep, and no `font` elements.
      document.execCommand('styleWithCSS', false, 'true')
      actions.attachInlineImageObserver()
      showCitedPictures()
      focusFirstField()
      await nextTick()
      // The composer can be closed during the tick. Nothing may be emitted or opened after that.
      if (state.composerUnmounted) return
      // Changes count as edits from here on. Ending this before the tick would let the watchers
      // take the fill itself for a change and start an autosave.
      state.priming = false
      if (inputs.mode === 'draft') {
        emit('baseline-ready')
        emit('inline-inheritance-done')
      }
      void actions.fireAutoReplyOpenOnce(inputs.mode)
      if (!isSigned) await placeLateSignature()
    },

    // Gives the place in the terms that `focusFirstField` understands. Whatever is neither subject
    // nor recipient counts as 'text', including the host's buttons.
    findFocusedPlace(): FocusedPlace {
      const focused = document.activeElement
      // The host's buttons stand beside the composer.
      if (!focused || !root.value?.parentElement?.contains(focused)) return 'elsewhere'
      if (focused.matches('.subject-input')) return 'subject'
      return focused.closest('.recipient-input') ? 'people' : 'text'
    },

    unmount(): void {
      actions.closeAiWrite('bail')
      // Stops a `mount` that is still waiting for its tick.
      state.composerUnmounted = true
      actions.detachInlineImageObserver()
      actions.releasePictureUrls()
    },
  }
}
