/*
 * Mounts the whole shell in a browser page, over a bridge that the test answers itself, and
 * follows the offer for a further mailbox from its appearance to the settings dialog. The settings
 * screen is a small component that prints its props, which lets the test read exactly what the
 * shell hands over.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page } from 'vitest/browser'
import { defineComponent, h } from 'vue'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import type { Account } from '#shared/types/account.ts'
import type { ImapSmtpPreset } from '#shared/types/imap-setup.ts'
import type { PublicSession } from '#shared/types/session.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import MainShell from '../main-shell.vue'
import type { Screens } from '../screens.ts'

const ACCOUNT = { id: 'gmail-ada@mail.test', platform: 'gmail', email: 'ada@mail.test', isConnected: true }
const PRESET = { profile: 'icloud', displayName: 'iCloud Mail', credentialKind: 'app_password' }

/** Shows the props that it gets. */
const Settings = defineComponent({
  props: ['open', 'activeTab', 'openImapSmtpProfileOnOpen', 'imapAwarenessCard'],
  setup: props => () => props.open && h('pre', { role: 'dialog' }, JSON.stringify(props)),
})

test('the offer to connect an account is counted once, and its button opens the form for that account', async () => {
  const shown = recordCalls<[string]>()
  openPageBridge({
    auth: {
      getSession: () => ({ dorovId: 'ada', userName: 'Ada', email: 'ada@icloud.com' }) as PublicSession,
    },
    mail: {
      listAccounts: () => ({ success: true, data: [ACCOUNT as Account] }),
      listImapSmtpPresets: () => ({ success: true, data: [PRESET as ImapSmtpPreset] }),
      getImapAwarenessEntry: () => ({ success: true, data: null }),
      // Notes every report before answering, so a second count of the same offer would show up in
      // the list.
      recordImapAwarenessShown(profile) {
        shown.answer(profile)
        return { success: true, data: { verdict: 'pending', shownCount: 1, lastShownAt: Date.now() } }
      },
    },
  })
  // The bridge is a property of the global object and would otherwise remain for later tests.
  onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
  showComponent(MainShell, {
    screens: {
      mail: async () => ({ default: { render: () => 'Mail' } }),
      settings: async () => ({ default: Settings }),
    } satisfies Screens,
  })
  const offer = page.getByRole('complementary', { name: 'Connect your iCloud Mail mailbox' })
  await expect.element(offer).toBeVisible()
  await expect.poll(() => shown.calls).toEqual([['icloud']])
  await offer.getByRole('button', { name: 'Connect' }).click()

  const target = { email: 'ada@icloud.com', profile: 'icloud', displayName: 'iCloud Mail' }
  const dialog = page.getByRole('dialog')
  await expect.element(dialog).toBeVisible()
  // Compares the complete props: the same target has to arrive both as the form to open and as the
  // card. The dialog exists only while `open` is true.
  expect(JSON.parse(dialog.element().textContent)).toEqual({
    open: true,
    activeTab: 'accounts',
    openImapSmtpProfileOnOpen: target,
    imapAwarenessCard: target,
  })
  // Checked without polling, since the offer is suppressed as soon as the settings are open.
  expect(offer.elements()).toEqual([])
})
