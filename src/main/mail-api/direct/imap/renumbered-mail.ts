// Another program may rename a folder while a change of its mail waits, and a server may number a folder anew. The mail is
// still there, under other ids.

import type { ImapFlow } from 'imapflow'
import { recordOf } from '#shared/outside-values.ts'
import { identityInFolder, messageRef, messageRefPrefixOf } from '../message-ref.ts'
import { NativeMailError } from '../native-mail-error.ts'
import type { MailCredentials } from '../runtime/mail-credentials.ts'
import { findByMessageId } from './find-by-message-id.ts'
import { isSelectable } from './folder-roles.ts'
import { examineFolder, isMissingFolder } from './open-folder.ts'
import type { ImapContext } from './session-context.ts'

/** By the ids that the messages had. */
type PresentRefs = ReadonlyMap<string, string>

/** Takes the failure of a change. */
export const hasLostFolder = (error: unknown): boolean =>
  isMissingFolder(error) || (error instanceof NativeMailError && error.code === 'history_expired')

/** For messages of one folder. Nothing unless all of them are found. */
export const findRenumbered = async (
  { credentials, folders, _invalidateFolders, _run }: ImapContext,
  refs: readonly string[],
  messageIdOf: (ref: string) => Promise<string | undefined>,
): Promise<PresentRefs | undefined> => {
  const [first = ''] = refs
  if (new Set(refs.map(messageRefPrefixOf)).size !== 1) return undefined
  const messageIds = new Map<string, string>()
  for (const ref of refs) {
    const messageId = await messageIdOf(ref)
    if (!messageId) return undefined
    messageIds.set(ref, messageId)
  }

  _invalidateFolders()
  const listed = (await folders()).filter(isSelectable)
  const sameFolder = listed.find(({ path }) => identityInFolder(credentials.account_id, path, first))
  // In another folder may lie a copy, which the user has not changed. A folder with a new name keeps its numbers.
  const isWanted = sameFolder ? () => true : hasSameNumbers
  for (const { path } of sameFolder ? [sameFolder] : listed) {
    const present = await _run('find_renumbered', path, 'foreground', client =>
      findInFolder(client, credentials, path, messageIds, isWanted),
    )
    if (present) return present
  }
  return undefined
}

const findInFolder = async (
  client: ImapFlow,
  credentials: MailCredentials,
  path: string,
  messageIds: ReadonlyMap<string, string>,
  isWanted: (candidate: string, formerRef: string) => boolean,
): Promise<PresentRefs | undefined> => {
  const present = new Map<string, string>()
  try {
    const { validity } = await examineFolder(client, path)
    for (const [ref, messageId] of messageIds) {
      const uids = await findByMessageId(client, credentials, messageId)
      const found = uids
        .map(uid => messageRef(credentials.account_id, path, validity, uid))
        .find(candidate => isWanted(candidate, ref))
      if (!found) return undefined
      present.set(ref, found)
    }
  } catch (error) {
    // A folder of somebody else may be listed and closed to this user.
    if (recordOf(error).responseStatus !== 'NO') throw error
    return undefined
  }
  return present
}

const hasSameNumbers = (one: string, other: string): boolean => numbersOf(one) === numbersOf(other)

/** UIDVALIDITY and UID. */
const numbersOf = (ref: string): string => ref.split(':').slice(-2).join(':')
