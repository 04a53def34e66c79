/*
 * Runs the place search against a local backend and checks both what leaves the application and
 * what comes back. openSearch starts a backend and points a search service at it, and answerNext
 * plans a reply there before the search that is to receive it. The recorded requests are read
 * after the searches, so that a test can also prove that nothing was sent. The conversion of a
 * single feature is a plain function and is tested without a server.
 */
import { expect, test } from 'vitest'
import { startBackend } from '#tests/support/local-backend.ts'
import { LocationSearchService, locationSuggestionFromPhoton } from './place-search.ts'

const PLACES = 'GET /places'

const openSearch = async () => {
  const { faults, requests, variables } = await startBackend()
  const address = variables.VEDOVUD_PLACE_SEARCH_URL
  const service = new LocationSearchService({ address })
  // A string goes out as it stands, so that a test can answer with text that is not JSON. Other
  // bodies are serialised first.
  const answerNext = (body: unknown, status = 200) =>
    faults.plan(PLACES, { answer: { status, body: typeof body === 'string' ? body : JSON.stringify(body) } })
  return { address, answerNext, faults, requests, service }
}

/**
 * Coordinates are in GeoJSON order, longitude first: the default means longitude 5.3 and latitude
 * 60.4.
 */
const featureOf = (properties: object, coordinates: unknown = [5.3, 60.4]) => ({
  properties,
  geometry: { coordinates },
})

test('the service gets only the text and the position of the device', async () => {
  const { requests, service } = await openSearch()
  const found = await service.search({ query: ' bergen ', near: { latitude: 60.4, longitude: 5.3 } })
  expect(found.length).toBeGreaterThan(2)
  expect(found[0]).toMatchObject({ name: 'Bergen', address: 'Vestland, Norway', countryCode: 'NO' })
  // One unusable coordinate drops both: longitude 5 is fine here, but the second request below has
  // neither lat nor lon.
  await service.search({ query: 'x'.repeat(300), near: { latitude: Number.NaN, longitude: 5 } })
  // One character is left after trimming, which is below the minimum of two, so the list of
  // requests below has two entries and not three.
  expect(await service.search({ query: ' b ' })).toEqual([])

  const asked = requests.to(PLACES)
  expect(asked.map(({ query }) => Object.fromEntries(query))).toEqual([
    { q: 'bergen', limit: '6', lang: 'en', lat: '60.4', lon: '5.3' },
    { q: 'x'.repeat(200), limit: '6', lang: 'en' },
  ])
  const { 'user-agent': userAgent, ...headers } = asked[0]?.headers ?? {}
  expect(userAgent).toBe('Vedovud/1.0 (calendar location search)')
  expect(Object.keys(headers).filter(name => /^(vx-|x-|cookie|authorization)/.test(name))).toEqual([])
})

test.for([
  [
    'a house',
    {
      osm_type: 'W',
      osm_id: 12,
      housenumber: 4,
      street: 'Quay',
      town: 'Bergen',
      county: 'Vestland',
      state: 'Vestland',
      country: 'Norway',
      countrycode: 'no',
    },
    { id: 'W:12', name: 'Quay', address: '4 Quay, Bergen, Vestland, Norway', countryCode: 'NO' },
  ],
  [
    'a city named like its state',
    { name: 'Oslo', city: 'Oslo', state: 'Oslo', country: 'Norway' },
    { id: '5.3,60.4', name: 'Oslo', address: 'Norway' },
  ],
  ['only a name', { name: 'Pier' }, { id: '5.3,60.4', name: 'Pier', address: 'Pier' }],
  ['only a country', { country: 'Norway' }, { id: '5.3,60.4', name: 'Norway', address: 'Norway' }],
] as const)('%s becomes a place', ([, properties, place]) => {
  expect(locationSuggestionFromPhoton(featureOf(properties))).toEqual({
    ...place,
    latitude: 60.4,
    longitude: 5.3,
  })
})

test('places without a position or a name are left out, and so are repeated addresses', async () => {
  const { answerNext, service } = await openSearch()
  const named = { name: 'Pier' }
  // Together with 'Pier' these seven make eight different addresses, so the limit of six cuts off
  // 'f6' and 'g7'.
  const rest = ['a1', 'b2', 'c3', 'd4', 'e5', 'f6', 'g7'].map(name => featureOf({ name }))
  answerNext({
    features: [
      null,
      { properties: named },
      featureOf(named, [5.3]),
      featureOf(named, ['5.3', '60.4']),
      featureOf({ osm_id: 1 }),
      featureOf({ ...named, osm_id: 2 }),
      featureOf({ name: 'PIER', osm_id: 3 }),
      ...rest,
    ],
  })
  const found = await service.search({ query: 'pier' })
  // 'PIER' differs from 'Pier' only in case and counts as a repeat. The first of the two stays.
  expect(found.map(({ name }) => name)).toEqual(['Pier', 'a1', 'b2', 'c3', 'd4', 'e5'])
  // Valid JSON without a list of features means no places. It is not an error.
  answerNext({ message: 'no list' })
  expect(await service.search({ query: 'pier' })).toEqual([])
})

test('a refusal, an unreadable answer and a time-out fail the search, and nothing is sent twice', async () => {
  const { address, answerNext, faults, requests, service } = await openSearch()
  answerNext('slow down', 429)
  await expect(service.search({ query: 'pier' })).rejects.toThrow('location search failed:429')
  answerNext('<html>')
  await expect(service.search({ query: 'pier' })).rejects.toThrow()
  // One request for each of the two failed searches shows that a failure is not retried.
  expect(requests.to(PLACES)).toHaveLength(2)

  // This promise never settles, so only the client's own limit of 50 ms can end the search.
  faults.plan(PLACES, { heldUntil: new Promise(() => {}) })
  const impatient = new LocationSearchService({ address, timeoutMs: 50 })
  await expect(impatient.search({ query: 'pier' })).rejects.toThrow(/timeout/)
})
