// Lists the folders of an IMAP account, caches them for a minute, and finds folders by role or message id.

import type { ImapFlow, ListResponse } from 'imapflow'
import { t } from '#main/foundation/translations.ts'
import { identityInFolder, messageIdentity, messageRefPrefixOf } from '../message-ref.ts'
import type { ImapFolder, MailPriority } from '../native-imap.ts'
import { NativeMailError } from '../native-mail-error.ts'
import { folderRoleOwners, INBOX } from './folder-roles.ts'
import { parseValidity } from './open-folder.ts'
import type { FolderList, HiddenUnread, RunOperation } from './session-context.ts'

type KnownFolders = Readonly<{
  folders: readonly ImapFolder[]
  takenAtMs: number
  /** False once mail has changed. The folders themselves are still the same then. */
  hasPresentCounts: boolean
  /**
   * Maps the common start of message ids to their folder. Testing an id against each folder takes long if
   * there are hundreds.
   */
  pathByRefPrefix: Map<string, string>
}>

const CACHE_TTL_MS = 60_000

const DEFAULT_NAME_BY_ROLE: ReadonlyMap<string, string> = new Map([
  ['archive', 'Archive'],
  ['trash', 'Trash'],
  ['junk', 'Junk'],
  ['sent', 'Sent'],
  ['drafts', 'Drafts'],
])

