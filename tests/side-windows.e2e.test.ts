import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { startMailScreen } from './support/app/mail-screen.ts'

// What the page's own functions see.
declare const vedovudBridge: VedovudBridge
declare const screenX: number
declare const screenY: number

const readPlace = (page: Page | undefined) => page?.evaluate(() => [screenX, screenY])

test('a conversation has one window, which closes with its mailbox and at the sign-out', async () => {
  const { app, gmail, outlook, line } = await startMailScreen({ messagesPerMailbox: 3 })
  const readers = () => app.process().windows().slice(1)
  const open = (accountId: string, threadId: string) =>
    app.page().evaluate(request => vedovudBridge.mail.openEmailDetailWindow(request), {
      ...{ accountId, emailId: 'any', threadId, folderId: null, source: 'header_button' },
    })

  // Two quick requests for one conversation are one window.
  await Promise.all([open(gmail.accountId, 'a'), open(gmail.accountId, 'a'), open(outlook.accountId, 'b')])
  await open(gmail.accountId, 'c')
  await expect.poll(() => readers().length).toBe(3)
  expect(await readers()[0]?.evaluate(() => vedovudBridge.emailDetailInit)).toMatchObject({ threadId: 'a' })
  const [[x = 0, y = 0] = [], ...others] = await Promise.all(readers().map(readPlace))
  expect(others).toEqual([
    [x + 24, y + 24],
    [x + 48, y + 48],
  ])
  expect(await open('unknown', 'd')).toMatchObject({ error: { message: 'account_not_registered' } })

  const preview = { accountId: gmail.accountId, messageId: 'm', attachments: [], initialIndex: 0 }
  await readers()[1]?.evaluate(init => vedovudBridge.mail.openAttachmentPreviewWindow(init), preview)
  await expect.poll(() => readers().length).toBe(4)
  const removal = { email: outlook.owner.address, platform: 'outlook' }
  await app.page().evaluate(asked => vedovudBridge.mail.removeAccount(asked), removal)
  // The preview goes with the reader window that had opened it.
  await expect.poll(() => readers().length).toBe(2)

  await readers()[0]?.evaluate(() => void vedovudBridge.mail.closeEmailDetailWindow())
  await expect.poll(() => readers().length).toBe(1)
  await app.page().evaluate(() => vedovudBridge.auth.logout())
  await expect.poll(() => readers().length).toBe(0)
  await line('').first().waitFor({ state: 'detached' })
})
