/*
 * Checks how the state of a booking link is summed up for its card, for the checks before
 * publishing and for the text about the public page. One table feeds the same link to
 * panelCardLinkState and to collectiveGateErrors, so that the card and the reported errors are
 * seen side by side.
 */
import { expect, test } from 'vitest'
import type { SchedulingEventType, SchedulingHost } from '#shared/types/scheduling.ts'
import { exampleBookingLink } from '#tests/support/example-booking-link.ts'
import { collectiveGateErrors, landingShareState, panelCardLinkState } from './link-states.ts'

/**
 * A required host who has accepted, unless `fields` says otherwise. The one id also serves as
 * calendar and display name.
 */
const host = (dorov_id: string, fields: Partial<SchedulingHost> = {}): SchedulingHost => ({
  dorov_id,
  calendar_id: dorov_id,
  display_name: dorov_id,
  role: 'required',
  status: 'accepted',
  invited_at: '2027-01-04T09:00:00Z',
  responded_at: null,
  ...fields,
})
const OWNER = host('owner')
const PENDING = host('ben', { status: 'pending' })

const collective = (...hosts: readonly SchedulingHost[]): Partial<SchedulingEventType> => ({
  assignmentMode: 'collective',
  hosts,
})

// The last two columns are the expected configuration and consent errors, and a missing one means
// no error. An optional host's open invitation does not hold up publishing, while a declined host
// no longer counts towards the required ones.
test.each<[string, Partial<SchedulingEventType>, string, configuration?: string, consent?: string]>([
  ['one host who is not named', {}, 'generic'],
  ['one host with others', { hosts: [OWNER, PENDING] }, 'generic', 'singleHostOnly'],
  ['one host, hours of each', { availabilityMode: 'per_host' }, 'generic', 'unsupportedMode'],
  ['nobody', collective(), 'needsHosts', 'requiredHostsMinimum'],
  ['the owner alone', collective(OWNER), 'needsHosts', 'requiredHostsMinimum'],
  [
    'hours of each host',
    { ...collective(OWNER), availabilityMode: 'per_host' },
    'generic',
    'requiredHostsMinimum',
  ],
  [
    'an owner who is optional',
    collective({ ...OWNER, role: 'optional' }, PENDING),
    'needsHosts',
    'invalidOwner',
    'consentPending',
  ],
  ['one person twice', collective(OWNER, OWNER), 'needsHosts', 'duplicateHost'],
  [
    'a host who has declined',
    collective(OWNER, { ...PENDING, status: 'declined' }),
    'needsHosts',
    'requiredHostsMinimum',
  ],
  ['an open invitation', collective(OWNER, PENDING), 'awaitingHosts', undefined, 'consentPending'],
  [
    'an open invitation that is optional',
    collective(OWNER, host('ada'), { ...PENDING, role: 'optional' }),
    'readyToPublish',
  ],
  ['a published link', { ...collective(OWNER), status: 'active' }, 'generic', 'requiredHostsMinimum'],
])('a link with %s', (_words, fields, cardState, configuration, consent) => {
  // The row's fields come last, so the published link can replace the inactive status.
  const link = exampleBookingLink({ status: 'inactive', ...fields })
  expect(panelCardLinkState(link)).toBe(cardState)
  expect(collectiveGateErrors(link, false)).toEqual({ configuration, consent })
  // With the second argument true, only these two errors remain; too few hosts, an invalid owner
  // and pending consent are no longer reported.
  const blocksAlways = ['unsupportedMode', 'duplicateHost'].includes(configuration ?? '')
  expect(collectiveGateErrors(link, true)).toEqual({
    configuration: blocksAlways ? configuration : undefined,
    consent: undefined,
  })
})

test('the text about the public page counts the links that people can find there', () => {
  const listed = exampleBookingLink()
  const secret = exampleBookingLink({ isSecret: true })
  const paused = exampleBookingLink({ status: 'inactive' })
  expect(landingShareState([])).toEqual({ kind: 'noTypes' })
  // A secret link and a paused one exist but are not listed, which is told apart from having no
  // links.
  expect(landingShareState([secret, paused])).toEqual({ kind: 'noneListed' })
  expect(landingShareState([secret, listed])).toEqual({ kind: 'single', name: 'Call' })
  // The paused link is left out, so three links give a count of 2.
  expect(landingShareState([listed, paused, listed])).toEqual({ kind: 'multiple', count: 2 })
})
