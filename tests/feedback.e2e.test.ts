/*
 * Sends two reports through the feedback form and compares what the user is told with what the
 * backend has stored. The first carries a pasted picture, a screenshot and an archive of logs,
 * which is unpacked to see whether its parts can be used. For the second the upload is refused,
 * and the text must arrive all the same. Before sign-in, a report must not even lead to a request.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { unzipSync } from 'fflate'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { findStoredFile, readFileBytes } from '#local-backend/mail/files.ts'
import { feedback } from '#local-backend/routes/feedback.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import type { FeedbackSubmission } from '#shared/types/feedback.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { composeControls } from './support/app/compose-controls.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { temporaryFolder } from './support/temporary-folder.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

test('with the keyboard alone, a user sends feedback with a picture, a screenshot and the logs', async () => {
  const screen = await createMailScreen()
  const { app, gmail } = screen
  const { store, requests, faults } = app.backend
  const page = app.page()
  const { copy } = composeControls(screen)
  // Presses Tab until the button with this name has the focus. It looks before each press, so a
  // button that already has the focus costs none, and it gives up after 100 presses instead of
  // going round for ever.
  const tabTo = async (name: string) => {
    const target = page.getByRole('button', { name, exact: true }).and(page.locator(':focus'))
    for (let presses = 0; presses < 100; presses++) {
      if (await target.isVisible()) return
      await page.keyboard.press('Tab')
    }
    throw new Error(`No way to "${name}" by keyboard`)
  }
  const report = { content: 'Hello', images: [], feedbackType: 'support', includeLogs: true }
  const signedOut = await page.evaluate(
    submission => vedovudBridge.feedback.submit(submission),
    report as Partial<FeedbackSubmission> as FeedbackSubmission,
  )
  expect(signedOut).toEqual({ success: false, error: 'not_logged_in' })
  // The bridge refuses the report by itself: the backend has seen no request for it.
  expect(requests.all.filter(({ path }) => path.includes('feedback'))).toEqual([])

  await screen.signIn()
  const picture = await sharp({ create: { width: 40, height: 30, channels: 3, background: 'red' } })
    .png()
    .toBuffer()
  await copy('image/png', picture.toString('base64'))
  await tabTo('Report an issue')
  await page.keyboard.press('Enter')
  const form = page.getByRole('dialog', { name: 'Feedback' })
  await form.getByRole('textbox').waitFor()
  await page.keyboard.type('It is slow.')
  await page.keyboard.press('Control+v')
  await form.locator('li img').waitFor()
  // The form is checked in both colour schemes while it holds text and a picture, so their colours
  // and labels are covered too.
  for (const colorScheme of ['light', 'dark'] as const) {
    await page.emulateMedia({ colorScheme })
    expect(await findAccessibilityFaults(page), colorScheme).toEqual([])
  }
  await tabTo('Send')
  // New mail goes on arriving during the test.
  const arrivals = setInterval(() => gmail.deliver({ subject: 'Meanwhile' }), 20)
  await page.keyboard.press('Enter')
  await form.getByText('Your report has arrived.').waitFor()
  clearInterval(arrivals)

  const [item] = store.of(feedback).all()
  expect(item).toMatchObject({ content: 'It is slow.', images: [expect.any(String)] })
  const file = findStoredFile(store, item?.log_blob_path ?? '')
  // If the file is missing, the empty array makes unzipSync throw, so the test fails here rather
  // than passing without an archive.
  const archive = unzipSync((file && (await readFileBytes(store, file))) ?? new Uint8Array())
  expect(await sharp(archive['screenshot.jpg']).metadata()).toMatchObject({ format: 'jpeg' })
  expect(Buffer.from(archive['logs/app.log'] ?? []).toString()).toContain('Handlers registered')
  // The sample user works on the product.
  const folder = temporaryFolder()
  // Drops the folders from the names and puts the files side by side, so that SQLite finds any
  // companion files next to the database.
  for (const [name, bytes] of Object.entries(archive))
    if (name.startsWith('cache/')) writeFileSync(join(folder, name.split('/').at(-1) ?? ''), bytes)
  using database = new DatabaseSync(join(folder, 'offline-mail.db'))
  // The database was copied while new mail kept arriving. The check shows that the copy is whole,
  // not caught halfway through a write.
  expect(database.prepare('PRAGMA integrity_check').all()).toEqual([{ integrity_check: 'ok' }])

  // The focus must be on a button that closes the form, since no Tab comes before this Enter.
  await page.keyboard.press('Enter')
  await form.waitFor({ state: 'detached' })
  // Refuses other uploads, because on a busy machine the application can stall and upload reports about that.
  faults.plan('PUT /blob/{id}', { answer: json({}, 403) }, Number.POSITIVE_INFINITY)
  await tabTo('Report an issue')
  await page.keyboard.press('Enter')
  await form.getByRole('textbox').waitFor()
  await page.keyboard.type('It is still slow.')
  await tabTo('Send')
  await page.keyboard.press('Enter')
  await form.getByText('Your report has arrived, but its logs could not be sent.').waitFor()
  // Index 1 is the second report. Its empty list shows that the picture of the first one was not
  // carried over.
  expect(store.of(feedback).all()[1]).toMatchObject({ content: 'It is still slow.', images: [] })
})
