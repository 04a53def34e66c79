/*
 * Mounts the start page with a bridge that gives 3.14.1 as the version, then waits for the heading
 * and for the text made from that answer.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import StartPage from './start-page.vue'

test('the start page shows the name and the version that the main process gives', async () => {
  openPageBridge({ app: { getVersion: () => '3.14.1' } })
  showComponent(StartPage)
  await expect.element(page.getByRole('heading')).toHaveTextContent('Vedovud')
  await expect.element(page.getByText('Version 3.14.1')).toBeVisible()
})
