/*
 * Windows beside the main one, for conversations and for previews of attachments, are opened over
 * the bridge and then counted, compared and closed. Most steps wait for the number of windows,
 * because a window appears or goes some time after the request. The first test builds up three
 * readers and two previews and takes them away again by a removal, a close and a sign-out. The
 * second checks that the place of a window outlives a restart.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import type { Mailbox } from '#local-backend/mail/mailbox.ts'
import type { SampleMessage } from '#local-backend/sample/records.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import type { TestApp } from './support/app/start-app.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge
declare const screenX: number
declare const screenY: number
declare const outerWidth: number
declare const outerHeight: number

/**
 * Gives left, top, width and height in this order. Without a page the result is undefined, so a
 * poll can simply try again.
 */
const readPlace = async (page: Page | undefined) =>
  page?.evaluate(() => [screenX, screenY, outerWidth, outerHeight])

/** Opens a message in a window of its own. The window closes by itself if there is no such message. */
const openReader = (app: TestApp, { accountId }: Pick<Mailbox, 'accountId'>, message: SampleMessage) => {
  const { id: emailId, threadId } = message
  const request = { accountId, emailId, threadId, folderId: null, source: 'header_button' }
  return app.page().evaluate(asked => vedovudBridge.mail.openEmailDetailWindow(asked), request)
}

test('a conversation has one window, which closes when its mailbox is removed and at the sign-out', async () => {
  const { app, gmail, outlook } = await startMailScreen({ messagesPerMailbox: 3 })
  // The first window is the main one. What remains are readers and previews together, in the order
  // of opening, and the indexes below depend on that.
  const readers = () => app.process().windows().slice(1)
  const [first, second] = [gmail.deliver(), gmail.deliver()]

  // Two quick requests for one conversation open one window.
  await Promise.all([first, first].map(message => openReader(app, gmail, message)))
  await expect.poll(() => readers().length).toBe(1)
  await openReader(app, outlook, outlook.deliver())
  await expect.poll(() => readers().length).toBe(2)
  // From here index 0 is the first Gmail conversation, 1 the Outlook one and 2 the second Gmail
  // one.
  await openReader(app, gmail, second)
  await expect.poll(() => readers().length).toBe(3)
  const { threadId } = first
  expect(await readers()[0]?.evaluate(() => vedovudBridge.emailDetailInit)).toMatchObject({ threadId })
  // The window shows the message of the conversation that was requested last.
  const answer = gmail.deliver({ previous: first })
  // `previous` puts the answer into the first conversation, so window 0 has to show it and no
  // fourth window may open.
  await openReader(app, gmail, answer)
  const readShown = () => readers()[0]?.evaluate(() => vedovudBridge.emailDetailInit?.emailId)
  await expect.poll(readShown).toBe(answer.id)
  expect(readers()).toHaveLength(3)
  /** Returns how the position and size of each window differ from those of the first. */
  const comparePlaces = async () => {
    // The empty default covers a window whose place could not be read. With places 24 pixels apart
    // the differences are [24, 24, 0, 0] and [48, 48, 0, 0]: the windows are shifted, but equal in
    // size.
    const [first = [], ...others] = await Promise.all(readers().map(readPlace))
    return others.map(place => place?.map((value, index) => value - (first[index] ?? 0)))
  }
  await expect.poll(comparePlaces).toEqual([24, 48].map(offset => [offset, offset, 0, 0]))
  // An account that is not registered must come back as an error in the answer, not as a thrown
  // one.
  const unknown = { accountId: 'unknown' }
  expect(await openReader(app, unknown, first)).toMatchObject({
    error: { message: 'account_not_registered' },
  })

  const preview = { accountId: gmail.accountId, messageId: 'm', attachments: [], initialIndex: 0 }
  // The requests of one call start together inside the page, which is how 'm' can be asked for
  // twice at once. They come from window 1, so the Outlook reader is the opener of these previews.
  const openPreviews = (...messageIds: readonly string[]) =>
    readers()[1]?.evaluate(
      inits => Promise.all(inits.map(init => vedovudBridge.mail.openAttachmentPreviewWindow(init))),
      messageIds.map(messageId => ({ ...preview, messageId })),
    )
  // A double click on a file also opens one window.
  await openPreviews('m', 'm')
  await openPreviews('another')
  // Skips the three readers. The ids are sorted because the order of the previews does not matter.
  const readPreviewed = async () => {
    const previews = readers().slice(3)
    const shown = previews.map(page => page.evaluate(() => vedovudBridge.attachmentPreviewInit?.messageId))
    return (await Promise.all(shown)).toSorted()
  }
  await expect.poll(readPreviewed).toEqual(['another', 'm'])
  // Five windows are open here. Removing the Outlook mailbox closes its reader and with it both
  // previews, which leaves the two Gmail readers.
  const removal = { email: outlook.owner.address, platform: 'outlook' }
  await app.page().evaluate(asked => vedovudBridge.mail.removeAccount(asked), removal)
  // The preview closes with the reader window that opened it.
  await expect.poll(() => readers().length).toBe(2)

  // `void` drops the promise, so that `evaluate` does not wait for an answer from a window that is
  // closing.
  await readers()[0]?.evaluate(() => void vedovudBridge.mail.closeEmailDetailWindow())
  await expect.poll(() => readers().length).toBe(1)
  // This preview is opened by the main window and so hangs on no reader. The sign-out has to close
  // both kinds.
  await app.page().evaluate(init => vedovudBridge.mail.openAttachmentPreviewWindow(init), preview)
  await expect.poll(() => readers().length).toBe(2)
  await app.page().evaluate(() => vedovudBridge.auth.logout())
  await expect.poll(() => readers().length).toBe(0)
})

test('after a restart such a window opens where the last one was', async () => {
  const { app, gmail, lines } = await startMailScreen({ messagesPerMailbox: 3 })
  await openReader(app, gmail, gmail.deliver())
  // `waitFor` hands on the window itself as soon as there is one at index 1.
  const reader = await waitFor('the window', () => app.process().windows()[1])
  const devtools = await reader.context().newCDPSession(reader)
  const { windowId } = await devtools.send('Browser.getWindowForTarget')
  const bounds = { left: 60, top: 40, width: 700, height: 600 }
  // Moves and resizes the window from outside, through the browser's own protocol.
  await devtools.send('Browser.setWindowBounds', { windowId, bounds })
  const saved = () => readFileSync(join(app.userDataFolder, 'user-config.json'), 'utf8')
  // The file is written some time after the move. Quitting before that would mix this test with
  // what a quit saves.
  await expect.poll(() => JSON.parse(saved()).detailWindowBounds).toMatchObject({ x: 60, width: 700 })
  await app.process().quit()

  await app.startAgain()
  await lines().first().waitFor()
  await openReader(app, gmail, gmail.deliver())
  const next = await waitFor('the next window', () => app.process().windows()[1])
  // The message is a new one, so the place belongs to reader windows in general and not to a
  // conversation.
  await expect.poll(() => readPlace(next)).toEqual([60, 40, 700, 600])
})
