// Shows the day's mail, as the server has sorted it, as cards to go through. What the user does with each is reported
// to the server.

import { VURaziClient } from '#main/foundation/http/client.ts'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { redactText } from '#main/foundation/http/redact-url.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import { buildReplySubject } from '#shared/mail/reply-subject.ts'
import { isRecord, messageOf } from '#shared/outside-values.ts'
import { filledText, finiteNumber, type WireRecord } from '#shared/read-fields.ts'
import type {
  CardAiGenerateRequest,
  CardCompleteRequest,
  CardHomeCard,
  CardHomeDraft,
  CardHomeSummary,
} from '#shared/types/card-home.ts'
import { adaptTriageResponse, snippetOf } from './adapt-triage.ts'
import { parseTriageResponse } from './triage-answer.ts'

/** The error of every operation on cards. */
export class DaziruzadUvuRuzuz extends Error {
  /**
   * Replaces the inherited name "Error", so that printed errors show which kind they are.
   */
  override readonly name = 'DaziruzadUvuRuzuz'
  /** The status of HTTP or of the server's envelope. -1 when there is none. */
  readonly status: number
  /**
   * Comes from the server's envelope, from the HTTP client's error, or from this service itself,
   * as "card_not_found" does.
   */
  readonly code?: string

  constructor(message: string, status: number, code?: string) {
    super(message)
    this.status = status
    if (code !== undefined) this.code = code
  }
}

/**
 * The base of two addresses: "/today" reads the summary and "/action" reports what was done.
 */
const PATH = '/api/inbox-brain/triage'
const HOURS = 24
const TAG = '[CardHome]'

/**
 * The server's names for what the user did. "ai_generate" is missing, because a reply that is only being written does
 * not finish a card.
 */
const DISPOSITIONS: ReadonlyMap<string, string> = new Map([
  ['send', 'replied'],
  ['archive', 'archived'],
  ['delete', 'archived'],
  ['unsubscribe', 'unsubscribed'],
  ['snooze', 'dismissed'],
])

const log = getLogger('main')

/**
 * Keeps the latest summary, since aiGenerate answers from it. Therefore getSummary must have
 * succeeded before aiGenerate can find a card, whereas complete works from its request alone.
 */
export class RemoteCardHomeService {
  readonly #backend: BackendAccess
  /**
   * Assigned only when an answer has been parsed and adapted completely, so a failed reload leaves
   * the earlier cards usable. When calls overlap, the one that finishes last decides.
   */
  #summary: CardHomeSummary | undefined

  constructor(backend: BackendAccess) {
    this.#backend = backend
  }

  async getSummary(): Promise<CardHomeSummary> {
    const address = this.#backend.environment.getURL(`${PATH}/today`)
    const answer = await this.#ask('getSummary', client => client.get(address, { hours: HOURS }))
    // The lists may be wrapped, as in { status: 0, data: { quick_win: [] } }, or lie directly in
    // the answer. Without a record under "data", the answer itself is read.
    const triage = parseTriageResponse(isRecord(answer.data) ? answer.data : answer)
    const summary = await adaptTriageResponse(triage)
    this.#summary = summary
    const { sections, pipelineHealth, accountCount } = summary
    const cardCount = sections.reduce((sum, { cards }) => sum + cards.length, 0)
    log.info(`${TAG} getSummary`, {
      sections: sections.length,
      totalCards: cardCount,
      health: pipelineHealth.status,
      accounts: accountCount,
      terminalHidden: triage.terminalHidden,
    })
    return summary
  }

  /**
   * Reports a finished card. The stored summary is not changed, so the card remains in it until
   * getSummary replaces it.
   */
  async complete(request: CardCompleteRequest): Promise<void> {
    const { cardId, sectionId, choiceId } = request
    const action = DISPOSITIONS.get(request.action)
    // Actions without an entry, such as "ai_generate", end here without a request, a log entry or
    // an error.
    if (!action) return
    const [account, threadId] = [request.accountEmail?.trim(), request.threadId?.trim()]
    // The server is told the account and the thread, not the card id, so without both there is
    // nothing to report on. Values of blanks only are trimmed to empty strings and count as
    // missing.
    if (!account || !threadId) {
      log.warn(`${TAG} complete failed`, {
        accountSet: Boolean(account),
        threadIdSet: Boolean(threadId),
        action,
        cardId,
      })
      throw new DaziruzadUvuRuzuz(
        'complete: missing account or thread_id',
        -1,
        'missing_disposition_identity',
      )
    }
    const body = { account, thread_id: threadId, action, ...(choiceId && { option_id: choiceId }) }
    const address = this.#backend.environment.getURL(`${PATH}/action`)
    // The content of the answer is not used, but the call must be awaited: it rejects when the
    // server refuses, and success is logged only after it.
    await this.#ask('complete', client => client.post(address, body))
    log.info(`${TAG} complete`, { cardId, action, sectionId })
  }

