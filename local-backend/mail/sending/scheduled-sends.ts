/*
 * Keeps messages in memory until they are due, then stores them as sent and hands them on for
 * delivery. `add` records a plan and starts a timer that renews itself in short steps until the
 * time has come. Sending and cancelling both end in `#finish`, which drops the timer and sets the
 * final status. Finished sends stay in the map, so they can still be looked up and listed.
 */
import { randomUUID } from 'node:crypto'
import type { UserStore } from '../../store/user-store.ts'
import type { MailAccount } from '../mail-account.ts'
import { mailboxes } from '../mailboxes.ts'
import { deliverSent } from './delivery.ts'
import { type Composed, type Outgoing, storeAsSent } from './outgoing.ts'

type Plan = Readonly<{ account: MailAccount; dueAt: number; asked: Outgoing; message: Composed }>

export type ScheduledSend = Plan &
  Readonly<{ id: string; status: 'PENDING' | 'SUCCESS' | 'FAILED' | 'CANCELLED' }>

/** Timers stop while the computer sleeps, so the clock is checked often. */
const CHECK_EVERY_MS = 30_000

/** The scheduled mail of sample mailboxes, in memory like those. */
class ScheduledSends {
  readonly #store: UserStore
  readonly #sends = new Map<string, ScheduledSend>()
  readonly #timers = new Map<string, NodeJS.Timeout>()

  constructor(store: UserStore) {
    this.#store = store
    // Without this, a timer could still fire and use the store after it has been closed.
    store.onClose(() => {
      for (const timer of this.#timers.values()) clearTimeout(timer)
    })
  }

  find(id: string): ScheduledSend | undefined {
    return this.#sends.get(id)
  }

  /** Lists the sends of an account in every state, the next one first. */
  listOf(accountId: string): readonly ScheduledSend[] {
    return [...this.#sends.values()]
      .filter(({ account }) => account.accountId === accountId)
      .sort((one, other) => one.dueAt - other.dueAt)
  }

  add(plan: Plan): ScheduledSend {
    const send: ScheduledSend = { ...plan, id: randomUUID(), status: 'PENDING' }
    this.#sends.set(send.id, send)
    this.#sendWhenDue(send)
    return send
  }

  cancel(id: string): void {
    const send = this.#sends.get(id)
    if (send) this.#finish(send, 'CANCELLED')
  }

  #sendWhenDue(send: ScheduledSend): void {
    // A send due in 70 seconds waits 30, 30 and 10 seconds. One whose time has already passed goes
    // out at once, before `add` returns.
    const waitMs = Math.min(send.dueAt - Date.now(), CHECK_EVERY_MS)
    if (waitMs > 0) {
      // `unref` keeps a waiting send from holding the process open.
      this.#timers.set(send.id, setTimeout(() => this.#sendWhenDue(send), waitMs).unref())
      return
    }
    // The mailbox is looked up only now, so a send fails if its mailbox has gone in the meantime.
    const mailbox = this.#store.of(mailboxes).find(send.account.accountId)
    if (mailbox) deliverSent(this.#store, storeAsSent(mailbox, send.message))
    this.#finish(send, mailbox ? 'SUCCESS' : 'FAILED')
  }

  #finish(send: ScheduledSend, status: ScheduledSend['status']): void {
    clearTimeout(this.#timers.get(send.id))
    this.#timers.delete(send.id)
    // Replaces the record instead of changing it. Objects handed out earlier keep their old
    // status, so callers have to look the send up again.
    this.#sends.set(send.id, { ...send, status })
  }
}

export const scheduledSends = (store: UserStore): ScheduledSends => new ScheduledSends(store)
