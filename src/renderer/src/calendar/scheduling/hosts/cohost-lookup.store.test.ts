/*
 * Runs the address lookup against the test backend and checks which requests leave and which
 * answers become visible. One request is held back until another address is wanted, so its answer
 * is outdated when it arrives.
 */
import { expect, test } from 'vitest'
import { watch } from 'vue'
import type { Endpoint } from '#local-backend/router.ts'
import { openBookingLinks } from '#tests/support/store/open-booking-links.ts'
import { useCohostLookup } from './cohost-lookup.ts'

const LOOKUP: Endpoint = 'POST /api/ai-calendar/scheduling/hosts/lookup'

test('typing an address sends one request, and a late answer about an earlier address is never shown', async () => {
  const { backend, setUp, addColleague } = await openBookingLinks()
  const lookup = setUp(useCohostLookup)
  const shown: (string | undefined)[] = []
  watch(
    () => lookup.answer,
    answer => shown.push(answer?.address),
    { flush: 'sync' },
  )
  const askedFor = () => backend.requests.to(LOOKUP).map(({ body }) => JSON.parse(String(body)).address)
  const elif = addColleague('Elif')

  // Each call restarts the delay, so only the address with ten letters is asked for.
  for (let letters = 1; letters <= 10; letters++) lookup.request(`${'a'.repeat(letters)}@guest.example`)
  const { promise, resolve } = Promise.withResolvers<void>()
  backend.faults.plan(LOOKUP, { heldUntil: promise })
  await backend.requests.waitFor(LOOKUP)
  lookup.request(elif)
  resolve()
  await expect.poll(() => lookup.answer).toMatchObject({ result: 'same_org', displayName: 'Elif' })
  expect(askedFor()).toEqual([`${'a'.repeat(10)}@guest.example`, elif])
  // The watcher runs synchronously, so even a briefly shown outdated answer would be in this list.
  expect(shown).toEqual([elif])

  lookup.clear()
  expect(lookup.answer).toBeNull()
})
