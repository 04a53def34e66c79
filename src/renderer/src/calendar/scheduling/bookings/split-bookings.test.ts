/*
 * Checks how bookings are divided at a fixed moment, 12:15 UTC on 1 March 2027, and how both lists
 * are ordered. The input is deliberately out of order.
 */
import { expect, test } from 'vitest'
import type { SchedulingBooking } from '#shared/types/scheduling.ts'
import { splitBookings } from './split-bookings.ts'

/**
 * The first ":00:" holds the minutes, so a booking that starts at 12:00 ends at 12:30.
 */
const booking = (id: string, startTime: string, status: SchedulingBooking['status'] = 'confirmed') =>
  ({ id, startTime, endTime: startTime.replace(':00:', ':30:'), status }) as SchedulingBooking

test('only confirmed meetings that are not over count as upcoming', () => {
  const { upcoming, past } = splitBookings(
    [
      booking('tomorrow', '2027-03-02T09:00:00Z'),
      booking('running', '2027-03-01T12:00:00Z'),
      booking('over', '2027-03-01T11:00:00Z'),
      booking('cancelled', '2027-03-02T10:00:00Z', 'cancelled'),
      booking('last year', '2026-03-01T09:00:00Z'),
      { ...booking('no end', '2027-03-01T10:00:00Z'), endTime: 'soon' },
    ],
    Date.parse('2027-03-01T12:15:00Z'),
  )
  // "running" ends 15 minutes after the fixed moment and still counts, as does "no end", whose end
  // cannot be read.
  expect(upcoming.map(({ id }) => id)).toEqual(['no end', 'running', 'tomorrow'])
  expect(past.map(({ id }) => id)).toEqual(['cancelled', 'over', 'last year'])
})
