/*
 * Shows the template settings in a browser on top of a simulated server that holds the templates
 * and records accepted saves. Each test starts with showTemplates, which returns the controls: the
 * server can be taken down or given other templates, uploads and picture downloads can be held
 * back, and events can be pushed to the page. It also keeps track of object URLs, so that the
 * tests can tell whether pictures are released. Results are read from the page, the saves and the
 * usage events.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { MailTemplate } from '#shared/types/mail-template.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { answerTemplates, exampleTemplate } from '#tests/support/page/template-answers.ts'
import MailTemplateSettings from './templates-tab.vue'

const STORED = 'https://www.viriroro.example/api/files/s/logo'
const UPLOADED = 'https://www.viriroro.example/api/files/s/new'
const PIXEL = 'R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'
/**
 * The stored form of a picture. While the editor is open its src becomes a blob URL, and a save
 * must bring back exactly this markup.
 */
const PICTURE = `<img src="${STORED}" data-cid="logo" data-fw-url="${STORED}">`

const button = (name: string) => page.getByRole('button', { name, exact: true })
const item = (name: string) => page.getByRole('menuitem', { name })
const field = (name: string) => page.getByRole('textbox', { name, exact: true })
/**
 * The pattern finds the dialog by the end of its title, so one locator can serve both a new
 * template and an existing one.
 */
const editor = page.getByRole('dialog', { name: /template$/ })
const body = editor.getByRole('textbox', { name: 'Formatted text' })

/**
 * Opens the settings with the given templates and returns what a test needs to steer and observe
 * them. The server is taken down before the component is shown, so isDown also affects the first
 * load.
 */
const showTemplates = (templates: readonly MailTemplate[], limit?: number, isDown = false) => {
  const events = recordCalls<[name: string, properties?: object]>()
  const { server, answers } = answerTemplates(templates, limit)
  server.isDown = isDown
  // Picture downloads wait for this promise. Once sendPictures has resolved it, later downloads
  // are answered at once.
  const bytes = Promise.withResolvers<void>()
  const upload = { isHeld: false, waiting: [] as (() => void)[] }
  const { push } = openPageBridge({
    tracking: { event: events.answer },
    mail: {
      ...answers.mail,
      async uploadInlineImage() {
        // While uploads are held, each one leaves its resolver in the list, and the test calls
        // these to let them go on.
        if (upload.isHeld) await new Promise<void>(resolve => void upload.waiting.push(resolve))
        return { success: true, data: { fileWrapperUrl: UPLOADED } }
      },
      async fetchAttachmentBytesFromStorageUrl() {
        await bytes.promise
        return { success: true, data: { bytes: Uint8Array.fromBase64(PIXEL) } }
      },
    },
  })
  // Holds the object URLs that were created and not yet revoked; a size of 0 means that no picture
  // was left behind.
  const urls = new Set<string>()
  // The real functions are taken before the spies replace them; otherwise the spies would call
  // themselves without end.
  const { createObjectURL, revokeObjectURL } = URL
  vi.spyOn(URL, 'createObjectURL').mockImplementation(blob => {
    const url = createObjectURL(blob)
    urls.add(url)
    return url
  })
  vi.spyOn(URL, 'revokeObjectURL').mockImplementation(url => {
    urls.delete(url)
    revokeObjectURL(url)
  })
  // The spies sit on the global URL object and would otherwise stay there for the following tests.
  onTestFinished(() => void vi.restoreAllMocks())
  showComponent(MailTemplateSettings)
  return { events: events.calls, server, urls, push, upload, sendPictures: bytes.resolve }
}

const choose = async (template: string, action: string) => {
  await button(`More options: ${template}`).click()
  await item(action).click()
}
const toastTexts = () => useAppToast().toasts.value.map(({ text }) => text)

