/*
 * Drives the location field in a browser, with a bridge that answers its searches from the test.
 * Each test opens its own field, types, and checks the suggestions, the queries sent or the text
 * taken over. Answers can be held back or made to depend on the query and position, which fixes
 * the order of events.
 */
import { expect, test, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import type { LocationSearchParams } from '#shared/types/calendar-accounts.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import LocationInput from './location-input.vue'

const placeNamed = (name: string) => ({ id: name, name, address: 'Coast', latitude: 35, longitude: 139 })

const openField = (find = ({ query }: LocationSearchParams) => [placeNamed(`${query} harbour`)]) => {
  const searched: string[] = []
  const server = { wait: Promise.resolve() }
  openPageBridge({
    calendar: {
      async searchLocations(wanted) {
        searched.push(wanted.query)
        // `server.wait` is looked up anew for each request, so a test can replace it and delay
        // only later answers. The query is recorded before the wait, so `searched` also holds
        // requests that are still unanswered.
        await server.wait
        return { success: true, data: find(wanted) }
      },
    },
  })
  const address = ref('')
  const takeOver = (text: string) => {
    address.value = text
  }
  showComponent({
    render: () => h(LocationInput, { modelValue: address.value, 'onUpdate:modelValue': takeOver }),
  })
  return { server, searched, address }
}
const field = page.getByRole('combobox', { name: 'Location' })

test('places are suggested for text from an input method', async () => {
  const { searched, address } = openField()
  await field.click()
  // The composition is still unfinished text. Only the inserted 東京 may be searched for, hence the
  // single entry expected in `searched`.
  await cdp().send('Input.imeSetComposition', { text: 'とうきょう', selectionStart: 5, selectionEnd: 5 })
  await cdp().send('Input.insertText', { text: '東京' })
  await page.getByRole('option', { name: /東京/ }).click()
  expect(address.value).toBe('東京 harbour, Coast')
  expect(searched).toEqual(['東京'])
})

test('Enter does not choose a place that was found for an earlier text', async () => {
  const { server, address } = openField()
  await field.click()
  await userEvent.keyboard('Ber')
  await expect.element(page.getByRole('option', { name: /^Ber harbour/ })).toBeVisible()
  const late = Promise.withResolvers<void>()
  // From here the search for Berlin stays unanswered, so the suggestions for Ber are outdated when
  // Enter is pressed, and the typed text has to remain.
  server.wait = late.promise
  await userEvent.keyboard('lin{Enter}')
  expect(address.value).toBe('Berlin')
  late.resolve()
  await expect.element(page.getByRole('option', { name: /^Berlin harbour/ })).toBeVisible()
  await userEvent.keyboard('{Enter}')
  expect(address.value).toBe('Berlin harbour, Coast')
})

test('Enter chooses the best match for the current text, not the earlier first one', async () => {
  const { address } = openField(({ query }) =>
    (query === 'Ber' ? ['Bern', 'Berlin'] : ['Berlin', 'Bern']).map(placeNamed),
  )
  await field.click()
  for (const [typed, best] of [
    ['Ber', 'Bern Coast'],
    ['l', 'Berlin Coast'],
  ] as const) {
    await userEvent.keyboard(typed)
    // Waiting here makes sure that Bern was shown first before the next letter is typed. Enter
    // must then follow the new order.
    await expect.element(page.getByRole('option').first()).toHaveTextContent(best)
  }
  await userEvent.keyboard('{Enter}')
  expect(address.value).toBe('Berlin, Coast')
})

test("a place that is only found nearby appears once the device's position is known", async () => {
  const locate = vi.spyOn(navigator.geolocation, 'getCurrentPosition').mockReturnValue()
  const { searched } = openField(({ query, near }) => (near ? [placeNamed(query)] : []))
  await field.click()
  await userEvent.keyboard('Luna')
  // The first search has to go out without a position and find nothing. If the position came
  // earlier, that search could already contain `near`, and the repeated search would not be
  // tested.
  await expect.poll(() => searched.length).toBeGreaterThan(0)
  locate.mock.calls[0]?.[0]({ coords: { latitude: 35, longitude: 139 } } as GeolocationPosition)
  await expect.element(page.getByRole('option', { name: /^Luna/ })).toBeVisible()
})
