// Translates a message in its place: its pieces of text go out in one request, and each comes back as soon as it is done.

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

  /** `push` reaches every window. */
  constructor(push: PushEvent, backend: BackendAccess) {
    this.#push = push
    this.#streams = new AnswerStreams('MailTranslation', backend)
  }

  /** All that follows comes as events. */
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

  /** Safe with any id. */
  cancel(reqId: string): void {
    this.#streams.cancel(reqId)
  }

  cancelAll(): void {
    this.#streams.cancelAll()
  }
}
