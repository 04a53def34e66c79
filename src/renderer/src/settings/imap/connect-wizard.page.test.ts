/*
 * Shows the wizard in a browser page with a stubbed catalog, and sends it the two clicks of a
 * double click one by one. The preparations take the place of the provider list after the first
 * click, so the second can land on a checkbox that the user never aimed at.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { h } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import HostedWizard from './hosted-wizard.vue'
import { useImapWizardHost } from './wizard-host.ts'

/**
 * The detail of a click event is its number in a quick series: 2 marks the second click of a
 * double click.
 */
const click = (control: Element, detail: number) =>
  control.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail }))

test('the second click of a double click on a provider confirms none of the preparations below it', async () => {
  openPageBridge({
    mail: {
      listImapSmtpCatalog: () => ({
        success: true,
        data: { presets: [], agentHandoff: false, agentHandoffFree: false },
      }),
    },
  })
  showComponent({
    setup() {
      const host = useImapWizardHost({
        accounts: { value: [] } as never,
        loadAccounts: async () => {},
        isDialogOpen: () => true,
        closeDialog() {},
        openAgentChat() {},
      })
      host.openImapSmtpForm()
      return () => h(HostedWizard, { host })
    },
  })
  const provider = page.getByRole('button', { name: /own server settings/ })
  await expect.element(provider).toBeVisible()
  click(provider.element(), 1)
  const preparation = page.getByRole('checkbox').first()
  await expect.element(preparation).toBeVisible()
  click(preparation.element(), 2)
  await expect.element(preparation).not.toBeChecked()
  // A separate click must still tick the box; otherwise a checkbox that ignores everything would
  // pass.
  click(preparation.element(), 1)
  await expect.element(preparation).toBeChecked()
})
