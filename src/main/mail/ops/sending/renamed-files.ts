// Repeats a save of a Gmail draft with the present ids of its files. A save whose answer was lost, or another device,
// has given them new ones, and the server refuses each save that still names the old ones.

import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { isStoredOnDraftOnly } from '#shared/mail/draft-files.ts'
import type { ComposeEmailData, ReconciledAttachment } from '#shared/types/compose.ts'
import { classifyError } from '../dispatch/classify-error.ts'
import type { OpsRun } from '../ops-context.ts'
import { noteFileIds, storedFilesOf, updateFileIds } from './present-ids.ts'

type NamedFile = Pick<ReconciledAttachment, 'filename' | 'size'>

const NEWEST_DRAFTS = 50

/**
 * Calls `save`, and once more with the present ids when it is refused. A refused save must not have changed anything.
 */
export const saveWithPresentFiles = async <Saved>(
  run: OpsRun,
  data: ComposeEmailData,
  save: (data: ComposeEmailData) => Promise<Saved>,
): Promise<Saved> => {
  try {
    return await save(data)
  } catch (error) {
    const isRefused = classifyError(error).kind === 'reject'
    const present = isRefused && (await readPresentFiles(run, data).catch(() => null))
    if (!present) throw error
    return save(present)
  }
}

/** Returns null when the present ids are no others. */
const readPresentFiles = async (
  { api, cache, fileIds, emailIdAliases }: OpsRun,
  data: ComposeEmailData,
): Promise<ComposeEmailData | null> => {
  const { accountId, accountEmail = '', draftId, attachments } = data
  if (
    !api ||
    !draftId ||
    providerKindFromAccountId(accountId) !== 'gmail' ||
    !attachments?.some(isStoredOnDraftOnly)
  )
    return null
  const folderId = cache?.resolveWellKnownFolderId(accountId, 'drafts') ?? 'drafts'
  const { emails } = await api.listEmails({ accountId, folderId, limit: NEWEST_DRAFTS, includeBody: false })
  const emailId = emails.find(email => email.draftId === draftId)?.id
  if (!emailId) return null
  const draft = await api.readEmail({ emailId, accountId, accountEmail })
  const stored = storedFilesOf(draft)
  // The draft there may still hold a file of the same name that was removed here, which must not come back in place of
  // another.
  const isMeant = (file: NamedFile) =>
    stored.filter(other => isAlike(other, file)).length <=
    attachments.filter(other => isAlike(other, file)).length
  noteFileIds(fileIds, data, stored.filter(isMeant))
  const present = updateFileIds(fileIds, emailIdAliases, { ...data, emailId })
  const isRenamed = present.attachments?.some(({ id }, index) => id !== attachments[index]?.id)
  return isRenamed ? present : null
}

const isAlike = (one: NamedFile, other: NamedFile): boolean =>
  one.filename === other.filename && one.size === other.size
