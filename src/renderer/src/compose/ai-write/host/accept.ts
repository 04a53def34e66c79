// Takes over the subject and recipients of an accepted answer. Its text stands in the message already.

import { nextTick } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { showToast } from '#renderer/core/toasts.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import { displayNameOf } from '#shared/mail/recipients.ts'
import type { ComposerContext } from '../../composer-context.ts'
import type { createBodySync } from '../../editor/body-sync.ts'
import type { createWireBody } from '../../message/wire-body.ts'
import { RECIPIENT_FIELDS, type RecipientField } from '../../recipients/chip-moves.ts'
import { splitAddressMetadata } from '../../reply-recipients.ts'
import type { AiWriteAcceptPayload } from '../panel-contract.ts'
import type { AiWriteMetadata } from '../panel-state.ts'
import { createAcceptedTexts } from './accepted-texts.ts'
import { createMovedCheck, createProposalApplier } from './apply-proposal.ts'
import { resolveAiWriteMode } from './context.ts'
import type { createAiWriteOpening } from './open.ts'
import { resolveAiRecipientName } from './recipient-lookup.ts'

/** Placeholders such as "[Subject]" and "<subject>", or a bare "Re:", are not a subject. */
const PLACEHOLDER_SUBJECT = /^(?:\[.+\]|<.+>|re:|fwd?:)$/is

/** Call it before a wait. The returned function tells afterwards whether the user has typed meanwhile. */
const watchTyping = (): (() => boolean) => {
  let hasTyped = false
  const note = () => {
    hasTyped = true
  }
  document.addEventListener('beforeinput', note, { capture: true, once: true })
  return () => hasTyped
}

