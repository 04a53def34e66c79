// Tells whether a message has changed since its review.

import { getAttribute, parseInertBody, selectAll } from '#renderer/core/html/dom-access.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'

type Files = readonly ComposeAttachmentRef[]

/**
 * A text that changes with the bytes to be delivered, of which the review sees only names and counts. Ids are ignored,
 * because the provider changes them at each save.
 */
export const sendCheckLocalVersion = (accountId: string, bodyHtml: string, attachments: Files): string =>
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

/**
 * Creates a function that describes each file as it was at first. A save brings the server's own size, type and order,
 * which would look like a change of the message.
 */
export const createFileDescriptions = (): ((files: Files) => Files) => {
  const places = new Map<string, Readonly<{ place: number; first: ComposeAttachmentRef }>>()
  return files => {
    const described = files.map(file => {
      const key = file.clientId ?? file.filename
      const known = places.get(key) ?? { place: places.size, first: file }
      places.set(key, known)
      const { filename, mimeType, size, isInline } = known.first
      return { place: known.place, file: { ...file, filename, mimeType, size, isInline } }
    })
    return described.sort((one, other) => one.place - other.place).map(({ file }) => file)
  }
}
