import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { EXAMPLE_ACCOUNT_ID, exampleEmail } from '#tests/support/page/example-emails.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import EmailDetailWindow from './email-detail-window.vue'

test('the window of a message that has gone stays until the user is done with forwarding it', async () => {
  const dialog = page.getByRole('dialog', { name: 'Forward to Dezarud' })
  const closings: string[] = []
  const { push } = openPageBridge(
    {
      mail: {
        openEmail: async () => ({
          success: true,
          data: {
            email: exampleEmail('m1', 0),
            isThread: false,
            threadMessages: null,
            threadMetadata: null,
            authoritativeRawMembership: true,
          },
        }),
        closeEmailDetailWindow: async () => {
          closings.push(dialog.query() ? 'while forwarding' : 'afterwards')
          return { success: true, data: true }
        },
      },
    },
    { emailDetailInit: { emailId: 'm1', accountId: EXAMPLE_ACCOUNT_ID, threadId: null, folderId: null } },
  )
  showComponent(EmailDetailWindow)
  await page.getByRole('button', { name: 'Forward', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Forward to Dezarud' }).click()
  await expect.element(dialog).toBeVisible()
  push('mail', 'onEmailRemoved', { emailId: 'm1', accountId: EXAMPLE_ACCOUNT_ID })
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => closings).toEqual(['afterwards'])
})
