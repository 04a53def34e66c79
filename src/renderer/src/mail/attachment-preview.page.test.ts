/*
 * Runs the attachment preview window in a real browser against a simulated main process.
 * `openPreview` installs a bridge with canned replies, mounts the app and returns a record that
 * keeps filling while the test pages, saves and closes. The tests then compare what is visible
 * with what was asked for, since many rules concern requests that must not be made, or not twice.
 * Each test supplies its own files and, where needed, its own `read` function, which decides the
 * bytes, the delay or the failure of a file.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { nextTick } from 'vue'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import type { AttachmentRequest, OpenWithChoice } from '#shared/types/attachment-requests.ts'
import type { PreviewedAttachment } from '#shared/types/window-start.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { speak } from '#tests/support/page/speak.ts'
import AttachmentPreviewApp from './attachment-preview-app.vue'

/**
 * The MIME type is empty by default, so the window has only the file name and the bytes to go by.
 * `fields` comes last and can override everything, the id included.
 */
const file = (filename: string, fields: Partial<PreviewedAttachment> = {}): PreviewedAttachment => ({
  id: `id of ${filename}`,
  filename,
  mimeType: '',
  size: 10,
  ...fields,
})

/**
 * Null stands for a read that fails; a promise lets a test hold back the answer.
 */
type Read = (request: AttachmentRequest) => Uint8Array | null | Promise<Uint8Array | null>

/** Returns what the window asked of the main process. */
const openPreview = (
  attachments: readonly PreviewedAttachment[],
  read: Read = ({ filename }) => new TextEncoder().encode(`Text of ${filename}`),
  apps?: readonly OpenWithChoice[],
) => {
  // Several tests provoke failures on purpose, and their logged errors would clutter the test
  // output.
  vi.spyOn(console, 'error').mockReturnValue()
  const asked = {
    read: [] as string[],
    opened: [] as (string | null | undefined)[],
    saved: [] as AttachmentRequest[],
    closed: 0,
  }
  const done = { success: true, data: true } as const
  const { push } = openPageBridge(
    {
      log: { forward: () => done },
      mail: {
        // The name is recorded before the answer is awaited, so reads that fail or are still
        // pending count too.
        async fetchAttachmentBytes(request) {
          asked.read.push(request.filename)
          const bytes = await read(request)
          return bytes ? { success: true, data: { bytes } } : { success: false, error: { message: 'gone' } }
        },
        // Reads from storage are not recorded in `asked.read`, and their text begins with "Stored"
        // to tell them from reads of a message.
        async fetchAttachmentBytesFromStorageUrl({ filename }) {
          return { success: true, data: { bytes: new TextEncoder().encode(`Stored ${filename}`) } }
        },
        // Leaving out `apps` makes the system report that it cannot offer other applications; an
        // empty list would still count as supported.
        listOpenWithApps: () => ({
          success: true,
          data: { supported: apps !== undefined, apps: apps ?? [] },
        }),
        // Both ways of opening fail, but with different messages: `cancelled` when the user was to
        // choose a program, and a real error for a program from the list.
        openAttachmentWith({ appPath, choose }) {
          asked.opened.push(appPath)
          return { success: false, error: { message: choose ? 'cancelled' : 'no such program' } }
        },
        downloadAttachment(request) {
          asked.saved.push(request)
          return { success: true, data: { path: '' } }
        },
      },
      window: {
        close() {
          asked.closed++
          return done
        },
      },
    },
    { attachmentPreviewInit: { accountId: 'gmail-a', messageId: 'm1', attachments, initialIndex: 0 } },
  )
  // Runs also when a test fails, so that neither the spies nor the bridge leak into the next one.
  // The last test mounts the app without a bridge of its own.
  onTestFinished(() => {
    vi.restoreAllMocks()
    Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL)
  })
  showComponent(AttachmentPreviewApp)
  // `Object.assign` returns the same `asked` object, not a copy, so the counters and lists stay
  // live for the test.
  return Object.assign(asked, { push })
}

