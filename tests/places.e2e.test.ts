/*
 * Calls the calendar functions of the bridge in the window and then inspects the requests that
 * reached the services for places and holidays. The answers show how refusals, repeated questions
 * and odd country codes are handled. The recorded paths and headers show how much of that left the
 * application, and that nothing about the signed-in user went along.
 */
import { expect, test } from 'vitest'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { startApp } from './support/app/start-app.ts'
import { createUserBrowser } from './support/desktop/user-desktop.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const PLACES = 'GET /places'
const HOLIDAYS = 'GET /holidays/PublicHolidays/{year}/{country}'

test('a window gets places and holidays from services that do not learn who the user is', async () => {
  const browser = createUserBrowser()
  const app = await startApp({ environment: browser.environment, sample: { messagesPerMailbox: 1 } })
  const { faults, requests } = app.backend
  await app.page().getByRole('button', { name: 'Sign in', exact: true }).click()
  await browser.signIn(app, 'Mara Ellison')
  await app.page().getByRole('button', { name: 'Calendar', exact: true }).waitFor()

  // Only the first search meets the 429. The same search straight afterwards must succeed, so a
  // refusal may not be remembered as the answer.
  faults.plan(PLACES, { answer: { status: 429 } })
  const year = new Date().getFullYear()
  // The year goes in as an argument, because a function that runs in the page cannot see variables
  // of the test.
  const answers = await app.page().evaluate(async thisYear => {
    const { calendar } = vedovudBridge
    const holidaysOf = (countryCode: string) => calendar.publicHolidays({ countryCode, years: [thisYear] })
    const refused = await calendar.searchLocations({ query: 'Bergen' })
    const found = await calendar.searchLocations({ query: 'Bergen' })
    // Both spellings must give equal answers. As the requests below contain a single one for DE,
    // the second call is answered without asking the service.
    const weeks = [await holidaysOf('de'), await holidaysOf('DE')]
    // Neither code consists of two letters, and the second would change the path of the request.
    // Both are refused before anything is sent.
    return { refused, found, weeks, strange: [await holidaysOf('USA'), await holidaysOf('../x')] }
  }, year)

  expect(answers.refused).toMatchObject({ error: { message: 'location search failed:429' } })
  expect(answers.found).toMatchObject({ success: true, data: { 0: { name: 'Bergen', countryCode: 'NO' } } })
  expect(answers.weeks[0]).toEqual(answers.weeks[1])
  expect(answers.weeks[0]).toMatchObject({
    data: { countryCode: 'DE', holidays: { 0: { name: 'New Year’s Day' } } },
  })
  const refusal = { error: { message: 'publicHolidays: invalid country code' } }
  expect(answers.strange).toMatchObject([refusal, refusal])

  const asked = [...requests.to(PLACES), ...requests.to(HOLIDAYS)]
  // The list is grouped by service, not by time: two searches, then one request that covers all
  // four calls for holidays.
  expect(asked.map(({ path }) => path)).toEqual(['/places', '/places', `/holidays/PublicHolidays/${year}/DE`])
  const [place, , holidays] = asked.map(({ headers }) => headers)
  expect(place?.['user-agent']).toBe('Vedovud/1.0 (calendar location search)')
  expect(holidays?.accept).toBe('application/json')
  // Collects header names that could identify the user or the application's own protocol. Node
  // gives incoming names in lower case, so the pattern needs no capitals.
  const ours = asked
    .flatMap(({ headers }) => Object.keys(headers))
    .filter(name => /^(vx-|x-|cookie)/.test(name))
  expect(ours).toEqual([])
})
