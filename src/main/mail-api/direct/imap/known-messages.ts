// Changes to messages that were listed earlier.

import type { FetchMessageObject, ImapFlow } from 'imapflow'
import { identityInFolder } from '../message-ref.ts'
import type { MailCredentials } from '../runtime/mail-credentials.ts'
import { _fetchUids, isMarkedDeleted } from './fetch-messages.ts'
import { flagsToRemember, type KnownMessage } from './folder-cursor.ts'
import type { OpenFolder } from './open-folder.ts'
import { findPresent } from './search-uids.ts'
import { chunksOf } from './uid-sets.ts'

type Changes = Readonly<{ changedUids: readonly number[]; deletedUids: readonly number[] }>

const ABSENT_PROBE_CHUNK = 500

export const findChanges = async (
  client: ImapFlow,
  credentials: MailCredentials,
  { mailbox }: OpenFolder,
  known: readonly KnownMessage[],
): Promise<Changes> => {
  if (known.length === 0) return { changedUids: [], deletedUids: [] }
  const flagsByUid = new Map(known)
  const knownUids = [...flagsByUid.keys()]
  const { rows, absentUids } = await lookFor(client, credentials, knownUids)
  const floor = await findWindowStart(client, credentials, mailbox)
  const hasChanged = ({ uid, flags }: FetchMessageObject) =>
    flagsToRemember(flags).join(' ') !== flagsByUid.get(uid)?.join(' ')
  return {
    changedUids: rows.filter(hasChanged).map(({ uid }) => uid),
    deletedUids: absentUids.filter(uid => uid >= floor),
  }
}

/**
 * Returns first the ids that cannot belong to the folder as it is now, then those that the server does not
 * know.
 */
export const findAbsent = async (
  client: ImapFlow,
  credentials: MailCredentials,
  { path, validity, mailbox }: OpenFolder,
  refs: readonly string[],
  countsHidden: boolean,
): Promise<readonly string[]> => {
  const absent: string[] = []
  const toProbe: { ref: string; uid: number }[] = []
  for (const ref of refs) {
    const identity = identityInFolder(credentials.account_id, path, ref)
    if (identity?.validity === validity) toProbe.push({ ref, uid: identity.uid })
    else absent.push(ref)
  }
  const floor = countsHidden ? 0 : await findWindowStart(client, credentials, mailbox)
  for (const chunk of chunksOf(toProbe, ABSENT_PROBE_CHUNK)) {
    const uids = chunk.map(({ uid }) => uid)
    const gone = new Set((await lookFor(client, credentials, uids)).absentUids)
    absent.push(...chunk.filter(({ uid }) => gone.has(uid) && uid >= floor).map(({ ref }) => ref))
  }
  return absent
}

/** A message can exist although the server returns no row for it. */
const lookFor = async (client: ImapFlow, credentials: MailCredentials, uids: readonly number[]) => {
  const answered = await _fetchUids(client, credentials, uids, { flags: true })
  const rows = answered.filter(row => !isMarkedDeleted(row))
  const answeredUids = new Set(answered.map(({ uid }) => uid))
  const present = await findPresent(
    client,
    uids.filter(uid => !answeredUids.has(uid)),
  )
  for (const { uid } of rows) present.add(uid)
  return { rows, absentUids: uids.filter(uid => !present.has(uid)) }
}

/**
 * Returns the UID below which messages were not deleted, but have left the window that the provider shows.
 */
const findWindowStart = async (
  client: ImapFlow,
  credentials: MailCredentials,
  { exists }: OpenFolder['mailbox'],
): Promise<number> => (credentials.sync_window === 'bounded' && exists > 0 ? fetchFirstUid(client) : 0)

/** Without an answer, no message counts as deleted. */
const fetchFirstUid = async (client: ImapFlow): Promise<number> => {
  const rows = await client.fetchAll('1', { uid: true })
  return rows.find(({ seq, uid }) => seq === 1 && uid)?.uid ?? Infinity
}
