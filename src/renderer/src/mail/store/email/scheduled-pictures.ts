// The pictures in the text of a message that waits to be sent. They lie on the backend, which no page can read.

import { callMain } from '#renderer/core/bridge.ts'
import { normaliseCid } from '#shared/mail/attachment-url.ts'
import type { ScheduledEmail } from '#shared/types/scheduled-email.ts'

const CITED_PICTURE = /(?<=\ssrc=["'])cid:([^"']+)/gi

/** The HTML with all the pictures in it that could be read. */
export const embedPictures = async ({ body, attachments }: ScheduledEmail): Promise<string> => {
  const read = await Promise.all(
    attachments.map(async ({ isInline, contentId, storageUrl, filename, mimeType }) => {
      if (!isInline || !storageUrl) return []
      const file = { storageUrl, filename }
      const answer = await callMain(main => main.mail?.fetchAttachmentBytesFromStorageUrl(file))
      if (!answer.success) return []
      const base64 = new Uint8Array(answer.data.bytes).toBase64()
      return [[normaliseCid(contentId), `data:${mimeType};base64,${base64}`] as const]
    }),
  )
  const pictures = new Map(read.flat())
  return body.replace(CITED_PICTURE, (cited, cid: string) => pictures.get(normaliseCid(cid)) ?? cited)
}