test('a template can be added, and a refusal keeps everything that was typed', async () => {
  const { events, server } = showTemplates([])
  await expect.element(page.getByText('No templates yet')).toBeVisible()
  await button('New template').click()
  await expect.element(field('Name')).toHaveFocus()
  await userEvent.keyboard('  ')
  // A name of spaces alone does not count as a name.
  await expect.element(button('Save')).toBeDisabled()
  // The field now holds two spaces, “Thanks” and one more space. The save below expects the name
  // without the outer spaces.
  await userEvent.keyboard('Thanks ')
  await userEvent.fill(field('Subject'), ' Thank you ')
  const excess = editor.getByText('20,001 / 20,000')
  // One character more than the limit, which shows the counter and blocks the save until the text
  // is shorter.
  await body.fill('x'.repeat(20_001))
  await expect.element(excess).toBeVisible()
  await expect.element(button('Save')).toBeDisabled()
  await body.fill('Dear all')
  await expect.element(excess).not.toBeInTheDocument()
  server.isDown = true
  await button('Save').click()
  await expect.element(editor.getByText(/The change was not saved/)).toBeVisible()
  await expect.element(body).toHaveTextContent('Dear all')
  server.isDown = false
  await button('Save').click()
  await expect.element(editor).not.toBeInTheDocument()
  await expect.element(page.getByRole('listitem').getByText('Never used')).toBeVisible()
  await expect.element(page.getByText('1 of 50 templates')).toBeVisible()
  // Save was pressed twice, but the refused attempt leaves neither a save nor a usage event.
  expect(server.saves).toEqual([['new', { name: 'Thanks', subject: 'Thank you', bodyHtml: 'Dear all' }]])
  expect(events).toEqual([['settings_template_saved', { mode: 'new' }]])
})

test('a template that another device deletes while it is edited here is saved as a new one', async () => {
  const { server } = showTemplates([exampleTemplate('Thanks', '<p>Dear all</p>')])
  await choose('Thanks', 'Edit')
  await body.fill('Dear friends')
  // The template disappears on the server while the form still holds its id.
  server.templates = []
  await button('Save').click()
  await expect.element(editor.getByText(/The change was not saved/)).toBeVisible()
  // The second save goes out as “new”, since there is no longer a template to update.
  await button('Save').click()
  await expect.element(editor).not.toBeInTheDocument()
  expect(server.saves).toEqual([['new', expect.objectContaining({ name: 'Thanks' })]])
})

test('after a return to the settings the user edits the newest text from another device', async () => {
  const { server } = showTemplates([exampleTemplate('Thanks', '<p>Dear all</p>')])
  await expect.element(page.getByText('Dear all')).toBeVisible()
  server.templates = [exampleTemplate('Thanks', '<p>Dear friends</p>')]
  // The list is requested again on focus. The editor opened afterwards must start from the new
  // text, not from the one shown first.
  window.dispatchEvent(new Event('focus'))
  await expect.element(page.getByText('Dear friends')).toBeVisible()
  await choose('Thanks', 'Edit')
  await expect.element(body).toHaveTextContent('Dear friends')
})

// Covers both orders, because the arriving pictures change the text in the editor and could
// overwrite what was typed or move the cursor.
test.for(['before', 'after'])(
  'text that is typed %s the pictures have arrived is kept with them',
  async moment => {
    const { server, urls, sendPictures } = showTemplates([exampleTemplate('Logo', `${PICTURE}<p>Ada</p>`)])
    await choose('Logo', 'Edit')
    if (moment === 'after') {
      sendPictures()
      await expect.element(body.getByRole('img')).toHaveAttribute('src', expect.stringMatching(/^blob:/))
    }
    await body.getByText('Ada').click()
    await userEvent.keyboard('{End}!')
    // In the “after” case the promise is already resolved and this does nothing; in the “before”
    // case the pictures arrive now, after the exclamation mark.
    sendPictures()
    await expect.element(body.getByRole('img')).toHaveAttribute('src', expect.stringMatching(/^blob:/))
    // Typed without another click, so it also proves that the cursor stayed behind the exclamation
    // mark.
    await userEvent.keyboard('?')
    await button('Save').click()
    await expect.element(editor).not.toBeInTheDocument()
    // Both characters are kept, and the picture has its stored address again instead of the blob
    // URL.
    const bodyHtml = `${PICTURE}<p>Ada!?</p>`
    expect(server.saves).toEqual([['id-Logo', { name: 'Logo', subject: '', bodyHtml }]])
    await expect.poll(() => urls.size).toBe(0)
  },
)

