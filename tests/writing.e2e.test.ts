/*
 * Checks that written text is not lost between the composer and the mailbox, whether a send is
 * taken back or the application ends during an upload. `startWriting` gives the tests a screen
 * with an empty mailbox and helpers to write, send and read back. What counts is the text that the
 * mail server holds in the end, together with the requests that reached the backend. Planned
 * faults keep uploads hanging, so that a kill or quit comes at a known moment.
 */
import { expect, test } from 'vitest'
import { isDraft } from '#local-backend/mail/sending/drafts.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { composeControls } from './support/app/compose-controls.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { SAVE_ROUTE, SEND_ROUTE } from './support/queue/open-composer.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const startWriting = async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 0 })
  const { app, gmail } = screen
  const { editor, write } = composeControls(screen)
  /** Returns the texts that the user has written, without the signature, which follows the full stop. */
  const textsIn = (key: 'drafts' | 'sent') =>
    gmail.messages.flatMap(message => {
      const isThere =
        key === 'drafts' ? isDraft(message, gmail) : message.folderIds.includes(gmail.folderId(key))
      const html = message.written?.html
      // A message with the subject "Saved before" and the text "one two." gives "Saved before: one
      // two". Everything after the first full stop is cut off, so a test text may have only one,
      // at its end.
      return isThere && html ? `${message.subject}: ${html.replace(/<[^>]*>/g, '').split('.')[0]}` : []
    })
  return {
    ...screen,
    editor,
    textsIn,
    toast: (text: string | RegExp) => app.page().locator('.toast').filter({ hasText: text }),
    send: () => app.page().getByRole('button', { name: 'Send', exact: true }).click(),
    write,
    // The function runs in the page and cannot see variables of the test, so the delay is handed
    // over as an argument.
    holdSends: (seconds: 0 | 5 | 30) =>
      app.page().evaluate(delay => vedovudBridge.config.setUndoSendDelaySeconds(delay), seconds),
  }
}

test('a send can be taken back for some seconds, and then becomes a draft with the complete text', async () => {
  const { app, write, send, toast, textsIn, holdSends } = await startWriting()
  const { requests } = app.backend
  await holdSends(30)
  await write('Never saved', 'one.')
  await send()
  await toast('Never saved').getByRole('button', { name: 'Undo' }).click()
  await toast('The message is in Drafts').waitFor()

  await write('Saved before', 'one.')
  // From here on the server has a draft with the old text, which the undone send must replace and
  // not double.
  await waitFor('the upload', () => textsIn('drafts').includes('Saved before: one'))
  // Moves the cursor before the full stop: "one." becomes "one two.", and `textsIn` still finds
  // the new word.
  await app.page().keyboard.press('ArrowLeft')
  await app.page().keyboard.type(' two')
  await send()
  await toast('Saved before').getByRole('button', { name: 'Undo' }).click()
  // Sorted, because the order in which the drafts arrive does not matter.
  await expect.poll(() => textsIn('drafts').sort()).toEqual(['Never saved: one', 'Saved before: one two'])
  expect(requests.to(SEND_ROUTE)).toEqual([])

  // Short enough to wait for, as this send is meant to go through.
  await holdSends(5)
  await write('Meant so', 'one.')
  await send()
  await toast('Meant so').waitFor()
  await waitFor('the delivery', () => textsIn('sent').length > 0)
  await expect.poll(() => toast('Sending').count()).toBe(0)
  // The two drafts are those of the undone sends. The delivered mail has left none and was
  // requested once.
  expect([textsIn('sent'), textsIn('drafts').length, requests.to(SEND_ROUTE).length]).toEqual([
    ['Meant so: one'],
    2,
    1,
  ])
})

test('the latest text survives a kill and a quit with a hanging upload', async () => {
  const { app, write, editor, line, folder, gmail } = await startWriting()
  const { faults, requests } = app.backend
  const expectDraft = async (subject: string, text: string): Promise<void> => {
    await folder('Drafts', gmail.owner.address).click()
    await line(subject).click()
    await expect.poll(() => editor().textContent()).toContain(text)
    // The server may report the draft before it has answered the upload.
    await expect.poll(() => line(subject).count()).toBe(1)
  }
  /** Writes a text and waits for its upload, which hangs. Uploads of earlier texts are answered. */
  const writeUntilUploadHangs = async (subject: string, text: string, words: string): Promise<void> => {
    const holdNext = () => {
      // The answer waits until the returned function is called.
      const { promise: heldUntil, resolve: release } = Promise.withResolvers<void>()
      faults.plan(SAVE_ROUTE, { heldUntil })
      return release
    }
    let count = requests.to(SAVE_ROUTE).length
    // Planned before the writing starts, or the first upload could be answered at once.
    let release = holdNext()
    await write(subject, text)
    // Looks at one upload after the other until one contains the words. That one is never
    // released.
    while (!(await requests.waitFor(SAVE_ROUTE, ++count)).body.toString().includes(words)) {
      const releaseEarlier = release
      // The next upload is held before the earlier one is answered, because the answer may let it
      // start immediately.
      release = holdNext()
      releaseEarlier()
    }
  }

  await writeUntilUploadHangs('Killed', 'last letter', 'last letter')
  // The application gets no chance to finish anything, and its upload has had no answer.
  await app.process().kill()
  await app.startAgain()
  await expectDraft('Killed', 'last letter')

  await writeUntilUploadHangs('Quit', 'one', 'Quit')
  // Typed after the hanging upload was sent, so these words are not in it and the quit has to take
  // care of them.
  await app.page().keyboard.type(' two')
  await app.process().quit()
  await app.startAgain()
  await expectDraft('Quit', 'one two')
})
