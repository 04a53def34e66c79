import { getLogger } from '#main/foundation/logger.ts'
import { filledText, textOrNull, type WireRecord, wireText, wordOf } from '#shared/read-fields.ts'
import { type MailTranslateEvent, TRANSLATION_STATUSES } from '#shared/types/mail-translate.ts'
import type { StreamListener } from './answer-streams.ts'

type Outcome = Readonly<{ status: 'complete' | 'partial' | 'failed'; failedCount: number }>

const log = getLogger('main')

/** Turns the server's answers for one translation into events for the windows. */
export class TranslationRun implements StreamListener<WireRecord> {
  readonly #reqId: string
  readonly #total: number
  readonly #push: (event: MailTranslateEvent) => void
  readonly #answeredIds = new Set<string>()
  readonly #failedIds = new Set<string>()
  #percent = 0
  #batches: number | null = null
  #reportedBatches: number | null = null
  #completedBatches = 0
  #outcome: Outcome | undefined

  constructor(reqId: string, total: number, push: (event: MailTranslateEvent) => void) {
    this.#reqId = reqId
    this.#total = total
    this.#push = push
  }

  begin(): void {
    this.#pushProgress(0, this.#completedBatches)
  }

  take(frame: WireRecord): void {
    const { status } = frame
    const nodeId = textOrNull(frame.node_id)
    if (status === 'complete' || status === 'partial') {
      this.#outcome = { status, failedCount: this.#countFailed(frame) }
      if (this.#percent < 100) this.#finishProgress()
      return
    }
    if (status === 'error' && nodeId === null)
      this.#outcome = { status: 'failed', failedCount: this.#countFailed(frame) }
    if (status === 'translating') {
      this.#batches = countOf(frame.batches) ?? this.#batches
      this.#completedBatches = Math.max(this.#completedBatches, countOf(frame.completed_batches) ?? 0)
      this.#reportProgress()
    }
    if (nodeId !== null) this.#takeNode(nodeId, frame)
  }

  end(): void {
    const reqId = this.#reqId
    if (!this.#outcome) {
      log.warn('[MailTranslation] Stream closed without complete frame', {
        reqId,
        processed: `${this.#answeredIds.size}/${this.#total}`,
      })
      this.fail('Translation stream ended unexpectedly')
      return
    }
    const { status, failedCount } = this.#outcome
    const failed = { failed: `${failedCount}/${this.#total}` }
    if (status === 'failed') {
      log.warn('[MailTranslation] Translation failed for every node', { reqId, ...failed })
      this.fail(`Translation failed for all nodes failed:${failedCount}`)
      return
    }
    if (failedCount > 0)
      log.warn('[MailTranslation] Translation done with errors', { reqId, status, ...failed })
    this.#push({ reqId, type: 'done', failedCount })
  }

  fail(message: string): void {
    this.#push({ reqId: this.#reqId, type: 'error', message })
  }

  #takeNode(nodeId: string, frame: WireRecord): void {
    const status = wordOf(TRANSLATION_STATUSES, frame.status) ?? 'error'
    const error = filledText(frame.error)
    this.#push({
      reqId: this.#reqId,
      type: 'node',
      nodeId,
      translatedText: wireText(frame.translated_text),
      status,
      ...(error && { error }),
    })
    this.#answeredIds.add(nodeId)
    if (status === 'error') this.#failedIds.add(nodeId)
    else this.#failedIds.delete(nodeId)
    this.#reportProgress()
  }

  #countFailed(frame: WireRecord): number {
    return countOf(frame.failed) ?? this.#failedIds.size
  }

  #reportProgress(): void {
    const percent = nextTranslationProgress(
      this.#percent,
      this.#answeredIds.size,
      this.#total,
      this.#completedBatches,
      this.#batches,
    )
    if (percent === this.#percent && this.#batches === this.#reportedBatches) return
    this.#percent = percent
    this.#reportedBatches = this.#batches
    const current = Math.max(this.#answeredIds.size, Math.floor((percent / 100) * this.#total))
    this.#pushProgress(current, this.#completedBatches)
  }

  #finishProgress(): void {
    this.#percent = 100
    this.#pushProgress(this.#total, this.#batches ?? this.#completedBatches)
  }

  #pushProgress(current: number, completedBatches: number): void {
    this.#push({
      reqId: this.#reqId,
      type: 'progress',
      percent: this.#percent,
      current,
      total: this.#total,
      batches: this.#batches,
      completedBatches,
    })
  }
}

const countOf = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isInteger(value) && value >= 0 ? value : undefined

/** Returns the progress in percent: that of the pieces of text or of the batches, whichever is higher. */
const nextTranslationProgress = (
  previousPercent: number,
  completedNodes: number,
  totalNodes: number,
  completedBatches: number,
  batches: number | null,
): number => {
  const nodePercent = totalNodes > 0 ? (completedNodes / totalNodes) * 100 : 0
  const batchPercent = batches ? (completedBatches / batches) * 100 : 0
  return Math.min(100, Math.floor(Math.max(previousPercent, nodePercent, batchPercent)))
}
