// Finds the role of IMAP folders, such as trash or sent mail, and converts folders into the backend's form.

import {
  FOLDER_KEY_WELL_KNOWN,
  IMAP_ROLE_KEYS,
  type ImapFolderRole,
  imapRoleOfName,
} from '#shared/mail/folders.ts'
import type { ImapFolder } from '../native-imap.ts'

export const INBOX = 'INBOX'

const ROLES = Object.keys(IMAP_ROLE_KEYS) as readonly ImapFolderRole[]

/** \All does not count as archive: it also shows the inbox, and servers refuse to move mail there. */
const ROLE_BY_ATTRIBUTE: ReadonlyMap<string, ImapFolderRole> = new Map([
  ['\\sent', 'sent'],
  ['\\drafts', 'drafts'],
  ['\\trash', 'trash'],
  ['\\junk', 'junk'],
  ['\\spam', 'junk'],
  ['\\archive', 'archive'],
])

/** Maps paths to roles. A folder has one role at most, and the server's attributes outweigh a name. */
export const folderRoleOwners = (folders: readonly ImapFolder[]): ReadonlyMap<string, ImapFolderRole> => {
  const selectable = folders.filter(isSelectable)
  const owners = new Map<string, ImapFolderRole>()
  for (const role of ROLES) {
    const owner =
      role === 'inbox'
        ? selectable.find(({ path }) => isInbox(path))
        : (selectable.find(folder => taggedRole(folder) === role) ??
          selectable.find(folder => folderRole(folder) === role))
    if (owner) owners.set(owner.path, role)
  }
  return owners
}

/** Converts a folder into the form in which the backend would send it. */
export const folderProjection = (folder: ImapFolder, role?: ImapFolderRole) => {
  const { path, name, delimiter, flags, status } = folder
  return {
    id: path,
    name,
    delimiter,
    attributes: [...flags],
    well_known_name: role ? FOLDER_KEY_WELL_KNOWN[IMAP_ROLE_KEYS[role]] : null,
    parent_folder_id: parentOf(path, delimiter || '/'),
    ...(status?.unseen !== undefined && { unread_count: status.unseen }),
    ...(status?.messages !== undefined && { total_count: status.messages }),
  }
}

/** Whether a folder can contain mail. Others contain only folders. */
export const isSelectable = (folder: ImapFolder): boolean => !attributesOf(folder).includes('\\noselect')

const attributesOf = ({ flags }: ImapFolder): readonly string[] => [...flags].map(flag => flag.toLowerCase())

export const isInbox = (path: string): boolean => path.toUpperCase() === INBOX

const parentOf = (path: string, delimiter: string): string | null => {
  const end = path.lastIndexOf(delimiter)
  return end > 0 ? path.slice(0, end) : null
}

/** Reads the role from the attributes, because the IMAP client also guesses its `specialUse` from names. */
const taggedRole = (folder: ImapFolder): ImapFolderRole | undefined =>
  attributesOf(folder)
    .map(attribute => ROLE_BY_ATTRIBUTE.get(attribute))
    .find(Boolean)

/**
 * Finds a role by attribute or name. "Projects/Archive" is a folder of the user, and a "Spam" that the
 * server calls its trash is the trash.
 */
const folderRole = (folder: ImapFolder): ImapFolderRole | null => {
  const parent = folder.delimiter ? parentOf(folder.path, folder.delimiter) : null
  if (parent !== null && !isInbox(parent)) return null
  return taggedRole(folder) ?? imapRoleOfName(folder.name)
}
