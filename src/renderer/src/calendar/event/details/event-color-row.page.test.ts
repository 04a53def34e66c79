import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { h } from 'vue'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import EventColorRow from './event-color-row.vue'

test('the colors of an Outlook mailbox come once the servers answer, also while their panel is open', async () => {
  const server = { isOut: true, failures: 0 }
  const { push } = openPageBridge({
    calendar: {
      listOutlookCategories() {
        if (!server.isOut) return { success: true, data: [{ name: 'Site visit', hex: '#ca5010' }] }
        server.failures++
        return { success: false, error: { message: 'No connection' } }
      },
    },
  })
  const event = exampleEvent({ source: 'outlook', accountEmail: 'ada@example.com' })
  showComponent({ render: () => h(EventColorRow, { event, mode: 'writable' }) })
  await page.getByRole('button', { name: 'Change the color' }).click()
  await expect.poll(() => server.failures).toBe(1)
  push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
  // Everything that follows from the failure is done by then.
  await new Promise(resolve => setTimeout(resolve))
  server.isOut = false
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.element(page.getByRole('option', { name: 'Site visit' })).toBeVisible()
})
