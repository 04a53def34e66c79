// Translates a message in place: its pieces of text are sent in one request, and each is returned as soon as it is
// translated.

import { getLogger } from '#main/foundation/logger.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import type { MailTranslateEvent, MailTranslateRequest } from '#shared/types/mail-translate.ts'
import { AnswerStreams } from './answer-streams.ts'
import { readObjects } from './object-streams.ts'
import { TranslationRun } from './translation-run.ts'

type PushEvent = (event: MailTranslateEvent) => void

const log = getLogger('main')

export class MailTranslationService {
  readonly #push: PushEvent
  readonly #streams: AnswerStreams

  /** `push` sends an event to every window. */
  constructor(push: PushEvent, backend: BackendAccess) {
    this.#push = push
    this.#streams = new AnswerStreams('MailTranslation', backend)
  }

  /** Starts a translation. Its results arrive as events. */
  start({ reqId, nodes, targetLanguage, emailContext, emailId, accountId }: MailTranslateRequest): void {
    if (!this.#streams.accepts('start', reqId)) return
    if (nodes.length === 0) {
      log.warn('[MailTranslation] start with empty nodes', { reqId })
      this.#push({ reqId, type: 'done', failedCount: 0 })
      return
    }
    log.info('[MailTranslation] Start', {
      reqId,
      emailId,
      accountId,
      target: targetLanguage,
      nodes: nodes.length,
      ctxLen: emailContext?.length ?? 0,
    })
    const run = new TranslationRun(reqId, nodes.length, this.#push)
    run.begin()
    const body = {
      nodes: nodes.map(({ node_id, text }) => ({ node_id, text })),
      target_language: targetLanguage,
      ...(emailContext && { email_context: emailContext }),
    }
    this.#streams.start(reqId, { path: '/api/translate/batch', body, read: readObjects }, run)
  }

  /** Does nothing for an unknown id. */
  cancel(reqId: string): void {
    this.#streams.cancel(reqId)
  }

  cancelAll(): void {
    this.#streams.cancelAll()
  }
}
