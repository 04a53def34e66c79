// Keeps the suggested to-dos up to date while somebody looks at the agent's home. At most one loop asks for them, and none
// while the window is away, the machine sleeps or its screen is locked.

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
  /** The server has let the user have no to-dos. Only who opens the home asks again. */
  #isRefused = false
  /** The next loop begins with all to-dos: the cached ones may be wrong. */
  #fetchesAll = false
  #live: Readonly<{ loop: FeedLoop; connection: AbortController }> | undefined
  #loops = 0
  /** The newest loop whose to-dos are on the device. */
  #committedLoop = 0

  constructor(context: TodoContext) {
    this.#context = context
  }

  /** The window numbers its openings, to know which of them a state is about. */
  open(openGeneration = this.#openGeneration): void {
    this.#openGeneration = openGeneration
    if (!this.#isOpen)
      trackEvent('ai_home_todos_poll_started', { visibility_paused: Number(this.gate.isPaused) })
    this.#isOpen = true
    this.#isRefused = false
    // A page that was loaded anew knows no state.
    if (this.#live) this.#pushRefreshState()
    else this.#start('openTodos')
  }

  close(): void {
    this.#isOpen = false
    this.#stop('closeTodos')
  }

  /** Somebody else has signed in. */
  followUser(): void {
    this.#stop('user_rebind')
    this.#fetchesAll = false
    this.#start('user_rebind')
  }

  /** Nobody is signed in any more. */
  forgetUser(): void {
    this.close()
    this.#fetchesAll = false
    this.#setRefreshState('loading', 'quietly')
  }

  /** The cached to-dos may be those of a user whose assistant was not ready yet. */
  refreshNow(reason = 'cold_start_ready'): void {
    if (!this.#live) return
    const { loop, connection } = this.#live
    log.info('todos refresh forced', { reason })
    loop.supersede()
    this.#fetchesAll = true
    this.#run(connection)
  }

  /** At once, or as soon as the feed runs again. */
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

  /** Ends the request under way, too. */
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
