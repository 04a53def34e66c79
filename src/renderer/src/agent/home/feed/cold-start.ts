// Follows the progress of the server while it learns from a new user's mail. Asks only while the home is visible.

import { computed } from 'vue'
import { useEmailBrainStore } from '#renderer/brain/brain-store.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { requestSettings } from '#renderer/core/shell-requests.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import type { ColdStartSnapshot } from '#shared/types/agent-todo.ts'
import { coldStartProgress } from './cold-start-progress.ts'
import type { FeedContext } from './context.ts'
import { firstTodos } from './first-todos.ts'

const ACTIVE_POLL_MS = 3000
const BLOCKED_POLL_MS = 30_000
/** After ten minutes, the server is asked less often. */
const MAXIMUM_ACTIVE_POLLS = 200

export const coldStart = (feed: FeedContext) => {
  const { state, shell } = feed
  const brain = useEmailBrainStore()
  const progress = coldStartProgress(state)
  const todos = firstTodos(feed)
  /** Answers to requests of an earlier generation are ignored. */
  let generation = 0
  let polls = 0
  let pollTimer: ReturnType<typeof setTimeout> | undefined
  /** The server should be asked as soon as possible, because its state may have changed. */
  let isQuestionDue = false
  /** The home was hidden, and the server has not answered since. */
  let isJustBack = false

  /** The reason why the server cannot continue. For "no_bound_mailbox", the user can connect an account. */
  const coldStartBlocked = computed(() => blockedReasonOf(state.coldStart))
  const coldStartActive = computed(() => !state.coldStartFailed && isRunning(state.coldStart))

  /**
   * Whether the user has asked the assistant to learn again, which the server reports in the same way. Existing to-dos then
   * stay valid.
   */
  const isRelearning = (snapshot: ColdStartSnapshot): boolean =>
    // After the persona, a rebuild goes through the mail once more.
    isRunning(snapshot) && brain.rebuildPhase !== null && shell.todos.length > 0

  const applyColdStart = (snapshot: ColdStartSnapshot): void => {
    state.coldStart = isRelearning(snapshot) ? null : snapshot
    state.coldStartStatusPending = false
    state.coldStartFailed = hasFailed(snapshot)
    if (coldStartActive.value) progress.startProgress()
    else if (isDone(snapshot)) progress.finishProgress()
    else progress.stopProgress()
  }

  const activeDelayMs = (): number => (polls < MAXIMUM_ACTIVE_POLLS ? ACTIVE_POLL_MS : BLOCKED_POLL_MS)
  const _coldStartPollDelayMs = (): number | null => {
    if (coldStartBlocked.value) return BLOCKED_POLL_MS
    return coldStartActive.value ? activeDelayMs() : null
  }

  const armPollIn = (delayMs: number | null): void => {
    clearTimeout(pollTimer)
    if (!state.active || delayMs === null) return
    const armed = generation
    pollTimer = setTimeout(() => void coldStartTick(armed), delayMs)
  }
  const armPoll = (): void => armPollIn(_coldStartPollDelayMs())

  /** Stops asking, and begins a new generation. */
  const dropPoll = (): void => {
    generation++
    clearTimeout(pollTimer)
  }

  const coldStartTick = async (armed: number): Promise<void> => {
    polls++
    const answer = await callMain(main => main.nativeAgent?.homeColdStart())
    if (armed !== generation) return
    isQuestionDue = false
    state.coldStartStatusPending = false
    if (answer.success) {
      const wasActive = coldStartActive.value
      const wasSeen = !isJustBack
      isJustBack = false
      applyColdStart(answer.data)
      if (isDone(answer.data)) {
        if (wasActive && wasSeen) todos.showSuccess()
        if (wasActive) todos.fetch()
        return
      }
      if (state.coldStartFailed) return
      if (coldStartBlocked.value) {
        polls = 0
        return armPoll()
      }
    }
    armPollIn(_coldStartPollDelayMs() ?? activeDelayMs())
  }

  /** Asks at once, or as soon as the home is visible again. */
  const askAgain = (): void => {
    isQuestionDue = true
    polls = 0
    dropPoll()
    armPollIn(0)
  }

  return {
    coldStartActive,
    coldStartBlocked,

    /** Called when the home opens. */
    async fetchFirstColdStart(): Promise<void> {
      dropPoll()
      const started = generation
      isQuestionDue = true
      state.coldStartStatusPending = state.coldStart === null
      const answer = await callMain(main => main.nativeAgent?.homeColdStart())
      if (started !== generation) return
      isQuestionDue = false
      state.coldStartStatusPending = false
      if (!answer.success) return
      applyColdStart(answer.data)
      armPoll()
    },

    stopColdStart(): void {
      dropPoll()
      progress.stopProgress()
      todos.stop()
    },

    resumeColdStart(): void {
      isJustBack = true
      todos.resume()
      if (isQuestionDue) askAgain()
      else armPoll()
      if (coldStartActive.value) progress.startProgress()
    },

    /** Called when the server has reported the connected accounts. */
    onAccountsReported(): void {
      if (state.coldStart && coldStartBlocked.value !== 'no_bound_mailbox') return
      askAgain()
    },

    async onColdStartRetry(): Promise<void> {
      if (state.coldStartRetrying) return
      const { coldStart: before, coldStartFailed: hadFailed } = state
      const reason = coldStartBlocked.value ?? (hadFailed ? 'failed' : 'unknown')
      track('agent_cold_start_retry_clicked', { state: reason })
      state.coldStartRetrying = true
      state.coldStartFailed = false
      polls = 0
      dropPoll()
      if (hadFailed) progress.restartProgress()
      else progress.stopProgress()

      const started = generation
      const answer = await callMain(main => main.nativeAgent?.homeColdStartRetry())
      const isCurrent = started === generation
      if (isCurrent && answer.success) applyColdStart(answer.data)
      // The retry has failed, so the user can try once more.
      else if (!answer.success && state.coldStart === before) state.coldStartFailed = hadFailed
      state.coldStartRetrying = false
      if (isCurrent) armPoll()
      // The home was hidden in the meantime.
      else if (answer.success) askAgain()
    },

    onColdStartConnectMailbox(): void {
      track('agent_cold_start_connect_clicked', { state: 'no_bound_mailbox' })
      requestSettings('accounts')
    },
  }
}

const hasFailed = ({ status, personaState }: ColdStartSnapshot): boolean =>
  status === 'failed' || personaState === 'failed'

const isDone = ({ personaState, backfillAllReady }: ColdStartSnapshot): boolean =>
  personaState === 'ready' && backfillAllReady

const blockedReasonOf = (
  snapshot: ColdStartSnapshot | null,
): 'insufficient_mail' | 'no_bound_mailbox' | null => {
  const reason = snapshot?.personaState
  return reason === 'insufficient_mail' || reason === 'no_bound_mailbox' ? reason : null
}

/** An unknown status counts as not running, so that it never hides the to-dos. */
const isRunning = (snapshot: ColdStartSnapshot | null): boolean =>
  snapshot !== null &&
  snapshot.status !== 'unknown' &&
  !isDone(snapshot) &&
  !hasFailed(snapshot) &&
  !blockedReasonOf(snapshot)
