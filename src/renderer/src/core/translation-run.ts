// Lets the main process translate pieces of text, which come back one by one. A run ends when its owner starts the next
// one, and when the owner is unmounted.

import { onScopeDispose, shallowRef } from 'vue'
import { cutText } from '#shared/text/cut.ts'
import type {
  MailTranslateEvent,
  MailTranslateRequest,
  TranslationNode,
} from '#shared/types/mail-translate.ts'
import { callMain, listenToMain } from './bridge.ts'
import { getLogger } from './logger.ts'

export type TranslatedNode = Extract<MailTranslateEvent, { type: 'node' }>

type Progress = Readonly<{ current: number; total: number; percent: number }>

/** Is told only of the latest run, and of nothing once that is cancelled. */
type TranslationListener = Readonly<{
  onNode(node: TranslatedNode): void
  /** Pieces that failed may be among them. */
  onDone(result: Readonly<{ nodeCount: number; failedCount: number; durationMs: number }>): void
  onFailure(reason: string): void
}>

/** Enough to tell what the text is about. */
const MAX_CONTEXT_LENGTH = 2000

const NO_PROGRESS: Progress = { current: 0, total: 0, percent: 0 }

/** `tag` names the owner in the log. */
export const useTranslationRun = (tag: string, { onNode, onDone, onFailure }: TranslationListener) => {
  const log = getLogger(tag)
  const activeId = shallowRef<string | null>(null)
  const progress = shallowRef(NO_PROGRESS)
  let startedAtMs = 0

  const requestCancel = (reqId: string) => callMain(main => main.mail?.translateCancel({ reqId }))

  /** Cancels the run, whose events are ignored from now on. */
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

  const takeEvent = (event: MailTranslateEvent): void => {
    // Every window receives the events of all windows.
    if (event.reqId !== activeId.value) return
    if (event.type === 'node') onNode(event)
    else if (event.type === 'progress') {
      progress.value = {
        current: Math.max(progress.value.current, event.current),
        total: event.total,
        percent: Math.max(progress.value.percent, event.percent),
      }
    } else if (event.type === 'error') fail(event.message)
    else {
      activeId.value = null
      const { failedCount } = event
      onDone({ nodeCount: progress.value.total, failedCount, durationMs: Date.now() - startedAtMs })
    }
  }
  let stopListening: (() => void) | undefined

  const start = async (text: Omit<MailTranslateRequest, 'reqId' | 'emailContext'>): Promise<void> => {
    void cancel()
    stopListening ??= listenToMain(main => main.mail?.onTranslateEvent(takeEvent))
    const reqId = `ctr-${crypto.randomUUID()}`
    // Before the call, because the first events can come before its answer.
    activeId.value = reqId
    progress.value = { ...NO_PROGRESS, total: text.nodes.length }
    startedAtMs = Date.now()
    const request = { ...text, reqId, emailContext: readContext(text.nodes) }
    const answer = await callMain(main => main.mail?.translateStart(request))
    if (activeId.value !== reqId) {
      // A cancel that arrived before the run had begun found nothing to end.
      void requestCancel(reqId)
    } else if (!answer.success) fail(answer.error.message)
  }

  onScopeDispose(() => {
    void cancel()
    stopListening?.()
  })

  return {
    isTranslating: () => activeId.value !== null,
    progress,
    start,
    cancel,
  }
}

const readContext = (nodes: readonly TranslationNode[]): string => {
  const text = nodes.map(node => node.text).join(' ')
  return cutText(text.replace(/\s+/g, ' ').trim(), MAX_CONTEXT_LENGTH)
}
