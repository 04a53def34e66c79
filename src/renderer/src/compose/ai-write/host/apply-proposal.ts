// Applies an accepted proposal. It can change the whole draft at once, so the user can undo it for a moment.

import { onScopeDispose } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { dismissToast, showToast } from '#renderer/core/toasts.ts'
import { bareAddressOf } from '#shared/mail/addresses.ts'
import type { ComposerContext } from '../../composer-context.ts'
import type { createBodySync } from '../../editor/body-sync.ts'
import { renewImages, stripImageMarks } from '../../pictures/renew-images.ts'
import { RECIPIENT_FIELDS, type RecipientField } from '../../recipients/chip-moves.ts'
import { computeEditorRevision } from '../editor-revision.ts'
import type { AiWriteAcceptPayload } from '../panel-contract.ts'
import { resolveAiWriteMode } from './context.ts'

type Proposal = NonNullable<AiWriteAcceptPayload['v2']>
type Draft = Pick<ComposerContext['state'], 'subject' | 'to' | 'cc' | 'bcc' | 'aiDraftBaseline'> &
  Readonly<{ bodyHtml: string }>

export const createProposalApplier = (
  composer: ComposerContext<typeof createBodySync>,
  showRow: (field: RecipientField) => void,
) => {
  const { inputs, state, editor, aiSession, aiPanel, log, actions } = composer
  const { t } = i18n.global
  const { track } = useTracking()
  const mode = () => resolveAiWriteMode(inputs.mode)
  let undoToast = ''
  let takeBack = (): void => undefined
  /** The proposal that was accepted last. `draft` is what the next undo or redo brings back. */
  let last: Readonly<{ draft: Draft; isUndone: boolean; revision: string; changesBody: boolean }> | undefined
  onScopeDispose(() => dismissToast(undoToast))

  const readRevision = (): string =>
    computeEditorRevision({
      bodyHtml: stripImageMarks(aiSession.serializeBody()),
      subject: state.subject,
      to: toBareAddresses(state.to),
      cc: toBareAddresses(state.cc),
      bcc: toBareAddresses(state.bcc),
    })

  const readDraft = (): Draft => {
    const { subject, to, cc, bcc, aiDraftBaseline } = state
    return { subject, to, cc, bcc, aiDraftBaseline, bodyHtml: aiSession.serializeBody() }
  }

  const swapDrafts = ({ draft, isUndone, changesBody }: NonNullable<typeof last>): void => {
    const left = readDraft()
    const { bodyHtml, ...fields } = draft
    Object.assign(state, fields)
    if (changesBody && editor.value) {
      state.body = renewImages(bodyHtml, editor.value)
      actions.showChangedBody()
    }
    last = { draft: left, isUndone: !isUndone, revision: readRevision(), changesBody }
  }

  /**
   * Takes over the recipients. People who were in the message keep the name on their chip, and those whom the user has
   * moved or removed since stay as the user wants them.
   */
  const takeRecipients = (proposal: Proposal): void => {
    const entries = RECIPIENT_FIELDS.flatMap(field => state[field])
    const known = new Map(entries.toReversed().map(entry => [bareAddressOf(entry), entry]))
    const isMoved = createMovedCheck(proposal.undo, state)
    for (const field of RECIPIENT_FIELDS) {
      const proposed = proposal[field].filter(address => !isMoved(address))
      state[field] = [
        ...proposed.map(address => known.get(bareAddressOf(address)) ?? address),
        ...state[field].filter(isMoved),
      ]
      if (state[field].length > 0) showRow(field)
    }
  }

  const applyProposal = (proposal: Proposal): void => {
    const { changed, undo, interactionId } = proposal
    const draft = {
      ...readDraft(),
      bodyHtml: undo.bodyHtml,
      ...(changed.body && { aiDraftBaseline: null }),
    }
    const { subject } = draft
    // What the user has typed while the proposal waited is newer.
    if (changed.subject && subject.trim() === undo.subject.trim()) state.subject = proposal.subject
    if (changed.recipients) takeRecipients(proposal)
    track('ai_write_accepted', {
      mode: mode(),
      pipeline: 'v2',
      changed_body: changed.body,
      changed_subject: changed.subject,
      changed_recipients: changed.recipients,
    })
    last = { draft, isUndone: false, revision: readRevision(), changesBody: changed.body }

    takeBack = (): void => {
      const refusal = aiSession.isOpen
        ? 'ai_write_open'
        : readRevision() !== last?.revision && 'draft_changed'
      if (!last || refusal) {
        log.warn(`v2 undo skipped reason:${refusal}`)
        return
      }
      swapDrafts(last)
      track('ai_write_v2_undone', { mode: mode() })
      showToast({ text: t('aiWrite.v2.undoneToast'), logKey: 'aiWrite.v2.undoneToast' })
      if (interactionId) aiPanel.value?.markV2Undone(interactionId)
    }
    dismissToast(undoToast)
    undoToast = showToast({
      text: t('aiWrite.v2.appliedToast'),
      action: { label: t('aiWrite.v2.undo'), onClick: takeBack },
      logKey: 'aiWrite.v2.appliedToast',
    })
  }

  return {
    applyProposal,

    /** Undoes or restores the last proposal, for the keys that do so. False when there is a newer edit. */
    stepThroughProposal(step: 'undo' | 'redo'): boolean {
      // A proposal cannot be undone beside an open panel.
      if (!last || aiSession.isOpen || last.isUndone !== (step === 'redo')) return false
      if (readRevision() !== last.revision) return false
      dismissToast(undoToast)
      if (last.isUndone) swapDrafts(last)
      else takeBack()
      return true
    },
  }
}

/** Compares bare addresses, because a name that the address book adds is no edit. */
const toBareAddresses = (entries: readonly string[]): readonly string[] =>
  entries.map(entry => bareAddressOf(entry) || entry)

type RecipientRows = Readonly<Record<RecipientField, readonly string[]>>

/** Returns a function that tells whether the user has added, moved or taken out an entry since. */
export const createMovedCheck = (before: RecipientRows, now: RecipientRows): ((entry: string) => boolean) => {
  const [placesBefore, places] = [listPlaces(before), listPlaces(now)]
  return entry => {
    const address = bareAddressOf(entry)
    return placesBefore.get(address) !== places.get(address)
  }
}

/** Maps each address to its row. */
const listPlaces = (rows: RecipientRows): ReadonlyMap<string, RecipientField> =>
  new Map(
    RECIPIENT_FIELDS.flatMap(field =>
      rows[field]
        .map(bareAddressOf)
        .filter(Boolean)
        .map(address => [address, field] as const),
    ),
  )
