/*
 * Checks how addresses are grouped and which modes they offer, then runs the notification settings
 * against stores whose calls to the main process a test can count, hold or answer itself. The
 * tests of the settings begin with `openSettings` and open tabs from it. Later state is often
 * polled, because a save starts a new read without waiting for it.
 */
import { expect, test } from 'vitest'
import { effectScope } from 'vue'
import { useInternalUser } from '#renderer/core/internal-user.ts'
import type { Account } from '#shared/types/account.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { groupMailboxes, listModes } from './notification-options.ts'
import { useNotificationSettings } from './notification-state.ts'

const REFUSED = { success: false, error: { message: 'refused' } }
const NOT_SAVED = 'The notification settings were not saved. Try again.'

/**
 * Enhanced notifications cannot be switched on before `dogfoodLoaded`. `start` returns with the
 * first reads still under way; `open` waits for them, so it suits only tests where they succeed.
 */
const openSettings = async () => {
  const main = openStores(await openQuietMailbox(0))
  const internalUser = useInternalUser()
  await expect.poll(() => internalUser.dogfoodLoaded).toBe(true)
  const start = () => {
    const tab = effectScope()
    afterUse(() => tab.stop())
    const settings = tab.run(() => useNotificationSettings(() => false))
    if (!settings) throw new Error('The tab is closed')
    return { ...settings, close: () => tab.stop() }
  }
  const open = async () => {
    const tab = start()
    // The switch needs the settings and the modes need the legacy mode, so this turns false only
    // once both are read.
    await expect.poll(() => tab.isSwitchDisabled.value || tab.areModesDisabled.value).toBe(false)
    await expect.poll(() => tab.mailboxes.value.length).toBe(3)
    return tab
  }
  return { main, internalUser, start, open }
}

test('an address offers the modes that its providers can distinguish', () => {
  const account = (id: string, platform: string, email: string) =>
    ({ id, platform, email, name: id }) as Account
  const [ada, office, ...others] = groupMailboxes([
    account('a', 'gmail', 'Ada@x.test'),
    account('b', 'azure', 'office@x.test'),
    account('c', 'imap', ' ada@X.test'),
  ])
  expect([ada?.id, ada?.email, ada?.label, others]).toEqual(['a', 'ada@x.test', 'Ada@x.test', []])
  const common = ['all', 'vedovud_needs_you', 'vedovud_important', 'none']
  const ofGmail = ['all', 'primary_only', 'high_priority_only', ...common.slice(1)]
  expect(listModes(new Set(['gmail']))).toEqual(ofGmail)
  // Two providers share this address, so neither adds modes of its own.
  expect(listModes(ada?.providers ?? new Set())).toEqual(common)
  expect(listModes(office?.providers ?? new Set())).toEqual(['all', 'focused_only', ...common.slice(1)])
  expect(listModes(new Set(['gmail']), 'primary')).toEqual([...ofGmail, 'primary'])
})

test('one choice applies to all accounts until the user sets a mode for each', async () => {
  const { main, internalUser, open } = await openSettings()
  const { save, setEnhancedEnabled, ...tab } = await open()
  await save('none')
  // Without enhanced notifications `storeOf` returns nothing for this mode, nor for a single
  // mailbox, and the switch stays off while `isDogfood` is false. Only the first save reaches the
  // main process.
  await save('vedovud_needs_you')
  await save('all', tab.mailboxes.value[0]?.id)
  await setEnhancedEnabled(true)
  expect([tab.legacyMode.value, main.callsOf('setLegacyNotificationMode')]).toEqual(['none', ['none']])
  expect([tab.isEnhanced.value, tab.isEnhancedOffered.value]).toEqual([false, false])

  internalUser.isDogfood = true
  await setEnhancedEnabled(true)
  await save('vedovud_needs_you')
  const [first] = tab.mailboxes.value
  if (!first) throw new Error('There is no mailbox')
  await save('none', first.id)
  expect(tab.settings.value).toMatchObject({
    default_mode: 'vedovud_needs_you',
    accounts: { [first.email]: { mode: 'none' } },
    device_override: true,
  })
  await save('default', first.id)
  expect(tab.settings.value?.accounts).toEqual({})
  await tab.resetDeviceSettings()
  expect(tab.settings.value).toMatchObject({ default_mode: 'all', device_override: false })

  internalUser.isDogfood = false
  // Held before the switch goes off, because the write starts this read as it ends. The write also
  // clears the legacy mode, so the modes stay disabled until the read answers `none`, saved at the
  // start.
  const legacyRead = main.holdNext('getLegacyNotificationMode')
  await setEnhancedEnabled(false)
  expect([tab.isEnhancedOffered.value, tab.areModesDisabled.value]).toEqual([false, true])
  legacyRead.release()
  await expect.poll(() => tab.legacyMode.value).toBe('none')
  expect(main.toastTexts()).toEqual([])
})

test('a change from another device during a failed save is shown', async () => {
  const { main, internalUser, open } = await openSettings()
  internalUser.isDogfood = true
  const tab = await open()
  await tab.setEnhancedEnabled(true)
  const stored = { ...tab.settings.value, default_mode: 'vedovud_important' }
  // The push arrives while `isSaving` is true, so the listener does not read the settings. The
  // read that follows the failed write finds the new mode, and leaves `errorKey` alone.
  main.intercept('setNotificationMode', () => {
    main.intercept('getNotificationSettings', () => ({ success: true, data: stored }))
    main.push('onAccountsUpdated', { reason: 'notification_scope' })
    return REFUSED
  })
  await tab.save('none')
  await expect.poll(() => tab.settings.value?.default_mode).toBe('vedovud_important')
  expect([main.toastTexts(), tab.errorKey.value]).toEqual([[NOT_SAVED], 'settings.notifications.saveFailed'])
})

test('a failure is reported only while the settings are open', async () => {
  const { main, start, open } = await openSettings()
  const tab = await open()
  main.intercept('setLegacyNotificationMode', () => REFUSED)
  const readAgain = Promise.withResolvers<void>()
  main.intercept('getLegacyNotificationMode', () => {
    readAgain.resolve()
    return REFUSED
  })
  await tab.save('none')
  await readAgain.promise
  // Gives a second toast time to appear: the read after a failed save must stay quiet.
  await new Promise(resolve => setTimeout(resolve, 50))
  expect([main.toastTexts(), tab.errorKey.value, tab.legacyMode.value]).toEqual([
    [NOT_SAVED],
    'settings.notifications.saveFailed',
    'all',
  ])
  // Not awaited, so that the tab closes while the write is still under way.
  const saving = tab.save('none')
  tab.close()
  await saving
  expect(main.toastTexts()).toHaveLength(1)

  // `open` would wait in vain, as the legacy mode cannot be read. This first read is not quiet, so
  // its failure adds the second toast.
  const unread = start()
  await expect.poll(() => unread.errorKey.value).toBe('settings.notifications.loadFailed')
  expect([main.toastTexts().length, unread.areModesDisabled.value]).toEqual([2, true])
})
