// Reads one message: decoded, as its source, or one of its attachments. The folder is opened read-only, so
// nothing here marks the message as read.

import type { ImapFlow } from 'imapflow'
import { Semaphore } from '#shared/semaphore.ts'
import { messageIdentity } from '../message-ref.ts'
import { decodeMessage } from '../mime/decode-message.ts'
import type { MailPriority, NativeAttachment, NativeImap } from '../native-imap.ts'
import { NativeMailError } from '../native-mail-error.ts'
import { MAIL_POOL_CAPACITY } from './connection-pool.ts'
import { _fetch, fetchSource, MIB, readStrictly } from './fetch-messages.ts'
import { _select } from './open-folder.ts'
import type { ImapContext } from './session-context.ts'

type Place = Readonly<{ folder: string; validity: number; uid: number }>

const READ_BODY_LIMIT = 30 * MIB
const ATTACHMENT_LIMIT = 20 * MIB
/** Each piece takes one round trip to the server. */
const DOWNLOAD_PIECE_BYTES = MIB
/**
 * Requests wait only briefly for a connection. So one stays free for the user's other actions, even while
 * another one reads mail ahead.
 */
const DOWNLOADS_AT_ONCE = MAIL_POOL_CAPACITY - 2
const PART_NUMBER = /^[1-9]\d*(\.[1-9]\d*)*$/

export const readMessage = (
  context: ImapContext,
  decode = decodeMessage,
): Pick<NativeImap, 'read' | 'raw' | 'attachment'> => {
  const { credentials } = context
  const downloads = new Semaphore(DOWNLOADS_AT_ONCE)

  const locate = async (ref: string, folderHint?: string, priority?: MailPriority): Promise<Place> => {
    const folder = await context.resolveFolder(ref, folderHint, priority)
    return { folder, ...messageIdentity(credentials.account_id, folder, ref) }
  }

  const runAt = <Result>(
    op: string,
    { folder, validity }: Place,
    priority: MailPriority,
    read: (client: ImapFlow) => Promise<Result>,
  ) =>
    context._run(op, folder, priority, async client => {
      await _select(client, folder, validity, { readOnly: true })
      return read(client)
    })

  return {
    async read(ref, folderHint, priority = 'foreground') {
      const place = await locate(ref, folderHint, priority)
      const [row] = await runAt('read', place, priority, client =>
        _fetch(readStrictly(client, credentials), [place.uid], {
          includeBody: true,
          bodyLimit: READ_BODY_LIMIT,
        }),
      )
      if (!row) throw new NativeMailError('not_found', 'The provider message no longer exists')
      if (!row.source)
        throw new NativeMailError('message_too_large', 'The message exceeds the native read budget')
      return decode(row, place.folder, place.validity, credentials)
    },

    async raw(ref) {
      const place = await locate(ref)
      const source = await runAt('raw', place, 'foreground', client =>
        fetchSource(readStrictly(client, credentials), place.uid),
      )
      if (!source) throw messageUnavailable()
      return source
    },

    async attachment(ref, part) {
      if (!PART_NUMBER.test(part)) throw new NativeMailError('invalid_request', 'Invalid MIME part')
      await downloads.acquire()
      try {
        const place = await locate(ref)
        return await runAt('attachment', place, 'foreground', client => downloadPart(client, place.uid, part))
      } finally {
        downloads.release()
      }
    },
  }
}

const downloadPart = async (client: ImapFlow, uid: number, part: string): Promise<NativeAttachment> => {
  // Saves a text file as it was sent, without converting it to UTF-8.
  const options = { uid: true, chunkSize: DOWNLOAD_PIECE_BYTES, decodeText: false }
  const { meta, content } = await client.download(String(uid), part, options)
  if (!content) throw messageUnavailable()
  const pieces: Buffer[] = []
  let bytes = 0
  for await (const piece of content as AsyncIterable<Buffer>) {
    bytes += piece.length
    if (bytes > ATTACHMENT_LIMIT)
      throw new NativeMailError('attachment_too_large', 'Attachment exceeds the download budget')
    pieces.push(piece)
  }
  // For a part that does not exist, servers return the same as for an empty one, only without its header.
  if (bytes === 0 && !meta.contentType && !meta.filename) throw messageUnavailable()
  return {
    content: Buffer.concat(pieces),
    mimeType: meta.contentType ?? 'application/octet-stream',
    filename: meta.filename || `attachment-${part}`,
  }
}

const messageUnavailable = () => new NativeMailError('not_found', 'Message is unavailable')
