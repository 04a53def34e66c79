import type { ComposeAttachmentRef } from '#shared/types/compose.ts'

/** No other place has its bytes. */
export const liesOnDraftOnly = ({
  id,
  storageUrl,
  pageUrl,
  originAttachmentId,
}: ComposeAttachmentRef): boolean => Boolean(id) && !storageUrl && !pageUrl && !originAttachmentId

/** For a message that does not continue that draft: the server copies the file out of it. */
export const copyFromDraft = (
  file: ComposeAttachmentRef,
  emailId: string | null | undefined,
): ComposeAttachmentRef =>
  liesOnDraftOnly(file) ? { ...file, id: null, originMessageId: emailId, originAttachmentId: file.id } : file
