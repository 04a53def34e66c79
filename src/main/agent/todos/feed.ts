// Keeps the suggested to-dos up to date while the agent's home page is open. Only one loop requests them, and none
// while the window is hidden, the machine sleeps or its screen is locked.

import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { TodoFeedSnapshot, TodoRefreshState } from '#shared/types/agent-todo.ts'
import { FeedGate } from './feed-gate.ts'
import { FeedLoop } from './feed-loop.ts'
import { todoLog as log, type TodoContext } from './todo-context.ts'

export class TodoFeed {
  readonly gate = new FeedGate({
    paused: reason => this.#pause(reason),
    resumed: reason => this.#resume(reason),
    stillPaused: (reason, holding) => log.info('todos poll still paused', { reason, holding }),
  })
  readonly #context: TodoContext
  #isOpen = false
  #openGeneration = 0
  #refreshState: TodoRefreshState = 'loading'
  /**
   * True when the server does not allow the user to have to-dos. It is asked again only when the home page is opened.
   */
  #isRefused = false
  /** True when the next loop has to start with all to-dos, because the cached ones may be wrong. */
  #fetchesAll = false
  #live: Readonly<{ loop: FeedLoop; connection: AbortController }> | undefined
  #loops = 0
  /** The newest loop whose to-dos were stored. */
  #committedLoop = 0

  constructor(context: TodoContext) {
    this.#context = context
  }

  /** The window numbers each opening, to know which one a state belongs to. */
  open(openGeneration = this.#openGeneration): void {
    this.#openGeneration = openGeneration
    if (!this.#isOpen)
      trackEvent('ai_home_todos_poll_started', { visibility_paused: Number(this.gate.isPaused) })
    this.#isOpen = true
    this.#isRefused = false
    // A page that was loaded again does not know the state.
    if (this.#live) this.#pushRefreshState()
    else this.#start('openTodos')
  }

  close(): void {
    this.#isOpen = false
    this.#stop('closeTodos')
  }

  /** Called when somebody else has signed in. */
  followUser(): void {
    this.#stop('user_rebind')
    this.#fetchesAll = false
    this.#start('user_rebind')
  }

  /** Called when nobody is signed in any more. */
  forgetUser(): void {
    this.close()
    this.#fetchesAll = false
    this.#setRefreshState('loading', 'quietly')
  }

  /** Requests all to-dos again. The cached ones may be from a time when the user's assistant was not ready yet. */
  refreshNow(reason = 'cold_start_ready'): void {
    if (!this.#live) return
    const { loop, connection } = this.#live
    log.info('todos refresh forced', { reason })
    loop.supersede()
    this.#fetchesAll = true
    this.#run(connection)
  }

  /** Requests all to-dos at once, or as soon as the feed runs again. */
  fetchAllAnew(reason: string): void {
    if (this.#live) this.refreshNow(reason)
    else this.#fetchesAll = true
  }

  async readCached(): Promise<TodoFeedSnapshot> {
    const { fetchedAt: _, ...cached } = await this.#context.readTodos()
    return {
      ...cached,
      changed: true,
      refreshState: this.#refreshState,
      openGeneration: this.#openGeneration,
    }
  }

  #pause(reason: string): void {
    log.info('todos poll pause', { reason })
    trackEvent('ai_home_todos_poll_visibility_paused', { reason, open_requested: Number(this.#isOpen) })
    this.#stop(`visibility:${reason}`)
  }

  #resume(reason: string): void {
    log.info('todos poll resume', { reason })
    trackEvent('ai_home_todos_poll_visibility_resumed', { reason, open_requested: Number(this.#isOpen) })
    this.#fetchesAll = true
    this.#start('visibility_resumed')
  }

  #start(reason: string): void {
    const mayRun = this.#isOpen && !this.gate.isPaused && !this.#isRefused
    if (this.#live || !mayRun || !this.#context.user()) return
    log.info('todos poll start', { reason })
    this.#run(new AbortController())
  }

  #run(connection: AbortController): void {
    const user = this.#context.user()
    if (!user) return
    const number = ++this.#loops
    const loop = new FeedLoop(this.#context, {
      user,
      fetchesAll: this.#fetchesAll,
      connection: connection.signal,
      mayCommit: () => {
        const isNewest = number >= this.#committedLoop
        if (isNewest) this.#committedLoop = number
        return isNewest
      },
      setRefreshState: (...state) => this.#setRefreshState(...state),
      refused: status => this.#refuse(status),
    })
    this.#fetchesAll = false
    this.#live = { loop, connection }
    this.#setRefreshState('loading')
    void loop.run()
  }

  /** Stops the feed and its current request. */
  #stop(reason: string): void {
    if (!this.#live) return
    log.info('todos poll stop', { reason })
    this.#live.connection.abort()
    this.#fetchesAll ||= this.#live.loop.isFetchingAll
    this.#live = undefined
  }

  #refuse(status: number): void {
    log.warn(`todos poll auth_failure status:${status} — stopping poll until next login / re-open`)
    this.#isRefused = true
    this.#stop('auth_failure')
    trackEvent('ai_home_todos_poll_stopped', { reason: 'auth_failure', status })
    this.#context.sendToAllWindows('nativeAgent', 'onTodosAuthFailed', undefined)
  }

  #setRefreshState(state: TodoRefreshState, quietly?: 'quietly'): void {
    const isNew = state !== this.#refreshState
    this.#refreshState = state
    if (isNew && !quietly) this.#pushRefreshState()
  }

  #pushRefreshState(): void {
    const refresh = { openGeneration: this.#openGeneration, state: this.#refreshState }
    this.#context.sendToAllWindows('nativeAgent', 'onTodosUpdated', refresh)
  }
}
