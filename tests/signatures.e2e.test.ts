/*
 * Follows signatures through a mail screen with a Dovecot account: a stored one with hostile
 * markup is shown harmlessly and deleted, then a new one with two pictures is made, set as the
 * default of the mailbox and sent. The steps build on each other: the default can be chosen only
 * once the signature is saved, and a new mail shows the pictures only once the default is saved.
 * At the end the mail that arrived over SMTP is parsed, and its pictures are compared with the
 * bytes that were pasted.
 */
import { simpleParser } from 'mailparser'
import { expect, test } from 'vitest'
import { signatures } from '#local-backend/mail/signatures.ts'
import { sampleBytesOf } from '#local-backend/sample/attachment-bytes.ts'
import { inlinePicture } from '#local-backend/sample/inline-pictures.ts'
import { composeControls } from './support/app/compose-controls.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { waitFor } from './support/wait-for.ts'

/**
 * Kept as base64 because the same text goes into the pasted data URL and is compared with the
 * attachments at the end.
 */
const LOGO = Buffer.from(sampleBytesOf(inlinePicture('chart', 'chart.png'))).toString('base64')
const UPLOAD_ROUTE = 'GET /api/files/get_upload_url'
/**
 * The style would hide the settings if it reached the page, and both scripts set the same title,
 * so one look at the title covers the link and the picture.
 */
const HOSTILE = `<style>.settings, body { display: none !important }</style>
  <form action="https://x.test/"><button>Win</button></form>
  <a href="javascript:document.title='run'">Link</a><img src="x:" onerror="document.title='run'">`

test('a signature with pictures shows them, and is sent with them', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 1 })
  const { app, page, button, copy, editor, pictureWidths } = { ...screen, ...composeControls(screen) }
  const imap = await screen.addDovecotAccount()
  const stored = app.backend.store.of(signatures)
  // Goes straight into the store, so the markup reaches the settings without passing through the
  // signature form.
  stored.add({ name: 'Hostile', content: HOSTILE })
  await screen.signIn()
  const settings = page().getByRole('dialog', { name: 'Settings' })
  const form = page().getByRole('dialog', { name: /signature$/ })
  const text = form.getByRole('textbox', { name: 'What stands below your mail' })
  const paste = async (html: string) => {
    await copy('text/html', Buffer.from(html).toString('base64'))
    await text.focus()
    await page().keyboard.press('Control+v')
  }
  const save = () => form.getByRole('button', { name: 'Save' }).click()
  // The natural width is 0 until a picture has loaded, so comparing widths shows that the pictures
  // were decoded and not just placed.
  const pictures = (place = settings) =>
    place
      .locator('img[data-fw-url]')
      .evaluateAll(images => images.map(image => Reflect.get(image, 'naturalWidth')))

  await page().keyboard.press('Control+,')
  await settings.getByRole('button', { name: 'Signatures', exact: true }).click()
  await settings.getByText('Link').waitFor()
  // A form inside an inert element does not count, because nobody can use it there.
  expect(await settings.locator('form:not([inert] *)').count()).toBe(0)
  expect(await page().title()).not.toBe('run')

  await settings.getByRole('button', { name: 'More options: Hostile' }).press('Enter')
  await page().getByRole('menuitem', { name: 'Delete' }).press('Enter')
  const question = page().getByRole('alertdialog')
  await question.getByText('Hostile').waitFor()
  await page().keyboard.press('Escape')
  await question.waitFor({ state: 'detached' })
  // No button is focused first: Enter opens the menu again only if the cancelled question gave the
  // focus back.
  await page().keyboard.press('Enter')
  await page().getByRole('menuitem', { name: 'Delete' }).press('Enter')
  await question.getByRole('button', { name: 'Delete' }).press('Enter')
  await settings.getByText('Hostile').waitFor({ state: 'detached' })

  await settings.getByRole('button', { name: 'New signature' }).click()
  await form.getByRole('textbox', { name: 'Name' }).fill('Logo')
  await form.getByRole('combobox').selectOption(imap.address)
  // Saving is refused for a picture with this kind of address. The form then stays open with its
  // text, and the picture is removed so that the next save can succeed.
  await paste('<p>Mara</p><img src="vedovud-attachment://inline/gmail-a/1/2">')
  await save()
  await form.getByRole('alert').getByText('A picture cannot be saved').waitFor()
  expect(await text.innerText()).toContain('Mara')
  await text.locator('img').click()
  await page().keyboard.press('Delete')

  const picture = `<img alt="logo.png" src="data:image/png;base64,${LOGO}">`
  await paste(picture + picture)
  await save()
  await form.waitFor({ state: 'detached' })
  await waitFor('the pictures', async () => (await pictures()).join() === '360,360')
  // The same picture was pasted twice, yet its bytes are uploaded once.
  expect(app.backend.requests.to(UPLOAD_ROUTE)).toHaveLength(1)

  await settings.getByRole('button', { name: 'Default of each mailbox' }).click()
  const defaults = page().getByRole('dialog', { name: 'Default of each mailbox' })
  await defaults.getByRole('combobox', { name: `Default signature: ${imap.address}` }).selectOption('Logo')
  await defaults.getByRole('button', { name: 'Save' }).click()
  await defaults.waitFor({ state: 'detached' })
  await page().keyboard.press('Escape')
  await settings.waitFor({ state: 'detached' })

  await screen.folder('Inbox', imap.address).click()
  await button('New mail').click()
  await waitFor('the pictures', async () => (await pictureWidths()).join() === '360,360')
  await button('Save draft and close').click()
  await button('New mail').click()
  await waitFor('the pictures', async () => (await pictureWidths()).join() === '360,360')
  await page().getByRole('combobox', { name: 'To', exact: true }).fill('ada@post.example')
  await page().getByRole('textbox', { name: 'Subject' }).fill('Pictures')
  await editor().focus()
  await page().keyboard.type('Hello')
  await button('Send').click()
  const mail = await waitFor('the delivery', () => imap.smtp.mails[0])
  // Latin-1 maps each character to one byte, so the parser gets the bytes as they were sent.
  // Without skipImageLinks it would replace the cid links with data URLs, and the search below
  // would find nothing.
  const { html, attachments } = await simpleParser(Buffer.from(mail.content, 'latin1'), {
    skipImageLinks: true,
  })
  // The HTML cites an id without angle brackets and the parsed attachment has them, so `cid:a@b`
  // becomes `<a@b>` before the two are compared. Equal pictures still need two different ids.
  const cited = [...String(html).matchAll(/src="cid:([^"]+)"/g)].map(([, cid]) => `<${cid}>`)
  expect(new Set(cited).size).toBe(2)
  expect(attachments.map(({ contentId }) => contentId).sort()).toEqual(cited.sort())
  expect(attachments.map(({ content }) => content.toString('base64'))).toEqual([LOGO, LOGO])

  // There is no draft, because the message that was closed at once had only the signature.
  expect(await imap.otherClient.status('Drafts', { messages: true })).toMatchObject({ messages: 0 })
})
