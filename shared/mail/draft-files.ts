import type { ComposeAttachmentRef } from '#shared/types/compose.ts'

/** Whether the draft on the server has the only copy of the file. */
export const isStoredOnDraftOnly = ({
  id,
  storageUrl,
  pageUrl,
  originAttachmentId,
}: ComposeAttachmentRef): boolean => Boolean(id) && !storageUrl && !pageUrl && !originAttachmentId

/** Refers to a file of a draft from another message: the server then copies the file out of the draft. */
export const copyFromDraft = (
  file: ComposeAttachmentRef,
  emailId: string | null | undefined,
): ComposeAttachmentRef =>
  isStoredOnDraftOnly(file)
    ? { ...file, id: null, originMessageId: emailId, originAttachmentId: file.id }
    : file
