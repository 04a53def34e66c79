/*
 * Mounts several settings pages over a bridge whose calls all fail, then announces that the
 * network is back and expects the same calls a second time. The set `asked` links the two rounds:
 * the failing handlers fill it, the test empties it in between, and the same names must come out
 * of both.
 */
import { expect, test } from 'vitest'
import { h } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import ReferralPage from '../promotions/referral/referral-page.vue'
import { useImapWizardHost } from './imap/wizard-host.ts'
import MailNotificationSettings from './notifications/notifications-tab.vue'
import { useOwnIdentity } from './own-identity.ts'
import SignatureSettings from './signatures/signatures-tab.vue'
import MailTemplateSettings from './templates/templates-tab.vue'

test('a page that was opened without a network loads by itself once the servers answer', async () => {
  const asked = new Set<string>()
  // The name is noted before the failure is returned, so a call counts even though the page gets
  // nothing from it.
  const failing = (name: string) => async () => {
    asked.add(name)
    return { success: false, error: { message: 'offline', code: 'EOFFLINE' } } as const
  }
  const { push } = openPageBridge({
    mail: {
      opsGetNetworkState: () => ({ success: true, data: { state: 'offline' } }) as never,
      listSignatures: failing('signatures'),
      getPromoSignatureSettings: failing('line below them'),
      listMailTemplates: failing('templates'),
      listImapSmtpCatalog: failing('providers'),
      getNotificationSettings: failing('notices'),
    },
    userCenter: {
      // Throws where the others return a failed result. The credits stay null either way, and only
      // while they are null does `useOwnIdentity` read again when the servers answer.
      getCredits() {
        asked.add('credits')
        throw new Error('offline')
      },
    },
    referral: { getOverview: failing('people to invite') },
  })
  showComponent({
    setup() {
      const wizard = useImapWizardHost({
        accounts: { value: [] } as never,
        loadAccounts: async () => {},
        isDialogOpen: () => true,
        closeDialog() {},
        openAgentChat() {},
      })
      wizard.openImapSmtpForm()
      useOwnIdentity().refreshIdentity()
      return () => [
        h(SignatureSettings, { accounts: [] }),
        h(MailTemplateSettings),
        h(MailNotificationSettings),
        h(ReferralPage),
        h('p', wizard.view.value.cardsError ?? ''),
      ]
    },
  })
  const names = [
    'credits',
    'line below them',
    'notices',
    'people to invite',
    'providers',
    'signatures',
    'templates',
  ]
  await expect.poll(() => [...asked].toSorted()).toEqual(names)
  // At least two failures must show before the set is emptied, so that the second round starts
  // from pages that have already failed.
  await expect.poll(() => document.querySelectorAll('[role=alert]').length).toBeGreaterThan(1)
  asked.clear()
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(() => [...asked].toSorted()).toEqual(names)
})
