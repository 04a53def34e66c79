// Lets the assistant write for the composer. Its answer is sent to the windows as events while it is being written.

import { getLogger } from '#main/foundation/logger.ts'
import { askBackend, type BackendAccess } from '#main/session/backend-request.ts'
import { recordOf, textOf } from '#shared/outside-values.ts'
import { stringsIn, type WireRecord, wireList } from '#shared/read-fields.ts'
import type {
  AiDraftWriteEvent,
  AiDraftWriteStart,
  ReplySuggestionRequest,
  ReplySuggestions,
} from '#shared/types/ai-write.ts'
import type { LogFacts } from '#shared/types/log.ts'
import { AnswerStreams } from '../answer-streams.ts'
import { ProposalTurn } from './proposal-turn.ts'
import { createTextTurn, readText } from './text-turn.ts'

type Push = (event: AiDraftWriteEvent) => void

const log = getLogger('main')

/**
 * Keeps no record of requests itself: one AnswerStreams decides whether an id may start and
 * cancels what is running. For each request a turn object receives what is read from the stream
 * and pushes the events.
 */
export class AiDraftWriteService {
  readonly #push: Push
  readonly #backend: BackendAccess
  readonly #streams: AnswerStreams

  /** `push` sends an event to every window. */
  constructor(push: Push, backend: BackendAccess) {
    this.#push = push
    this.#backend = backend
    this.#streams = new AnswerStreams('AiDraftWrite', backend)
  }

  /** Starts to write. The result arrives as events. */
  start({ reqId, body, variant }: AiDraftWriteStart): void {
    // Checked before a turn exists, so a start that is not accepted pushes nothing, not even an
    // error.
    if (!this.#streams.accepts('start', reqId)) return
    // Any variant other than exactly 'v2' asks for a text.
    if (variant === 'v2') this.#askForProposal(reqId, recordOf(body))
    else this.#askForText(reqId, recordOf(body))
  }

  /** Reports that no proposal is available, as the server would. */
  refuseV2(reqId: string, reason: string): void {
    log.info('[AiDraftWrite] v2 refused', { reqId, reason })
    // This turn exists only for its `fail`, which pushes `v2-error` and then `done`. No stream is
    // started, so there is nothing to cancel later.
    new ProposalTurn(reqId, this.#push).fail(reason)
  }

  /** Does nothing for an unknown id. */
  cancel(reqId: string): void {
    this.#streams.cancel(reqId)
  }

  cancelAll(): void {
    this.#streams.cancelAll()
  }

  /** Returns short instructions for a reply, of which the user can choose one. */
  async fetchReplySuggestions(request: ReplySuggestionRequest): Promise<ReplySuggestions> {
    const { email, metadata } = request
    log.info('[AiDraftWrite] Suggestions', { mode: metadata.mode, platform: email.platform || '-' })
    const { data } = await askBackend(this.#backend, '/api/vu-zodar/email/reply-suggestions', request)
    // An entry is a text or a record with a title. Trimming comes before the filter, so ' ' is
    // dropped as empty. The status is not examined: a refusal without a list gives no suggestions.
    const suggestions = wireList(recordOf(data).suggestions)
      .map(entry => (typeof entry === 'string' ? entry : textOf(recordOf(entry).title)).trim())
      .filter(text => text !== '')
    log.info('[AiDraftWrite] Suggestions', { count: suggestions.length })
    return { suggestions }
  }

  #askForText(reqId: string, body: WireRecord): void {
    const turn = createTextTurn(reqId, this.#push)
    // An incomplete request ends with an error event, before a stream is started.
    if (!isComplete(body)) {
      turn.fail(INCOMPLETE)
      return
    }
    const { user_selection_text, text_before_cursor, text_after_cursor, existing_draft_content } = body
    log.info('[AiDraftWrite] Start', {
      ...outlineOf(reqId, body),
      selection: textOf(user_selection_text).length,
      cursor: yesOrNo(text_before_cursor || text_after_cursor),
      draft: yesOrNo(existing_draft_content),
    })
    this.#streams.start(reqId, { path: '/api/gmail/draft', body, accept: 'text/html', read: readText }, turn)
  }

  #askForProposal(reqId: string, body: WireRecord): void {
    const turn = new ProposalTurn(reqId, this.#push)
    if (!isComplete(body)) {
      turn.fail(INCOMPLETE)
      return
    }
    // Entries that are not texts are not counted, so a list such as [7] is refused below like an
    // empty one.
    const operations = stringsIn(recordOf(body.client_capabilities).operations)
    const countOf = (name: string) => wireList(body[name]).length
    log.info('[AiDraftWrite] v2 start', {
      ...outlineOf(reqId, body),
      revision: textOf(body.editor_revision) || '-',
      segments: countOf('editor_segments'),
      anchors: countOf('editor_anchors'),
      selections: countOf('editor_selections'),
      operations: operations.length,
    })
    if (operations.length === 0) {
      // `refuseV2` creates a turn of its own. The one above has pushed nothing yet, so the window
      // still gets a single `v2-error` and a single `done`.
      this.refuseV2(reqId, 'client_capabilities_required')
      return
    }
    // The same turn must read the stream and listen to it, because `end` depends on what its
    // reader and its frames have left behind. The arrow function keeps `this`, without which the
    // private fields could not be reached.
    const read = (bytes: AsyncIterable<Uint8Array>) => turn.read(bytes)
    this.#streams.start(reqId, { path: '/api/gmail/draft/proposal', body, read }, turn)
  }
}

const INCOMPLETE = 'A request needs user_prompt and chat_history'

/**
 * Checks only the types: an empty prompt and an empty history both pass.
 */
const isComplete = ({ user_prompt, chat_history }: WireRecord): boolean =>
  typeof user_prompt === 'string' && Array.isArray(chat_history)

/** Contains only lengths and counts, because the texts are somebody's mail. */
const outlineOf = (reqId: string, { mode, user_prompt, chat_history }: WireRecord): LogFacts => ({
  reqId,
  mode: textOf(mode),
  prompt: textOf(user_prompt).length,
  history: wireList(chat_history).length,
})

/**
 * Goes by truthiness, so an empty text counts as 'no'.
 */
const yesOrNo = (value: unknown): string => (value ? 'yes' : 'no')
