/*
 * Shows the window of a single message against a fake main process and checks what it asks of that
 * process. The first two tests remove the message while a dialog is open and expect the window to
 * close only after the dialog. The other two check that writing a message is handed to the main
 * window with the right address and account. Expectations poll, because the requests leave the
 * window asynchronously.
 */
import { expect, test } from 'vitest'
import { type Locator, page, userEvent } from 'vitest/browser'
import { type ComponentPublicInstance, h, type Plugin } from 'vue'
import { MAIL_TODO_PORT_KEY, type MailTodoPort } from '#renderer/core/ports/reader-ports.ts'
import { createShellIntentBus, SHELL_INTENT_BUS_KEY } from '#renderer/core/ports/shell-intents.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { EXAMPLE_ACCOUNT_ID, exampleEmail } from '#tests/support/page/example-emails.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import EmailDetailWindow from './email-detail-window.vue'

/** `closings` has an entry for each time the window tried to close: whether the dialog was still open. */
const openWindow = (dialog: Locator, ...plugins: Plugin[]) => {
  // The dialog is looked up at the moment of the call, so an entry tells the order of the two
  // closings and not only that both happened.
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
          // `query` returns null instead of throwing when the element is gone, which is the
          // expected case here.
          closings.push(dialog.query() ? 'while it was open' : 'afterwards')
          return { success: true, data: true }
        },
      },
    },
    { emailDetailInit: { emailId: 'm1', accountId: EXAMPLE_ACCOUNT_ID, threadId: null, folderId: null } },
  )
  showComponent(EmailDetailWindow, {}, ...plugins)
  return { push, closings }
}

test('the window of a message that was deleted stays open while the user forwards it', async () => {
  const dialog = page.getByRole('dialog', { name: 'Forward to Dezarud' })
  const { push, closings } = openWindow(dialog)
  await page.getByRole('button', { name: 'Forward', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Forward to Dezarud' }).click()
  // The removal must arrive while the dialog is open. Pushed earlier, it would find nothing that
  // keeps the window open.
  await expect.element(dialog).toBeVisible()
  push('mail', 'onEmailRemoved', { emailId: 'm1', accountId: EXAMPLE_ACCOUNT_ID })
  await userEvent.keyboard('{Escape}')
  // The whole list is compared, so a close attempt during the dialog or a second one afterwards
  // fails the test as well.
  await expect.poll(() => closings).toEqual(['afterwards'])
})

test('it also stays open while the user adds its meeting', async () => {
  const done = page.getByRole('button', { name: 'Done' })
  const port: MailTodoPort = {
    findScheduleSuggestion: () => ({ todo: { id: 'todo' }, scheduleCalendar: {} }),
    ensureTodosLoaded() {},
    quickActionModal: {
      render: (modal: ComponentPublicInstance) =>
        h('button', { onClick: () => modal.$emit('close') }, 'Done'),
    },
  }
  // The button "Done" plays the part of the dialog, since it exists exactly as long as the form
  // does.
  const { push, closings } = openWindow(done, {
    // `provide` returns the app, and `void` drops that value because an install function returns
    // nothing.
    install: app => void app.provide(MAIL_TODO_PORT_KEY, port),
  })
  await page.getByRole('button', { name: 'Add to calendar' }).click()
  await expect.element(done).toBeVisible()
  push('mail', 'onEmailRemoved', { emailId: 'm1', accountId: EXAMPLE_ACCOUNT_ID })
  await done.click()
  await expect.poll(() => closings).toEqual(['afterwards'])
})

test('a message to a guest of a meeting is sent from the account of the meeting', async () => {
  const requests: unknown[] = []
  openPageBridge(
    {
      mail: {
        requestComposeInMainWindow: async request => {
          requests.push(request)
          return { success: true, data: true }
        },
      },
    },
    { emailDetailInit: { emailId: 'm1', accountId: EXAMPLE_ACCOUNT_ID, threadId: null, folderId: null } },
  )
  const intents = createShellIntentBus()
  showComponent(EmailDetailWindow, {}, { install: app => void app.provide(SHELL_INTENT_BUS_KEY, intents) })
  // The account differs from the one the window was opened with, so the request shows that the
  // account of the intent wins.
  const payload = { address: 'ben@x.test', accountId: 'office' }
  intents.post({ kind: 'mail.composeTo', target: 'mail', payload })
  await expect.poll(() => requests).toEqual([{ kind: 'composeTo', ...payload }])
})

test('a mailing list that wants a message for unsubscribing opens it in the main window only when the user says so', async () => {
  const requests: unknown[] = []
  openPageBridge(
    {
      mail: {
        openEmail: async () => ({
          success: true,
          data: {
            email: { ...exampleEmail('m1', 0), unsubscribe: true },
            isThread: false,
            threadMessages: null,
            threadMetadata: null,
            authoritativeRawMembership: true,
          },
        }),
        unsubscribe: async () => ({
          success: true,
          data: { methodUsed: 'open_in_browser', url: 'mailto:leave@list.example' },
        }),
        requestComposeInMainWindow: async request => {
          requests.push(request)
          return { success: true, data: true }
        },
      },
    },
    { emailDetailInit: { emailId: 'm1', accountId: EXAMPLE_ACCOUNT_ID, threadId: null, folderId: null } },
  )
  showComponent(EmailDetailWindow)
  await page.getByRole('button', { name: 'Unsubscribe' }).click()
  const { toasts } = useAppToast()
  await expect.poll(() => toasts.value[0]?.text).toContain('send a message')
  // Checked once the toast is there, so the answer has been handled and still nothing was sent to
  // the main window.
  expect(requests).toEqual([])
  // The action of the toast is the user's consent, and only it leads to the request.
  toasts.value[0]?.action?.onClick()
  await expect.poll(() => requests).toMatchObject([{ kind: 'composeTo', address: 'leave@list.example' }])
})
