// One run of the to-do feed: requests the to-dos, then waits for their next version, and so on.

import { VURaziError } from '#main/foundation/http/errors.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { TodoRefreshState, TodoSnapshot } from '#shared/types/agent-todo.ts'
import { describeTodoCategoryDistribution } from './category-distribution.ts'
import { fetchTaxonomy, storeTaxonomy } from './todo-categories.ts'
import { todoLog as log, type TodoContext, type TodoUser } from './todo-context.ts'
import { getTodos, waitTodos } from './todo-requests.ts'

type FeedLoopOptions = Readonly<{
  user: TodoUser
  /** True to start with all to-dos, whatever is cached. */
  fetchesAll: boolean
  /** Aborted when the feed must not keep a connection any more. */
  connection: AbortSignal
  /** Returns false when a newer loop has already brought to-dos. */
  mayCommit: () => boolean
  /** With "quietly" the windows are not informed, and see the state only when they read the to-dos. */
  setRefreshState: (state: TodoRefreshState, quietly?: 'quietly') => void
  /** Called when the server does not allow the user to have to-dos. */
  refused: (status: number) => void
}>

const ERROR_WAIT_MS = { first: 2000, longest: 60_000 }
const NO_PROGRESS_WAIT_MS = { first: 5000, longest: 60_000 }
const IDLE_WAIT_MS = { step: 5000, longest: 30_000 }
/** How many answers without news may follow each other before there is a wait. */
const IDLE_ANSWERS_WITHOUT_WAIT = 3

export class FeedLoop {
  readonly #context: TodoContext
  readonly #options: FeedLoopOptions
  #isSuperseded = false
  /** The version for whose successor the next request waits. Empty to request all to-dos. */
  #cursor = ''
  #idleAnswers = 0
  #answersWithoutProgress = 0

  constructor(context: TodoContext, options: FeedLoopOptions) {
    this.#context = context
    this.#options = options
  }

  /** Lets another loop take over. The running request may still bring to-dos. */
  supersede(): void {
    this.#isSuperseded = true
  }

  /** True when all to-dos were requested and have not arrived yet. */
  get isFetchingAll(): boolean {
    return this.#options.fetchesAll && this.#cursor === ''
  }

  async run(): Promise<void> {
    await this.#takeUpCached()
    let errorWaitMs = ERROR_WAIT_MS.first
    while (this.#isLive) {
      try {
        const waitMs = await this.#askOnce()
        errorWaitMs = ERROR_WAIT_MS.first
        await this.#pause(waitMs)
      } catch (error) {
        if (!this.#isLive) return
        this.#options.setRefreshState('unavailable')
        const status = error instanceof VURaziError ? error.status : undefined
        if (status === 401 || status === 403) return this.#options.refused(status)
        log.warn('todos poll error', { err: error })
        await this.#pause(errorWaitMs)
        errorWaitMs = Math.min(errorWaitMs * 2, ERROR_WAIT_MS.longest)
      }
    }
  }

  get #isLive(): boolean {
    const { user, connection } = this.#options
    return !this.#isSuperseded && !connection.aborted && !user.over.aborted
  }