test('closing the editor in any way asks nothing, and discards its text and pictures', async () => {
  const { urls, sendPictures } = showTemplates([exampleTemplate('Logo', PICTURE)])
  sendPictures()
  for (const close of [
    () => userEvent.keyboard('{Escape}'),
    () => button('Cancel').click(),
    () => button('Close').click(),
  ]) {
    await choose('Logo', 'Edit')
    // From the second round on this also shows that the name typed in the round before was
    // discarded.
    await expect.element(field('Name')).toHaveValue('Logo')
    // Waits for the picture, so that there is an object URL to release when the editor closes.
    await expect.poll(() => urls.size).toBe(1)
    await userEvent.fill(field('Name'), 'Another logo')
    await close()
    await expect.element(editor).not.toBeInTheDocument()
    // Checked without polling: the URL must be released by the time the dialog is gone.
    expect(urls.size).toBe(0)
  }
})

test('a picture is uploaded, and one that exists only on this device is refused', async () => {
  // The first picture carries its bytes in the template, so it can be uploaded. The second only
  // refers to an attachment on this device and would be missing elsewhere.
  const { server } = showTemplates([
    exampleTemplate('Pasted', `<img src="data:image/gif;base64,${PIXEL}">`),
    exampleTemplate('Received', '<img src="vedovud-attachment://a/b">'),
  ])
  await choose('Pasted', 'Edit')
  await button('Save').click()
  await expect.element(editor).not.toBeInTheDocument()
  await choose('Received', 'Edit')
  await button('Save').click()
  await expect.element(editor.getByRole('alert')).toMatchTextContent('A picture cannot be saved')
  // Only the first template was stored, with the uploaded address in place of the embedded bytes.
  expect(server.saves).toEqual([
    ['id-Pasted', expect.objectContaining({ bodyHtml: expect.stringContaining(`src="${UPLOADED}"`) })],
  ])
})

test('a template whose upload ends after the sign-out is not stored for the next user', async () => {
  const { server, push, upload } = showTemplates([
    exampleTemplate('Pasted', `<img src="data:image/gif;base64,${PIXEL}">`),
  ])
  upload.isHeld = true
  await choose('Pasted', 'Edit')
  await button('Save').click()
  // The sign-out must come while the save is waiting for its upload, so the test waits until the
  // upload has begun.
  await expect.poll(() => upload.waiting).toHaveLength(1)
  push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  // The upload itself succeeds. The save has to notice the sign-out afterwards and stop with an
  // alert.
  for (const release of upload.waiting) release()
  await expect.element(editor.getByRole('alert')).toBeVisible()
  expect(server.saves).toEqual([])
})

test('the name of a copy is not too long, and at the limit no template can be copied or added', async () => {
  // The copy of a name with 100 characters has exactly the same name below, so nothing is added
  // that would make it longer.
  const name = 'x'.repeat(100)
  // Two templates with a limit of 3 leave room for one copy, which then brings the list to the
  // limit.
  const { events, server } = showTemplates([exampleTemplate(name), exampleTemplate('Old')], 3)
  await choose(name, 'Duplicate')
  await expect.element(page.getByText('3 of 3 templates')).toBeVisible()
  expect(server.templates[2]?.name).toBe(name)
  await button('New template').click()
  // At the limit the button still reacts, but with a toast that names the limit instead of the
  // editor.
  await expect.poll(toastTexts).toEqual([expect.stringContaining('3 templates')])
  await expect.element(editor).not.toBeInTheDocument()
  await button('More options: Old').click()
  await expect.element(item('Duplicate')).toBeDisabled()

  // The menu is still open from the check above, so Delete is clicked directly and not through
  // choose.
  await item('Delete').click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click()
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
  expect(server.templates).toHaveLength(3)
  await choose('Old', 'Delete')
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
  await expect.element(page.getByText('2 of 3 templates')).toBeVisible()
  // With a free place again, the toast about the limit has to be gone.
  expect(toastTexts()).toEqual([])
  await expect.element(button('New template')).toHaveFocus()
  // The refused new template and the cancelled deletion leave no event.
  expect(events.map(([event]) => event)).toEqual([
    'settings_template_duplicated',
    'settings_template_deleted',
  ])
})

test('templates that could not be loaded load once the servers answer, and the error disappears', async () => {
  const { server, push } = showTemplates([exampleTemplate('Thanks')], 50, true)
  // Waits for the failure of the first load; only then does the server come back.
  await expect.poll(toastTexts).toHaveLength(1)
  server.isDown = false
  // The message that the network is back makes the settings load again, without any action of the
  // user.
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.element(page.getByText('Thanks')).toBeVisible()
  expect(toastTexts()).toEqual([])
})
