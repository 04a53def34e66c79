/*
 * Runs the reader dialog over a plain screen and drives it as the app does: a push opens a
 * message, and the test decides when and how its read ends. This makes overtaken, failed and
 * repeated reads reproducible. The tests then follow focus, Escape and the moments when the
 * message closes while a form opened from it stays. The email store and the modal store are shared
 * with the dialog, so the tests read results and close the message through them.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, type Plugin, Teleport } from 'vue'
import { snapshotContext } from '#renderer/core/keymap/contexts.ts'
import { MAIL_TODO_PORT_KEY, type MailTodoPort } from '#renderer/core/ports/reader-ports.ts'
import type { EmailAttachment, EmailOpenResponse, EmailRow } from '#shared/types/email.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { EXAMPLE_ACCOUNT_ID as accountId, exampleEmail } from '#tests/support/page/example-emails.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import EmailReaderModal from './email-reader-modal.vue'
import { useEmailStore } from './store/email/email-store.ts'
import { useEmailReaderModalStore } from './store/reader-modal.ts'

const PLAN: EmailAttachment = {
  id: 'plan',
  filename: 'plan.pdf',
  mimeType: 'application/pdf',
  size: 2048,
  contentId: null,
  isInlineFromApi: false,
}

/**
 * The body holds one link with a fixed id, so a test can focus or click something inside the
 * frame. `fields` come last and can replace the body.
 */
const opened = (id: string, fields: Partial<EmailRow> = {}): IpcResult<EmailOpenResponse> => ({
  success: true,
  data: {
    email: exampleEmail(id, 0, { htmlBody: '<a id="link" href="https://example.com/">Link</a>', ...fields }),
    isThread: false,
    threadMessages: null,
    threadMetadata: null,
    authoritativeRawMembership: false,
  },
})

/** Opens the dialog over a screen with one focused button. `answer` ends the read of a message. */
const openScreen = async (...plugins: Plugin[]) => {
  // Reads that wait for an answer, by message id. A new read of the same message replaces the
  // former entry.
  const reads = new Map<string, PromiseWithResolvers<IpcResult<EmailOpenResponse>>>()
  const readMarks = recordCalls()
  const { push } = openPageBridge({
    mail: {
      openEmail: ({ emailId }) => {
        const read = Promise.withResolvers<IpcResult<EmailOpenResponse>>()
        reads.set(emailId, read)
        return read.promise
      },
      markRead: readMarks.answer,
    },
  })
  showComponent(() => [h('button', 'Below'), h(EmailReaderModal)], {}, ...plugins)
  const below = page.getByRole('button', { name: 'Below' })
  await below.click()
  // Waits until the dialog has really asked for the message, because an answer given before that
  // would reach no read.
  const request = async (emailId: string) => {
    push('app', 'onOpenEmailModal', { accountId, emailId })
    await expect.poll(() => reads.has(emailId)).toBe(true)
  }
  // Ends the waiting read and forgets it, so that a later `request` for the same id waits for a
  // new read. Without a waiting read it does nothing.
  const answer = (emailId: string, result = opened(emailId)) => {
    reads.get(emailId)?.resolve(result)
    reads.delete(emailId)
  }
  return { push, below, request, answer, marked: readMarks.calls, emails: useEmailStore() }
}

const modal = page.getByRole('dialog')
const button = (name: string) => modal.getByRole('button', { name, exact: true })
/**
 * The surface can be hidden while it stays in the page, so its presence alone proves nothing. A
 * missing surface counts as not shown.
 */
const isMessageShown = () =>
  page.getByTestId('email-reader-modal-surface').query()?.checkVisibility() ?? false
const frame = () => document.querySelector<HTMLIFrameElement>('.body-frame')
/**
 * The frame's content is ready for focus and clicks only after its height was measured.
 */
const waitForBody = () => expect.poll(() => document.querySelector('.frame-host.is-measured')).toBeTruthy()
const findLink = () => frame()?.contentDocument?.getElementById('link')

test('only the latest message shows and is marked read, and one that fails loads with the network or a click', async () => {
  const { push, request, answer, marked } = await openScreen()
  await request('slow')
  await expect.element(modal.getByRole('status', { name: 'Loading the message' })).toBeVisible()
  await request('gone')
  // The overtaken read succeeds after the next message was requested. It must neither show nor be
  // marked read.
  answer('slow')
  answer('gone', { success: false, error: { message: 'offline' } })
  await expect.element(modal.getByText('This message could not be loaded.')).toBeVisible()
  await expect.element(modal).toHaveAccessibleName('No message open')

  // The return of the network starts a new read without a click, which the loading status proves.
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.element(modal.getByRole('status', { name: 'Loading the message' })).toBeVisible()
  answer('gone', { success: false, error: { message: 'offline' } })
  await button('Try again').click()
  answer('gone', opened('gone', { subject: 'Tides', unread: true }))
  await expect.element(modal).toHaveAccessibleName('Tides')
  const mark = { emailId: 'gone', accountId, isRead: true, source: 'auto_read' }
  // One call with one argument: "slow" was never marked, and the failed reads of "gone" added no
  // call.
  await expect.poll(() => marked).toEqual([[mark]])
})