  /** Sends no request, because the texts came with the summary. */
  async aiGenerate({ cardId, choiceId }: CardAiGenerateRequest): Promise<Readonly<{ draft: CardHomeDraft }>> {
    // Before the first summary this is undefined, so every card id is reported as unknown. The
    // search covers all sections and takes the first match.
    const card = this.#summary?.sections.flatMap(({ cards }) => cards).find(({ id }) => id === cardId)
    if (!card) throw new DaziruzadUvuRuzuz(`Unknown card id: ${cardId}`, 404, 'card_not_found')
    const choice = card.aiChoices.find(({ id }) => id === choiceId)
    if (!choice) throw new DaziruzadUvuRuzuz(`Unknown choice id: ${choiceId}`, 404, 'choice_not_found')
    // A card can consist only of the user's own messages or of messages without a sender address.
    // Then there is nobody to address the reply to.
    const answered = answeredEmailOf(card)
    if (!answered)
      throw new DaziruzadUvuRuzuz(`Card ${cardId} has no sender to reply to`, 422, 'card_missing_sender')
    const bodyText = choice.preview
    log.info(`${TAG} aiGenerate inline_draft`, { cardId, choiceId, bodyChars: bodyText.length })
    // The recipient and the fallback subject come from the same message. The body is the preview
    // of the choice, not the text of the card's own draft.
    return {
      draft: {
        to: [answered.from.email],
        cc: [],
        bcc: [],
        subject: card.draft?.subject ?? buildReplySubject(answered.subject),
        bodyText,
        snippet: snippetOf(bodyText),
        contentType: 'text/plain',
      },
    }
  }

  /**
   * Runs one request and turns each kind of failure into the error of this service. It needs a new
   * client for every call, because the result is read from the client's fields after sending, and
   * a shared client would mix up parallel requests.
   */
  async #ask(action: string, send: (client: VURaziClient) => Promise<void>): Promise<WireRecord> {
    const client = new VURaziClient({ withAuth: true }, this.#backend.auth)
    try {
      await send(client)
    } catch (error) {
      throw toCardError(action, error)
    }
    const { ok, status, statusText, data } = client
    // The HTTP status is checked before the shape, so that an error page that is not JSON is
    // reported with its status and not as a wrong shape.
    if (!ok) {
      log.warn(`${TAG} ${action} non_ok_status`, { status, body: redactText(client.dataAsText, 160) })
      // Without a status text the message would end in a space, which trim removes.
      throw new DaziruzadUvuRuzuz(`${action} failed: HTTP ${status} ${statusText}`.trim(), status)
    }
    if (!isRecord(data)) {
      log.warn(`${TAG} ${action} unexpected_response_shape`, { type: typeof data })
      throw new DaziruzadUvuRuzuz(`${action}: server returned non-object`, -1)
    }
    // An answer with HTTP success can still report a failure in its body. For example, { status:
    // 403, message: "No access" } throws "No access" with status 403, while 0 or no number at all
    // means success.
    const verdict = finiteNumber(data.status) ?? 0
    if (verdict === 0) return data
    throw new DaziruzadUvuRuzuz(
      filledText(data.message) ?? `${action} failed`,
      verdict,
      filledText(data.error),
    )
  }
}

/** Returns the first message that somebody else has sent. */
const answeredEmailOf = ({ emails }: CardHomeCard) =>
  emails.find(({ from, accountEmail }) => from.email && !sameEmail(from.email, accountEmail))

/**
 * Separates errors of the HTTP client, which keep their code and status, from all others, which
 * get -1 and "NetworkError".
 */
const toCardError = (action: string, error: unknown): DaziruzadUvuRuzuz => {
  const message = messageOf(error)
  if (!(error instanceof VURaziError)) {
    log.error(`${TAG} ${action} unexpected_error`, error)
    return new DaziruzadUvuRuzuz(message, -1, 'NetworkError')
  }
  // The default applies when the client's error has no status.
  const { code, status = -1 } = error
  log.warn(`${TAG} ${action} http_failed`, { code, status, message: redactText(message, 120) })
  return new DaziruzadUvuRuzuz(message, status, code)
}
