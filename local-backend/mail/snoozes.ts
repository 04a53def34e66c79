import { SNOOZE_MAX_DAYS } from '#shared/mail/limits.ts'
import { type KeptRecords, keptRecords } from '../store/kept.ts'
import type { UserStore } from '../store/user-store.ts'
import type { MailAccount } from './accounts.ts'
import { mailboxes } from './mailboxes.ts'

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
const LONGEST_TIMER_MS = 2 ** 31 - 1

/** Without a zone, as this server writes the times of its records. */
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

const keyOf = ({ accountId }: AccountName, threadId: string): string => `${accountId} ${threadId}`

/** The conversations that wait for a later time. The change feed tells of each that leaves or comes back. */
class Snoozes {
  readonly #store: UserStore
  readonly #kept: KeptRecords<Snooze>
  readonly #timers = new Map<string, NodeJS.Timeout>()

  constructor(store: UserStore) {
    this.#store = store
    this.#kept = store.of(keptSnoozes)
    for (const snooze of this.#kept.all()) {
      if (stateOf(snooze) === 'snoozed' && snooze.snoozedUntil <= Date.now()) this.resurface(snooze)
      else this.#setTimer(snooze)
    }
    store.onClose(() => {
      for (const timer of this.#timers.values()) clearTimeout(timer)
    })
  }

  find(account: AccountName, threadId: string): Snooze | undefined {
    return this.#kept.get(keyOf(account, threadId))
  }

  /** Those that wait or have not been opened since, the next one first. */
  listOf({ accountId }: AccountName): readonly Snooze[] {
    return this.#kept
      .all()
      .filter(snooze => snooze.account.accountId === accountId && stateOf(snooze) !== 'none')
      .sort((one, other) => one.snoozedUntil - other.snoozedUntil)
  }

  start(account: MailAccount, threadId: string, snoozedUntil: number): Snooze | BadTime {
    const now = Date.now()
    if (!(snoozedUntil > now)) return 'snoozed_until_in_past'
    if (snoozedUntil > now + SNOOZE_MAX_DAYS * DAY_MS) return 'snoozed_until_too_far'
    const version = this.find(account, threadId)?.version ?? 0
    const snooze = { account, threadId, snoozedAt: now, snoozedUntil, isAcknowledged: false, version }
    return this.#saveNextVersion('snooze_removed_from_inbox', snooze)
  }

  /** Its time has come. */
  resurface(snooze: Snooze): void {
    this.#saveNextVersion('snooze_resurfaced', { ...snooze, resurfacedAt: Date.now() })
  }

  /** The user wants it back now: nothing is left to be told when it is opened. */
  cancel(snooze: Snooze): void {
    this.resurface({ ...snooze, isAcknowledged: true })
  }

  acknowledge(snooze: Snooze): Snooze {
    return this.#saveNextVersion('snooze_resurface_acknowledged', { ...snooze, isAcknowledged: true })
  }

  #saveNextVersion(eventType: string, changed: Snooze): Snooze {
    const snooze = { ...changed, version: changed.version + 1 }
    this.#kept.set(keyOf(snooze.account, snooze.threadId), snooze)
    this.#setTimer(snooze)
    const event = {
      type: eventType,
      ...snoozeRecord(snooze),
      effective_sort_at: timeText(snooze.resurfacedAt),
    }
    this.#store.of(mailboxes).find(snooze.account.accountId)?.announceSnooze(event)
    return snooze
  }

  #setTimer(snooze: Snooze): void {
    const key = keyOf(snooze.account, snooze.threadId)
    clearTimeout(this.#timers.get(key))
    this.#timers.delete(key)
    const waitMs = snooze.snoozedUntil - Date.now()
    if (stateOf(snooze) !== 'snoozed' || waitMs > LONGEST_TIMER_MS) return
    const wake = () => {
      try {
        this.resurface(snooze)
      } catch (error) {
        console.error('[Local backend] The end of a snooze could not be stored', error)
      }
    }
    this.#timers.set(key, setTimeout(wake, waitMs).unref())
  }
}

export const snoozes = (store: UserStore): Snoozes => new Snoozes(store)
