/*
 * Checks who may answer an invitation by changing one field at a time of an invitation that is
 * open to its guest.
 */
import { expect, test } from 'vitest'
import { resolveInvitationRsvp } from './invitation-permissions.ts'

const ANNA = 'anna@example.com'
const BEN = 'ben@example.com'

test('an invitation in a message can be answered by its guests while it waits for an answer', () => {
  // Has no uid, which leaves it open; a uid that is present but null or blank closes it.
  const invitation = {
    organizerEmail: BEN,
    accountId: `gmail-${ANNA}`,
    method: 'REQUEST',
    cancelled: false,
    pending: true,
  }
  const open = { isOrganizerViewer: false, canRsvp: true }
  const closed = { isOrganizerViewer: false, canRsvp: false }
  // The organizer is recognized whatever the letter case, or through an extra address in
  // `selfAddresses`.
  const own = { isOrganizerViewer: true, canRsvp: false }
  for (const [changed, expected] of [
    [{}, open],
    [{ uid: 'planning' }, open],
    [{ uid: '  ' }, closed],
    [{ uid: null }, closed],
    [{ method: 'CANCEL' }, closed],
    [{ method: 'ADD' }, closed],
    [{ cancelled: true }, closed],
    [{ pending: false }, closed],
    [{ organizerEmail: 'Anna@Example.com' }, own],
    [{ selfAddresses: [BEN] }, own],
    [{ organizerEmail: null }, open],
  ] as const)
    expect(resolveInvitationRsvp({ ...invitation, ...changed }), JSON.stringify(changed)).toEqual(expected)
})
