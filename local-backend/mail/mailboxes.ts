// The sample user's mail, in memory only. Every change of it is recorded in `changes`: the change feeds
// answer from there, and waiting requests wake up.

import type { SampleMailbox } from '../sample/records.ts'
import type { UserStore } from '../store/user-store.ts'
import { Mailbox, type MailChange } from './mailbox.ts'

export type MailboxChange = MailChange & Readonly<{ position: number; mailbox: Mailbox }>

const transfer = (accountId: string, from: Mailbox[], to: Mailbox[]): boolean => {
  const index = from.findIndex(mailbox => mailbox.accountId === accountId)
  if (index >= 0) to.push(...from.splice(index, 1))
  return index >= 0
}

/** All mailboxes of one user and their changes. A user without sample data has none. */
export class Mailboxes {
  readonly #connected: Mailbox[] = []
  readonly #disconnected: Mailbox[] = []
  readonly changes: MailboxChange[] = []
  /**
   * The position of the newest change. It begins with the time of the start, so that cursors of an earlier
   * run are invalid.
   */
  #position = Date.now()
  #oldestCursor = this.#position
  readonly #listeners = new Set<(change: MailboxChange) => void>()

  constructor(starts: readonly SampleMailbox[]) {
    for (const start of starts) this.add(start)
  }

  get all(): readonly Mailbox[] {
    return this.#connected
  }

  /** All mailboxes, including those that the user has removed. */
  get known(): readonly Mailbox[] {
    return [...this.#connected, ...this.#disconnected]
  }

  add(start: SampleMailbox): Mailbox {
    const mailbox: Mailbox = new Mailbox(start, change => this.#record({ ...change, mailbox }))
    this.#connected.push(mailbox)
    return mailbox
  }

  /** Disconnects a mailbox and keeps its mail, as a provider does. Returns false when it is not connected. */
  disconnect(accountId: string): boolean {
    return transfer(accountId, this.#connected, this.#disconnected)
  }

  reconnect(accountId: string): void {
    transfer(accountId, this.#disconnected, this.#connected)
  }

  find(accountId: unknown): Mailbox | undefined {
    return this.all.find(mailbox => mailbox.accountId === accountId)
  }

  of(provider: Mailbox['provider']): Mailbox {
    const mailbox = this.all.find(candidate => candidate.provider === provider)
    if (!mailbox) throw new Error(`No ${provider} mailbox`)
    return mailbox
  }

  /** The position of the newest change, at which new cursors begin. */
  get position(): number {
    return this.#position
  }

  /**
   * Returns the changes after a position, in order. Undefined for a position that the server does not
   * remember.
   */
  since(position: number): readonly MailboxChange[] | undefined {
    const isKnown = position >= this.#oldestCursor && position <= this.#position
    return isKnown ? this.changes.filter(change => change.position > position) : undefined
  }

  /** Makes every cursor invalid that was given out so far. */
  expireCursors(): void {
    this.#position += 1
    this.#oldestCursor = this.#position
  }

  /** Waits until a later change matches, the time is over or the client has gone. */
  async waitForChange(
    position: number,
    matches: (change: MailboxChange) => boolean,
    { timeoutMs, signal }: Readonly<{ timeoutMs: number; signal: AbortSignal }>,
  ): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>()
    const end = () => resolve()
    const check = () => {
      if (this.changes.some(change => change.position > position && matches(change))) end()
    }
    const timer = setTimeout(end, timeoutMs)
    signal.addEventListener('abort', end)
    this.#listeners.add(check)
    check()
    if (signal.aborted) end()
    await promise
    clearTimeout(timer)
    signal.removeEventListener('abort', end)
    this.#listeners.delete(check)
  }

  /** Registers a listener for changes of connected mailboxes. */
  onChange(listener: (change: MailboxChange) => void): void {
    this.onProviderChange(change => {
      if (this.all.includes(change.mailbox)) listener(change)
    })
  }

  /**
   * Registers a listener for changes of all mailboxes, including removed ones. For what a provider does by
   * itself.
   */
  onProviderChange(listener: (change: MailboxChange) => void): void {
    this.#listeners.add(listener)
  }

  #record(event: MailChange & Readonly<{ mailbox: Mailbox }>): void {
    this.#position += 1
    const change = { ...event, position: this.#position }
    this.changes.push(change)
    for (const listener of this.#listeners) listener(change)
  }
}

export const mailboxes = ({ sample }: UserStore): Mailboxes => new Mailboxes(sample?.mailboxes() ?? [])
