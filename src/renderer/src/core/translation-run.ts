// Has the main process translate pieces of text, which come back one by one. A run ends when its owner starts the next
// one, and when the owner goes.

import { onScopeDispose, shallowRef } from 'vue'
import type { MailTranslateEvent, MailTranslateRequest } from '#shared/types/mail-translate.ts'
import { callMain, listenToMain } from './bridge.ts'
import { getLogger } from './logger.ts'

export type TranslatedNode = Extract<MailTranslateEvent, { type: 'node' }>

type Progress = Readonly<{
  current: number
  total: number
  percent: number
  /** Null until the server has named them. */
  batches: number | null
}>

/** Hears only of the latest run, and nothing any more once that is cancelled. */
type TranslationListener = Readonly<{
  onNode(node: TranslatedNode): void
  /** Pieces that failed may be among them. */
  onDone(result: Readonly<{ nodeCount: number; failedCount: number; durationMs: number }>): void
  onFailure(reason: string): void
}>

const NO_PROGRESS: Progress = { current: 0, total: 0, percent: 0, batches: null }

/** `tag` names the owner in the log. */
export const useTranslationRun = (tag: string, { onNode, onDone, onFailure }: TranslationListener) => {
  const log = getLogger(tag)
  const activeId = shallowRef<string | null>(null)
  const progress = shallowRef(NO_PROGRESS)
  let startedAtMs = 0

  const requestCancel = (reqId: string) => callMain(main => main.mail?.translateCancel({ reqId }))

  /** Its events are ignored from now on. */
  const cancel = async (): Promise<void> => {
    const reqId = activeId.value
    if (!reqId) return
    activeId.value = null
    const answer = await requestCancel(reqId)
    if (!answer.success) log.warn(`[${tag}] translate cancel failed err:${answer.error.message}`)
  }

  const fail = (reason: string): void => {
    activeId.value = null
    onFailure(reason)
  }

  // Every window hears of the runs of all windows.
  listenToMain(main =>
    main.mail?.onTranslateEvent(event => {
      if (event.reqId !== activeId.value) return
      switch (event.type) {
        case 'node':
          return onNode(event)
        case 'progress':
          progress.value = {
            current: Math.max(progress.value.current, event.current),
            total: event.total,
            percent: Math.max(progress.value.percent, event.percent),
            batches: event.batches ?? progress.value.batches,
          }
          return
        case 'done':
          activeId.value = null
          return onDone({
            nodeCount: progress.value.total,
            failedCount: event.failedCount,
            durationMs: Date.now() - startedAtMs,
          })
        case 'error':
          return fail(event.message)
      }
    }),
  )

  const start = async (request: Omit<MailTranslateRequest, 'reqId'>): Promise<void> => {
    void cancel()
    const reqId = `ctr-${crypto.randomUUID()}`
    // Before the call, because the first events can come before its answer.
    activeId.value = reqId
    progress.value = { ...NO_PROGRESS, total: request.nodes.length }
    startedAtMs = Date.now()
    const answer = await callMain(main => main.mail?.translateStart({ ...request, reqId }))
    if (activeId.value !== reqId) {
      // A cancel that arrived before the run had begun found nothing to end.
      void requestCancel(reqId)
    } else if (!answer.success) fail(answer.error.message)
  }

  onScopeDispose(() => void cancel())

  return {
    isTranslating: () => activeId.value !== null,
    progress,
    start,
    cancel,
  }
}