export const createAiWriteAccept = (
  composer: ComposerContext<typeof createAiWriteOpening | typeof createBodySync | typeof createWireBody>,
) => {
  const { inputs, state, recipientRows, actions } = composer
  const { track } = useTracking()

  const showRow = (field: RecipientField): void => {
    if (field === 'cc') state.ccOpen = true
    if (field === 'bcc') state.bccOpen = true
  }

  const reportUnresolved = (names: readonly string[], field: RecipientField | 'send_commit'): void => {
    track('ai_write_recipient_unresolved', { field, count: String(names.length) })
    const text = i18n.global.t('compose.aiRecipientUnresolved', { name: names.join(', ') })
    showToast({ tone: 'warn', text, logKey: 'compose.aiRecipientUnresolved' })
  }

  const addPeopleByName = async (
    field: RecipientField,
    names: readonly string[],
    isWanted: () => boolean,
  ): Promise<void> => {
    const { fromAccountId } = state
    const accountIds = fromAccountId ? [fromAccountId] : inputs.accounts.map(({ id }) => id)
    const unresolved: string[] = []
    const hasTyped = watchTyping()
    // Nobody is looked up while the user sends. The names hold the message up until they are settled.
    const isLeaving = state.isCommittingForSend
    for (const name of names) {
      const address = isLeaving ? null : await resolveAiRecipientName(name, accountIds)
      if (!isWanted()) return
      if (!address) {
        unresolved.push(name)
        continue
      }
      if (!state[field].some(entry => sameEmail(entry, address))) {
        state[field] = [...state[field], address]
        showRow(field)
      }
      track('ai_write_recipient_resolved', { field })
    }
    const [first] = unresolved
    if (first === undefined) return
    showRow(field)
    await nextTick()
    if (!isWanted()) return
    const row = recipientRows[field].value
    if (row && !(hasTyped() && row.hasFocus())) {
      row.flush()
      const names = new Set([...row.openName.split('; '), ...unresolved].filter(Boolean))
      // Unlike `writeNames`, this takes the focus and replaces what stands in the row.
      if (names.size === 1 && !hasTyped()) row.prefill(first)
      else row.writeNames([...names])
    }
    reportUnresolved(unresolved, isLeaving ? 'send_commit' : field)
  }

  const applyAiGeneratedMetadata = (metadata: AiWriteMetadata): void => {
    const epoch = ++state.aiLookupEpoch
    const isWanted = () => epoch === state.aiLookupEpoch && !state.composerUnmounted

    // What the user has changed since they asked is newer: their subject stays, and so does the place of everybody whom
    // they have added, moved or taken out.
    const { before = state } = metadata
    const isSubjectOpen = before.subject.trim() === state.subject.trim()
    const subject = isSubjectOpen ? metadata.subject?.trim() : undefined
    if (subject ? !PLACEHOLDER_SUBJECT.test(subject) : subject === '' && metadata.subject_updated === 'true')
      state.subject = subject ?? ''

    const isMoved = createMovedCheck(before, state)
    const people = [...new Set(RECIPIENT_FIELDS.flatMap(field => state[field]))]
    const movedNames = [...RECIPIENT_FIELDS.flatMap(field => before[field]), ...people]
      .filter(isMoved)
      .map(displayNameOf)
    const unknown = RECIPIENT_FIELDS.flatMap(field => {
      const { emails, names } = splitAddressMetadata(metadata[field])
      // With the flag the answer names everybody, and those whom it leaves out must not get the message. A name can be
      // that of somebody from another row, whom no address book may know.
      if (emails.length > 0 || metadata.recipients_updated === 'true') {
        const isNamed = (entry: string) => names.includes(displayNameOf(entry))
        const kept = state[field].filter(entry => isMoved(entry) || isNamed(entry))
        const keptNames = kept.map(displayNameOf)
        state[field] = [
          ...emails.filter(email => !isMoved(email)),
          ...kept,
          ...people.filter(
            entry => isNamed(entry) && !isMoved(entry) && !keptNames.includes(displayNameOf(entry)),
          ),
        ]
        if (state[field].length > 0) showRow(field)
      }
      const settled = [...state[field].map(displayNameOf), ...movedNames]
      const missing = names.filter(name => !settled.includes(name))
      return missing.length > 0 ? [{ field, names: missing }] : []
    })
    if (unknown.length === 0) return
    // A message may leave without people whom the answer only adds by name, but not without those who replace the
    // others.
    if (state.isCommittingForSend && metadata.recipients_updated !== 'true') {
      reportUnresolved(
        unknown.flatMap(({ names }) => names),
        'send_commit',
      )
      return
    }
    state.aiLookupsRunning++
    const lookups = unknown.map(({ field, names }) => addPeopleByName(field, names, isWanted))
    void Promise.allSettled(lookups).then(() => {
      state.aiLookupsRunning--
    })
  }

  /**
   * Keeps the accepted text, with which the sent one is compared. It waits until the panel has gone, and stores the
   * text in the form in which it would be sent.
   */
  const rememberAcceptedText = async (aiHtml: string): Promise<void> => {
    await nextTick()
    if (state.composerUnmounted) return
    const body = actions.wireBody('send')
    state.aiDraftBaseline = { aiHtml: body.trim() ? body : aiHtml }
  }

  const { applyProposal, stepThroughProposal } = createProposalApplier(composer, showRow)
  const { recordAcceptedText, recordReplacedSignature, stepThroughTexts } = createAcceptedTexts(composer)

  return {
    recordReplacedSignature,
    /** Undoes the last accepted answer of the assistant, or restores it. False when the draft has changed since. */
    stepThroughAnswers: (step: 'undo' | 'redo'): boolean =>
      stepThroughTexts(step) || stepThroughProposal(step),

    handleCursorAiWriteAccept({ metadata, aiHtml, bodyBefore, v2 }: AiWriteAcceptPayload): void {
      actions.recordAcceptance()
      const hasText = Boolean(aiHtml?.trim())
      if (v2) {
        applyProposal(v2)
        if (!hasText && v2.changed.body) state.aiDraftBaseline = null
      } else {
        if (bodyBefore !== undefined) recordAcceptedText(bodyBefore)
        if (metadata) applyAiGeneratedMetadata(metadata)
        const changesEnvelope =
          metadata?.recipients_updated === 'true' || metadata?.subject_updated === 'true'
        if (!hasText && !changesEnvelope) state.aiDraftBaseline = null
        track('ai_write_accepted', {
          mode: resolveAiWriteMode(inputs.mode),
          metadata_fields_applied: [...RECIPIENT_FIELDS, 'subject' as const].filter(field =>
            metadata?.[field]?.trim(),
          ).length,
        })
      }
      if (aiHtml && hasText) void rememberAcceptedText(aiHtml)
    },
  }
}
