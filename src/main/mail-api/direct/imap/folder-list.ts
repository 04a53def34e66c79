// The folders of a mailbox, kept for a minute, and everything that is looked up in them.

import type { ImapFlow, ListResponse } from 'imapflow'
import { identityInFolder, messageIdentity } from '../message-ref.ts'
import type { ImapFolder, MailPriority } from '../native-imap.ts'
import { NativeMailError } from '../native-mail-error.ts'
import { folderRoleOwners, INBOX } from './folder-roles.ts'
import type { FolderList, RunOperation } from './session-context.ts'

const CACHE_TTL_MS = 60_000

const DEFAULT_NAME_BY_ROLE: ReadonlyMap<string, string> = new Map([
  ['archive', 'Archive'],
  ['trash', 'Trash'],
  ['junk', 'Junk'],
  ['sent', 'Sent'],
  ['drafts', 'Drafts'],
])

export const createFolderList = (accountId: string, _run: RunOperation): FolderList => {
  let cache: Readonly<{ folders: readonly ImapFolder[]; takenAtMs: number }> | undefined
  let generation = 0
  const listInServerOrder = createOrderedListing()

  const _invalidateFolders = (): void => {
    generation++
    cache = undefined
  }

  const folders = async (priority: MailPriority = 'foreground'): Promise<readonly ImapFolder[]> => {
    if (cache && performance.now() - cache.takenAtMs < CACHE_TTL_MS) return cache.folders
    const generationAtStart = generation
    const entries = await _run('folders', undefined, priority, listInServerOrder)
    const listed = entries.map(parseFolder)
    if (generation === generationAtStart) cache = { folders: listed, takenAtMs: performance.now() }
    return listed
  }

  const createFolder = async (name: string, parent?: string): Promise<string> => {
    const delimiter = (await folders()).find(({ path }) => path === (parent ?? INBOX))?.delimiter || '/'
    // The server would make a folder inside another one.
    if (name.includes(delimiter))
      throw new NativeMailError('invalid_request', `A folder name cannot contain “${delimiter}”.`)
    const path = parent ? `${parent}${delimiter}${name}` : name
    try {
      // Where all folders lie below INBOX the client puts that in front, and message ids depend on the real path.
      return (await _run('create_folder', path, 'foreground', client => client.mailboxCreate(path))).path
    } finally {
      _invalidateFolders()
    }
  }

  return {
    folders,
    createFolder,
    _invalidateFolders,

    async destination(role) {
      if (role === 'inbox') return INBOX
      for (const [path, owned] of folderRoleOwners(await folders())) if (owned === role) return path
      const name = DEFAULT_NAME_BY_ROLE.get(role)
      if (!name) throw new NativeMailError('invalid_request', 'Unknown destination')
      return createFolder(name)
    },

    async resolveFolder(ref, folderHint, priority) {
      if (folderHint) {
        messageIdentity(accountId, folderHint, ref)
        return folderHint
      }
      const folder = (await folders(priority)).find(({ path }) => identityInFolder(accountId, path, ref))
      if (!folder) throw new NativeMailError('history_expired', 'Message folder is no longer available')
      return folder.path
    },
  }
}

/**
 * Of two folders that could own a role, the one that the server names first does. The client sorts a list with counts
 * by its own taste, so a bare LIST tells the order: once, and again when a folder is new.
 */
const createOrderedListing = () => {
  let positions: ReadonlyMap<string, number> = new Map()
  const positionOf = ({ path }: ListResponse) => positions.get(path) ?? positions.size

  return async (client: ImapFlow): Promise<readonly ListResponse[]> => {
    const entries = await client.list({ statusQuery: { unseen: true, messages: true } })
    if (entries.length > 1 && entries.some(({ path }) => !positions.has(path))) {
      const unsorted = await client.list({ listOnly: true })
      positions = new Map(unsorted.map(({ path }, position) => [path, position]))
    }
    return entries.toSorted((a, b) => positionOf(a) - positionOf(b))
  }
}

const parseFolder = ({ path, name, delimiter, flags, status }: ListResponse): ImapFolder => ({
  path,
  name,
  delimiter: delimiter || '',
  flags,
  ...(status && { status: { unseen: status.unseen, messages: status.messages } }),
})
