// Reads one proposal, as the main process pushes it.

import { callMain, listenToMain } from '#renderer/core/bridge.ts'
import type {
  AiDraftWriteEvent,
  AiWriteProposalRequest,
  DraftMutation,
  MutationRejection,
} from '#shared/types/ai-write.ts'

export type ProposalOutcome = Readonly<
  | { kind: 'mutation'; mutation: DraftMutation }
  /** The prompt is asked again, for a plain text. */
  | { kind: 'fallback'; reason: string }
  | { kind: 'rejected'; rejections: readonly MutationRejection[] }
  | { kind: 'aborted' }
>

type Listener = Readonly<{
  onStatus(status: Extract<AiDraftWriteEvent, { type: 'v2-status' }>): void
  /** Gets what has arrived of the proposal so far. Null takes it back, also at the end of the turn. */
  onPreview(mutation: DraftMutation | null): void
}>

/** Asks for a proposal. The promise settles at the first "done", with the last outcome before it. */
export const readProposal = (
  reqId: string,
  body: AiWriteProposalRequest,
  signal: AbortSignal,
  { onStatus, onPreview }: Listener,
): Promise<ProposalOutcome> => {
  const { promise, resolve } = Promise.withResolvers<ProposalOutcome>()
  let outcome: ProposalOutcome = { kind: 'fallback', reason: 'no_terminal_frame' }
  let isFinished = false

  const finish = (last: ProposalOutcome): void => {
    if (isFinished) return
    isFinished = true
    unsubscribe()
    signal.removeEventListener('abort', abort)
    onPreview(null)
    resolve(last)
  }
  const abort = (): void => {
    void callMain(main => main.aiDraftWrite?.cancel({ reqId }))
    finish({ kind: 'aborted' })
  }
  const take = (event: AiDraftWriteEvent): void => {
    if (event.reqId !== reqId || isFinished) return
    if (event.type === 'v2-status') onStatus(event)
    if (event.type === 'v2-preview') onPreview(event.mutation)
    if (event.type === 'done') finish(outcome)
    outcome = readOutcome(event) ?? outcome
  }

  const unsubscribe = listenToMain(main => main.aiDraftWrite?.onEvent(take))
  signal.addEventListener('abort', abort)
  void callMain(main => main.aiDraftWrite?.start({ reqId, variant: 'v2', body })).then(started => {
    if (!started.success) finish({ kind: 'fallback', reason: started.error.message || 'start_failed' })
  })
  return promise
}

const readOutcome = (event: AiDraftWriteEvent): ProposalOutcome | null => {
  if (event.type === 'v2-mutation') return { kind: 'mutation', mutation: event.mutation }
  if (event.type === 'v2-rejected') {
    const { rejections, fallback } = event
    if (fallback !== 'v1') return { kind: 'rejected', rejections }
    return { kind: 'fallback', reason: rejections[0]?.code || 'rejected' }
  }
  if (event.type !== 'v2-error') return null
  return event.fallback === 'v1'
    ? { kind: 'fallback', reason: event.message }
    : { kind: 'rejected', rejections: [] }
}
