/*
 * Divides bookings by status and end time. One ascending sort by start serves both lists, and the
 * second is reversed.
 */
import type { SchedulingBooking } from '#shared/types/scheduling.ts'

/** Splits bookings into upcoming ones, the next first, and all others, the latest first. */
export const splitBookings = (
  bookings: readonly SchedulingBooking[],
  nowMs: number,
): Readonly<{ upcoming: readonly SchedulingBooking[]; past: readonly SchedulingBooking[] }> => {
  // The negated comparison keeps a confirmed booking with an unreadable end upcoming, because
  // comparing with NaN is false.
  const takesPlace = ({ status, endTime }: SchedulingBooking): boolean =>
    status === 'confirmed' && !(Date.parse(endTime) < nowMs)
  const byStart = bookings.toSorted((one, other) => startOf(one) - startOf(other))
  return {
    upcoming: byStart.filter(takesPlace),
    past: byStart.filter(booking => !takesPlace(booking)).reverse(),
  }
}

/**
 * An unreadable start counts as 1970, since NaN would make the sort order unreliable.
 */
const startOf = ({ startTime }: SchedulingBooking): number => Date.parse(startTime) || 0
