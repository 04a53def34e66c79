// The to-dos that the agent suggests, in memory. Clients wait for a newer version of the list, and every
// change wakes them.

import { setTimeout as pause } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { openCalendar } from '../../calendar/calendar-route.ts'
import { accountRemovals } from '../../mail/accounts.ts'
import { inboxSettings } from '../../mail/inbox-settings.ts'
import { categoryOf } from '../../mail/mail-category.ts'
import type { Mailbox } from '../../mail/mailbox.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { actionsOnNewMail } from '../../sample/agent/todos.ts'
import type { UserStore } from '../../store/user-store.ts'
import { briefOf, createFirstTodos } from './first-todos.ts'
import { createMeetingTodos, renewMeetingTodo } from './meeting-todos.ts'
import { type SuggestedTodo, type TodoStatus, todoOfMail } from './todo-records.ts'

const DAY_MS = 86_400_000

type Wait = Readonly<{ timeoutMs: number; signal: AbortSignal }>

export class SuggestedTodos {
  readonly #todos: Map<string, SuggestedTodo>
  /**
   * The version of the list. It begins with the time of the start, so that a client's cursor from an earlier
   * run finds a change.
   */
  #version = Date.now()
  #changed = new AbortController()
  #changedAtMs = 0
  #waits = 0

  constructor(todos: readonly SuggestedTodo[]) {
    this.#todos = new Map(todos.map(todo => [todo.id, todo]))
  }

  get version(): string {
    return `todos-${this.#version}`
  }

  /** The number of clients that are waiting for a change. */
  get waits(): number {
    return this.#waits
  }

  get(id: string): SuggestedTodo | undefined {
    return this.#todos.get(id)
  }

  /** Lists the to-dos of the last `days`, without those that the user has dismissed. */
  list(days = Number.POSITIVE_INFINITY): SuggestedTodo[] {
    const sinceMs = Date.now() - days * DAY_MS
    return [...this.#todos.values()].filter(
      todo => todo.status !== 'dismissed' && Date.parse(todo.first_seen_at) >= sinceMs,
    )
  }

  /**
   * Adds a to-do, or replaces the one with the same id. Each gets a different time of change, so that their
   * order is certain.
   */
  put(todo: SuggestedTodo): void {
    this.#changedAtMs = Math.max(Date.now(), this.#changedAtMs + 1)
    this.#todos.set(todo.id, { ...todo, updated_at: new Date(this.#changedAtMs).toISOString() })
    this.#advance()
  }

  /** Removes a to-do that the agent no longer suggests. */
  remove(id: string): void {
    if (this.#todos.delete(id)) this.#advance()
  }

  /** Sets the status that the user has chosen. Returns false when the to-do no longer exists. */
  answer(id: string, status: TodoStatus): boolean {
    const todo = this.#todos.get(id)
    if (!todo) return false
    if (todo.status !== status) this.put({ ...todo, status, last_user_action_at: new Date().toISOString() })
    return true
  }

  /**
   * Updates the message ids of to-dos after messages of an IMAP mailbox have moved. Returns the number of
   * updated to-dos.
   */
  follow(moves: ReadonlyMap<string, string>): number {
    const moved = [...this.#todos.values()].flatMap(todo => {
      const { message_id: messageId = '', email_id: emailId = '' } = todo.metadata
      const ids = {
        ...(moves.has(messageId) && { message_id: moves.get(messageId) }),
        ...(moves.has(emailId) && { email_id: moves.get(emailId) }),
      }
      return Object.keys(ids).length > 0 ? [{ ...todo, metadata: { ...todo.metadata, ...ids } }] : []
    })
    for (const todo of moved) this.put(todo)
    return moved.length
  }