const press = (keys: string) => userEvent.keyboard(keys)

test('a file that failed is read again when the user returns to it or the network is back, and can be saved all the same', async () => {
  let isOnline = false
  // The closure looks at `isOnline` at each read, so changing the variable later is enough to make
  // the next read succeed.
  const asked = openPreview([file('', { mimeType: 'text/plain', messageId: 'm0' }), file('b.txt')], () =>
    isOnline ? new TextEncoder().encode('Back') : null,
  )
  await expect.element(page.getByText('This file could not be loaded.')).toBeVisible()
  await press('{Control>}s{/Control}')
  // A file without a name is requested as `attachment`, and the file's own message id `m0` takes
  // precedence over the window's `m1`.
  expect(asked.saved).toMatchObject([{ filename: 'attachment', messageId: 'm0', openAfter: true }])
  await press('{ArrowRight}{ArrowLeft}')
  // The second `attachment` shows that a failure is not kept as a result: returning to the file
  // asks again.
  await expect.poll(() => asked.read).toEqual(['attachment', 'b.txt', 'attachment'])
  await expect.element(page.getByText('This file could not be loaded.')).toBeVisible()
  isOnline = true
  // No key is pressed here. The news that the network is back has to start the new read by itself.
  asked.push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.element(page.getByText('Back')).toBeVisible()
})

test('a double click saves a file once, and so does a key that is held down', async () => {
  const asked = openPreview([file('a.txt')])
  await page.getByRole('button', { name: 'Save' }).dblClick()
  expect(asked.saved).toHaveLength(1)
  // `repeat: true` is what the browser sets on the keydown events of a key that is held down. This
  // one must not save.
  window.dispatchEvent(new KeyboardEvent('keydown', { key: 's', ctrlKey: true, repeat: true }))
  await press('{Control>}s{/Control}')
  // One save came from the double click and one from the fresh key press; the repeated event added
  // none.
  expect(asked.saved).toHaveLength(2)
  // The S key on a Russian keyboard.
  window.dispatchEvent(new KeyboardEvent('keydown', { key: 'ы', code: 'KeyS', ctrlKey: true }))
  // The event carries a Cyrillic letter as its `key`, so the shortcut can only be recognised by
  // the physical key in `code`.
  await expect.poll(() => asked.saved).toHaveLength(3)
})

test('a table that an old program has written is readable', async () => {
  // These bytes are not valid UTF-8, so a decoder that knows nothing else would show replacement
  // characters in place of the umlaut.
  openPreview([file('Größen.csv')], () => Uint8Array.from([0x47, 0x72, 0xf6, 0xdf, 0x65]))
  await expect.element(page.getByText('Größe', { exact: true })).toBeVisible()
})

test('paging back and forth reads each file once, and never shows the text or title of another', async () => {
  // Holds back the first file, so that its text arrives while the second one is on screen.
  const slow = Promise.withResolvers<Uint8Array>()
  const asked = openPreview([file('a.txt'), file('b.txt'), file('c.txt', { id: '' })], ({ filename }) =>
    filename === 'a.txt' ? slow.promise : new TextEncoder().encode('Text of b'),
  )
  // The left arrow does nothing on the first file. If it wrapped around to the last one, the right
  // arrow would lead back to `a.txt` and not to `b.txt`.
  await press('{ArrowLeft}{ArrowRight}')
  await expect.element(page.getByText('Text of b')).toBeVisible()
  expect(document.title).toBe('b.txt')
  slow.resolve(new TextEncoder().encode('Text of a'))
  await press('{ArrowLeft}')
  await expect.element(page.getByText('Text of a')).toBeVisible()
  expect(document.title).toBe('a.txt')
  await press('{ArrowRight}')
  await expect.element(page.getByText('Text of b')).toBeVisible()
  // The second press stays on `c.txt`, the last file. Its id is empty and it has no storage
  // address, so it is reported as not ready and is not read.
  await press('{ArrowRight}{ArrowRight}')
  await expect.element(page.getByText('This file is not ready yet.', { exact: false })).toBeVisible()
  expect(asked.read).toEqual(['a.txt', 'b.txt'])
})

