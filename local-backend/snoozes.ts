import { SNOOZE_MAX_DAYS } from '#shared/mail/limits.ts'
import type { Mailbox } from './mailbox.ts'

type Snooze = {
  readonly mailbox: Mailbox
  readonly threadId: string
  readonly snoozedAt: number
  snoozedUntil: number
  resurfacedAt: number | undefined
  isAcknowledged: boolean
  version: number
  timer?: NodeJS.Timeout
}

type Refusal = 'snoozed_until_in_past' | 'snoozed_until_too_far'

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
  platform: snooze.mailbox.provider,
  account_email: snooze.mailbox.owner.address,
  snoozed_until: timeText(snooze.snoozedUntil),
  snoozed_at: timeText(snooze.snoozedAt),
  resurfaced_at: timeText(snooze.resurfacedAt),
  snooze_state: stateOf(snooze),
  version: snooze.version,
})

/** The conversations that wait for a later time. The change feed tells of each that leaves or comes back. */
class Snoozes {
  readonly #all = new Map<string, Snooze>()

  find({ accountId }: Mailbox, threadId: string): Snooze | undefined {
    return this.#all.get(`${accountId} ${threadId}`)
  }

  /** Those that wait or have not been opened since, the next one first. */
  listOf(mailbox: Mailbox): readonly Snooze[] {
    return [...this.#all.values()]
      .filter(snooze => snooze.mailbox === mailbox && stateOf(snooze) !== 'none')
      .sort((one, other) => one.snoozedUntil - other.snoozedUntil)
  }

  start(mailbox: Mailbox, threadId: string, snoozedUntil: number): Snooze | Refusal {
    const now = Date.now()
    if (!(snoozedUntil > now)) return 'snoozed_until_in_past'
    if (snoozedUntil > now + SNOOZE_MAX_DAYS * DAY_MS) return 'snoozed_until_too_far'
    const before = this.find(mailbox, threadId)
    clearTimeout(before?.timer)
    const snooze: Snooze = {
      mailbox,
      threadId,
      snoozedAt: now,
      snoozedUntil,
      resurfacedAt: undefined,
      isAcknowledged: false,
      version: (before?.version ?? 0) + 1,
    }
    this.#all.set(`${mailbox.accountId} ${threadId}`, snooze)
    if (snoozedUntil - now <= LONGEST_TIMER_MS)
      snooze.timer = setTimeout(() => this.resurface(snooze), snoozedUntil - now).unref()
    this.#announce('snooze_removed_from_inbox', snooze)
    return snooze
  }

  /** Its time has come. */
  resurface(snooze: Snooze): void {
    snooze.resurfacedAt = Date.now()
    snooze.version += 1
    this.#announce('snooze_resurfaced', snooze)
  }

  /** The user wants it back now: nothing is left to be told when it is opened. */
  cancel(snooze: Snooze): void {
    clearTimeout(snooze.timer)
    snooze.isAcknowledged = true
    this.resurface(snooze)
  }

  acknowledge(snooze: Snooze): void {
    snooze.isAcknowledged = true
    snooze.version += 1
    this.#announce('snooze_resurface_acknowledged', snooze)
  }

  #announce(type: string, snooze: Snooze): void {
    const sortTime = timeText(snooze.resurfacedAt)
    snooze.mailbox.announceSnooze({ type, ...snoozeRecord(snooze), effective_sort_at: sortTime })
  }
}

export const snoozes = (): Snoozes => new Snoozes()
