// Saves a draft past the queue that the server has already, and gives this device its text too. Otherwise Drafts would
// open with the old text, and the next word written there would replace the new one on the server.

import type { ComposeEmailData, ReconciledAttachment } from '#shared/types/compose.ts'
import type { OpsContext, OpsRun } from '../ops-context.ts'
import { captureLease } from '../queue-access.ts'
import { tryOrWarn } from '../queue-log.ts'
import { savedAttachmentsOf } from './dispatch-messages.ts'
import { noteFileIds, updateFileIds } from './present-ids.ts'
import { abandonFailedSends, cancelQueuedDraftUpserts } from './queued-drafts.ts'
import { saveWithPresentFiles } from './renamed-files.ts'

export type StoredDraft = ComposeEmailData & Readonly<{ emailId: string; draftId: string }>

type SavedAside = Readonly<{
  draftId?: string
  messageId?: string
  attachments?: readonly ReconciledAttachment[]
}>

/** Uploads the draft in its turn. `upload` gets the ids that the draft and its files have by then. */
export const uploadDraftAside = async <Saved extends SavedAside>(
  context: OpsContext,
  given: StoredDraft,
  upload: (data: ComposeEmailData) => Promise<Saved>,
): Promise<Saved> => {
  const { run, log } = context
  // The mailbox is just being opened or closed, but the server can be reached all the same.
  if (!run) return upload(given)
  const lease = captureLease(run, given.accountId)
  const uploadInTurn = async (): Promise<Saved> => {
    const emailId = run.emailIdAliases.resolve(given.emailId)
    const data = { ...updateFileIds(run.fileIds, run.emailIdAliases, given), emailId }
    const saved = await saveWithPresentFiles(run, data, upload)
    noteFileIds(run.fileIds, data, saved.attachments)
    await tryOrWarn(
      error => log.warn('draft saved aside not cached', { emailId, reason: error }),
      async () => {
        if (lease()) await keepSavedText(context, run, data, saved)
      },
    )
    return saved
  }
  return run.draftTurns.take(given.emailId, uploadInTurn, { isUpload: true })
}

const keepSavedText = async (
  context: OpsContext,
  run: OpsRun,
  data: StoredDraft,
  saved: SavedAside,
): Promise<void> => {
  const { cache, emailIdAliases } = run
  const { accountId, emailId: oldId, attachments } = data
  const { messageId: newId = oldId, draftId = data.draftId } = saved
  // What was written in Drafts before is part of this text.
  await cancelQueuedDraftUpserts(context, oldId, accountId)
  await abandonFailedSends(context, run, data)
  emailIdAliases.record(oldId, newId)
  // With a quoted original, the text is read back, because the server has added the quote.
  if (!data.includeOriginal) await cache?.applyLocalDraftWrite(data, oldId, draftId)
  await cache?.applyDraftUpsertResult(
    oldId,
    newId,
    accountId,
    draftId,
    data.includeOriginal ? undefined : saved.attachments,
    Boolean(data.forwardFromMessageId),
    data.includeOriginal === true || attachments !== undefined,
    savedAttachmentsOf(data),
  )
}
