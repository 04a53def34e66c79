import { SNOOZE_MAX_DAYS } from '#shared/mail/limits.ts'
import { type KeptRecords, keptRecords } from '../store/kept.ts'
import type { UserStore } from '../store/user-store.ts'
import type { MailAccount } from './mail-account.ts'
import type { Mailbox } from './mailbox.ts'
import { type MailboxChange, mailboxes } from './mailboxes.ts'

type Snooze = Readonly<{
  account: MailAccount
  threadId: string
  snoozedAt: number
  snoozedUntil: number
  resurfacedAt?: number
  isAcknowledged: boolean
  version: number
}>

type AccountName = Pick<MailAccount, 'accountId'>

type BadTime = 'snoozed_until_in_past' | 'snoozed_until_too_far'

const keptSnoozes = keptRecords<Snooze>('snooze')

const DAY_MS = 86_400_000
/** Timers stop while the computer sleeps, so the clock is checked often. */
const CHECK_EVERY_MS = 30_000

/** Writes a time as the hosted backend does, in UTC without a zone. */
const timeText = (ms: number | undefined): string | null =>
  ms === undefined ? null : new Date(ms).toISOString().slice(0, -1)

export const stateOf = ({ resurfacedAt, isAcknowledged }: Snooze): 'snoozed' | 'resurfaced' | 'none' => {
  if (isAcknowledged) return 'none'
  return resurfacedAt === undefined ? 'snoozed' : 'resurfaced'
}

export const snoozeRecord = (snooze: Snooze) => ({
  thread_id: snooze.threadId,
  platform: snooze.account.provider,
  account_email: snooze.account.address,
  snoozed_until: timeText(snooze.snoozedUntil),
  snoozed_at: timeText(snooze.snoozedAt),
  resurfaced_at: timeText(snooze.resurfacedAt),
  snooze_state: stateOf(snooze),
  version: snooze.version,
})

/** Whether new mail or the user has ended a snooze early. Its end was then set to that moment. */
const wasEndedEarly = ({ snoozedUntil, resurfacedAt }: Snooze): boolean => snoozedUntil === resurfacedAt

/**
 * Whether the snooze of an IMAP conversation is over. No change feed reports it: the device asks when the
 * conversation is due, and must then find no record.
 */
const isOver = ({ account, snoozedUntil }: Snooze): boolean =>
  account.provider === 'imap' && snoozedUntil <= Date.now()

const keyOf = ({ accountId }: AccountName, threadId: string): string => `${accountId} ${threadId}`

/** The snoozed conversations of a user. The change feed reports each one that leaves the inbox or returns. */
class Snoozes {
  readonly #store: UserStore
  readonly #kept: KeptRecords<Snooze>
  readonly #timers = new Map<string, NodeJS.Timeout>()

