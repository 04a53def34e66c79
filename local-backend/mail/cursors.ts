// Reads and writes cursors. A cursor is a position in the changes of a whole Gmail mailbox, or of one folder
// elsewhere.

import querystring from 'node:querystring'
import { wireList } from '#shared/read-fields.ts'
import type { SampleFolder } from '../sample/records.ts'
import { isInFolder, type Mailbox } from './mailbox.ts'
import type { MailboxChange } from './mailboxes.ts'

const LINK = 'https://delta.example/me/mailFolders'

export type MailCursor = Readonly<{ position: number; folder?: SampleFolder | undefined }>

export const cursorText = (
  { accountId, provider }: Mailbox,
  folder: SampleFolder,
  position: number,
): string => {
  if (provider === 'gmail') return String(position)
  const query = new URLSearchParams({ account: accountId, token: String(position) })
  return provider === 'outlook'
    ? `${LINK}('${encodeURIComponent(folder.id)}')/messages/delta?${query}`
    : Buffer.from(JSON.stringify([accountId, folder.id, position])).toString('base64url')
}

/** Reads a cursor. Undefined for a text that is not a cursor of this mailbox. */
export const readCursor = (mailbox: Mailbox, text: unknown): MailCursor | undefined => {
  const cursor = String(text)
  if (mailbox.provider === 'gmail') return /^\d+$/.test(cursor) ? { position: Number(cursor) } : undefined
  const [accountId, folderId, position] = mailbox.provider === 'outlook' ? readLink(cursor) : readList(cursor)
  const folder = mailbox.findFolder(folderId)
  return accountId === mailbox.accountId && folder ? { folder, position: Number(position) } : undefined
}

const readLink = (link: string): readonly unknown[] => {
  const [, folderId = ''] = /^.*\/mailFolders\('([^']+)'\)/.exec(link) ?? []
  const query = URL.parse(link)?.searchParams
  return [query?.get('account'), querystring.unescape(folderId), query?.get('token')]
}

const readList = (cursor: string): readonly unknown[] => {
  try {
    return wireList(JSON.parse(Buffer.from(cursor, 'base64url').toString()))
  } catch {
    return []
  }
}

/** Translates a change for one folder: a message that was moved away counts as deleted there. */
export const changeIn = (
  folder: SampleFolder | undefined,
  change: MailboxChange,
): 'added' | 'updated' | 'deleted' | undefined => {
  if (change.type === 'snooze') return undefined
  if (!folder) return change.type
  const isThere = change.type !== 'deleted' && isInFolder(change.message, folder)
  const wasThere =
    change.type === 'deleted'
      ? isInFolder(change.message, folder)
      : change.type === 'updated' && isInFolder(change.before, folder)
  if (isThere) return wasThere ? 'updated' : 'added'
  return wasThere ? 'deleted' : undefined
}
