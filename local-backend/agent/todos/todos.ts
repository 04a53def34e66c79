// The to-dos that the agent suggests, in memory. Whoever waits for a newer version of the list is woken by every change.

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
  /** Begins anew with each start, so that a client's cursor of an earlier one finds a change. */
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

  /** How many clients wait at this moment. */
  get waits(): number {
    return this.#waits
  }

  get(id: string): SuggestedTodo | undefined {
    return this.#todos.get(id)
  }

  /** What the user has dismissed is not suggested any more. Without `days` it does not matter when a to-do came. */
  list(days = Number.POSITIVE_INFINITY): SuggestedTodo[] {
    const sinceMs = Date.now() - days * DAY_MS
    return [...this.#todos.values()].filter(
      todo => todo.status !== 'dismissed' && Date.parse(todo.first_seen_at) >= sinceMs,
    )
  }

  /** Adds it, or replaces the one with its id. No two have changed at the same time, so they stand in one order. */
  put(todo: SuggestedTodo): void {
    this.#changedAtMs = Math.max(Date.now(), this.#changedAtMs + 1)
    this.#todos.set(todo.id, { ...todo, updated_at: new Date(this.#changedAtMs).toISOString() })
    this.#advance()
  }

  /** Also takes away one that the agent thinks better of. */
  remove(id: string): void {
    if (this.#todos.delete(id)) this.#advance()
  }

  /** False for a to-do that is gone. */
  answer(id: string, status: TodoStatus): boolean {
    const todo = this.#todos.get(id)
    if (!todo) return false
    if (todo.status !== status) this.put({ ...todo, status, last_user_action_at: new Date().toISOString() })
    return true
  }

  /** The messages of an IMAP mailbox have moved. Answers how many to-dos went along. */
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

  /** Until the list has another version than this one, the time is over or the client has gone. */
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

/** What the user has answered asks nothing any more. New mail from people does, wherever a person watches. */
const followMail = (store: UserStore, todos: SuggestedTodos): void =>
  store.of(mailboxes).onChange(change => {
    if (change.type !== 'added') return
    const { mailbox, message } = change
    const lies = (key: 'inbox' | 'sent') => message.folderIds.includes(mailbox.folderId(key))
    const earlier = todos
      .list()
      .filter(({ status, metadata }) => status === 'active' && metadata.thread_id === message.threadId)
    if (lies('sent'))
      for (const todo of earlier) todos.put({ ...todo, status: 'stale', stale_reason: 'outbound_replied' })
    const isAsking = message.unread && lies('inbox') && categoryOf(message) === 'needs_you'
    if (!store.sample?.isLifelike || !isAsking || !isSorted(store, mailbox)) return
    for (const { id } of earlier) todos.remove(id)
    const sender = message.from.name || message.from.address
    const text = `Answer ${sender}: ${message.subject}`
    const brief = briefOf({ intro: message.snippet, actions: actionsOnNewMail(sender) })
    todos.put(todoOfMail(mailbox, message, { text, brief }))
  })

/** What they ask for could not be opened any more. */
const followRemovals = (store: UserStore, todos: SuggestedTodos): void => {
  store.of(accountRemovals).add(accountId => {
    const mailbox = store.of(mailboxes).find(accountId)
    if (!mailbox) return
    for (const { id, metadata } of todos.list())
      if (metadata.platform === mailbox.provider && metadata.account_email === mailbox.owner.address)
        todos.remove(id)
  })
}

/** The user's: `store.of(suggestedTodos)`. */
export const suggestedTodos = (store: UserStore): SuggestedTodos => {
  const todos = new SuggestedTodos(createFirstTodos(store))
  followMail(store, todos)
  followRemovals(store, todos)
  return todos
}

/** Ends when the to-dos for meetings follow the calendar, and never again takes time. */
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

/** For each request: once a meeting is over another one comes next, and the user plans new ones. */
const enterNextMeetings = async (store: UserStore): Promise<void> => {
  if (!store.sample?.isLifelike) return
  const todos = store.of(suggestedTodos)
  // What the user has answered stays so.
  for (const todo of await createMeetingTodos(store)) if (!todos.get(todo.id)) todos.put(todo)
}

export const openSuggestedTodos = async (store: UserStore): Promise<SuggestedTodos> => {
  await store.of(meetings).followed
  await enterNextMeetings(store)
  return store.of(suggestedTodos)
}
