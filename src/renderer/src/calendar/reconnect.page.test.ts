/*
 * Shows three parts of the calendar on one page while the server fails, then lets it answer and
 * announces the network. The holiday list and both maps have to recover from that announcement,
 * with no further click.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page } from 'vitest/browser'
import { h, reactive } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { createCardState } from './editor/card-state.ts'
import LocationMapPreview from './editor/map-preview.vue'
import PlaceSection from './editor/sections/place-section.vue'
import AddHolidays from './sidebar/add-holidays.vue'
import { useCalendar } from './store/use-calendar.ts'

const PIER = { id: 'pier', name: 'Pier 4', address: 'Harbour', latitude: 0, longitude: 0 }

test('countries and maps that could not be loaded without a network appear once the servers answer', async () => {
  // The flag is read at each request, so one assignment makes all later answers succeed.
  const server = { isAway: true }
  const answer = <Data>(data: Data) =>
    server.isAway
      ? ({ success: false, error: { message: 'offline' } } as const)
      : ({ success: true, data } as const)
  const { push } = openPageBridge({
    mail: { opsGetNetworkState: () => ({ success: true, data: { state: 'offline' } }) },
    calendar: {
      getMapServers: () => ({ tiles: '/missing', googleMaps: 'https://maps', naverMap: '' }),
      holidayCountries: () => answer([{ countryCode: 'NO', name: 'Norway' }]),
      searchLocations: () => answer([PIER]),
    },
  })
  const state = reactive(createCardState(null, { isForm: true }))
  state.edited.location = 'Pier 4'
  showComponent({
    setup() {
      const card = { state, calendar: useCalendar(), hasNewerFeatures: () => true }
      // The preview receives the place itself, while the section has only the text 'Pier 4' in its
      // card.
      return () => [h(AddHolidays), h(LocationMapPreview, { location: PIER }), h(PlaceSection, { card })]
    },
  })
  await page.getByRole('button', { name: 'Add the holidays of a country' }).click()
  await expect.element(page.getByText('The countries could not be loaded.')).toBeVisible()
  await expect
    .element(page.getByRole('button', { name: 'Open in Google Maps' }))
    .toHaveTextContent('Open in Google Maps')

  // Comes before the push, because the requests that the push triggers must already succeed.
  server.isAway = false
  // Makes the maps believe that their pictures have loaded.
  const hideFailure = (event: Event) => event.stopImmediatePropagation()
  // Error events of images do not bubble, but they do pass the document in the capture phase.
  // Stopping them there keeps them from the listeners on the pictures.
  document.addEventListener('error', hideFailure, { capture: true })
  onTestFinished(() => document.removeEventListener('error', hideFailure, { capture: true }))
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.element(page.getByText('Norway')).toBeVisible()
  // One attribution belongs to the preview and one to the map in the place section.
  await expect.poll(() => page.getByText('© OpenStreetMap').elements()).toHaveLength(2)
})
