// While a change of mail waits, another program may rename its folder, or the server may renumber it. The
// mail is still there, under other ids.

import type { ImapFlow } from 'imapflow'
import { isVedovudIntentMessageId } from '#shared/mail/message-ids.ts'
import { recordOf } from '#shared/outside-values.ts'
import { identityInFolder, messageRef, messageRefPrefixOf } from '../message-ref.ts'
import type { ImapFolder } from '../native-imap.ts'
import { NativeMailError } from '../native-mail-error.ts'
import type { MailCredentials } from '../runtime/mail-credentials.ts'
import { _fetchUids } from './fetch-messages.ts'
import { findByMessageId } from './find-by-message-id.ts'
import { isSelectable } from './folder-roles.ts'
import { examineFolder, isMissingFolder, type OpenFolder } from './open-folder.ts'
import { isPassing } from './refused-command.ts'
import type { ImapContext } from './session-context.ts'

type Wanted = Readonly<{ ref: string; validity: number; uid: number; messageId: string }>

/** Returns the present UID of each message, and fewer when some are missing. */
type FindUids = (
  client: ImapFlow,
  credentials: MailCredentials,
  folder: OpenFolder,
  wanted: readonly Wanted[],
) => Promise<readonly number[]>

/** Takes the error of a change. */
export const hasLostFolder = (error: unknown): boolean =>
  isMissingFolder(error) || (error instanceof NativeMailError && error.code === 'history_expired')

/**
 * Returns the present ids of messages of one folder, by their earlier ids. Returns undefined unless all are
 * found, and throws while a folder that may contain them is busy.
 */
export const findRenumbered = async (
  { credentials, destination, folders, _invalidateFolders, _run }: ImapContext,
  refs: readonly string[],
  messageIdOf: (ref: string) => Promise<string | undefined>,
): Promise<ReadonlyMap<string, string> | undefined> => {
  const { account_id: accountId } = credentials
  const [first = ''] = refs
  if (new Set(refs.map(messageRefPrefixOf)).size !== 1) return undefined
  const wanted: Wanted[] = []
  for (const ref of refs) {
    const messageId = await messageIdOf(ref)
    if (!messageId) return undefined
    const [validity = 0, uid = 0] = ref.split(':').slice(-2).map(Number)
    wanted.push({ ref, validity, uid, messageId })
  }

  _invalidateFolders()
  const listed = (await folders()).filter(isSelectable)
  // The id of a message sent from here is its Message-ID until the copy on the server is listed.
  const sentFolder = isVedovudIntentMessageId(first) ? await destination('sent') : undefined
  const sameFolder = listed.find(
    ({ path }) => path === sentFolder || identityInFolder(accountId, path, first),
  )
  const findUids = sameFolder ? findByMessageIds : findByNumbers
  // Opening every folder of a large account would delay the other changes.
  const mayContainThem = ({ validity }: ImapFolder) =>
    validity === undefined || wanted.some(message => message.validity === validity)
  let busy: unknown
  for (const { path } of sameFolder ? [sameFolder] : listed.filter(mayContainThem)) {
    const present = await _run('find_renumbered', path, 'foreground', async client => {
      const folder = await examineFolder(client, path)
      const uids = await findUids(client, credentials, folder, wanted)
      return uids.map(uid => messageRef(accountId, path, folder.validity, uid))
    }).catch(error => {
      if (isPassing(error)) busy = error
      return ignoreClosedFolder(error)
    })
    if (present.length === wanted.length) return new Map(present.map((ref, n) => [refs[n] ?? '', ref]))
  }
  if (busy) throw busy
  return undefined
}

const findByMessageIds: FindUids = async (client, credentials, _folder, wanted) => {
  const found: number[] = []
  for (const { messageId, uid } of wanted) {
    const uids = await findByMessageId(client, credentials, messageId)
    // A message that also came by a mailing list is there twice, in the same order. This does not tell which
    // of the two is wanted when only one is, but a message sent from here has no UID to go by.
    const copies = wanted.filter(other => other.messageId === messageId)
    if (uid && uids.length > copies.length) continue
    const earlier = copies.filter(other => other.uid < uid)
    found.push(...uids.slice(earlier.length, earlier.length + 1))
  }
  return found
}

/** A renamed folder keeps its UIDs. Any other folder may contain a copy, which the user has not changed. */
const findByNumbers: FindUids = async (client, credentials, { validity }, wanted) => {
  if (wanted.some(message => message.validity !== validity)) return []
  const uids = wanted.map(({ uid }) => uid)
  const rows = await _fetchUids(client, credentials, uids, { envelope: true })
  const messageIds = new Map(rows.map(({ uid, envelope }) => [uid, envelope?.messageId]))
  return wanted.every(({ uid, messageId }) => messageIds.get(uid) === messageId) ? uids : []
}

/** A folder of another user may be listed although this user has no access. */
export const ignoreClosedFolder = (error: unknown): [] => {
  if (recordOf(error).responseStatus !== 'NO') throw error
  return []
}
