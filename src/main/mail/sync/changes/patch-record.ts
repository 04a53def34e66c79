// Applies a patch of the change feed to a message in memory, as the database applies it to the stored row.

import { type ParsedEmail, parseEmail } from '#main/mail-api/wire/message.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID } from '#shared/mail/folder-ids.ts'
import { filledText, firstOf, type WireRecord, wireList } from '#shared/read-fields.ts'

/** Names of fields that differ from the server's. The others are the server's keys in camel case. */
const RENAMED_FIELDS: ReadonlyMap<string, string> = new Map([
  ['isRead', 'unread'],
  ['fromAddr', 'from'],
])

export const patchRecord = (email: ParsedEmail, patch: WireRecord): ParsedEmail => {
  const named = new Set(Object.keys(patch).map(toFieldName))
  const parsed = parseEmail({ from: patch.from_addr, ...patch, id: email.id }, email.accountId)
  const changed = Object.entries(parsed ?? {}).filter(([field]) => named.has(field))
  return { ...email, ...Object.fromEntries(changed), ...readFoldersAfter(email, patch) }
}

const toFieldName = (key: string): string => {
  const field = key.replace(/_([a-z])/g, (_, letter: string) => letter.toUpperCase())
  return RENAMED_FIELDS.get(field) ?? field
}

export const readFolderDelta = (patch: WireRecord) => {
  const readIds = (...keys: readonly string[]) =>
    wireList(firstOf(patch, ...keys)).filter(id => typeof id === 'string')
  return {
    added: readIds('added_folder_ids', 'addedFolderIds'),
    removed: readIds('removed_folder_ids', 'removedFolderIds'),
  }
}

const readFoldersAfter = (email: ParsedEmail, patch: WireRecord): Partial<ParsedEmail> => {
  const target = filledText(firstOf(patch, 'folder_id', 'folderId'))
  const { added, removed } = readFolderDelta(patch)
  if (!target && added.length + removed.length === 0) return { folderId: email.folderId }

  const labels =
    [email.labelIds, email.labels].find(list => list?.length) ??
    (email.folderId === GMAIL_SYNTHETIC_ARCHIVE_ID ? [] : undefined)
  const kept = (labels ?? [email.folderId]).filter(id => !removed.includes(id))
  const places = target ? [target] : [...new Set([...added, ...kept])]
  if (!labels) return { folderId: places[0] ?? '' }
  // Mail without any label lies in Gmail's archive.
  const folderId = places.includes(email.folderId) ? email.folderId : ''
  return {
    labelIds: places,
    ...(email.labels && { labels: places }),
    folderId: places.length > 0 ? folderId : GMAIL_SYNTHETIC_ARCHIVE_ID,
  }
}
