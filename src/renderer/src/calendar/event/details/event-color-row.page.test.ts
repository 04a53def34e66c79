/*
 * Mounts the colour row of an Outlook event and answers its requests for categories by hand. That
 * lets the test settle the second request before the first, an order that a real network produces
 * only by chance.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { h, nextTick } from 'vue'
import type { OutlookCategory } from '#shared/types/calendar-event.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import EventColorRow from './event-color-row.vue'

test('Outlook categories load again after an outage, and stay when the request from before it fails late', async () => {
  // One entry for each request, in the order of asking, so a test can settle them in another
  // order.
  const asked: PromiseWithResolvers<IpcResult<OutlookCategory[]>>[] = []
  const { push } = openPageBridge({
    calendar: {
      listOutlookCategories() {
        asked.push(Promise.withResolvers())
        return asked.at(-1)?.promise ?? expect.unreachable()
      },
    },
  })
  const event = exampleEvent({ source: 'outlook', accountEmail: 'ada@example.com' })
  showComponent({ render: () => h(EventColorRow, { event, mode: 'writable' }) })
  await page.getByRole('button', { name: 'Change the color' }).click()
  await expect.poll(() => asked.length).toBe(1)
  push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
  // Vue batches its updates, so without this pause going offline and online could pass as no
  // change at all.
  await nextTick()
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(() => asked.length).toBe(2)
  asked[1]?.resolve({ success: true, data: [{ name: 'Site visit', hex: '#ca5010' }] })
  const color = page.getByRole('option', { name: 'Site visit' })
  await expect.element(color).toBeVisible()
  // The request from before the outage fails last; its failure must not replace the list that the
  // newer one delivered.
  asked[0]?.resolve({ success: false, error: { message: 'No connection' } })
  // By now, everything that follows from the failure has happened.
  await new Promise(resolve => setTimeout(resolve))
  expect(color.elements()).toHaveLength(1)
})
