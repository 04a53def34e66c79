/*
 * Starts and cancels AI drafts. A v2 request first waits for the gate, and in that time the
 * service does not know of it, so `undecided` is shared by `start` and `cancel` to let a
 * cancellation reach it.
 */
import type { AiDraftWriteService } from '#main/ai/writing/draft-write.ts'
import type { AuthService } from '#main/session/auth-service.ts'
import { textOf } from '#shared/outside-values.ts'
import { answer } from '../envelope.ts'
import { isAiWriteV2Enabled } from '../gates.ts'
import type { HandlersOf } from '../registrar.ts'

export type AiDraftWriteServices = Readonly<{
  aiDraftWrite: AiDraftWriteService
  auth: Pick<AuthService, 'getSessionId'>
}>

export const aiDraftWriteHandlers = ({ aiDraftWrite, auth }: AiDraftWriteServices) => {
  /** Requests that wait until it is known whether the user may get proposals. */
  const undecided = new Set<string>()
  return {
    start: (_window, request) =>
      answer(async () => {
        const reqId = textOf(request?.reqId)
        // Other variants need no gate and go to the service at once, with their id normalized to
        // text.
        if (request?.variant !== 'v2') return aiDraftWrite.start({ ...request, reqId })
        // Read before the wait, to be compared after it.
        const sessionId = auth.getSessionId()
        undecided.add(reqId)
        const isEnabled = await isAiWriteV2Enabled()
        // `delete` returns false if `cancel` has already removed the id. Such a request ends
        // silently, as does one whose user has changed.
        const isWanted = undecided.delete(reqId) && auth.getSessionId() === sessionId
        if (!isWanted) return
        if (isEnabled) aiDraftWrite.start(request)
        else aiDraftWrite.refuseV2(reqId, 'v2_not_enabled')
      }),
    cancel: (_window, turn) =>
      answer(() => {
        const reqId = textOf(turn?.reqId)
        // The request may still be waiting or already running, so both places are told.
        undecided.delete(reqId)
        aiDraftWrite.cancel(reqId)
      }),
    fetchReplySuggestions: (_window, request) => answer(() => aiDraftWrite.fetchReplySuggestions(request)),
  } satisfies HandlersOf<'aiDraftWrite'>
}
