/*
 * Mounts the mail detail panel in a browser page with a fake bridge in place of the main process,
 * and checks how the print preview prepares, shows, prints, saves and drops its PDFs. The shared
 * setup installs the bridge, waits for the message frame and opens the preview from the menu. Each
 * preparation stays pending until the test answers it, so a test can answer late, out of order or
 * with a failure. The set of held ids grows with a successful answer and shrinks with a disposal,
 * which shows whether a document was left behind.
 */
import workerAddress from 'pdfjs-dist/legacy/build/pdf.worker.min.mjs?url'
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowReactive } from 'vue'
import { useAppToast } from '#renderer/core/toasts.ts'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import type { EmailPrintRequest } from '#shared/types/printing.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import MailDetailPanel from '../../mail-detail-panel.vue'
import type { OpenEmail } from '../detail-types.ts'

/**
 * Both pages inherit the box of 200 by 100 from their parent, so a drawn sheet is twice as wide as
 * high. There is no cross-reference table: pdf.js finds the objects by scanning the text.
 */
const PDF = btoa(`%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 200 100]>> endobj
3 0 obj <</Type/Page/Parent 2 0 R>> endobj
4 0 obj <</Type/Page/Parent 2 0 R>> endobj
trailer <</Root 1 0 R>>`)

/**
 * The Bcc entry is there so that a test can prove that it does not reach the printed HTML.
 */
const EMAIL: OpenEmail = {
  id: 'm1',
  accountId: 'gmail-ada@example.com',
  accountEmail: 'ada@example.com',
  folderId: 'INBOX',
  threadId: 't1',
  subject: 'Design review',
  snippet: '',
  from: 'Mira Okafor <mira@example.com>',
  to: ['ada@example.com'],
  bcc: ['Secret <secret@example.com>'],
  date: '2026-03-12T10:24:00Z',
  unread: false,
  isStarred: false,
  isDraft: false,
  textBody: 'Hello Ada',
}

// The server of the page tests prepares these large files only once, and may take long for it.
beforeAll(async () => {
  await Promise.all([
    import('pdfjs-dist/legacy/build/pdf.mjs'),
    fetch(workerAddress).then(answer => answer.text()),
  ])
})

/**
 * Calling `answer` without a PDF makes the preparation fail.
 */
type Preparation = Readonly<{ request: EmailPrintRequest; answer(pdfBase64?: string): void }>

/** Opens the preview. The test answers its requests. `held` are the documents that the main process still keeps. */
const openPreview = async () => {
  const preparations: Preparation[] = []
  const held = new Set<string>()
  // Shared by all saves until `endSave` replaces it, so only one save can be pending at a time.
  let finishSaving = Promise.withResolvers<unknown>()
  const mail = {
    prepareEmailPrint: (request: EmailPrintRequest) =>
      new Promise(resolve => {
        // Ids follow the order of the requests, starting at 1: the third request gets 'print 3',
        // whenever it is answered.
        const artifactId = `print ${preparations.length + 1}`
        const answer = (pdfBase64?: string) => {
          if (!pdfBase64) return resolve({ success: false, error: { message: 'No browser' } })
          // The id is held before the promise resolves, so a disposal that follows the answer
          // finds it.
          held.add(artifactId)
          resolve({ success: true, data: { artifactId, pdfBase64, pageCount: 2 } })
        }
        preparations.push({ request, answer })
      }),
    disposeEmailPrint: async ({ artifactId }: { artifactId: string }) => held.delete(artifactId),
    saveEmailPdf: () => finishSaving.promise,
    onOpsNetworkStateChanged: () => () => {},
  }
  // Has to be configurable, or the property could not be deleted after the test nor defined again
  // by the next one.
  Object.defineProperty(globalThis, BRIDGE_GLOBAL, { value: { mail }, configurable: true })
  onTestFinished(() => {
    Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL)
  })
  const onPrint = vi.fn()
  // Reactive, so that a test can replace `detail` while the panel is mounted.
  const props = shallowReactive({ detail: EMAIL, onPrint })
  showComponent(() => h('div', { style: 'width: 400px; height: 600px' }, h(MailDetailPanel, props)))
  // A preparation waits as long as the frame lacks its message, so the menu is used only after the
  // frame has been measured.
  await expect.poll(() => document.querySelector('.frame-host.is-measured')).toBeTruthy()
  const open = async () => {
    await button('More').click()
    await page.getByRole('menuitem', { name: 'Print' }).click()
  }
  await open()
  return {
    preparations,
    held,
    onPrint,
    props,
    open,
    endSave(result: unknown) {
      // Resolve first, then replace: in the other order the waiting save would never end. The new
      // promise serves the next save of the same test.
      finishSaving.resolve(result)
      finishSaving = Promise.withResolvers()
    },
  }
}

/**
 * Without `exact`, a name would also match longer names that contain it.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const dialog = page.getByRole('dialog', { name: 'Print preview' })
/** Each PDF starts a worker, whose large script a busy machine loads slowly. */
const LONG = { timeout: 100_000 }
const statusOfPages = () => document.querySelector<HTMLElement>('.mail-print-pdf-preview')?.dataset.status
const toastTexts = () => useAppToast().toasts.value.map(({ text }) => text)

