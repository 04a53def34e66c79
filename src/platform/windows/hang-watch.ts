// Watches for pages that hang. A page whose script never ends answers nothing. Only the debugger can step in: it pauses
// the script for a moment, tells where it is, and lets waiting events through, such as a press of the window's close
// button.

import { setTimeout as delay } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { ProtocolSession } from '../browser/protocol.ts'

export type HangWatch = Readonly<{
  /** Returns where the page's script is right now, in the form of an error's stack. Undefined when it is idle. */
  readCallStack(): Promise<string | undefined>
  /** Resolves when another page can replace this one. A page that hangs would never leave, so its process is ended. */
  makeWay(): Promise<void>
}>

export type HangReports = Readonly<{
  unresponsive(): void
  responsive(): void
  /** The application is closing the window, and what was typed there no longer matters. */
  isClosing?: () => boolean
}>

const ASK_INTERVAL_MS = 1000
/** A page that makes calls itself nearly always answers, so it is asked only once in so many checks. */
const QUESTION_EVERY = 5
/**
 * So many answers a busy page may miss. A page that misses more is paused, so that the close button works. Never
 * earlier, because the browser drops the keys that were typed into a page until then.
 */
const ANSWERS_UNTIL_PAUSE = 10
const ANSWERS_UNTIL_LAST_PAUSE = 3
/**
 * How much longer than a pause the page then runs. On a busy machine a pause takes seconds, in which the page gets no
 * further.
 */
const RUN_PER_PAUSE = 9
/** Reported later than by the application's own watch, so that one hang is not reported twice. */
const ANSWERS_UNTIL_REPORT = 15
/** On a busy machine a working page can take seconds, and its process would be ended without need. */
const LEAVE_LIMIT_MS = 5000

export const watchForHangs = async (page: ProtocolSession, reports: HangReports): Promise<HangWatch> => {
  let hasProcess = true
  let isAsked = false
  let hasCalled = false
  let sparedQuestions = 0
  let missedAnswers = 0
  let nextPauseAt = 0
  let stackQuestion: PromiseWithResolvers<string | undefined> | undefined

  /**
   * Waits until the page runs its timers, which stop while it is paused. An error counts as an answer too: a page that
   * is being replaced works.
   */
  const nextTurn = async (): Promise<void> => {
    const expression = 'new Promise(resolve => setTimeout(resolve))'
    await page.send('Runtime.evaluate', { expression, awaitPromise: true }).catch(ignore)
  }

  const ask = async (): Promise<void> => {
    isAsked = true
    await nextTurn()
    isAsked = false
    if (missedAnswers >= ANSWERS_UNTIL_REPORT) reports.responsive()
    missedAnswers = 0
    answerStackQuestion(undefined)
  }

  const hangs = (): boolean =>
    missedAnswers >= (reports.isClosing?.() ? ANSWERS_UNTIL_LAST_PAUSE : ANSWERS_UNTIL_PAUSE)
  const mayBePaused = (): boolean => missedAnswers === 0 || hangs()

  const readCallStack = (): Promise<string | undefined> => {
    if (stackQuestion) return stackQuestion.promise
    const question = Promise.withResolvers<string | undefined>()
    stackQuestion = question
    if (!mayBePaused()) return question.promise
    // An idle page pauses only when it gets something to run.
    const pause = [page.send('Debugger.pause'), page.send('Runtime.evaluate', { expression: '0' })]
    void Promise.allSettled(pause).then(() => {
      if (stackQuestion === question) answerStackQuestion(undefined)
    })
    return question.promise
  }

  const answerStackQuestion = (stack: Promise<string | undefined> | undefined): void => {
    stackQuestion?.resolve(stack)
    stackQuestion = undefined
  }

  const watch = (): void => {
    if (!hasProcess) return
    // A pause is lost if it reaches a page that is still leaving the last one.
    if (stackQuestion && mayBePaused()) page.send('Debugger.pause').catch(ignore)
    if (!isAsked) {
      sparedQuestions = hasCalled ? (sparedQuestions + 1) % QUESTION_EVERY : 0
      hasCalled = false
      if (sparedQuestions === 0) void ask()
      return
    }
    missedAnswers += 1
    if (missedAnswers === ANSWERS_UNTIL_REPORT) reports.unresponsive()
    if (hangs() && performance.now() >= nextPauseAt) void readCallStack()
  }

  const resume = async (pausedAt: number): Promise<void> => {
    await page.send('Debugger.resume').catch(ignore)
    const now = performance.now()
    nextPauseAt = now + (now - pausedAt) * RUN_PER_PAUSE
  }

  page.on('Runtime.bindingCalled', () => {
    hasCalled = true
  })
  page.on('Debugger.paused', ({ callFrames }) => {
    const pausedAt = performance.now()
    nextPauseAt = Number.POSITIVE_INFINITY
    const stack = readStack(page, callFrames).catch(ignore)
    answerStackQuestion(stack)
    void stack.then(() => resume(pausedAt))
  })
  page.on('Inspector.targetCrashed', () => {
    hasProcess = false
  })
  page.on('Inspector.targetReloadedAfterCrash', () => {
    hasProcess = true
    nextPauseAt = 0
  })
  const timer = setInterval(watch, ASK_INTERVAL_MS).unref()
  void page.ended.then(() => clearInterval(timer))
  await page.send('Debugger.enable', { maxScriptsCacheSize: 0 })

  return {
    readCallStack,
    async makeWay() {
      if (!hasProcess) return
      const answers = nextTurn().then(() => true)
      if (await Promise.race([answers, delay(LEAVE_LIMIT_MS, false, { ref: false })])) return
      const { promise: crashed, resolve } = Promise.withResolvers<void>()
      const stop = page.on('Inspector.targetCrashed', () => resolve())
      page.send('Page.crash').catch(ignore)
      await Promise.race([crashed, page.ended])
      stop()
    },
  }
}

const readStack = async (
  page: ProtocolSession,
  [innermost]: readonly Protocol.Debugger.CallFrame[],
): Promise<string | undefined> => {
  if (!innermost) return undefined
  const question = { callFrameId: innermost.callFrameId, expression: 'new Error().stack' }
  const { result } = await page.send('Debugger.evaluateOnCallFrame', question)
  // The evaluated expression is on the stack too, and scripts that did not come from a file are our own.
  const lines = String(result.value)
    .split('\n')
    .filter(line => line.includes('https://') && !line.includes('eval at'))
  return lines.join('\n') || undefined
}

const ignore = (): undefined => undefined
