// The turns of a draft as the mailbox takes them, and what a quit does about those that still wait.

import { messageOf } from '#shared/outside-values.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { Log } from '#shared/types/log.ts'
import type { OpsService } from '../../ops/ops-service.ts'
import type { DraftIntent, DraftTurn } from '../../ops/sending/draft-turns.ts'

type DraftDrain = Readonly<{ pending: number; timedOut: boolean }>

type DraftChains = Readonly<{
  opsService: Pick<OpsService, 'takeDraftTurn' | 'listDraftRequests' | 'storeDraftSaveNow'> | null
  log: Log
}>

/**
 * Runs `mutation` once the earlier turns of the draft have ended; without a key, at once. What it asks of the queue for the
 * same draft takes its turn along.
 */
export const _runOnDraftChain = <Result>(
  { opsService }: Pick<DraftChains, 'opsService'>,
  key: string | null | undefined,
  mutation: (turn: DraftTurn | null) => Promise<Result>,
  intent?: DraftIntent,
): Promise<Result> =>
  key && opsService ? opsService.takeDraftTurn(key, mutation, { intent }) : mutation(null)

/**
 * Waits for every request, also for those that come meanwhile. When the time is up, the text that still waits is stored
 * out of turn: once the mailbox has closed, its turn can only fail.
 */
export const drainDraftWrites = async (mailbox: DraftChains, timeoutMs: number): Promise<DraftDrain> => {
  const listChains = () => [...(mailbox.opsService?.listDraftRequests().values() ?? [])]
  const deadline = Promise.withResolvers<'timed out'>()
  const timer = setTimeout(deadline.resolve, timeoutMs, 'timed out')
  try {
    for (let chains = listChains(); chains.length > 0; chains = listChains()) {
      const allEnded = Promise.all(chains.flat().map(turn => turn.ended))
      if ((await Promise.race([allEnded, deadline.promise])) !== 'timed out') continue
      const open = listChains()
      await Promise.all(open.map(chain => storeWaitingText(mailbox, chain)))
      return { pending: open.length, timedOut: true }
    }
    return { pending: 0, timedOut: false }
  } finally {
    clearTimeout(timer)
  }
}

/** What the user has written last, as long as its save waits for the upload of an earlier one. */
export const findWaitingText = (
  { opsService }: Pick<DraftChains, 'opsService'>,
  presentId: string,
): ComposeEmailData | null => {
  const chain = opsService?.listDraftRequests().get(presentId)
  const intent = chain?.findLast(turn => turn.intent)?.intent
  return intent?.kind === 'write' ? intent.data : null
}

/** The newest request keeps its turn: a send still leaves when the upload before it ends in time. */
const storeWaitingText = async ({ opsService, log }: DraftChains, chain: readonly DraftTurn[]) => {
  const newestIndex = chain.findLastIndex(turn => turn.intent)
  const intent = chain[newestIndex]?.intent
  // A first save waits for no upload, and storing it twice would make two drafts.
  if (intent?.kind !== 'write' || !intent.data.emailId) return
  for (const turn of chain.slice(0, newestIndex)) turn.isOvertaken = true
  try {
    await opsService?.storeDraftSaveNow(intent.data)
  } catch (error) {
    log.warn(`storing a waiting draft failed email_id:${intent.data.emailId} reason:${messageOf(error)}`)
  }
}
