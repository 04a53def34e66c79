// IMAP has no conversations, so each call puts one together: from a search of the folders for its root
// Message-ID, and from the members that the local index knows.

import type { ImapFlow } from 'imapflow'
import {
  IMAP_RFC_THREAD_V1_PREFIX,
  IMAP_RFC_THREAD_V2_PREFIX,
  imapThreadScope,
  parseImapRfcThreadId,
} from '#shared/mail/imap-thread-ids.ts'
import { IMAP_THREAD_MEMBER_LIMIT } from '#shared/mail/limits.ts'
import { recordOf } from '#shared/outside-values.ts'
import { MESSAGE_REF_PREFIX, messageIdentity, messageRef } from '../message-ref.ts'
import { decodeMessages, decodeOrUseEnvelope } from '../mime/decode-message.ts'
import type { DecodedEmail } from '../mime/decoded-email.ts'
import type { MailPriority, NativeImap } from '../native-imap.ts'
import { NativeMailError } from '../native-mail-error.ts'
import { _fetch } from './fetch-messages.ts'
import { isSelectable } from './folder-roles.ts'
import { examineFolder, type OpenFolder } from './open-folder.ts'
import { readMessage } from './read-message.ts'
import { isRefusal } from './refused-command.ts'
import { searchUids } from './search-uids.ts'
import type { ImapContext } from './session-context.ts'
import { searchThreadHeaders, selectThreadMembers } from './thread-members.ts'

/** The texts of `storedIds` are not fetched. */
type Reading = Readonly<{ priority: MailPriority; storedIds: readonly string[] }>

type FindUids = (client: ImapFlow, folder: OpenFolder) => readonly number[] | Promise<readonly number[]>

export const readThread = (context: ImapContext): Pick<NativeImap, 'thread'> => {
  const { credentials } = context
  const { read: readMember } = readMessage(context, decodeOrUseEnvelope)

  /** Returns an error only when every folder was refused. */
  const readFolders = async (folders: readonly string[], reading: Reading, findUids: FindUids) => {
    const members: DecodedEmail[] = []
    const refusals: unknown[] = []
    for (const folder of folders) {
      try {
        const { rows, validity } = await context._runReading(
          'thread',
          folder,
          reading.priority,
          async (client, { readRows }) => {
            const opened = await examineFolder(client, folder)
            const uids = await findUids(client, opened)
            assertWithinBudget(members.length + uids.length)
            const { validity } = opened
            const isStored = (uid: number) =>
              reading.storedIds.includes(messageRef(credentials.account_id, folder, validity, uid))
            const stored = await _fetch(readRows, uids.filter(isStored), { includeBody: false })
            const others = uids.filter(uid => !isStored(uid))
            return { validity, rows: [...stored, ...(await _fetch(readRows, others, { includeBody: true }))] }
          },
        )
        members.push(...(await decodeMessages(rows, folder, validity, credentials)))
      } catch (error) {
        // A shared folder may be listed although this user has no access, and a folder that was just deleted
        // stays listed for a minute. Some servers refuse the search while they cannot read one of the
        // messages.
        if (recordOf(error).responseStatus !== 'NO' && !isRefusal(error)) throw error
        refusals.push(error)
      }
    }
    return { members, refusal: refusals.length === folders.length ? refusals[0] : undefined }
  }

  const searchFolders = async (root: string, sourceFolder: string | undefined, reading: Reading) => {
    const folders = sourceFolder
      ? [sourceFolder]
      : (await context.folders(reading.priority)).filter(isSelectable).map(({ path }) => path)
    return readFolders(folders, reading, client => searchUids(client, searchThreadHeaders(root)))
  }

  const locate = async (ref: string, priority: MailPriority) => {
    try {
      const folder = await context.resolveFolder(ref, undefined, priority)
      return [{ folder, ...messageIdentity(credentials.account_id, folder, ref) }]
    } catch (error) {
      if (!isMessageGoneError(error)) throw error
      return []
    }
  }

  /** Opens only the folders that contain these messages. */
  const readKnownMessages = async (refs: Iterable<string>, reading: Reading) => {
    const places = (await Array.fromAsync(refs, ref => locate(ref, reading.priority))).flat()
    const byFolder = Map.groupBy(places, ({ folder }) => folder)
    return readFolders([...byFolder.keys()], reading, (_, { path, validity }) =>
      (byFolder.get(path) ?? []).flatMap(place => (place.validity === validity ? place.uid : [])),
    )
  }

  return {
    async thread(threadId, sourceFolder, priority = 'foreground', memberIds = [], storedIds = []) {
      if (threadId.startsWith(MESSAGE_REF_PREFIX)) return [await readMember(threadId, sourceFolder, priority)]
      const root = parseRoot(threadId, credentials.account_id)
      const indexed = new Set(memberIds.filter(id => id.startsWith(MESSAGE_REF_PREFIX)))
      const canSearch = credentials.search_scope !== 'none'
      if (!canSearch && indexed.size === 0)
        throw new NativeMailError('invalid_request', 'Thread members are not indexed yet')
      const reading = { priority, storedIds }
      // Reading ahead only fills in the bodies of known mail. Searching all folders for each conversation
      // would take days in a large account.
      const isKnown = priority === 'prefetch' && indexed.size > 0
      const searched = canSearch && !isKnown ? await searchFolders(root, sourceFolder, reading) : undefined
      const found = selectThreadMembers(searched?.members ?? [], root)
      // The index also knows replies that name no root, such as replies to a Message-ID that a relay has
      // replaced.
      const missing = indexed.difference(new Set(found.map(({ id }) => id)))
      assertWithinBudget(found.length + missing.size)
      const known = await readKnownMessages(missing, reading)
      const members = [...found, ...known.members]
      const refusal = searched?.refusal ?? known.refusal
      if (members.length === 0 && refusal) throw refusal
      return members.sort(byDate)
    },
  }
}

const parseRoot = (threadId: string, accountId: string): string => {
  if (![IMAP_RFC_THREAD_V1_PREFIX, IMAP_RFC_THREAD_V2_PREFIX].some(prefix => threadId.startsWith(prefix)))
    throw new NativeMailError('invalid_request', 'Unsupported IMAP thread identity')
  const thread = parseImapRfcThreadId(threadId)
  // A search for an empty root would match every message.
  if (!thread?.root) throw new NativeMailError('invalid_request', 'Invalid RFC thread identity')
  if (thread.version === 2 && thread.scope !== imapThreadScope(accountId))
    throw new NativeMailError('not_found', 'The thread belongs to another mailbox')
  return thread.root
}

const assertWithinBudget = (messageCount: number): void => {
  if (messageCount > IMAP_THREAD_MEMBER_LIMIT)
    throw new NativeMailError('thread_too_large', 'Thread exceeds the native read budget')
}

const isMessageGoneError = (error: unknown): boolean =>
  error instanceof NativeMailError && (error.code === 'not_found' || error.code === 'history_expired')

const byDate = (a: DecodedEmail, b: DecodedEmail): number => Number(a.date > b.date) - Number(a.date < b.date)
