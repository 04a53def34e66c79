/*
 * Checks which messages of a sync event count as news, both for the inbox and for invitations. The
 * events are plain objects built from parsed wire messages, and the functions get their settings
 * as arguments, so the tests share no state.
 */
import { expect, test } from 'vitest'
import { parseEmailDetail } from '#main/mail-api/wire/message.ts'
import { hasNewCalendarInviteArrival, isFolderReadMasked, selectNewInboxArrivals } from './new-mail.ts'

/**
 * A message that does not parse becomes an empty list, which `flat()` in the tests then removes.
 */
const emailOf = (id: string, fields: object = {}) =>
  parseEmailDetail({ id, unread: true, from: 'ben@mail.test', ...fields }) ?? []

test('arrivals are the unread mail from others that is new in the inbox', () => {
  const emails = [
    emailOf('new'),
    emailOf('no sender', { from: null }),
    emailOf('read', { unread: false }),
    emailOf('own', { from: 'Ada <ADA@mail.test>' }),
    ...['masked', 'rewritten', 'elsewhere'].map(id => emailOf(id)),
  ].flat()
  // Leaves out one id: 'elsewhere' is in the event but not in the inbox, and 'rewritten' is not
  // among the new ids.
  const idsWithout = (left: string) => emails.map(({ id }) => id).filter(id => id !== left)
  const event = { accountId: 'a', emails, byFolder: { IN: idsWithout('elsewhere') } }
  const select = (arrived: Parameters<typeof selectNewInboxArrivals>[0]) =>
    selectNewInboxArrivals(arrived, {
      getInboxFolderId: () => 'IN',
      getAccountSelfEmails: () => ['ada@mail.test', ''],
      isFolderReadMasked: (_, emailId) => emailId === 'masked',
    }).map(({ id }) => id)

  expect(select({ ...event, newlyAddedIds: idsWithout('rewritten') })).toEqual(['new', 'no sender'])
  // Without `newlyAddedIds` every message counts as new, so 'rewritten' joins. An empty list, as
  // below, means that none is new.
  expect(select(event)).toEqual(['new', 'no sender', 'rewritten'])
  for (const nothing of [{ ...event, newlyAddedIds: [] }, { ...event, byFolder: {} }, {}, null])
    expect(select(nothing)).toEqual([])
})

test.each([
  ['IN', '2025-01-01T00:00:00.000Z', true],
  ['IN', '2025-01-01T00:00:00.001Z', false],
  ['Work', '2024-01-01T00:00:00.000Z', false],
  ['IN', 'soon', false],
])('mail in %s of %s is covered by the read mark of the folder IN: %s', (folderId, date, isMasked) => {
  // The mark is inclusive: mail of that very millisecond is covered, mail one millisecond later is
  // not. 'soon' parses to NaN, which fails the comparison.
  const operations = [{ folderId: 'IN', watermarkDateTs: Date.UTC(2025, 0, 1) }]
  expect(isFolderReadMasked(operations, { email: { date }, folderId })).toBe(isMasked)
})

test('an invitation counts when it is new, read or not', () => {
  const invitation = {
    unread: false,
    calendar_invitation: { uid: 'u1', method: 'REQUEST', summary: 'Lunch' },
  }
  const emails = [emailOf('plain'), emailOf('invitation', invitation)].flat()
  const events = [
    { emails },
    { emails, newlyAddedIds: ['invitation'] },
    { emails, newlyAddedIds: ['plain'] },
    null,
  ]
  expect(events.map(hasNewCalendarInviteArrival)).toEqual([true, true, false, false])
})
