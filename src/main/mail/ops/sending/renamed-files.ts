// A save whose answer was lost, or another device, has named the files of a Gmail draft anew. The server then refuses each
// save that still names the old ones, so it is asked once how they are called.

import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import type { ComposeAttachmentRef, ComposeEmailData } from '#shared/types/compose.ts'
import { classifyError } from '../dispatch/classify-error.ts'
import type { OpsRun } from '../ops-context.ts'
import { noteFileIds, withPresentFileIds } from './present-ids.ts'

const NEWEST_DRAFTS = 50

/** `save` gets the present ids. It must not have changed anything when it is refused. */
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

/** Null when that changes nothing. */
const readPresentFiles = async (
  { api, cache, fileIds }: OpsRun,
  data: ComposeEmailData,
): Promise<ComposeEmailData | null> => {
  const { accountId, accountEmail = '', draftId, attachments } = data
  if (
    !api ||
    !draftId ||
    providerKindFromAccountId(accountId) !== 'gmail' ||
    !attachments?.some(isOnlyInDraft)
  )
    return null
  const folderId = cache?.resolveWellKnownFolderId(accountId, 'drafts') ?? 'drafts'
  const { emails } = await api.listEmails({ accountId, folderId, limit: NEWEST_DRAFTS, includeBody: false })
  const emailId = emails.find(email => email.draftId === draftId)?.id
  if (!emailId) return null
  const draft = await api.readEmail({ emailId, accountId, accountEmail })
  const stored = (draft.attachments ?? []).map(file => ({
    ...file,
    isInline: file.isInlineFromApi,
    storageUrl: null,
  }))
  noteFileIds(fileIds, data, stored)
  const present = withPresentFileIds(fileIds, { ...data, emailId })
  const isRenamed = present.attachments?.some(({ id }, index) => id !== attachments[index]?.id)
  return isRenamed ? present : null
}

const isOnlyInDraft = ({ id, storageUrl, pageUrl, originAttachmentId }: ComposeAttachmentRef): boolean =>
  Boolean(id) && !storageUrl && !pageUrl && !originAttachmentId