export const createFolderList = (accountId: string, _run: RunOperation): FolderList => {
  let cache: KnownFolders | undefined
  let generation = 0
  const hiddenUnread = new Map<string, HiddenUnread>()
  const listInServerOrder = createOrderedListing()

  const _invalidateFolders = (): void => {
    generation++
    cache = undefined
  }

  const forgetCounts = (): void => {
    generation++
    cache &&= { ...cache, hasPresentCounts: false }
  }

  /** Called with each change of mail. After one that has failed, the folder itself may be gone. */
  const _afterMailChange = async <Result>(change: Promise<Result>): Promise<Result> => {
    try {
      const result = await change
      forgetCounts()
      return result
    } catch (error) {
      _invalidateFolders()
      throw error
    }
  }

  const _noteListedMail: FolderList['_noteListedMail'] = (path, { total, hasNews }) => {
    const counted = cache?.folders.find(folder => folder.path === path)?.status
    if (hasNews || (cache?.hasPresentCounts && counted && counted.messages !== total)) forgetCounts()
    if (hiddenUnread.get(path)?.total === total && !hasNews) return { mayHideUnread: false }
    const mayHideUnread = Boolean(counted?.unseen || hiddenUnread.get(path)?.count)
    if (!mayHideUnread) hiddenUnread.delete(path)
    return { mayHideUnread }
  }

  const _noteHiddenUnread = (path: string, hidden: HiddenUnread): void => {
    if ((hiddenUnread.get(path)?.count ?? 0) !== hidden.count) forgetCounts()
    hiddenUnread.set(path, hidden)
  }

  const subtractHiddenUnread = (folder: ImapFolder, uidNext: number | undefined): ImapFolder => {
    const [hidden, status] = [hiddenUnread.get(folder.path), folder.status]
    if (!hidden || !status?.unseen) return folder
    if (status.messages !== hidden.total || uidNext !== (hidden.uidNext ?? uidNext)) {
      hiddenUnread.delete(folder.path)
      return folder
    }
    // Some servers send `uidNext` only here. From now on it tells when other mail has replaced what was
    // counted.
    hiddenUnread.set(folder.path, { ...hidden, uidNext })
    return { ...folder, status: { ...status, unseen: Math.max(0, status.unseen - hidden.count) } }
  }

  const getCachedFolders = (): KnownFolders | undefined =>
    cache && performance.now() - cache.takenAtMs < CACHE_TTL_MS ? cache : undefined

  const listAgain = async (priority: MailPriority): Promise<KnownFolders> => {
    const generationAtStart = generation
    const entries = await _run('folders', undefined, priority, listInServerOrder)
    const listed = {
      folders: entries.map(entry => subtractHiddenUnread(parseFolder(entry), entry.status?.uidNext)),
      takenAtMs: performance.now(),
      hasPresentCounts: true,
      pathByRefPrefix: new Map(),
    }
    if (generation === generationAtStart) cache = listed
    return listed
  }

  const getCurrentFolders = async (priority: MailPriority = 'foreground'): Promise<KnownFolders> => {
    const known = getCachedFolders()
    return known?.hasPresentCounts ? known : listAgain(priority)
  }

  const folders = async (priority?: MailPriority): Promise<readonly ImapFolder[]> =>
    (await getCurrentFolders(priority)).folders

  /**
   * Searches the cached folders first, since some servers have to be asked for new counts folder by folder.
   */
  const findPath = async (
    find: (known: KnownFolders) => string | undefined,
    priority?: MailPriority,
  ): Promise<string | undefined> => {
    const known = getCachedFolders()
    return (known && find(known)) ?? find(await getCurrentFolders(priority))
  }

  const createFolder = async (name: string, parent?: string): Promise<string> => {
    const delimiter = (await folders()).find(({ path }) => path === (parent ?? INBOX))?.delimiter || '/'
    // The server would create a folder inside another one. The message names the separator that most servers
    // have.
    if (name.includes(delimiter))
      throw new NativeMailError(
        'invalid_request',
        t('mail.sidebar.folderNameNoSlash').replace('/', delimiter),
      )
    const path = parent ? `${parent}${delimiter}${name}` : name
    try {
      // The client adds INBOX if all folders are below it, and message ids depend on the real path.
      return (await _run('create_folder', path, 'foreground', client => client.mailboxCreate(path))).path
    } finally {
      _invalidateFolders()
    }
  }

  return {
    folders,
    createFolder,
    _invalidateFolders,
    _afterMailChange,
    _noteListedMail,
    _noteHiddenUnread,
    _forgetHiddenUnread: path => void hiddenUnread.delete(path),
    _changeCount: () => generation,

    async destination(role) {
      if (role === 'inbox') return INBOX
      const ownerOf = ({ folders }: KnownFolders) =>
        folderRoleOwners(folders)
          .entries()
          .find(([, owned]) => owned === role)?.[0]
      const path = await findPath(ownerOf)
      if (path !== undefined) return path
      const name = DEFAULT_NAME_BY_ROLE.get(role)
      if (!name) throw new NativeMailError('invalid_request', 'Unknown destination')
      return createFolder(name)
    },

    async resolveFolder(ref, folderHint, priority) {
      if (folderHint) {
        messageIdentity(accountId, folderHint, ref)
        return folderHint
      }
      const prefix = messageRefPrefixOf(ref) ?? ref
      const path = await findPath(
        ({ folders, pathByRefPrefix }) =>
          pathByRefPrefix.get(prefix) ??
          folders.find(folder => identityInFolder(accountId, folder.path, ref))?.path,
        priority,
      )
      if (path === undefined)
        throw new NativeMailError('history_expired', 'Message folder is no longer available')
      cache?.pathByRefPrefix.set(prefix, path)
      return path
    },
  }
}

/**
 * Lists folders in the server's order: of two folders that could have the same role, the first one gets it.
 * The client sorts a list with counts in its own way, so a plain LIST tells the order, once and again when
 * there is a new folder.
 */
const createOrderedListing = () => {
  let positions: ReadonlyMap<string, number> = new Map()
  const positionOf = ({ path }: ListResponse) => positions.get(path) ?? positions.size

  return async (client: ImapFlow): Promise<readonly ListResponse[]> => {
    const entries = await client.list({
      statusQuery: { unseen: true, messages: true, uidNext: true, uidValidity: true },
    })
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
  ...(status && {
    status: { unseen: status.unseen, messages: status.messages },
    validity: parseValidity(status.uidValidity),
  }),
})