test('each Escape closes one layer, also from inside the message, and Tab stays in the dialog', async () => {
  const { below, request, answer } = await openScreen()
  await request('m1')
  answer('m1')
  await waitForBody()
  expect(snapshotContext().has('mail.reader.open')).toBe(true)
  await expect.element(button('Close')).toHaveFocus()

  // From the first control backwards the focus wraps to the last one, the frame. Tab then enters
  // the link inside it, and the next Tab wraps to "Close" again.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  expect(document.activeElement).toBe(frame())
  await userEvent.keyboard('{Tab}')
  await expect.poll(() => frame()?.contentDocument?.activeElement?.id).toBe('link')
  await userEvent.keyboard('{Tab}')
  await expect.element(button('Close')).toHaveFocus()

  await button('Translate into').click()
  // The menu is the top layer, so this Escape closes only the menu. The next one closes the
  // dialog.
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
  // Key events inside a frame do not reach the outer page, so Escape has to work from there, too.
  findLink()?.focus()
  await userEvent.keyboard('{Escape}')
  await expect.element(modal).not.toBeInTheDocument()
  // Focus returns to the element that had it before the dialog opened.
  await expect.element(below).toHaveFocus()
  expect(snapshotContext().has('mail.reader.open')).toBe(false)
})

test('its files can be opened, and replies and new messages are written on the mail screen', async () => {
  const { request, answer, emails } = await openScreen()
  await request('m1')
  answer('m1', opened('m1', { attachments: [PLAN] }))
  await expect.element(button('More')).toBeVisible()
  // With an attachment the last control is its "More" button, so wrapping backwards ends there and
  // not in the frame.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  await expect.element(button('More')).toHaveFocus()
  await button('Reply to all').click()
  expect(emails.pendingReply).toMatchObject({ mode: 'replyAll', origin: { id: 'm1' } })
  await expect.element(modal).not.toBeInTheDocument()

  await request('m2')
  answer('m2', opened('m2', { htmlBody: '<a id="link" href="mailto:mira@example.com">Mira</a>' }))
  await waitForBody()
  // A mail address in the body starts a new message inside the app, and the dialog makes room for
  // it.
  findLink()?.click()
  expect(emails.pendingCompose).toMatchObject({ mode: 'new', prefillTo: ['mira@example.com'] })
  await expect.element(modal).not.toBeInTheDocument()
})

test('a note for the team chat stays open and focused when another screen would close the message', async () => {
  const { request, answer } = await openScreen()
  await request('m1')
  answer('m1')
  await button('Forward').click()
  await page.getByRole('menuitem', { name: 'Forward to Dezarud' }).click()
  const forwarding = page.getByRole('dialog', { name: 'Forward to Dezarud' })
  await expect.element(forwarding).toBeVisible()
  const focused = () => forwarding.element().contains(document.activeElement)
  await expect.poll(focused).toBe(true)
  // Closes the message from outside, as another screen would, and not through the dialog's own
  // controls.
  useEmailReaderModalStore().close()
  await expect.poll(isMessageShown).toBe(false)
  await expect.element(forwarding).toBeVisible()
  // Hiding the message must not take the focus out of the note that the user is writing.
  expect(focused()).toBe(true)
  await userEvent.keyboard('{Escape}')
  // Once the note is closed nothing keeps the dialog, so no element with that role is left.
  await expect.element(modal).not.toBeInTheDocument()
})

test('a form for its meeting stays open, too', async () => {
  const port: MailTodoPort = {
    findScheduleSuggestion: () => ({ todo: { id: 'todo' }, scheduleCalendar: {} }),
    ensureTodosLoaded() {},
    quickActionModal: {
      methods: { hasWritten: () => true },
      // The form is rendered into the body, outside the dialog's own elements, and reports through
      // `hasWritten` that it holds input.
      render: () => h(Teleport, { to: 'body' }, h('p', 'The form')),
    },
  }
  const { request, answer } = await openScreen(app => app.provide(MAIL_TODO_PORT_KEY, port))
  await request('m1')
  answer('m1')
  await button('Add to calendar').click()
  useEmailReaderModalStore().close()
  await expect.poll(isMessageShown).toBe(false)
  await expect.element(page.getByText('The form')).toBeVisible()
})