test('in a language that is read from right to left, the left arrow shows the next file', async () => {
  openPreview([file('a.txt'), file('b.txt')])
  await speak('he-IL')
  await press('{ArrowLeft}')
  await expect.element(page.getByText('Text of b.txt')).toBeVisible()
  await press('{ArrowRight}')
  await expect.element(page.getByText('Text of a.txt')).toBeVisible()
})

test('a picture of a kind that the browser does not know is not said to have failed', async () => {
  openPreview([file('photo.heic')])
  await expect.element(page.getByRole('alert')).toHaveTextContent('No preview for this kind of file')
})

test('a drawing that keeps the browser busy for ever does not block the next file', async () => {
  // Each group uses the one below it ten times, so nine levels multiply one path to 10^9 copies
  // from a few kilobytes of markup.
  const levels = [1, 2, 3, 4, 5, 6, 7, 8, 9].map(
    level => `<g id="a${level}">${`<use href="#a${level - 1}"/>`.repeat(10)}</g>`,
  )
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg"><path id="a0" d="M0 0h9v9"/>${levels.join('')}</svg>`
  openPreview([file('Logo.svg'), file('Broken.svg'), file('b.txt')], ({ filename }) =>
    new TextEncoder().encode(filename === 'Logo.svg' ? drawing : `Text of ${filename}`),
  )
  // Only the title of the frame is checked, because the drawing itself may never finish.
  await expect.poll(() => document.querySelector('iframe')?.title).toBe('Logo.svg')
  await press('{ArrowRight}')
  // The bytes of `Broken.svg` are plain text and no drawing, so this file ends in the message.
  await expect.element(page.getByRole('alert')).toHaveTextContent('No preview for this kind of file')
  await press('{ArrowRight}')
  await expect.element(page.getByText('Text of b.txt')).toBeVisible()
})

test('no file is read that cannot be shown', async () => {
  // The archive is refused for its kind and the text for its 26 MiB, both known from the
  // attachment's details before any read.
  const asked = openPreview([file('a.zip'), file('b.txt', { size: 26 * 2 ** 20 })])
  await expect.element(page.getByText('No preview for this kind of file')).toBeVisible()
  await press('{ArrowRight}')
  await expect.element(page.getByText('This file is too large for a preview')).toBeVisible()
  expect(asked.read).toEqual([])
})

test('a PDF from a message is saved by its viewer, or by our own button when it did not load', async () => {
  // At 100 MiB this file is far larger than the text refused above, yet it is shown: the frame
  // loads it from an address of its own.
  openPreview([file('x.pdf', { size: 100 * 2 ** 20 })])
  const frame = page.getByTestId('attachment-preview-pdf-frame')
  await expect.element(frame).toHaveAttribute('src', expect.stringMatching(/^https:\/\/preview\..*\/x\.pdf$/))
  const save = page.getByRole('button', { name: 'Save' })
  // Imitates the error report of the PDF viewer. The sender is a parameter because the window must
  // accept the report from its own frame only.
  const report = (source: Window | null) =>
    window.dispatchEvent(
      new MessageEvent('message', { source, data: { type: 'vedovud-attachment-preview-error' } }),
    )
  report(window)
  // Gives Vue the time to render. Without it the button would be missing in any case, and the
  // check would prove nothing.
  await nextTick()
  await expect.element(save).not.toBeInTheDocument()
  report(document.querySelector('iframe')?.contentWindow ?? null)
  await expect.element(page.getByText('This PDF could not be shown.', { exact: false })).toBeVisible()
  await expect.element(save).toBeVisible()
})

