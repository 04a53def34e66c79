// Reads the new ids of moved messages from the server's COPYUID answer (RFC 4315).

import type { CopyResponseObject, ImapFlow } from 'imapflow'
import { getLogger } from '#main/foundation/logger.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import { messageRef } from '../message-ref.ts'
import { IMAP_LOG_TAG } from './imap-connect.ts'
import { parseValidity } from './open-folder.ts'

type Move = Readonly<{ accountId: string; target: string; sourceValidity: number }>

const log = getLogger('main')

/**
 * Returns the ids by source UID, or an empty map when the answer cannot be trusted. Never rejects, because
 * the move has already happened.
 */
export const findDestinationIds = async (
  client: ImapFlow,
  move: Move,
  { uidValidity, uidMap }: CopyResponseObject,
): Promise<ReadonlyMap<number, string>> => {
  const reported = parseValidity(uidValidity)
  if (reported === undefined || !uidMap?.size) return new Map()
  const validity = await _copyUidDestinationValidity(client, move, reported)
  if (validity === undefined) return new Map()
  return new Map(
    [...uidMap]
      .filter(([, uid]) => Number.isSafeInteger(uid) && uid > 0)
      .map(([sourceUid, uid]) => [sourceUid, messageRef(move.accountId, move.target, validity, uid)]),
  )
}

/**
 * Returns the right UIDVALIDITY: some servers report that of the source folder, while their destination UIDs
 * are right.
 */
const _copyUidDestinationValidity = async (
  client: ImapFlow,
  { accountId, target, sourceValidity }: Move,
  reported: number,
): Promise<number | undefined> => {
  const status = await client.status(target, { uidValidity: true }).catch(() => undefined)
  const actual = status ? parseValidity(status.uidValidity) : undefined
  if (actual === reported) return actual
  const matchesSource = reported === sourceValidity
  const isSourceEcho = matchesSource && actual !== undefined
  log.warn(
    [
      `${IMAP_LOG_TAG} COPYUID validity ${isSourceEcho ? 'remapped' : 'rejected'} account_id:${shortHash(accountId)}`,
      `copyuid_validity:${reported} target_validity:${actual ?? 'unknown'} matches_source:${matchesSource}`,
    ].join(' '),
  )
  return isSourceEcho ? actual : undefined
}