  /** Waits until the list has another version than this one, the time is over or the client has gone. */
  async waitForChange(version: string, { timeoutMs, signal }: Wait): Promise<void> {
    if (version !== this.version || signal.aborted) return
    this.#waits += 1
    const ends = AbortSignal.any([signal, this.#changed.signal])
    try {
      await pause(timeoutMs, undefined, { signal: ends })
    } catch (error) {
      if (!ends.aborted) throw error
    } finally {
      this.#waits -= 1
    }
  }

  #advance(): void {
    this.#version += 1
    this.#changed.abort()
    this.#changed = new AbortController()
  }
}

const isSorted = (store: UserStore, { accountId }: Mailbox): boolean => {
  const { auto_sort_enabled: isOn, triage_disabled_accounts: unsorted } = store.of(inboxSettings).get()
  return isOn && !unsorted.some(id => id.toLowerCase() === accountId.toLowerCase())
}

/**
 * Marks to-dos as outdated once the user has answered their conversation. Lifelike data also gets a new one
 * for new mail that needs an answer.
 */
const followMail = (store: UserStore, todos: SuggestedTodos): void =>
  store.of(mailboxes).onChange(change => {
    if (change.type !== 'added') return
    const { mailbox, message } = change
    const isInFolder = (key: 'inbox' | 'sent') => message.folderIds.includes(mailbox.folderId(key))
    const earlier = todos
      .list()
      .filter(({ status, metadata }) => status === 'active' && metadata.thread_id === message.threadId)
    if (isInFolder('sent'))
      for (const todo of earlier) todos.put({ ...todo, status: 'stale', stale_reason: 'outbound_replied' })
    const isAsking = message.unread && isInFolder('inbox') && categoryOf(message) === 'needs_you'
    if (!store.sample?.isLifelike || !isAsking || !isSorted(store, mailbox)) return
    for (const { id } of earlier) todos.remove(id)
    const sender = message.from.name || message.from.address
    const text = `Answer ${sender}: ${message.subject}`
    const brief = briefOf({ intro: message.snippet, actions: actionsOnNewMail(sender) })
    todos.put(todoOfMail(mailbox, message, { text, brief }))
  })

/** Removes the to-dos of an account that is removed: their messages could not be opened any more. */
const followRemovals = (store: UserStore, todos: SuggestedTodos): void => {
  store.of(accountRemovals).add(accountId => {
    const mailbox = store.of(mailboxes).find(accountId)
    if (!mailbox) return
    for (const { id, metadata } of todos.list())
      if (metadata.platform === mailbox.provider && metadata.account_email === mailbox.owner.address)
        todos.remove(id)
  })
}

/** Opens the user's to-dos: `store.of(suggestedTodos)`. */
export const suggestedTodos = (store: UserStore): SuggestedTodos => {
  const todos = new SuggestedTodos(createFirstTodos(store))
  followMail(store, todos)
  followRemovals(store, todos)
  return todos
}

/** Connects the to-dos for meetings with the calendar. Only the first call takes time. */
const meetings = (store: UserStore) => {
  const follow = async (): Promise<void> => {
    if (!store.sample?.isLifelike) return
    const todos = store.of(suggestedTodos)
    const { calendars } = await openCalendar(store)
    calendars.onChange(() => {
      for (const todo of todos.list().filter(({ kind }) => kind === 'calendar')) {
        const renewed = renewMeetingTodo(calendars, todo)
        if (!renewed) todos.remove(todo.id)
        else if (!isDeepStrictEqual(renewed, todo)) todos.put(renewed)
      }
    })
  }
  return { followed: follow() }
}

/**
 * Adds to-dos for the next meetings. Runs at each request, because meetings end and the user plans new ones.
 */
const enterNextMeetings = async (store: UserStore): Promise<void> => {
  if (!store.sample?.isLifelike) return
  const todos = store.of(suggestedTodos)
  // Existing to-dos keep the status that the user has chosen.
  for (const todo of await createMeetingTodos(store)) if (!todos.get(todo.id)) todos.put(todo)
}

export const openSuggestedTodos = async (store: UserStore): Promise<SuggestedTodos> => {
  await store.of(meetings).followed
  await enterNextMeetings(store)
  return store.of(suggestedTodos)
}
