// A provider that wants fewer questions is left alone for a while. Questions belong to a group; what was answered last
// stands for the whole group until its window ends.

import type { AttendeeFreeBusyResult } from '#shared/types/calendar-accounts.ts'

type ThrottleWindow = Readonly<{ until: number; data: AttendeeFreeBusyResult }>

export class AvailabilityThrottleWindows {
  readonly #open = new Map<string, ThrottleWindow>()
  /** Questions are numbered, so that an answer that comes late changes nothing. */
  readonly #launched = new Map<string, number>()
  readonly #applied = new Map<string, number>()

  /** Answers the number of the question. */
  begin(group: string): number {
    const token = (this.#launched.get(group) ?? 0) + 1
    this.#launched.set(group, token)
    return token
  }

  /** A question that has failed, with null for an answer, tells nothing. */
  settle(group: string, token: number, answer: AttendeeFreeBusyResult | null, until: number): void {
    if (!answer || token <= (this.#applied.get(group) ?? 0)) return
    this.#applied.set(group, token)
    if (answer.throttled) this.#open.set(group, { until, data: answer })
    else this.#open.delete(group)
  }

  /** The throttled answer, while the group is to be left alone. */
  lookup(group: string, now: number): AttendeeFreeBusyResult | null {
    const window = this.#open.get(group)
    if (window && window.until > now) return window.data
    this.#open.delete(group)
    return null
  }
}
