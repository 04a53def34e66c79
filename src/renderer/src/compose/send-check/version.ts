import { getAttribute, parseInertBody, selectAll } from '#renderer/core/html/dom-access.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'

/**
 * Changes with the bytes that will be delivered, of which the review sees only names and counts. The ids that the
 * provider gives anew at each save play no part.
 */
export const sendCheckLocalVersion = (
  accountId: string,
  bodyHtml: string,
  attachments: readonly ComposeAttachmentRef[],
): string =>
  JSON.stringify({
    accountId,
    attachmentKeys: attachments.map(entry => ({ key: keyOf(entry), source: sourceOf(entry) })),
    images: selectAll(parseInertBody(bodyHtml), 'img').map(image => getAttribute(image, 'src') ?? ''),
  })

const keyOf = (entry: ComposeAttachmentRef): string | null =>
  entry.clientId ??
  entry.originAttachmentId ??
  entry.orvistoFileId ??
  entry.orvistoPath ??
  entry.storageUrl ??
  entry.id ??
  entry.contentId ??
  null

const sourceOf = (entry: ComposeAttachmentRef): readonly unknown[] =>
  entry.orvistoFileId || entry.orvistoPath
    ? ['drive', entry.orvistoFileId, entry.orvistoPath]
    : ['attachment', entry.originMessageId, entry.originAttachmentId, entry.storageUrl]
