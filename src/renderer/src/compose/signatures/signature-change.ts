// Changes the signature of a message that is being written.

import { watch } from 'vue'
import { parseCanonicalInert } from '#renderer/core/html/canonical-parse.ts'
import type { Account } from '#shared/types/account.ts'
import type { createAiWriteAccept } from '../ai-write/host/accept.ts'
import type { ComposerContext } from '../composer-context.ts'
import type { createBodySync } from '../editor/body-sync.ts'
import { parseForEditor } from '../editor/body-sync.ts'
import type { createInitialFill } from '../message/initial-fill.ts'
import type { createWireBody } from '../message/wire-body.ts'
import { removeBrokenBoxes } from '../pictures/broken-box.ts'
import { useSignatures } from '../store/signature-store.ts'
import { isSignatureEdited } from '../unedited-rule.ts'
import {
  bodyAlreadyHasPromoSignature,
  findSignature,
  hasNonText,
  manualReplaceSignature,
  manualSignatureMode,
  releaseWrittenLines,
  stripPromoSignature,
  wrapSignature,
} from './signature-placement.ts'

type Needed =
  typeof createInitialFill | typeof createAiWriteAccept | typeof createBodySync | typeof createWireBody

export const createSignatureChange = (composer: ComposerContext<Needed>) => {
  const { state, aiWrite, selectedAccount, actions } = composer
  const signatures = useSignatures()

  /** The signature that the user has chosen beside an answer which they have neither accepted nor discarded. */
  let waitingContent: (() => string) | null = null
  /** Default signatures from before a change. A message that was begun with one of them still holds it. */
  const formerDefaults = new Set<string>()

  const defaultContent = (account: Account | null): string =>
    signatures.getDefaultSignatureForAccount(account?.email)?.content ?? ''

  // Signs the message again when the default has changed in the settings, or on another device. An empty message would
  // otherwise count as written, and become a draft.
  watch(
    [() => selectedAccount.value?.email, () => defaultContent(selectedAccount.value)],
    ([address], [formerAddress, formerContent]) => {
      if (address !== formerAddress) return
      if (formerContent) formerDefaults.add(formerContent)
      // During a review this would be a change of the message, and the user would have to press Send again.
      if (!state.holdRecipientNames) actions.signUntouchedBody()
    },
  )

  const listKnownContents = (): readonly string[] => [
    ...signatures.signatures.map(signature => signature.content),
    ...formerDefaults,
  ]

  /** The body with everything outside the signature that the user has written around it. */
  const readReleasedBody = (): string => {
    actions.syncBody()
    return releaseWrittenLines(state.body, listKnownContents())
  }

  /** Replaces the signature. Empty content only removes the present one. */
  const replaceSignature = (content: string): void => {
    const before = aiWrite.serializeBody()
    state.body = readReleasedBody()
    const hasOwnWords = isSignatureEdited({ body: state.body, signatures: listKnownContents() })
    const mode = manualSignatureMode(actions.signatureMode(), state.body)
    const signed = manualReplaceSignature(mode, stripPromoSignature(state.body), toSignatureHtml(content))
    state.body = bodyAlreadyHasPromoSignature(state.body) ? actions.addPromoLine(mode, signed) : signed
    actions.showChangedBody()
    actions.recordReplacedSignature(before, hasOwnWords)
  }

  const replaceWhenIdle = (content: () => string): void => {
    waitingContent = content
    aiWrite.whenIdle(() => {
      if (!waitingContent) return
      const latest = waitingContent()
      waitingContent = null
      replaceSignature(latest)
    })
  }

  /** Removes the promotional line if the account that the message leaves from has it switched off. */
  const dropUnwantedPromoLine = (): void => {
    if (selectedAccount.value?.promoSignatureEnabled) return
    actions.syncBody()
    if (!bodyAlreadyHasPromoSignature(state.body)) return
    state.body = stripPromoSignature(state.body)
    actions.showChangedBody()
  }

  /** Whether the message still has the signature of its former sender, and the present one has another. */
  const hasSignatureOf = (previous: Account | null): boolean => {
    const shown = findSignature(parseCanonicalInert(readReleasedBody()))
    const shownHtml = describe(shown?.outerHTML ?? '')
    const present = defaultContent(selectedAccount.value)
    // The contents are compared first: two signatures can differ in their pictures alone, which the description leaves
    // out.
    return [defaultContent(previous), ...formerDefaults].some(
      content => content !== present && shownHtml === describe(toSignatureHtml(content)),
    )
  }

  // Follows the switch in the settings, or on another device: a user who has turned the line off does not want it in
  // the open message either.
  watch(
    [() => selectedAccount.value?.id, () => selectedAccount.value?.promoSignatureEnabled === true],
    ([accountId, isEnabled], [formerAccountId]) => {
      if (accountId !== formerAccountId || isEnabled) return
      if (!state.isBodyEdited && actions.signatureMode() !== 'draft') actions.signUntouchedBody()
      else aiWrite.whenIdle(dropUnwantedPromoLine)
    },
  )

  return {
    /** Applies a signature that the user has picked. One that has been deleted meanwhile changes nothing. */
    applySignature(signatureId: string): void {
      const signature = signatures.signatures.find(({ id }) => id === signatureId)
      if (signature) replaceWhenIdle(() => signature.content)
    },

    /**
     * The HTML of the signature that replaces the present one once the assistant has finished. Null when none waits.
     */
    waitingSignature: (): string | null => waitingContent?.() ?? null,
    /** Applies a signature that was still waiting when an earlier composer of this message closed. */
    applyWaitingSignature: (content: string): void => replaceWhenIdle(() => content),

    /** Signs the message for another account. A signature that the user has picked, changed or removed stays so. */
    signForSender(previous: Account | null): void {
      // What was edited in an earlier composer is signed already, and needs another signature only for another sender.
      const isSignedDraft = previous !== null && actions.signatureMode() === 'draft'
      if (!state.isBodyEdited && !isSignedDraft) actions.signUntouchedBody()
      else if (!waitingContent && hasSignatureOf(previous))
        replaceWhenIdle(() => defaultContent(selectedAccount.value))
      else aiWrite.whenIdle(dropUnwantedPromoLine)
    },
  }
}

const toSignatureHtml = (content: string): string => parseForEditor(wrapSignature(content)).content.innerHTML

/**
 * Describes a signature so that it can be compared. The composer marks its pictures as its own, uploads them, and names
 * those that it cannot show. Empty lines are often left by what was written around it.
 */
const describe = (signatureHtml: string): string => {
  const root = parseCanonicalInert(signatureHtml)
  removeBrokenBoxes(root)
  for (const image of root.querySelectorAll('img')) image.replaceWith(document.createElement('img'))
  for (const element of root.querySelectorAll('*'))
    if (!element.textContent.trim() && !hasNonText(element)) element.remove()
  return root.innerHTML
}
