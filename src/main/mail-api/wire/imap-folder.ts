import { filledText, recordOf, stringsIn, textOrNull, wireNumber, wireText } from '#shared/read-fields.ts'
import type { AccountFolders, Folder } from '#shared/types/account.ts'

type ListedFolder = Readonly<{ folder: Folder; delimiter: string }>

/** The first match wins. */
const WELL_KNOWN_BY_ATTRIBUTE = [
  ['\\inbox', 'inbox'],
  ['\\sent', 'sentitems'],
  ['\\sentmail', 'sentitems'],
  ['\\drafts', 'drafts'],
  ['\\trash', 'deleteditems'],
  ['\\junk', 'junkemail'],
  ['\\spam', 'junkemail'],
  ['\\archive', 'archive'],
  ['\\all', 'archive'],
] as const

/** The protocol gives the inbox a fixed path. "Clients/Inbox" is a folder of the user. */
export const _imapFolderWellKnown = (attributes: readonly string[], id: string): string | null => {
  if (id.toLowerCase() === 'inbox') return 'inbox'
  const given = new Set(attributes.map(attribute => attribute.toLowerCase()))
  return WELL_KNOWN_BY_ATTRIBUTE.find(([attribute]) => given.has(attribute))?.[1] ?? null
}

/** The id of an IMAP folder is its full path. */
export const _parseImapFolder = (value: unknown): Folder | null => {
  const entry = recordOf(value)
  const id = filledText(entry.id)
  if (!id) return null
  const name = filledText(entry.name) ?? id
  const wellKnownName =
    filledText(entry.well_known_name) ?? _imapFolderWellKnown(stringsIn(entry.attributes), id)
  return {
    id,
    name,
    wellKnownName,
    unreadCount: wireNumber(entry.unread_count),
    totalCount: wireNumber(entry.total_count),
    parentId: textOrNull(entry.parent_folder_id) ?? textOrNull(entry.parentId),
    delimiter: filledText(entry.delimiter) ?? '/',
    type: wellKnownName ? 'system' : 'user',
  }
}

export const splitByWellKnownName = (folders: readonly Folder[]): AccountFolders => ({
  primary: folders.filter(folder => folder.wellKnownName),
  more: folders.filter(folder => !folder.wellKnownName),
})

/** Nests the flat list that the backend sends. */
export const parseImapFolderTree = (entries: readonly unknown[]): AccountFolders => {
  const listed = entries.flatMap(entry => {
    const folder = _parseImapFolder(entry)
    return folder ? { folder, delimiter: wireText(recordOf(entry).delimiter) } : []
  })
  const byId = new Map(listed.map(({ folder }) => [folder.id, folder]))
  const childrenOf = Map.groupBy(listed, child => {
    const { id, wellKnownName } = child.folder
    const parentId = child.folder.parentId || parentPathOf(child)
    // Many servers keep the trash and similar folders below the inbox, but everyone looks for them at the
    // top level.
    const hasRole = wellKnownName !== null && wellKnownName !== 'inbox'
    return hasRole || parentId === id ? undefined : byId.get(parentId)
  })
  const nestBelow = (parent?: Folder): readonly Folder[] =>
    (childrenOf.get(parent) ?? []).map(child => ({
      ...child.folder,
      name: parent ? nameBelow(parent, child) : child.folder.name,
      parentId: parent?.id ?? null,
      ...(childrenOf.has(child.folder) && { children: nestBelow(child.folder) }),
    }))
  return splitByWellKnownName(nestBelow())
}

/** Empty at the top level. */
const parentPathOf = ({ folder: { id }, delimiter }: ListedFolder): string =>
  delimiter ? id.slice(0, Math.max(0, id.lastIndexOf(delimiter))) : ''

/** "Archive/2024" without a name of its own becomes "2024" below "Archive". */
const nameBelow = (parent: Folder, { folder: { id, name }, delimiter }: ListedFolder): string => {
  const prefix = parent.id + delimiter
  return delimiter && name === id && id.startsWith(prefix) ? id.slice(prefix.length) : name
}