test('a PDF that is declared as HTML is opened as a PDF, and a web page is shown as its source', async () => {
  const html = '<script>parent.hacked = true</script>'
  const types: string[] = []
  const createUrl = URL.createObjectURL
  // Records the type of each blob that gets an address and still creates the address, so the
  // preview keeps working.
  vi.spyOn(URL, 'createObjectURL').mockImplementation(blob => {
    if (blob instanceof Blob) types.push(blob.type)
    return createUrl(blob)
  })
  const storageUrl = 'private://files/1'
  openPreview([file('a.html'), file('x.pdf', { mimeType: 'text/html', storageUrl })], () =>
    new TextEncoder().encode(html),
  )
  await expect.element(page.getByText(html)).toBeVisible()
  await press('{ArrowRight}')
  // The exact list proves two things: the PDF did not keep its declared type `text/html`, and the
  // web page, shown before it, was not given a blob address at all.
  await expect.poll(() => types).toEqual(['application/pdf'])
})

test('a playlist shows as text, whatever its name: a player would ask the servers in it', async () => {
  const playlist = '#EXTM3U\nhttp://songs.example/1'
  const names = ['clip.mp4', 'song.mp3', 'list.m3u']
  openPreview(
    names.map(name => file(name, { mimeType: name === 'list.m3u' ? 'audio/x-mpegurl' : '' })),
    ({ filename }) => new TextEncoder().encode(`${playlist}/${filename}`),
  )
  for (const name of names) {
    await expect.element(page.getByText(`songs.example/1/${name}`, { exact: false })).toBeVisible()
    await press('{ArrowRight}')
  }
})

test('a drawing shows also when its sender has called it XML', async () => {
  const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"></svg>'
  openPreview([file('plan.svg', { mimeType: 'text/xml' })], () => new TextEncoder().encode(drawing))
  await expect.poll(() => document.querySelector('iframe')?.title).toBe('plan.svg')
})

test('a drawing whose styles are nested too deep is shown without them and does not crash the window', async () => {
  // The 50,000 unclosed blocks make 100,000 characters, so a frame document of less than 1000
  // shows that the styles were removed.
  const sheet = `<style>${'a{'.repeat(50_000)}</style>`
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20">${sheet}</svg>`
  openPreview([file('plan.svg')], () => new TextEncoder().encode(drawing))
  const readLength = () => document.querySelector('iframe')?.srcdoc.length
  await expect.poll(readLength).toBeGreaterThan(0)
  expect(readLength()).toBeLessThan(1000)
})

test('Escape closes the menu of applications first and the window second', async () => {
  const apps = [{ path: '/apps/viewer', name: 'Viewer', preferred: true }]
  const asked = openPreview([file('a.txt')], undefined, apps)
  await page.getByRole('button', { name: 'Open with' }).click()
  await press('{Escape}')
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
  expect(asked.closed).toBe(0)

  // Waits until the menu has closed, as otherwise the next click on "Open with" would meet a menu
  // that is still open.
  const choose = async (name: string) => {
    await page.getByRole('button', { name: 'Open with' }).click()
    await page.getByRole('menuitem', { name }).click()
    await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
  }
  await choose('Choose another application…')
  // The reply was `cancelled`. Backing out of the choice is no failure, so no alert may appear.
  expect(document.querySelector('[role="alert"]')).toBeNull()
  await choose('Viewer')
  await expect.element(page.getByRole('alert')).toBeVisible()
  // Null stands for the choice of another application; a listed one is asked for by its path.
  expect(asked.opened).toEqual([null, '/apps/viewer'])

  await press('{Escape}')
  expect(asked.closed).toBe(1)
})

test('a window that was opened without any files says so', async () => {
  showComponent(AttachmentPreviewApp)
  await expect.element(page.getByText('There is no file to show here.', { exact: false })).toBeVisible()
})
