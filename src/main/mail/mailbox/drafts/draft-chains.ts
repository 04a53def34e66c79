// The saves, sends and discards of one draft run in the order of their arrival. Otherwise a save that is still under
// way would bring back a draft that has just been sent. Different drafts do not wait for each other.

import { messageOf } from '#shared/outside-values.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { Log } from '#shared/types/log.ts'
import type { OpsService } from '../../ops/ops-service.ts'
import { presentEmailId } from './present-email-id.ts'

/** What a step would do to the draft's text. A quit that cannot wait for the step goes by this. */
export type DraftIntent = Readonly<{ kind: 'write'; data: ComposeEmailData }> | Readonly<{ kind: 'discard' }>

export type DraftStep = {
  readonly key: string
  readonly intent: DraftIntent | undefined
  readonly ended: Promise<void>
  /** Newer text has been stored ahead of it. */
  isOvertaken: boolean
}

export type DraftDrain = Readonly<{ pending: number; timedOut: boolean }>

type DraftChains = Readonly<{ draftSteps: Set<DraftStep>; opsService: OpsService | null; log: Log }>

/**
 * Runs `mutation` once the earlier steps of the draft have ended, failed or not; without a key, at once. A step that
 * starts another one for the same draft waits for ever.
 */
export const _runOnDraftChain = async <Result>(
  mailbox: DraftChains,
  key: string | null | undefined,
  mutation: (isOvertaken: () => boolean) => Promise<Result>,
  intent?: DraftIntent,
): Promise<Result> => {
  if (!key) return mutation(() => false)
  const { draftSteps } = mailbox
  const tail = listChains(mailbox).get(presentEmailId(mailbox, key))?.at(-1)
  const { promise: ended, resolve: end } = Promise.withResolvers<void>()
  const step: DraftStep = { key, intent, ended, isOvertaken: false }
  draftSteps.add(step)
  try {
    await tail?.ended
    return await mutation(() => step.isOvertaken)
  } finally {
    draftSteps.delete(step)
    end()
  }
}

/**
 * Waits for every chain, also for those that begin meanwhile. When the time is up, the text that still waits is stored
 * out of turn: once the mailbox has closed, its step can only fail.
 */
export const drainDraftWrites = async (mailbox: DraftChains, timeoutMs: number): Promise<DraftDrain> => {
  const { draftSteps } = mailbox
  const deadline = Promise.withResolvers<'timed out'>()
  const timer = setTimeout(deadline.resolve, timeoutMs, 'timed out')
  try {
    while (draftSteps.size > 0) {
      const allEnded = Promise.all(draftSteps.values().map(step => step.ended))
      if ((await Promise.race([allEnded, deadline.promise])) !== 'timed out') continue
      const chains = [...listChains(mailbox).values()]
      await Promise.all(chains.map(chain => storeWaitingText(mailbox, chain)))
      return { pending: chains.length, timedOut: true }
    }
    return { pending: 0, timedOut: false }
  } finally {
    clearTimeout(timer)
  }
}

/** Grouped anew each time: an upload can give a draft another id while steps wait under the old one. */
const listChains = (mailbox: DraftChains): ReadonlyMap<string, readonly DraftStep[]> =>
  Map.groupBy(mailbox.draftSteps, step => presentEmailId(mailbox, step.key))

/** What the user has written last, as long as its save waits for the upload of an earlier one. */
export const findWaitingText = (mailbox: DraftChains, emailId: string): ComposeEmailData | null => {
  const chain = listChains(mailbox).get(presentEmailId(mailbox, emailId))
  const intent = chain?.findLast(step => step.intent)?.intent
  return intent?.kind === 'write' ? intent.data : null
}

/** The newest step keeps its turn: a send still leaves when the upload before it ends in time. */
const storeWaitingText = async ({ opsService, log }: DraftChains, chain: readonly DraftStep[]) => {
  const newestIndex = chain.findLastIndex(step => step.intent)
  const intent = chain[newestIndex]?.intent
  // A first save waits for no upload, and storing it twice would make two drafts.
  if (intent?.kind !== 'write' || !intent.data.emailId) return
  for (const step of chain.slice(0, newestIndex)) step.isOvertaken = true
  try {
    await opsService?.storeDraftSaveNow(intent.data)
  } catch (error) {
    log.warn(`storing a waiting draft failed email_id:${intent.data.emailId} reason:${messageOf(error)}`)
  }
}
