/*
 * Checks in a browser how the list of persona updates shows its first three entries and folds the
 * rest behind a button. showUpdates opens an empty bridge and then mounts the component with one
 * entry per given time. updates reads the items afresh at each poll, so the same helper serves
 * before and after a click.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import BrainRecentUpdates from './recent-updates.vue'

const DAY_MS = 86_400_000
const daysAgo = (days: number) => new Date(Date.now() - days * DAY_MS).toISOString()

const showUpdates = (times: readonly string[]) => {
  openPageBridge({})
  const entries = times.map((at, index) => ({
    at,
    account: index === 0 ? 'ada@mail.test' : '',
    summaryMd: `Update ${index}`,
    changedDimensions: [],
    addedEvidenceCount: 0,
    agentVersion: null,
  }))
  showComponent(BrainRecentUpdates, { activity: { entries, lastRefreshAt: null, errors: 0 } })
}

const updates = () =>
  page
    .getByRole('listitem')
    .elements()
    .map(({ textContent }) => textContent)

test('the latest updates show first, and the others on request', async () => {
  // The entries keep the order given and are not sorted by time: 3.1 days reads as 3, a text that
  // is no date shows unchanged, and the fourth waits behind the button.
  showUpdates([daysAgo(3.1), 'some day', daysAgo(0), daysAgo(0.1)])
  await expect
    .poll(updates)
    .toEqual(['3 days agoUpdate 0ada@mail.test', 'some dayUpdate 1', 'just nowUpdate 2'])
  await page.getByRole('button', { name: 'Show 1 more' }).click()
  await expect.poll(updates).toHaveLength(4)
  await page.getByRole('button', { name: 'Show fewer' }).click()
  await expect.poll(updates).toHaveLength(3)
})

test('there is no button for more updates when there are none', async () => {
  showUpdates([daysAgo(1), daysAgo(2), daysAgo(3)])
  await expect.poll(updates).toHaveLength(3)
  expect(page.getByRole('button').elements()).toEqual([])
})
