import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import TitleBar from './title-bar.vue'

test('without a system frame the title bar draws window buttons that follow the window', async () => {
  const calls: string[] = []
  const done = (name: string) => () => {
    calls.push(name)
    return { success: true, data: true } as const
  }
  const { push } = openPageBridge(
    {
      window: {
        isMaximized: () => true,
        minimize: done('minimize'),
        toggleMaximize: done('toggleMaximize'),
        close: done('close'),
      },
    },
    { hasSystemFrame: false },
  )
  showComponent(TitleBar)

  await page.getByRole('button', { name: 'Restore' }).click()
  push('window', 'onMaximizeChanged', false)
  await expect.element(page.getByRole('button', { name: 'Maximize' })).toBeVisible()
  await page.getByRole('button', { name: 'Minimize' }).click()
  await page.getByRole('button', { name: 'Close' }).click()
  expect(calls).toEqual(['toggleMaximize', 'minimize', 'close'])
})

test('inside a system frame there are no buttons of our own', async () => {
  openPageBridge({}, { hasSystemFrame: true })
  showComponent(TitleBar)
  await expect.element(page.getByRole('banner')).toBeInTheDocument()
  expect(page.getByRole('button').elements()).toEqual([])
})
