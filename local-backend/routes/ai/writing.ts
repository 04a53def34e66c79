/*
 * Writes drafts, draft proposals and reply suggestions, either with the user's chosen model or
 * with a script. Each route asks modelOf first, which decides between the two or refuses the
 * request. Drafts stream as plain text through streamText, proposals as named events, and
 * suggestions are returned whole as JSON.
 */
import { reasonOf, textModel } from '../../ai/chosen-model.ts'
import { namedEventStream } from '../../ai/event-stream-answer.ts'
import { suggestByModel, writeByModel } from '../../ai/writing/model.ts'
import { ProposalRequest, proposeByScript, WITHOUT_PROPOSALS } from '../../ai/writing/proposal.ts'
import { suggestByScript, writeByScript } from '../../ai/writing/script.ts'
import { SuggestionRequest, WritingRequest } from '../../ai/writing/writing-request.ts'
import { type Answer, json, Refusal } from '../../answers.ts'
import { userRoute } from '../../router.ts'
import type { UserStore } from '../../store/user-store.ts'

/** Requests contain the whole answered mail and every earlier state of the draft. */
const LARGE_MAIL = { maxBodyBytes: 20 * 2 ** 20 }

/**
 * Returns the chosen model, or an empty choice for a sample store, which sends the routes to the
 * script. A store that is neither is refused with 403, so scripted text never reaches it.
 */
const modelOf = (store: UserStore) => {
  const { chosen } = store.of(textModel)
  if (chosen || store.sample) return chosen
  throw new Refusal(403, 'no_model', 'A local backend writes for you only with a model of yours')
}

/**
 * Returns the reason even when it logs nothing. An aborted request is no failure worth a log line,
 * since its end was asked for.
 */
const complain = (error: unknown, signal: AbortSignal): string => {
  const reason = reasonOf(error)
  if (!signal.aborted) console.error(`[Local backend] Writing failed: ${reason}`)
  return reason
}

/**
 * Its return type is never, so a catch handler that calls it adds nothing to the type of the
 * awaited value.
 */
const refuseFailed = (error: unknown, signal: AbortSignal): never => {
  throw new Refusal(502, 'model_failed', complain(error, signal))
}

/**
 * Streams plain text. It has no end mark, so a client takes whatever arrives as complete. Therefore a failure
 * before the first piece is answered with an error status, and a later one breaks the connection.
 */
const streamText = async (pieces: AsyncGenerator<string>, signal: AbortSignal): Promise<Answer> => {
  // Waiting for the first piece here, before any status is sent, is what still allows a 502.
  const first = await pieces.next().catch(error => refuseFailed(error, signal))
  // The first piece has already been taken from the generator, so it is yielded by hand before the
  // rest. For "a", "b", "c", first holds "a" and yield* continues with "b". A generator without
  // pieces gives an empty body with status 200.
  async function* goOn() {
    if (first.done) return
    yield first.value
    try {
      yield* pieces
    } catch (error) {
      // The error must be thrown again after logging. Swallowing it would end the body normally,
      // and the client would keep a cut text as complete.
      complain(error, signal)
      throw error
    }
  }
  const headers = { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' }
  return { status: 200, headers, body: goOn() }
}

export default [
  userRoute(
    'POST /api/gmail/draft',
    (request, store) => {
      const model = modelOf(store)
      const { signal } = request
      const writing = request.readBody(WritingRequest)
      return streamText(
        model ? writeByModel(model, writing, signal) : writeByScript(writing, store, signal),
        signal,
      )
    },
    LARGE_MAIL,
  ),

  userRoute(
    'POST /api/gmail/draft/proposal',
    (request, store) => {
      // With a model the body is not even read: the answer is the same fixed stream for every such
      // request.
      if (modelOf(store)) return namedEventStream(WITHOUT_PROPOSALS)
      return namedEventStream(proposeByScript(request.readBody(ProposalRequest), store, request.signal))
    },
    LARGE_MAIL,
  ),

  userRoute(
    'POST /api/vu-zodar/email/reply-suggestions',
    async (request, store) => {
      const model = modelOf(store)
      const { signal } = request
      const mail = request.readBody(SuggestionRequest)
      // The suggestions are awaited as a whole, so a failure of the model can become a 502 at any
      // point.
      const suggestions = model
        ? await suggestByModel(model, mail, signal).catch(error => refuseFailed(error, signal))
        : suggestByScript(mail)
      return json({ suggestions })
    },
    LARGE_MAIL,
  ),
]
