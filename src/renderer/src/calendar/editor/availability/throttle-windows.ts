// Pauses requests to a provider that has asked for fewer. Requests belong to groups; the last answer stands for the
// whole group until the pause ends.

import type { AttendeeFreeBusyResult } from '#shared/types/calendar-accounts.ts'

type ThrottleWindow = Readonly<{ until: number; data: AttendeeFreeBusyResult }>

export class AvailabilityThrottleWindows {
  readonly #open = new Map<string, ThrottleWindow>()
  /** Requests are numbered, so that a late answer changes nothing. */
  readonly #launched = new Map<string, number>()
  readonly #applied = new Map<string, number>()

  /** Returns the number of the request. */
  begin(group: string): number {
    const token = (this.#launched.get(group) ?? 0) + 1
    this.#launched.set(group, token)
    return token
  }

  /** Records an answer. A null answer means that the request failed, and changes nothing. */
  settle(group: string, token: number, answer: AttendeeFreeBusyResult | null, until: number): void {
    if (!answer || token <= (this.#applied.get(group) ?? 0)) return
    this.#applied.set(group, token)
    if (answer.throttled) this.#open.set(group, { until, data: answer })
    else this.#open.delete(group)
  }

  /** The last answer of the group while its requests are paused, else null. */
  lookup(group: string, now: number): AttendeeFreeBusyResult | null {
    const window = this.#open.get(group)
    if (window && window.until > now) return window.data
    this.#open.delete(group)
    return null
  }
}
