// Loads the pictures in the text of a message that waits to be sent. They lie on the backend, which no page can read.

import { callMain } from '#renderer/core/bridge.ts'
import { extractReferencedCids, normaliseCid } from '#shared/mail/attachment-url.ts'
import type { ScheduledEmail } from '#shared/types/scheduled-email.ts'

const CITED_PICTURE = /(?<=\ssrc=["'])cid:([^"']+)/gi

/** Returns the HTML with the data of all pictures that could be read and were not embedded before. */
export const embedPictures = async (
  html: string,
  attachments: ScheduledEmail['attachments'],
): Promise<string> => {
  const citedIds = extractReferencedCids(html)
  const read = await Promise.all(
    attachments.map(async ({ contentId, storageUrl, filename, mimeType }) => {
      const cid = normaliseCid(contentId)
      if (!citedIds.has(cid) || !storageUrl) return []
      const file = { storageUrl, filename }
      const answer = await callMain(main => main.mail?.fetchAttachmentBytesFromStorageUrl(file))
      if (!answer.success) return []
      const base64 = new Uint8Array(answer.data.bytes).toBase64()
      return [[cid, `data:${mimeType};base64,${base64}`] as const]
    }),
  )
  const pictures = new Map(read.flat())
  return html.replace(CITED_PICTURE, (cited, cid: string) => pictures.get(normaliseCid(cid)) ?? cited)
}
