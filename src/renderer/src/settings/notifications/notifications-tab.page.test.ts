/*
 * Shows the notifications tab in a browser page over a bridge that answers for the mail calls. In
 * the longer test the answers come from variables that it changes as it goes; the page learns of a
 * change only when a pushed event makes it read again.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { CloudNotificationSettings } from '#shared/types/notifications.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import MailNotificationSettings from './notifications-tab.vue'

/**
 * The list of a mailbox is named by its address, the general one `New mail`.
 */
const list = (name: string) => page.getByRole('combobox', { name })

test('each list shows the stored mode, and can be changed only if the server stores modes for each device', async () => {
  let settings: CloudNotificationSettings = {
    device_settings_supported: true,
    enhanced_notifications_enabled: true,
    default_mode: 'vedovud_important',
    accounts: { 'gmail@mail.test': { mode: 'primary' } },
  }
  const answer = <Data>(data: Data) => ({ success: true, data }) as const
  let isDown = false
  const refusal = { success: false, error: { message: 'offline' } } as const
  const { push } = openPageBridge({
    mail: {
      getNotificationSettings: () => (isDown ? refusal : answer(settings)),
      getLegacyNotificationMode: () => answer('all'),
      listNotificationAccounts: () => answer([exampleAccount('gmail', []), exampleAccount('outlook', [])]),
      // `As set above` arrives here as a null mode, which leaves no account with a mode of its
      // own.
      setAccountNotificationMode(accountId, mode) {
        settings = { ...settings, accounts: mode ? { [accountId]: { mode } } : {} }
        return answer(settings)
      },
    },
  })
  showComponent(MailNotificationSettings)
  await expect.element(list('New mail')).toHaveValue('vedovud_important')
  await expect.element(list('outlook@mail.test')).toHaveValue('default')
  // `primary` is not among the modes offered for Gmail. `listModes` appends it because it is the
  // current one, so the list can still show it.
  await expect.element(list('gmail@mail.test')).toHaveDisplayValue('Primary only')
  await userEvent.selectOptions(list('gmail@mail.test'), 'As set above')
  await expect.element(list('gmail@mail.test')).toHaveValue('default')

  // Without this flag `areModesDisabled` is true, even though enhanced notifications stay on.
  const { device_settings_supported: _, ...older } = settings
  settings = older
  push('mail', 'onAccountsUpdated', { reason: 'notification_scope' })
  await expect.element(page.getByText(/cannot be changed here/)).toBeVisible()
  await expect.element(list('New mail')).toBeDisabled()

  isDown = true
  push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
  push('mail', 'onAccountsUpdated', { reason: 'notification_scope' })
  await expect.element(page.getByRole('alert')).toBeVisible()
  isDown = false
  // Changed before the `online` event, with no push about accounts. The failed read was noted in
  // `missed`, so the return of the network alone must bring `none` into the list.
  settings = { ...settings, device_settings_supported: true, default_mode: 'none' }
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.element(list('New mail')).toHaveValue('none')
})

test('the first list has the focus after a return to the defaults of all devices', async () => {
  const defaults = { device_settings_supported: true, default_mode: 'all', accounts: {} } as const
  const settings = { ...defaults, enhanced_notifications_enabled: true }
  openPageBridge({
    mail: {
      // The stored settings have `device_override` set, while the answer to the reset comes
      // without it.
      getNotificationSettings: () => ({ success: true, data: { ...settings, device_override: true } }),
      getLegacyNotificationMode: () => ({ success: true, data: 'all' }),
      listNotificationAccounts: () => ({ success: true, data: [] }),
      resetDeviceNotificationSettings: () => ({ success: true, data: settings }),
    },
  })
  showComponent(MailNotificationSettings)
  await page.getByRole('button').click()
  await expect.element(list('New mail')).toHaveFocus()
})
