import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { Account } from '#shared/types/account.ts'
import type { EmailOpenResponse } from '#shared/types/email.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { EXAMPLE_ACCOUNT_ID as accountId, exampleEmail } from '#tests/support/page/example-emails.ts'
import { exampleFolder } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import EmailDetailWindowApp from './email-detail-window.vue'

const email = exampleEmail('m1', 0, { subject: 'Plan', textBody: 'Hello' })
const OPENED: IpcResult<EmailOpenResponse> = {
  success: true,
  data: {
    email,
    isThread: false,
    threadMessages: null,
    threadMetadata: null,
    authoritativeRawMembership: false,
  },
}

const openWindow = (
  emailDetailInit: object | null,
  answers: IpcResult<EmailOpenResponse>[] = [],
  accounts: readonly Account[] = [],
) => {
  const [requests, closes] = [recordCalls(), recordCalls()]
  const { push } = openPageBridge(
    {
      mail: {
        openEmail: async () => answers.shift() ?? OPENED,
        getLocalThreadMembers: async () => ({ success: true, data: [email] }),
        listAccounts: async () =>
          accounts.length > 0
            ? { success: true, data: accounts }
            : { success: false, error: { message: 'offline' } },
        requestComposeInMainWindow: requests.answer,
        closeEmailDetailWindow: closes.answer,
      },
    },
    { emailDetailInit } as object,
  )
  showComponent(EmailDetailWindowApp)
  return { push, requests: requests.calls, closes: closes.calls }
}

test('a window that was told no message says so', async () => {
  openWindow(null)
  await expect.element(page.getByText('does not know which message', { exact: false })).toBeVisible()
})

test('a failed message is loaded again, answered by the main window, and takes its window along', async () => {
  const init = { accountId, emailId: 'm1', threadId: null, folderId: 'INBOX' }
  const { push, requests, closes } = openWindow(init, [{ success: false, error: { message: 'offline' } }])
  await expect.element(page.getByText('This message could not be loaded.')).toBeVisible()
  expect(document.title).toBe('Vedovud')
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(() => document.title).toBe('Plan')

  await page.getByRole('button', { name: 'Reply to all' }).click()
  const reply = { kind: 'replyToEmail', mode: 'replyAll', emailId: 'm1', accountId }
  expect(requests).toEqual([[reply]])
  push('mail', 'onEmailUnmappedFromFolder', { accountId, emailId: 'm1', folderId: 'Label_1' })
  push('mail', 'onEmailRemoved', { accountId, emailId: 'm2' })
  expect(closes).toEqual([])
  push('mail', 'onEmailUnmappedFromFolder', { accountId, emailId: 'm1', folderId: 'INBOX' })
  await expect.poll(() => closes).toHaveLength(1)
})

test('the main window shows the other folders of the message', async () => {
  const init = { accountId, emailId: 'm1', threadId: null, folderId: 'INBOX' }
  const filed = { ...email, folders: ['INBOX', 'Harbour'] }
  const opened = OPENED.success ? { ...OPENED, data: { ...OPENED.data, email: filed } } : OPENED
  const folders = { primary: [exampleFolder('INBOX'), exampleFolder('Harbour')], more: [] }
  const { requests } = openWindow(init, [opened], [{ id: accountId, folders } as unknown as Account])
  await page.getByTestId('mail-detail-folder-chip').click()
  expect(requests).toEqual([[{ kind: 'openEmail', emailId: 'm1', accountId, folderId: 'Harbour' }]])
})
