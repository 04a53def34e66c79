// Replaces outdated ids of messages and files. A message has another id after it has moved on an IMAP server, and the
// files of a draft have others after each save at Gmail. Some requests still use the old ones: a reply, a composer
// whose save has waited for an earlier one, or the agent's card of a draft that is being edited in Drafts.

import { claimCounterpart } from '#shared/mail/file-counterpart.ts'
import type { ComposeEmailData, ReconciledAttachment } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { MovedIds } from '../commit/moved-ids.ts'
import type { EmailIdAliases } from './email-id-aliases.ts'

type Resolver = Pick<MovedIds, 'resolve'>

export const updateMessageIds = (
  { movedIds, fileIds }: Readonly<{ movedIds: Resolver; fileIds: Resolver }>,
  data: ComposeEmailData,
): ComposeEmailData => {
  const { replyToMessageId, forwardFromMessageId } = data
  return updateFileIds(fileIds, movedIds, {
    ...data,
    ...(replyToMessageId && { replyToMessageId: movedIds.resolve(replyToMessageId) }),
    ...(forwardFromMessageId && { forwardFromMessageId: movedIds.resolve(forwardFromMessageId) }),
  })
}

/** Replaces the ids of the files. A file can also be copied out of another draft. */
export const updateFileIds = <Data extends ComposeEmailData>(
  fileIds: Resolver,
  messageIds: Resolver,
  data: Data,
): Data => ({
  ...data,
  ...(data.attachments && {
    attachments: data.attachments.map(file => ({
      ...file,
      ...(file.id && { id: fileIds.resolve(file.id) }),
      ...(file.originMessageId && { originMessageId: messageIds.resolve(file.originMessageId) }),
      ...(file.originAttachmentId && { originAttachmentId: fileIds.resolve(file.originAttachmentId) }),
    })),
  }),
})

export const storedFilesOf = ({ attachments }: EmailRow): readonly ReconciledAttachment[] =>
  (attachments ?? []).map(file => ({ ...file, isInline: file.isInlineFromApi, storageUrl: null }))

/** Notes which files the server has given new ids. `stored` is its answer to the save of `data`. */
export const noteFileIds = (
  fileIds: Pick<EmailIdAliases, 'record'>,
  { attachments = [] }: Pick<ComposeEmailData, 'attachments'>,
  stored: readonly ReconciledAttachment[] = [],
): void => {
  const storedIds = new Set(stored.map(({ id }) => id))
  const savedIds = new Set(attachments.map(({ id }) => id))
  const renamed = new Set(
    attachments.filter(
      ({ id, status }) => !storedIds.has(id ?? '') && status !== 'uploading' && status !== 'failed',
    ),
  )
  // Outlook keeps the ids, and two files can have one name.
  for (const answer of stored.filter(({ id }) => !savedIds.has(id))) {
    const formerId = claimCounterpart(renamed, answer)?.id
    if (formerId) fileIds.record(formerId, answer.id)
  }
}
