// Lets what the mailbox asks for a draft take its turn in the queue. A quit stores the text of what still waits there.

import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { Log } from '#shared/types/log.ts'
import type { OpsService } from '../../ops/ops-service.ts'
import type { DraftIntent, DraftTurn } from '../../ops/sending/draft-turns.ts'

type DraftDrain = Readonly<{ pending: number; timedOut: boolean }>

type DraftQueue = Readonly<{
  opsService: Pick<OpsService, 'takeDraftTurn' | 'listDraftRequests' | 'storeDraftSaveNow'> | null
  log: Log
}>

/**
 * Runs `mutation` once the earlier turns of the draft have ended; without a key, at once. What it asks of the queue for
 * the same draft takes its turn along.
 */
export const _runOnDraftChain = <Result>(
  { opsService }: Pick<DraftQueue, 'opsService'>,
  key: string | null | undefined,
  mutation: (turn: DraftTurn | null) => Promise<Result>,
  intent?: DraftIntent,
): Promise<Result> =>
  key && opsService ? opsService.takeDraftTurn(key, mutation, { intent }) : mutation(null)

/**
 * Waits for every request, also for those that come meanwhile. When the time is up, the text that still waits is stored
 * out of turn: once the mailbox has closed, its turn can only fail.
 */
export const drainDraftWrites = async (mailbox: DraftQueue, timeoutMs: number): Promise<DraftDrain> => {
  /** Returns one list for each draft. */
  const listRequests = () => [...(mailbox.opsService?.listDraftRequests().values() ?? [])]
  const deadline = Promise.withResolvers<'timed out'>()
  const timer = setTimeout(deadline.resolve, timeoutMs, 'timed out')
  try {
    for (let requests = listRequests(); requests.length > 0; requests = listRequests()) {
      const allEnded = Promise.all(requests.flat().map(({ ended }) => ended))
      if ((await Promise.race([allEnded, deadline.promise])) !== 'timed out') continue
      const waiting = listRequests()
      await Promise.all(waiting.map(ofDraft => storeWaitingText(mailbox, ofDraft)))
      return { pending: waiting.length, timedOut: true }
    }
    return { pending: 0, timedOut: false }
  } finally {
    clearTimeout(timer)
  }
}

/** Returns what the user has written last, as long as its save waits for the upload of an earlier one. */
export const findWaitingText = (
  { opsService }: Pick<DraftQueue, 'opsService'>,
  presentId: string,
): ComposeEmailData | null => {
  const requests = opsService?.listDraftRequests().get(presentId)
  const intent = requests?.findLast(turn => turn.intent)?.intent
  return intent?.kind === 'write' ? intent.data : null
}

/**
 * Stores the newest text of a draft. Its request keeps its turn: a send still leaves when the upload before it ends in
 * time.
 */
const storeWaitingText = async ({ opsService, log }: DraftQueue, requests: readonly DraftTurn[]) => {
  const newestIndex = requests.findLastIndex(turn => turn.intent)
  const intent = requests[newestIndex]?.intent
  // A first save waits for no upload, and storing it twice would make two drafts.
  if (intent?.kind !== 'write' || !intent.data.emailId) return
  for (const turn of requests.slice(0, newestIndex)) turn.isOvertaken = true
  try {
    await opsService?.storeDraftSaveNow(intent.data)
  } catch (error) {
    log.warn('storing a waiting draft failed', { emailId: intent.data.emailId, reason: error })
  }
}
