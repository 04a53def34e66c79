import { expect, test } from 'vitest'
import { placeHandlers } from '#main/app/bridge/calendar/place-handlers.ts'
import { createPublicServices } from '#main/calendar/public-services.ts'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { isMappableLocation, resolveLocationText } from './place-lookup.ts'

const PLACES = 'GET /places'

test('a location is looked up once for all cards of a user, unless the lookup failed', async () => {
  const world = await openQuietMailbox(1)
  const { faults, requests, variables } = world.backend
  const { signOut } = openStores({
    ...world,
    calendarHandlers: placeHandlers(createPublicServices(variables)),
  })
  const countSearches = () => requests.to(PLACES).length

  const found = await Promise.all([' Bergen ', 'bergen'].map(resolveLocationText))
  expect(found).toMatchObject([{ name: 'Bergen', countryCode: 'NO' }, { name: 'Bergen' }])
  expect(await resolveLocationText('Lock keeper’s house')).toBeNull()
  expect(await resolveLocationText('Lock keeper’s house')).toBeNull()
  expect(countSearches()).toBe(2)

  faults.plan(PLACES, { answer: { status: 500 } })
  expect(await resolveLocationText('Oslo')).toBeNull()
  expect(await resolveLocationText('Oslo')).toMatchObject({ name: 'Oslo' })
  expect(countSearches()).toBe(4)

  for (let room = 1; room <= 32; room += 1) await resolveLocationText(`Room ${room}`)
  await resolveLocationText('Room 1')
  await resolveLocationText('Bergen')
  expect(countSearches()).toBe(4 + 32 + 1)

  signOut()
  await resolveLocationText('Bergen')
  expect(countSearches()).toBe(4 + 32 + 2)
})

test.each([
  ['Quay 4, under the crane', true],
  ['東京駅', true],
  ['Tea room @ Mill Lane', true],
  ['', false],
  ['B', false],
  ['https://calls.example/garden', false],
  ['Call www.calls.example', false],
  ['zoom.us/j/123456789', false],
  ['ada@example.com', false],
  ['+44 20 7946 0000', false],
])('whether "%s" can be a place: %s', (text, isPlace) => {
  expect(isMappableLocation(text)).toBe(isPlace)
})