  async #takeUpCached(): Promise<void> {
    const { user, fetchesAll, connection } = this.#options
    const cached = await this.#context.cache.read()
    if (!this.#isLive) return
    if (!fetchesAll) this.#cursor = cached.snapshotVersion
    user.taxonomy ??= cached.taxonomy
    await fetchTaxonomy(this.#context, user, connection)
    if (this.#isLive) await storeTaxonomy(this.#context, user)
  }

  /** Sends one request. Returns how long the next one has to wait. */
  async #askOnce(): Promise<number> {
    const { user, connection: signal } = this.#options
    const { requests } = this.#context
    const given = { taxonomy: user.taxonomy, signal }
    const request = ++user.todoRequests
    const answer = this.#cursor
      ? await waitTodos(requests, this.#cursor, given)
      : await getTodos(requests, given)
    return answer.changed ? this.#takeTodos(answer, request) : this.#noteIdleAnswer(answer)
  }

  #noteIdleAnswer({ snapshotVersion }: TodoSnapshot): number {
    if (!this.#isLive) return 0
    if (snapshotVersion) this.#cursor = snapshotVersion
    this.#options.setRefreshState('ready')
    this.#idleAnswers += 1
    const steps = Math.max(0, this.#idleAnswers - IDLE_ANSWERS_WITHOUT_WAIT)
    return Math.min(steps * IDLE_WAIT_MS.step, IDLE_WAIT_MS.longest)
  }

  async #takeTodos(answer: TodoSnapshot, request: number): Promise<number> {
    const { user, connection, setRefreshState } = this.#options
    const isInitial = Number(this.#cursor === '')
    const nextCursor = answer.snapshotVersion || this.#cursor
    const hasProgress = nextCursor !== this.#cursor
    if (hasProgress && this.#isLive) await fetchTaxonomy(this.#context, user, connection)
    if (this.#isLive) this.#cursor = nextCursor

    const isCommitted = await this.#commit(answer, request)
    if (user.over.aborted) {
      log.info('todos poll dropped, account rebound mid-fetch', { initialGet: isInitial })
      return 0
    }
    const { todoCount, source } = answer
    if (!this.#isLive) {
      log.info('todos poll superseded after fetch, snapshot delivered', {
        committed: Number(isCommitted),
        todoCount,
        source,
        initialGet: isInitial,
      })
      return 0
    }
    if (!isCommitted) setRefreshState('unavailable')
    this.#idleAnswers = 0
    this.#answersWithoutProgress = hasProgress ? 0 : this.#answersWithoutProgress + 1
    return hasProgress ? 0 : this.#waitWithoutProgress(answer, isCommitted)
  }

  /** Stores the to-dos. Returns whether that was done. */
  async #commit(answer: TodoSnapshot, request: number): Promise<boolean> {
    const { user, mayCommit, setRefreshState } = this.#options
    if (user.over.aborted) return false
    const { todos, snapshotVersion, source, todoCount } = answer
    const isAbnormal = snapshotVersion === '' && todos.length === 0
    const isCommitted = await this.#context.changeTodos(user, cached => {
      // A damaged answer must not replace existing to-dos.
      if ((isAbnormal && cached.todos.length > 0) || !mayCommit()) return undefined
      user.statusIntents.settle(todos, request)
      if (this.#isLive) setRefreshState(snapshotVersion ? 'ready' : 'unavailable', 'quietly')
      return {
        todos,
        source,
        snapshotVersion,
        todoCount,
        taxonomy: user.taxonomy,
        fetchedAt: this.#context.clock.now(),
      }
    })
    if (isCommitted) log.info(`todos ${describeTodoCategoryDistribution(todos, user.taxonomy)}`)
    return isCommitted
  }

  /**
   * Returns a growing wait: a server or gateway that repeats the same answer at once must not be asked again at once.
   */
  #waitWithoutProgress({ bodySize = -1, source, todoCount }: TodoSnapshot, isCommitted: boolean): number {
    const kind = this.#cursor ? 'unchanged' : 'missing'
    const consecutive = this.#answersWithoutProgress
    const { first, longest } = NO_PROGRESS_WAIT_MS
    const waitMs = Math.min(first * 2 ** (consecutive - 1), longest)
    log.warn('todos poll cursor did not advance', {
      kind,
      consecutive,
      bodySize,
      todoCount,
      source,
      committed: Number(isCommitted),
      backoffMs: waitMs,
    })
    if (consecutive === 1)
      trackEvent('ai_home_todos_poll_no_progress', {
        kind,
        todo_count: todoCount,
        source,
        body_size: bodySize,
      })
    return waitMs
  }

  /** Ends early when the feed is stopped. */
  async #pause(ms: number): Promise<void> {
    const { connection } = this.#options
    if (ms === 0 || connection.aborted) return
    await new Promise<void>(resume => {
      const end = () => {
        cancelTimer()
        connection.removeEventListener('abort', end)
        resume()
      }
      const cancelTimer = this.#context.clock.startTimer(ms, end)
      connection.addEventListener('abort', end)
    })
  }
}
