import { _afterDiscard } from '../commit/discard.ts'
import type { OpsContext } from '../ops-context.ts'
import { _assertStarted, _wakeAccount } from '../queue-access.ts'

export type FiledEmail = Readonly<{ emailId: string; accountId: string; folderId: string }>

/**
 * Cancels moves into these folders that no server has heard of. Returns the messages that are in the target by now.
 */
export const cancelUnsentMoves = async (
  context: OpsContext,
  places: readonly FiledEmail[],
  targetFolderId: string,
): Promise<ReadonlySet<string>> => {
  const { opQueueStorage } = _assertStarted(context)
  const { removed, returnedIds } = await opQueueStorage.cancelUnsentMoves(places, targetFolderId)
  for (const move of removed) await _afterDiscard(context, move)
  return new Set(returnedIds)
}

/** Sends the moves into this folder that were held for an undo. Moves into other folders can still be taken back. */
export const sendHeldMoves = async (
  context: OpsContext,
  accountId: string,
  targetFolderId: string,
): Promise<void> => {
  await _assertStarted(context).opQueueStorage.releaseHeldMoves(accountId, targetFolderId)
  _wakeAccount(context, accountId)
}