  constructor(store: UserStore) {
    this.#store = store
    this.#kept = store.of(keptSnoozes)
    for (const snooze of this.#kept.all()) {
      const isDue = stateOf(snooze) === 'snoozed' && snooze.snoozedUntil <= Date.now()
      if (isDue && !isOver(snooze)) this.resurface(snooze)
      else this.#setTimer(snooze)
    }
    store.of(mailboxes).onChange(change => this.#wakeAnswered(change))
    store.onClose(() => {
      for (const timer of this.#timers.values()) clearTimeout(timer)
    })
  }

  find(account: AccountName, threadId: string): Snooze | undefined {
    const snooze = this.#kept.get(keyOf(account, threadId))
    return snooze && !isOver(snooze) ? snooze : undefined
  }

  /**
   * Lists the snoozes of an account that still wait or whose conversation has not been opened since, the next
   * one first.
   */
  listOf({ accountId }: AccountName): readonly Snooze[] {
    return this.#kept
      .all()
      .filter(
        snooze => snooze.account.accountId === accountId && stateOf(snooze) !== 'none' && !isOver(snooze),
      )
      .sort((one, other) => one.snoozedUntil - other.snoozedUntil)
  }

  /**
   * Events that the change feed repeats for every cursor, because a device may have missed a snooze or had no
   * cursor yet. Conversations that have left the inbox since are not included.
   */
  listRepeatedEvents(mailbox: Mailbox): readonly Readonly<Record<string, unknown>>[] {
    const inboxId = mailbox.folderId('inbox')
    return this.listOf(mailbox)
      .filter(({ threadId }) => mailbox.thread(threadId).some(({ folderIds }) => folderIds.includes(inboxId)))
      .map(snooze => this.#eventOf(snooze))
  }

  start(account: MailAccount, threadId: string, snoozedUntil: number): Snooze | BadTime {
    const now = Date.now()
    if (!(snoozedUntil > now)) return 'snoozed_until_in_past'
    if (snoozedUntil > now + SNOOZE_MAX_DAYS * DAY_MS) return 'snoozed_until_too_far'
    const version = this.#kept.get(keyOf(account, threadId))?.version ?? 0
    return this.#saveNextVersion({
      account,
      threadId,
      snoozedAt: now,
      snoozedUntil,
      isAcknowledged: false,
      version,
    })
  }

  /** Ends a snooze at its time. */
  resurface(snooze: Snooze, resurfacedAt = Math.max(Date.now(), snooze.snoozedUntil + 1)): void {
    this.#saveNextVersion({ ...snooze, resurfacedAt })
  }

  /** Ends a snooze because the user wants the conversation back now. It needs no acknowledgement. */
  cancel(snooze: Snooze): void {
    this.#endEarly({ ...snooze, isAcknowledged: true })
  }

  /** Deletes the snoozes of a removed account. If it is added again, its mail is in the inbox. */
  forgetAccount(accountId: string): void {
    for (const { account, threadId } of this.#kept.all()) {
      if (account.accountId !== accountId) continue
      this.#stopTimer(keyOf(account, threadId))
      this.#kept.delete(keyOf(account, threadId))
    }
  }

  acknowledge(snooze: Snooze): Snooze {
    return this.#saveNextVersion({ ...snooze, isAcknowledged: true }, 'snooze_resurface_acknowledged')
  }

  /** Ends the snooze of a conversation that somebody has answered. */
  #wakeAnswered({ type, mailbox, ...change }: MailboxChange): void {
    if (type !== 'added' || !('message' in change)) return
    const { threadId, folderIds } = change.message
    const snooze = folderIds.includes(mailbox.folderId('inbox')) && this.find(mailbox, threadId)
    if (snooze && stateOf(snooze) === 'snoozed') this.#endEarly(snooze)
  }

  #endEarly(snooze: Snooze): void {
    const now = Date.now()
    this.#saveNextVersion({ ...snooze, snoozedUntil: now, resurfacedAt: now })
  }

  #saveNextVersion(changed: Snooze, eventType?: string): Snooze {
    const snooze = { ...changed, version: changed.version + 1 }
    this.#kept.set(keyOf(snooze.account, snooze.threadId), snooze)
    this.#setTimer(snooze)
    const event = this.#eventOf(snooze, eventType)
    this.#store.of(mailboxes).find(snooze.account.accountId)?.announceSnooze(event)
    return snooze
  }

  #eventOf(
    snooze: Snooze,
    type = snooze.resurfacedAt === undefined ? 'snooze_removed_from_inbox' : 'snooze_resurfaced',
  ) {
    return { type, ...snoozeRecord(snooze), effective_sort_at: timeText(this.#sortTimeOf(snooze)) }
  }

  /**
   * The time by which a returned conversation is sorted. It comes back on top, unless it was ended early.
   * Later mail stays above it.
   */
  #sortTimeOf(snooze: Snooze): number | undefined {
    const { account, threadId, resurfacedAt } = snooze
    if (resurfacedAt === undefined) return undefined
    const newest = this.#store.of(mailboxes).find(account.accountId)?.thread(threadId).at(-1)?.date
    return wasEndedEarly(snooze) ? (newest ?? resurfacedAt) : Math.max(resurfacedAt, newest ?? 0)
  }

  #stopTimer(key: string): void {
    clearTimeout(this.#timers.get(key))
    this.#timers.delete(key)
  }

  #setTimer(snooze: Snooze): void {
    const key = keyOf(snooze.account, snooze.threadId)
    this.#stopTimer(key)
    if (stateOf(snooze) !== 'snoozed' || snooze.account.provider === 'imap') return
    const wake = () => {
      if (snooze.snoozedUntil > Date.now()) return this.#setTimer(snooze)
      try {
        this.resurface(snooze)
      } catch (error) {
        console.error('[Local backend] The end of a snooze could not be stored', error)
      }
    }
    const waitMs = Math.min(snooze.snoozedUntil - Date.now(), CHECK_EVERY_MS)
    this.#timers.set(key, setTimeout(wake, waitMs).unref())
  }
}

export const snoozes = (store: UserStore): Snoozes => new Snoozes(store)
