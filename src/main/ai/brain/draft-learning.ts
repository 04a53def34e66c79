// Uploads the user's changes to the assistant's drafts, so that it learns how they write. Each edit stays on the disk
// until the server has accepted it, or has failed several times.

import { setTimeout as pause } from 'node:timers/promises'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { composerModeToWire } from '#shared/mail/write-mode.ts'
import { recordOf, textOf } from '#shared/outside-values.ts'
import { type WireRecord, wholeNumber } from '#shared/read-fields.ts'
import type { AiDraftEdit, EmailBrainDraftEditLearn } from '#shared/types/email-brain.ts'
import { storeReturnedPersona } from './answered-persona.ts'
import type { AiDraftEditEvidence } from './api.ts'
import type { BrainContext, BrainUser } from './context.ts'
import { showLearningToast } from './learning-toast.ts'
import { hasContent, readPersona } from './persona-answer.ts'

const NOT_DEPLOYED_STATUSES: readonly unknown[] = [404, 405, 501]

const log = taggedLog('[EmailBrain]')

export const draftLearningOperations = (context: BrainContext) => {
  const { events, draftEdits, timing } = context
  const uploading = new Set<string>()

  /** Stores the result of an upload. If that fails the edit is sent again, and the server recognises it. */
  const note = async (what: string, write: () => Promise<void> | undefined): Promise<void> => {
    const { noteWaitsMs } = timing
    for (const [index, waitMs] of noteWaitsMs.entries()) {
      await pause(waitMs)
      try {
        return await write()
      } catch (error) {
        const attempt = index + 1
        const next = attempt < noteWaitsMs.length ? 'retrying' : 'giving up'
        log.warn(`ai-draft-edit ${what} failed attempt:${attempt}/${noteWaitsMs.length} ${next}`, {
          err: error,
        })
      }
    }
  }

  const upload = async (user: BrainUser, queued: AiDraftEditEvidence): Promise<void> => {
    const evidence = { ...queued, mode: wireMode(queued.mode) }
    const { corrections } = user
    const answer = await user.api
      .recordAiDraftEdit(evidence)
      .catch((error: unknown) => handleFailedUpload(user, queued, error))
    if (!answer) return
    // Called after a sign-out too. It finds no such edit then, which stays until its user returns.
    await note('removal', () => draftEdits.ackUploaded(queued))
    if (user.over.aborted) return
    const persona = readPersona(answer)
    // Without a persona in the answer there is no refresh either, because that would start the uploads again.
    if (hasContent(persona)) await storeReturnedPersona(context, user, persona, corrections)
    logVerdict(persona.draftEditLearn)
    await showLearningToast(context, user, persona.draftEditLearn)
    trackEvent('emailbrain_ai_draft_edit_uploaded', { mode: evidence.mode })
  }

  /**
   * Handles a failed upload. A server that does not support learning yet, and a session that is over, do not count
   * against the edit.
   */
  const handleFailedUpload = async (
    user: BrainUser,
    queued: AiDraftEditEvidence,
    error: unknown,
  ): Promise<void> => {
    if (user.over.aborted) return
    const status = error instanceof VURaziError ? error.status : undefined
    if (status === 401 || NOT_DEPLOYED_STATUSES.includes(status)) {
      const reason =
        status === 401
          ? 'auth failure (session expired or not signed in)'
          : 'endpoint unavailable (likely not deployed here)'
      log.info('ai-draft-edit upload deferred', { status, reason })
      return
    }
    log.warn('ai-draft-edit upload failed, will retry', { err: error })
    await note('attempt count', () => (user.over.aborted ? undefined : draftEdits.markAttempted(queued)))
  }

  const uploadOnce = async (user: BrainUser, queued: AiDraftEditEvidence): Promise<void> => {
    const key = JSON.stringify([queued.occurredAt, queued.aiOriginalHtml])
    if (uploading.has(key)) return
    uploading.add(key)
    try {
      await upload(user, queued)
    } finally {
      uploading.delete(key)
    }
  }

  const uploadPending = async (user: BrainUser): Promise<void> => {
    for (const { evidence } of await draftEdits.read()) {
      if (user.over.aborted) return
      await uploadOnce(user, evidence)
    }
  }
  events.on('refreshed', user => void uploadPending(user))

  return {
    /** Never fails, because the message was already sent. */
    async recordAiDraftEdit(edit: AiDraftEdit): Promise<void> {
      const user = context.user()
      if (!user) {
        log.info('recordAiDraftEdit dropped reason:not_started')
        return
      }
      const evidence = readEvidence(recordOf(edit))
      const { mode, aiOriginalHtml, finalHtml, toCount, ccCount, bccCount } = evidence
      const lengths = { ai_length: aiOriginalHtml.length, sent_length: finalHtml.length }
      log.info('recordAiDraftEdit received', {
        mode,
        aiLen: lengths.ai_length,
        sentLen: lengths.sent_length,
        to: toCount,
        cc: ccCount,
        bcc: bccCount,
      })
      if (aiOriginalHtml === finalHtml) {
        log.info('recordAiDraftEdit skipped reason:no_diff')
        trackEvent('emailbrain_ai_draft_edit_skipped_no_diff')
        return
      }
      try {
        await draftEdits.enqueue(evidence)
      } catch (error) {
        // An edit that is not stored is not sent either: after a failed upload there would be nothing to send again.
        log.warn('recordAiDraftEdit not stored', { err: error })
        return
      }
      trackEvent('emailbrain_ai_draft_edit_recorded', { mode, ...lengths })
      await uploadOnce(user, evidence)
    },
  }
}

const readEvidence = (edit: WireRecord): AiDraftEditEvidence => ({
  occurredAt: new Date().toISOString(),
  aiOriginalHtml: textOf(edit.aiOriginalHtml),
  finalHtml: textOf(edit.finalHtml),
  mode: wireMode(textOf(edit.mode)),
  subject: textOf(edit.subject),
  toCount: countOf(edit.toCount),
  ccCount: countOf(edit.ccCount),
  bccCount: countOf(edit.bccCount),
  firstRecipientName: textOf(edit.firstRecipientName),
})

/** The server knows only these modes, and an edit from an older version can contain another one. */
const wireMode = (mode: string) => composerModeToWire(mode) ?? 'compose'

const countOf = (value: unknown): number => Math.max(wholeNumber(value) ?? 0, 0)

const logVerdict = (verdict: EmailBrainDraftEditLearn | null): void => {
  if (!verdict) {
    log.info('ai-draft-edit uploaded without a verdict')
    return
  }
  const { learned, sectionUpdatesApplied, summaryMd, skipReason } = verdict
  const reason = skipReason ? ` skip_reason:${skipReason}` : ''
  log.info(
    `ai-draft-edit uploaded learned:${learned} section_updates:${sectionUpdatesApplied} summary:${summaryMd !== null}${reason}`,
  )
}
