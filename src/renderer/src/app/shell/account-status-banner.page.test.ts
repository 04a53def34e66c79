/*
 * Mounts the banner under a small parent that provides its status, then changes that status in
 * place to follow one repair from the offer to the recovery.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { h, shallowReactive } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import { type AccountStatus, provideAccountStatus } from './account-status.ts'
import AccountStatusBanner from './account-status-banner.vue'

test('a banner shows that an account needs attention until it works again', async () => {
  const asked: string[] = []
  const status = shallowReactive({
    visible: true,
    title: 'Sign in again',
    message: 'ada@example.com no longer lets Vedovud read your mail.',
    primaryLabel: 'Reconnect',
    primaryIcon: 'refresh',
    primaryBusy: false,
    showSettingsAction: true,
    onPrimary: () => asked.push('reconnect'),
    onSettings: () => asked.push('settings'),
  })
  showComponent({
    // The status has to be provided in the setup of a parent, because a component injects only
    // what its ancestors provide.
    setup() {
      provideAccountStatus(status as AccountStatus)
      return () => h(AccountStatusBanner)
    },
  })
  await page.getByRole('button', { name: 'Settings' }).click()
  await page.getByRole('button', { name: 'Reconnect' }).click()
  expect(asked).toEqual(['settings', 'reconnect'])
  // With the settings button gone, the role alone finds a single button, the primary one, which is
  // disabled while busy.
  Object.assign(status, { primaryBusy: true, showSettingsAction: false })
  await expect.element(page.getByRole('button')).toBeDisabled()
  status.visible = false
  await expect.element(page.getByRole('heading')).not.toBeInTheDocument()
})
