/*
 * Checks which of several events with the same id is chosen, for a known and an unknown account.
 */
import { expect, test } from 'vitest'
import { exampleEvent } from '#tests/support/example-event.ts'
import { findEventCopy } from './known-event.ts'

test("a meeting uses the user's own copy, even if a colleague's calendar or another account has one too", () => {
  const own = exampleEvent({ accountEmail: 'ada@example.com', calendarId: 'ada@example.com' })
  const ofColleague = { ...own, calendarId: 'boss', readOnly: true }
  const writable = { ...own, calendarId: 'ben@example.com' }
  const ofOtherMailbox = { ...own, accountEmail: 'ada@work.example', calendarId: 'primary' }
  const copies = [ofColleague, writable, ofOtherMailbox, own]
  const found = ['Ada@example.com', 'ada@work.example', undefined].map(address =>
    findEventCopy(copies, own.id, address),
  )
  // The capital letter in the first address makes no difference. Without an address, the first
  // copy in sort order wins, which is the one in the `primary` calendar.
  expect(found).toEqual([own, ofOtherMailbox, ofOtherMailbox])
})
