// The mail that the server holds, in memory only. It begins as the sample mail. Whatever changes it makes one entry in
// `changes`, from which the feeds answer and at which held requests wake.

import type { SampleMailbox } from '../sample/records.ts'
import type { UserStore } from '../store/user-store.ts'
import { Mailbox, type MailChange } from './mailbox.ts'

export type MailboxChange = MailChange & Readonly<{ position: number; mailbox: Mailbox }>

const transfer = (accountId: string, from: Mailbox[], to: Mailbox[]): boolean => {
  const index = from.findIndex(mailbox => mailbox.accountId === accountId)
  if (index >= 0) to.push(...from.splice(index, 1))
  return index >= 0
}

/** Those of one user, and what has happened to them. Without sample data there are none. */
export class Mailboxes {
  readonly #connected: Mailbox[] = []
  readonly #disconnected: Mailbox[] = []
  readonly changes: MailboxChange[] = []
  /** Begins anew with each start of the server, so that cursors of an earlier one are void. */
  #position = Date.now()
  #oldestCursor = this.#position
  readonly #listeners = new Set<(change: MailboxChange) => void>()

  constructor(starts: readonly SampleMailbox[]) {
    for (const start of starts) this.add(start)
  }

  get all(): readonly Mailbox[] {
    return this.#connected
  }

  /** Also those that the user has removed. */
  get known(): readonly Mailbox[] {
    return [...this.#connected, ...this.#disconnected]
  }

  add(start: SampleMailbox): Mailbox {
    const mailbox: Mailbox = new Mailbox(start, change => this.#record({ ...change, mailbox }))
    this.#connected.push(mailbox)
    return mailbox
  }

  /** Its mail stays, as it would at the provider. False for a mailbox that is not connected. */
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

  /** That of the newest change: where a cursor begins that is made now. */
  get position(): number {
    return this.#position
  }

  /** In order. Nothing for a position that the server does not remember. */
  since(position: number): readonly MailboxChange[] | undefined {
    const isKnown = position >= this.#oldestCursor && position <= this.#position
    return isKnown ? this.changes.filter(change => change.position > position) : undefined
  }

  /** Voids every cursor that was given out. */
  expireCursors(): void {
    this.#position += 1
    this.#oldestCursor = this.#position
  }

  /** Until a later change matches, the time is over or the client has gone. */
  async waitForChange(
    position: number,
    matches: (change: MailboxChange) => boolean,
    { timeoutMs, signal }: Readonly<{ timeoutMs: number; signal: AbortSignal }>,
  ): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>()
    const end = () => resolve()
    const look = () => {
      if (this.changes.some(change => change.position > position && matches(change))) end()
    }
    const timer = setTimeout(end, timeoutMs)
    signal.addEventListener('abort', end)
    this.#listeners.add(look)
    look()
    if (signal.aborted) end()
    await promise
    clearTimeout(timer)
    signal.removeEventListener('abort', end)
    this.#listeners.delete(look)
  }

  /** For as long as the store is open. Nobody follows a mailbox that the user has removed. */
  onChange(listener: (change: MailboxChange) => void): void {
    this.onProviderChange(change => {
      if (this.all.includes(change.mailbox)) listener(change)
    })
  }

  /** For what a provider does by itself, also in a mailbox that the user has removed here. */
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
