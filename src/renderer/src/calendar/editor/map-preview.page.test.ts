/*
 * Checks that the preview offers a button for the map page when its pictures fail, and that
 * choosing another place gives the map a new try.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { h, ref } from 'vue'
import type { LocationSuggestion } from '#shared/types/calendar-accounts.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import LocationMapPreview from './map-preview.vue'

const PLACE: LocationSuggestion = {
  id: 'one',
  name: 'Pier 4',
  address: 'Harbour',
  latitude: 0,
  longitude: 0,
}

test('a map whose pictures fail shows a button until another place is chosen', async () => {
  const opens = recordCalls()
  openPageBridge({
    calendar: { getMapServers: () => ({ tiles: '/missing', googleMaps: 'https://maps', naverMap: '' }) },
    shell: { openExternal: opens.answer },
  })
  const place = ref(PLACE)
  showComponent({ render: () => h(LocationMapPreview, { location: place.value }) })
  const open = page.getByRole('button', { name: 'Open in Google Maps' })
  await expect.element(open).toHaveTextContent('Open in Google Maps')
  await open.click()
  expect(opens.calls).toEqual([['https://maps/maps/search/?api=1&query=Pier%204%2C%20Harbour']])

  // Makes the component believe that the pictures have loaded.
  const hideFailure = (event: Event) => event.stopImmediatePropagation()
  // An image's `error` event does not bubble, but it passes the document in the capture phase.
  // Stopping it there keeps it from listeners on the image, although `/missing` still yields no
  // picture. The listener has to be in place before the location changes, or early failures could
  // slip through.
  document.addEventListener('error', hideFailure, { capture: true })
  place.value = { ...PLACE, id: 'two' }
  await expect.element(page.getByText('© OpenStreetMap')).toBeVisible()
  document.removeEventListener('error', hideFailure, { capture: true })
})