test('the preview shows only the pages of the last choice, and disposes of all other documents', async () => {
  const { preparations, held, onPrint } = await openPreview()
  await button('Letter').click()
  await page.getByRole('checkbox', { name: 'Print subject, people and date' }).click()
  // Opening the preview, choosing Letter and clearing the checkbox each start a preparation, which
  // makes three requests.
  const [first, second, third] = preparations
  expect(preparations.map(({ request }) => request.pageSize)).toEqual(['A4', 'Letter', 'Letter'])
  expect(first?.request.html).toContain('Mira Okafor')
  expect(first?.request.html).not.toContain('secret@example.com')
  expect(third?.request.html).not.toContain('Mira Okafor')

  third?.answer(PDF)
  await expect.poll(statusOfPages, LONG).toBe('rendered:2')
  // Both answers are late, as the third preparation is the current one. The first brings a
  // document that must be disposed of; the second fails and must not disturb the pages shown.
  first?.answer(PDF)
  second?.answer()
  await expect.poll(() => [...held]).toEqual(['print 3'])
  await expect.element(dialog.getByText('2 pages')).toBeVisible()
  const [sheet] = document.querySelectorAll('canvas')
  // 200 / 100 = 2, and one digit of precision allows a difference below 0.05 for rounded sizes.
  expect(sheet && sheet.clientWidth / sheet.clientHeight).toBeCloseTo(2, 1)

  await button('Print').click()
  // Printing takes the id out of the preview before closing it, so the end of the scope finds
  // nothing to dispose of.
  expect(onPrint.mock.calls).toEqual([[{ artifactId: 'print 3' }]])
  await expect.element(dialog).not.toBeInTheDocument()
  // The document belongs to the host now.
  expect([...held]).toEqual(['print 3'])
})

test('no document is kept once the preview has closed, by key or because the message was closed', async () => {
  const { preparations, held, props, open } = await openPreview()
  preparations[0]?.answer(PDF)
  await expect.poll(statusOfPages, LONG).toBe('rendered:2')
  await userEvent.keyboard('{Escape}')
  await expect.element(dialog).not.toBeInTheDocument()
  await expect.element(button('More')).toHaveFocus()
  expect(held.size).toBe(0)

  await open()
  props.detail = { ...EMAIL, id: 'm2' }
  await expect.element(dialog).not.toBeInTheDocument()
  // The answer arrives after closing. It puts 'print 2' into `held` at once, so the poll below
  // passes only when the preview disposes of it.
  preparations[1]?.answer(PDF)
  await expect.poll(() => held.size).toBe(0)
})

test('a message that is drawn again while its frame loads is printed in its new form', async () => {
  const { preparations, props } = await openPreview()
  // Opening the document empties the frame, so the preparation started by Letter has to wait for a
  // message body.
  document.querySelector('iframe')?.contentDocument?.open()
  await button('Letter').click()
  // The HTML is built after that wait, and therefore from the new text.
  props.detail = { ...EMAIL, textBody: 'Hello again' }
  await expect.poll(() => preparations[1]?.request.html).toContain('Hello again')
})

test('a preparation that fails can be repeated, and a PDF that cannot be read says so', async () => {
  const { preparations, onPrint } = await openPreview()
  preparations[0]?.answer()
  await expect.element(dialog.getByText('The pages could not be prepared.')).toBeVisible()
  // There is no document after the failure, so Enter must not print.
  await userEvent.keyboard('{Enter}')
  expect(onPrint).not.toHaveBeenCalled()
  await button('Try again').click()
  expect(dialog.element().contains(document.activeElement)).toBe(true)
  // Valid base64 that holds no PDF: the preparation succeeds, and only drawing the pages fails.
  preparations[1]?.answer(btoa('No PDF'))
  await expect.poll(statusOfPages, LONG).toMatch(/^error:/)
  await expect
    .element(page.getByTestId('mail-detail-print-preview-error'))
    .toHaveTextContent('The pages could not be prepared.')
})

test('the error about one PDF that could not be saved stays while another one is saved', async () => {
  const { preparations, props, open, endSave } = await openPreview()
  const save = async (result: unknown) => {
    preparations.at(-1)?.answer(PDF)
    await expect.element(dialog.getByText('2 pages')).toBeVisible()
    await button('Save as PDF').click()
    endSave(result)
    // The preview closes only after the save has been answered, so this also waits for the outcome
    // to be handled.
    await expect.element(dialog).not.toBeInTheDocument()
  }
  await save({ success: false, error: { message: 'ENOSPC' } })
  props.detail = { ...EMAIL, id: 'm2' }
  await open()
  // `save` answers the newest request. Without this wait it could pick the first one, which is
  // already settled.
  await expect.poll(() => preparations).toHaveLength(2)
  await save({ success: true, data: { saved: true } })
  // The newest toast comes first, and the older error is still there.
  expect(toastTexts()).toEqual(['Saved as PDF', 'The PDF could not be saved.'])
})

// Each case pairs the answer to the save with the expected toasts. A cancelled save succeeds with
// `saved: false` and stays silent.
test.each([
  [{ success: true, data: { saved: true } }, ['Saved as PDF']],
  [{ success: true, data: { saved: false, canceled: true } }, []],
  [{ success: false, error: { message: 'ENOSPC' } }, ['The PDF could not be saved.']],
])('saving closes the preview and reports the real outcome: %j', async (result, texts) => {
  const { preparations, held, endSave } = await openPreview()
  preparations[0]?.answer(PDF)
  await expect.element(dialog.getByText('2 pages')).toBeVisible()
  await button('Save as PDF').click()
  await expect.element(button('Letter')).toBeDisabled()
  // The main process still needs the document.
  expect(held.size).toBe(1)
  endSave(result)
  await expect.element(dialog).not.toBeInTheDocument()
  expect(toastTexts()).toEqual(texts)
  // Saving reuses the previewed document and prepares no second one.
  expect(preparations).toHaveLength(1)
})
