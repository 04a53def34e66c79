// Tells the assistant what the user made of a draft that it wrote, so that it learns the user's way of writing.

import { callMain } from '#renderer/core/bridge.ts'
import type { getLogger } from '#renderer/core/logger.ts'
import { composerModeToWire } from '#shared/mail/write-mode.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { AiDraftEdit } from '#shared/types/email-brain.ts'
import { removeEmbeddedPictures } from './ai-write/embedded-pictures.ts'
import { stripSignaturesForEvidence } from './signatures/signature-placement.ts'

/** The draft as the composer knows it: with its own word for the mode, and the signatures still in both texts. */
type EditedDraft = Omit<AiDraftEdit, 'mode'> & Readonly<{ mode: string }>
type Log = Pick<ReturnType<typeof getLogger>, 'info' | 'warn'>

const TAG = '[EmailBrain] recordAiDraftEdit'

/** Never throws: the message has been sent or saved by now, and must not look as if it had failed. */
export const recordAiDraftEditFireAndForget = (draft: EditedDraft, log: Log, source: string): void => {
  try {
    const edit: AiDraftEdit = {
      ...draft,
      mode: composerModeToWire(draft.mode) ?? 'compose',
      aiOriginalHtml: evidenceOf(draft.aiOriginalHtml),
      finalHtml: evidenceOf(draft.finalHtml),
    }
    const words = `source:${source} mode:${edit.mode}`
    log.info(
      `${TAG} sending ${words} ai_len:${edit.aiOriginalHtml.length} sent_len:${edit.finalHtml.length} to:${edit.toCount}`,
    )
    void callMain(main => main.emailBrain?.recordAiDraftEdit(edit)).then(result => {
      if (!result.success) log.warn(`${TAG} ipc failed ${words} err:${result.error.message}`)
    })
  } catch (error) {
    log.warn(`${TAG} setup threw source:${source} err:${messageOf(error)}`)
  }
}

const evidenceOf = (html: string): string => stripSignaturesForEvidence(removeEmbeddedPictures(html))
