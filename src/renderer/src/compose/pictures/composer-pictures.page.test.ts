/*
 * Shows the real composer in a browser page and checks what becomes of pictures in its text when
 * they are pasted, dragged, cut, undone, uploaded, or fail to load. A test mounts it with
 * showComposer, whose bridge keeps picture uploads pending until the test answers them, so states
 * in the middle of an upload can be examined. Content mostly enters through synthetic paste
 * events; the tests then compare the editable text on the page with snapshot(), the form in which
 * the message is saved. The locator of the text is shared, so a test closes one composer before it
 * shows the next.
 */
import { beforeEach, expect, test } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { h, nextTick, shallowRef } from 'vue'
import { useAppToast } from '#renderer/core/toasts.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import { buildInlineAttachmentUrl } from '#shared/mail/attachment-url.ts'
import type { ComposeDraftSnapshot, FileUpload } from '#shared/types/compose.ts'
import type { EmailAttachment } from '#shared/types/email.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { boxAtRest } from '#tests/support/page/box-at-rest.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { mouse } from '#tests/support/page/mouse.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import type { ComposerInputs } from '../composer-context.ts'
import InlineComposer from '../inline-composer.vue'
import { buildReplyHtml } from '../quote-block.ts'

const GMAIL = exampleAccount('gmail', [])
/**
 * Start of the addresses that stand for uploaded pictures. A digit is appended to tell them apart,
 * and the bytes behind them come from the readStored function that a test passes in.
 */
const STORED = 'https://viriroro.example/api/files/s/'

/** Draws a real picture, so that the browser knows its size. */
const drawPicture = async (width: number, height: number): Promise<Blob> => {
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')
  if (!context) throw new Error('No canvas')
  context.fillStyle = 'teal'
  context.fillRect(0, 0, width, height)
  return canvas.convertToBlob()
}

/**
 * The fixed type in the prefix fits because convertToBlob produces a PNG when it is given no type.
 */
const toDataUrl = async (picture: Blob): Promise<string> =>
  `data:image/png;base64,${new Uint8Array(await picture.arrayBuffer()).toBase64()}`

/**
 * The name has to match exactly, since a role query otherwise accepts a part of the name and
 * ignores case.
 */
const body = page.getByRole('textbox', { name: 'Message', exact: true })
/**
 * Queries the page again on each call, because pasting, undo and reopening can put other elements
 * in place of the ones found before.
 */
const pictures = () => [...body.element().querySelectorAll('img')]
/**
 * Throws unless exactly one picture is there, so that a test cannot measure or click a wrong one
 * when a paste has inserted none or two.
 */
const onlyPicture = (): HTMLImageElement => {
  const [picture, ...others] = pictures()
  if (!picture || others.length > 0) throw new Error(`${pictures().length} pictures`)
  return picture
}

/**
 * One pending upload: the file that the composer has handed over, and the function that settles
 * the promise it is waiting for.
 */
type Upload = Readonly<{ file: FileUpload; answer: (result: IpcResult<{ fileWrapperUrl: string }>) => void }>

/**
 * Mounts a composer with a faked mail bridge and returns the handles to steer it. The given inputs
 * override the defaults, so a test can replace the mode 'new'. Unless a test passes readStored,
 * reading stored bytes fails, and pictures that depend on it appear as broken.
 */
const showComposer = async (
  given: Partial<ComposerInputs> & Readonly<{ onCanSendChange?: (canSend: boolean) => void }>,
  readStored = async (): Promise<IpcResult<{ bytes: Uint8Array }>> => ({
    success: false,
    error: { message: 'Gone' },
  }),
) => {
  const uploads: Upload[] = []
  const sends: string[] = []
  const { push } = openPageBridge({
    mail: {
      send({ body }) {
        sends.push(body)
        return { success: true, data: { messageId: '', platform: 'gmail', queued: true, opId: 'op' } }
      },
      listSignatures: () => ({ success: false, error: { message: 'None' } }),
      searchContacts: () => ({ success: true, data: [] }),
      searchContactsRemote: () => ({ success: true, data: [] }),
      // The promise stays open until the test calls answer. Entries stand in the order in which
      // the composer asked, so uploads[1] is its second request, and a repeated attempt adds an
      // entry of its own.
      uploadInlineImage: file => new Promise(answer => uploads.push({ file, answer })),
      fetchAttachmentBytes: readStored,
      fetchAttachmentBytesFromStorageUrl: readStored,
    },
  })
  // Vue empties this ref when the composer is unmounted. A test that wants to call the instance
  // after close() must therefore fetch it with getComposer() beforehand.
  const composer = shallowRef<InstanceType<typeof InlineComposer>>()
  const isOpen = shallowRef(true)
  showComponent({
    setup() {
      // Signs the user in for every composer that is shown, also after a test has set the id to
      // null.
      useAccountsStore().userId = 'ada'
      // The box has a fixed size because tests calculate with it: the width expected of a large
      // screenshot is derived from these 700px.
      return () =>
        isOpen.value
          ? h('div', { style: 'display: flex; block-size: 560px; inline-size: 700px' }, [
              h(InlineComposer, { mode: 'new', accounts: [GMAIL], ...given, ref: composer }),
            ])
          : null
    },
  })
  // Several tests read the text right after this function returns, without polling, so the first
  // rendering and what it schedules must be through by then.
  await nextTick()
  await nextTick()
  return {
    uploads,
    sends,
    push,
    getComposer: () => composer.value,
    snapshot: (): ComposeDraftSnapshot => {
      if (!composer.value) throw new Error('The composer is closed')
      return composer.value.snapshot()
    },
    // Unmounts the composer while the component around it stays, and returns once Vue has applied
    // the change.
    close: async () => {
      isOpen.value = false
      await nextTick()
    },
    // Fits a composer with exactly one upload: the poll fails if a second one has started, so
    // calling it also checks that nothing was uploaded twice. The answer names the stored address
    // that ends in 0.
    async finishUpload(): Promise<void> {
      await expect.poll(() => uploads.length).toBe(1)
      uploads[0]?.answer({ success: true, data: { fileWrapperUrl: `${STORED}0` } })
    },
  }
}

/**
 * Sends a paste event to the text without touching the selection. A scripted event makes the
 * browser insert nothing by itself, so whatever appears was put there by the composer. It reaches
 * the text even while another field has the focus, which some tests rely on.
 */
const pasteOverSelection = (fill: (data: DataTransfer) => void): void => {
  const clipboardData = new DataTransfer()
  fill(clipboardData)
  body
    .element()
    .dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
}
/**
 * Moves the caret to the end of the text first, so the pasted content is appended and replaces
 * nothing.
 */
const paste = (fill: (data: DataTransfer) => void): void => {
  getSelection()?.selectAllChildren(body.element())
  getSelection()?.collapseToEnd()
  pasteOverSelection(fill)
}
/**
 * The file is declared as a PNG whatever its bytes are, which lets a test paste one that does not
 * decode.
 */
const pasteFile = (picture: Blob, name = 'shot.png') =>
  paste(data => data.items.add(new File([picture], name, { type: 'image/png' })))
const pasteHtml = (html: string) => paste(data => data.setData('text/html', html))

/**
 * An attachment that the text can cite. Its content id has angle brackets and a capital letter
 * while the messages mostly cite logo@x, so the composer finds it only if it ignores both
 * differences.
 */
const inlinePart = (change: Partial<EmailAttachment> = {}): EmailAttachment => ({
  id: 'part',
  filename: 'logo.png',
  mimeType: 'image/png',
  size: 10,
  contentId: '<Logo@x>',
  isInlineFromApi: true,
  ...change,
})

test('pictures that could not be read without a network come once the servers answer', async () => {
  const bytes = new Uint8Array(await (await drawPicture(30, 20)).arrayBuffer())
  let isOnline = false
  // The three pictures take different ways: the first has a storage address and no attachment id,
  // so its bytes come through readStored; the second has an id; the third is an ordinary web
  // address.
  const originMail = exampleEmail('draft', 0, {
    accountId: GMAIL.id,
    // No server listens at this address.
    htmlBody: '<p><img src="cid:logo@x"><img src="cid:sign@x"><img src="http://127.0.0.1:9/web.png"></p>',
    attachments: [
      inlinePart({ id: '', storageUrl: `${STORED}9` }),
      inlinePart({ filename: 'sign.png', contentId: '<sign@x>' }),
    ],
  })
  const { push, snapshot, uploads } = await showComposer({ mode: 'draft', originMail }, async () =>
    isOnline ? { success: true, data: { bytes } } : { success: false, error: { message: 'No connection' } },
  )
  const brokenNames = () =>
    [...body.element().querySelectorAll('.vdv-broken-img')].map(({ textContent }) => textContent)
  await expect.poll(brokenNames).toEqual(['logo.png', ''])
  await expect.poll(() => pictures()[2]?.complete).toBe(true)
  // Kept for a comparison: reading the pictures again must not alter what would be saved.
  const before = snapshot().body
  // No main process serves the address of the second picture here.
  const askedAgain = pictures()
    .slice(1)
    .map(picture => new Promise(resolve => picture.addEventListener('error', resolve, { once: true })))
  // The order matters. The error listeners are attached and the reads switched to success before
  // the event goes out, as the composer may react to it at once.
  isOnline = true
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(() => pictures()[0]?.naturalWidth).toBe(30)
  // Both other pictures fail once more, and that is the proof that they were requested again:
  // without a new request no error event would come and the test would time out.
  await Promise.all(askedAgain)
  expect([brokenNames(), snapshot().body]).toEqual([[''], before])

  // The second half covers the other direction: an upload that failed while offline is repeated on
  // the next 'online', and the placeholder gives way to a cited picture.
  push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
  pasteHtml(`<img alt="Chart" src="${await toDataUrl(await drawPicture(30, 20))}">`)
  await expect.poll(() => uploads.length).toBe(1)
  uploads[0]?.answer({ success: false, error: { message: 'No connection' } })
  await expect.poll(brokenNames).toContain('Chart')
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(() => uploads.length).toBe(2)
  uploads[1]?.answer({ success: true, data: { fileWrapperUrl: `${STORED}8` } })
  await expect.poll(() => snapshot().body).toContain('alt="Chart" src="cid:vdv-')
  expect(brokenNames()).not.toContain('Chart')
})

test('a pasted screenshot shows at once in the width of the text, and is cited once it is uploaded', async () => {
  const { uploads, snapshot, finishUpload } = await showComposer({ prefillBody: '<p>See</p>' })
  pasteFile(await drawPicture(3000, 2000))
  await expect.poll(() => pictures().length).toBe(1)
  const { width, height } = onlyPicture().getBoundingClientRect()
  const { paddingLeft } = getComputedStyle(body.element())
  // The picture is 3000 pixels wide and has to shrink to the inner width of the text: the 700 of
  // the box less the padding on both sides.
  expect(width).toBe(700 - 2 * Number.parseFloat(paddingLeft))
  // The proportions must survive the shrinking: 3000 / 2000 is 1.5, compared as 150 so that
  // fractions of a pixel do not matter.
  expect(Math.round((width / height) * 100)).toBe(150)
  // While the upload runs there is no address to cite, so the saved text leaves the picture out
  // although the user sees it.
  expect(snapshot().body).not.toContain('<img')
  await finishUpload()
  await expect.poll(() => snapshot().attachments?.[0]?.status).toBe('uploaded')
  const { body: sent, attachments = [] } = snapshot()
  const [entry] = attachments
  expect(attachments).toMatchObject([{ isInline: true, filename: 'shot.png', storageUrl: `${STORED}0` }])
  expect(sent).toContain(`src="cid:${entry?.contentId}"`)
  // What serves the display alone must not reach the message: object addresses, data attributes
  // and the classes of the editor.
  expect(sent).not.toMatch(/blob:|data-|vdv-inline|is-uploading/)
  expect(uploads).toHaveLength(1)
})

test('pictures stand where the user has written last while they are in the subject, and the caret stays there', async () => {
  const { getComposer } = await showComposer({ prefillBody: '<p>above</p><p>below</p>' })
  // Offset 5 is the end of 'above'. This is the place the composer has to remember once the focus
  // moves to the subject.
  getSelection()?.collapse(body.element().querySelector('p')?.firstChild ?? null, 5)
  const subject = page.getByRole('textbox', { name: 'Subject' })
  await subject.fill('Pla')
  const picture = await drawPicture(30, 20)
  pasteOverSelection(data => {
    for (const name of ['1.png', '2.png']) data.items.add(new File([picture], name, { type: 'image/png' }))
  })
  await expect.poll(() => pictures().length).toBe(2)
  // Both pictures stand in the first paragraph and in the order of the clipboard. An img adds no
  // text, so the paragraph still reads 'above'.
  expect(pictures().map(({ alt, parentElement }) => [alt, parentElement?.textContent])).toEqual([
    ['1.png', 'above'],
    ['2.png', 'above'],
  ])
  // A real key press goes wherever the focus is. 'Pla' becomes 'Plan' only if neither the focus
  // nor the caret has left the end of the subject.
  await userEvent.keyboard('n')
  await expect.element(subject).toHaveValue('Plan')

  // The field of the assistant's panel lies in the text.
  getComposer()?.openAiWrite('shortcut')
  const promptField = page.getByRole('textbox', { name: 'What should it say?' })
  await expect.element(promptField).toHaveFocus()
  pasteOverSelection(data => data.items.add(new File([picture], '3.png', { type: 'image/png' })))
  await expect.poll(() => pictures().length).toBe(3)
  // The last paragraph is unchanged, so the third picture was not simply appended to the end of
  // the text.
  expect(body.element().lastElementChild?.outerHTML).toBe('<p>below</p>')
  await expect.element(promptField).toHaveFocus()
})

test('a pasted picture leaves the focus at the button to which the user has gone meanwhile', async () => {
  await showComposer({ prefillBody: '<p>See</p>' })
  await userEvent.click(body)
  const picture = new File([await drawPicture(30, 20)], 'shot.png', { type: 'image/png' })
  pasteOverSelection(data => data.items.add(picture))
  const sender = page.getByRole('button', { name: /^From/ })
  // The focus moves right after the paste event, before the picture is seen in the text. The
  // insertion that follows must not pull it back.
  sender.element().focus()
  await expect.poll(() => pictures().length).toBe(1)
  await expect.element(sender).toHaveFocus()
})

test('a composer that closes during an upload still puts the picture into its text, or reports that it is missing', async () => {
  const { getComposer, close, finishUpload } = await showComposer({
    prefillTo: ['ada@post.example'],
    prefillBody: '<p>See</p>',
  })
  pasteFile(await drawPicture(30, 20))
  // The composer closes before the picture has been measured.
  const composer = getComposer()
  composer?.flushPendingForClose()
  // Asked for before the composer closes and awaited after it, since the upload is answered in
  // between. It yields the finished entries, or null when nothing is on its way, hence the
  // fallback to an empty list below.
  const arrival = composer?.waitForUploads()
  await close()
  await finishUpload()
  const [entry] = (await arrival) ?? []
  expect(entry).toMatchObject({ filename: 'shot.png', storageUrl: `${STORED}0`, status: 'uploaded' })
  // The instance still answers after it was unmounted, and its draft has the recipient, the
  // attachment and the citation that came too late for the page.
  const draft = composer?.snapshot()
  expect(draft).toMatchObject({ to: ['ada@post.example'], attachments: [{ contentId: entry?.contentId }] })
  expect(draft?.body).toMatch(new RegExp(`See.*src="cid:${entry?.contentId}"`))

  const second = await showComposer({ prefillBody: '<p>See</p>' })
  pasteFile(await drawPicture(30, 20), 'lost.png')
  await expect.poll(() => second.uploads.length).toBe(1)
  await second.close()
  // Here nobody has asked for the outcome with waitForUploads, so a notice is what tells the user
  // about the loss.
  second.uploads[0]?.answer({ success: false, error: { message: 'No' } })
  const notices = () => useAppToast().toasts.value.map(({ text }) => text)
  await expect.poll(notices).toEqual(['lost.png could not be uploaded.'])

  const third = await showComposer({ prefillBody: '<p>See</p>' })
  pasteFile(await drawPicture(30, 20), 'private.png')
  await expect.poll(() => third.uploads.length).toBe(1)
  const end = third.getComposer()?.waitForUploads()
  await third.close()
  // Nobody is told about a file of a user who has signed out.
  useAccountsStore().userId = null
  third.uploads[0]?.answer({ success: false, error: { message: 'No' } })
  // Waits until the failure has been dealt with. Without this the check below could pass merely
  // because a notice had not appeared yet. The one that remains comes from the second composer.
  await end
  expect(notices()).toEqual(['lost.png could not be uploaded.'])
})

test('a draft that is open again shows what its earlier composer still uploads, and waits for it to be sent', async () => {
  const first = await showComposer({ prefillBody: '<p>See</p>' })
  pasteFile(await drawPicture(30, 20))
  pasteFile(await drawPicture(30, 20), 'lost.png')
  await expect.poll(() => first.uploads.length).toBe(2)
  const left = first.getComposer()
  const arrival = left?.waitForUploads()
  await first.close()
  // Collects each report of whether the message can be sent; the last entry is the current state.
  const sendable: boolean[] = []
  const { getComposer, snapshot } = await showComposer({
    prefillTo: ['ada@post.example'],
    prefillBody: '<p>See</p>',
    onCanSendChange: canSend => sendable.push(canSend),
  })
  if (!left || !arrival) throw new Error('Nothing is on its way')
  // Not awaited, because the uploads behind arrival are answered further down.
  void getComposer()?.expectFiles(left.listOwnUploads(), arrival)
  await expect.element(page.getByText('shot.png')).toBeVisible()
  expect(sendable.at(-1)).toBe(false)
  // This composer uploads nothing itself, so nothing waits if it closes too.
  expect(getComposer()?.waitForUploads()).toBeNull()
  // The answers come in reverse order, the failure first. Sending becomes possible again after
  // both, although one file is lost.
  first.uploads[1]?.answer({ success: false, error: { message: 'No' } })
  first.uploads[0]?.answer({ success: true, data: { fileWrapperUrl: `${STORED}0` } })
  await expect.poll(() => sendable.at(-1)).toBe(true)
  getComposer()?.addUploadedFiles(await arrival)
  // The lost file is absent. The other one counts as an ordinary attachment, because the text of
  // this composer has no picture that cites it.
  expect(snapshot().attachments).toMatchObject([
    { filename: 'shot.png', storageUrl: `${STORED}0`, status: 'uploaded', isInline: false },
  ])
})

test('a picture that cannot be uploaded goes, and one that came with text stays as a broken one', async () => {
  const { uploads, snapshot } = await showComposer({ prefillBody: '<p>See</p>' })
  pasteFile(await drawPicture(30, 20))
  await expect.poll(() => uploads.length).toBe(1)
  uploads[0]?.answer({ success: false, error: { message: 'No' } })
  // A picture pasted as a file vanishes with a notice when its upload fails. One that came within
  // text, as below, leaves a placeholder with its description, since the words around it may refer
  // to it.
  await expect.poll(() => pictures().length).toBe(0)
  await expect.element(page.getByText('shot.png could not be uploaded.')).toBeVisible()

  pasteHtml(`<p>Text <img alt="Chart" src="${await toDataUrl(await drawPicture(30, 20))}"></p>`)
  await expect.poll(() => uploads.length).toBe(2)
  uploads[1]?.answer({ success: false, error: { message: 'No' } })
  await expect.poll(() => body.element().querySelector('.vdv-broken-img')?.textContent).toBe('Chart')
  // The placeholder remains in the text, but the failed upload must not stay in the list of
  // attachments.
  await expect.poll(() => snapshot().attachments).toEqual([])
})

test('a sent message names no mailbox whose picture could not be read, and its draft reads it again', async () => {
  const address = buildInlineAttachmentUrl('imap-private@mail.test', 'id', '2')
  const { sends, getComposer, snapshot, close } = await showComposer({ prefillTo: ['ada@mail.test'] })
  const chart = '<img src="blob:https://x.example/1" alt="Chart">'
  pasteHtml(
    `<p>See <img src="${address}" alt="Plan"> ${chart} <a href="vedovud-agent-file://file/c2ln">the file</a></p>`,
  )
  await expect.poll(() => body.element().querySelector('.vdv-broken-img')).not.toBeNull()
  // Taken before sending, since this is the form in which the message is reopened below. It must
  // still tell where the picture can be read, whereas the sent text must not.
  const htmlBody = snapshot().body
  await getComposer()?.send()
  expect(sends).toHaveLength(1)
  // The pictures go out as bare img elements with their descriptions, and the link keeps its
  // words, so the sentence stays readable without the addresses.
  expect(sends[0]).toMatch(/See <img alt="Plan"[^>]*> <img alt="Chart"[^>]*> <a[^>]*>the file/)
  expect(sends[0]).not.toMatch(/vedovud-a|blob:|aW1hcC1/)
  await close()

  const bytes = new Uint8Array(await (await drawPicture(30, 20)).arrayBuffer())
  const originMail = exampleEmail('draft', 0, { accountId: GMAIL.id, htmlBody })
  // This time the bytes can be read, so the picture named Plan is uploaded, its file name made
  // from the description. The one with the blob address leads to no upload.
  const reopened = await showComposer({ mode: 'draft', originMail }, async () => ({
    success: true,
    data: { bytes },
  }))
  await expect.poll(() => reopened.uploads.map(({ file }) => file.filename)).toEqual(['Plan.png'])
})

test('the pictures from a word processor are pasted too, and the user is told of one whose bytes are missing', async () => {
  const { uploads, snapshot, finishUpload } = await showComposer({ prefillBody: '<p>See</p>' })
  const picture = new Uint8Array(await (await drawPicture(30, 20)).arrayBuffer())
  // Breaks the hexadecimal digits into lines of 64, so the reader of the RTF has to skip line
  // breaks inside the data.
  const hex = picture.toHex().replace(/.{64}/g, '$&\r\n')
  // Holds four \pict groups: the bullet of a list, the wanted PNG, its WMF fallback for older
  // readers, and an EMF. The first img of the HTML must be paired with the PNG, so neither the
  // bullet nor the fallback may count as a picture of the text.
  const rtf = String.raw`{\rtf1\ansi{\*\listpicture{\pict\pngblip 00}}Gr\'fc\'dfe {\*\shppict{\pict{\*\picprop\shplid1025{\sp{\sn a}{\sv 1}}}
\picscalex100\pngblip\bliptag-12{\*\blipuid 3f00}${hex}}}{\nonshppict{\pict\wmetafile8
0100}} {\*\shppict{\pict\emfblip 0100}}}`
  // Imitates the markup of a word processor: the img sits between conditional comments and points
  // to a local file that a page cannot read, so the bytes have to come from the RTF.
  const image = (name: string) =>
    `<![if !vml]><img width=30 height=20\nsrc="file:///C:/Users/Ada/Temp/msohtmlclip1/01/${name}" v:shapes="Picture_x0020_1"><![endif]>`
  paste(data => {
    data.setData(
      'text/html',
      `<html><body><!--StartFragment--><p class=MsoNormal>Gr\u00fc\u00dfe ${image('image001.png')} ${image('My%20dog.gif')}</p>`,
    )
    data.setData('text/rtf', rtf)
  })
  // Expects exactly one upload, which also shows that the second image, available as an EMF alone,
  // starts none.
  await finishUpload()
  expect(uploads[0]?.file.fileBytes).toEqual(picture)
  await expect
    .poll(() => snapshot().body.match(/<img[^>]*>/g))
    .toEqual([expect.stringContaining('src="cid:')])
  // The notice shows the name in readable form: 'My%20dog.gif' in the address becomes 'My
  // dog.gif'.
  await expect.element(page.getByText('My dog.gif could not be uploaded.')).toBeVisible()
})

test('a picture copied from a file of the agent stays out, with its link that opens the file, and the user is told', async () => {
  const { snapshot } = await showComposer({ prefillBody: '<p>See</p>' })
  pasteHtml('<p>The <img src="vedovud-agent-file://file/c2ln" alt="Bridge.jpg">bridge</p>')
  await expect.element(page.getByText('Bridge.jpg could not be uploaded.')).toBeVisible()
  // The text closes up around the removed picture: 'The ' and 'bridge' now stand side by side.
  expect(snapshot().body).toContain('The bridge')
  expect(snapshot().body).not.toContain('<img')
})

test('a picture that the reader held back leaves no broken one where its text is pasted', async () => {
  const { snapshot } = await showComposer({ prefillBody: '<p>See</p>' })
  // This address leads nowhere, so there is nothing to load and no description to show. The
  // picture is dropped without a placeholder.
  pasteHtml('<p>The <img src="about:invalid" width="300" height="80">offer</p>')
  await expect.poll(() => snapshot().body).toContain('offer')
  expect(snapshot().body).not.toContain('<img')
})

test('what is copied or dragged out of a quote leaves the pictures there that are held back', async () => {
  const web = 'https://news.test/a.png'
  // Names the web address twice, once as a picture and once as a background in a style, because
  // both would load something from the server.
  const quoted = `<p>The offer <img src="${web}"></p><table><tr><td style="background: url(${web})">Now</td></tr></table>`
  const quote = buildReplyHtml(exampleEmail('mail', 0, { htmlBody: quoted }))
  const originMail = exampleEmail('draft', 0, { accountId: GMAIL.id, htmlBody: `<p>See</p>${quote}` })
  const { snapshot } = await showComposer({ mode: 'draft', originMail })
  // The first paragraph is the user's own, the second is the first one inside the quote. Its
  // parent therefore holds the whole quoted content, which is copied below.
  const [own, original] = body.element().querySelectorAll('p')
  if (!own || !original) throw new Error('Not shown')
  const copied = original.parentElement?.innerHTML ?? ''
  for (const place of [own, original]) {
    getSelection()?.selectAllChildren(place)
    getSelection()?.collapseToEnd()
    pasteOverSelection(data => data.setData('text/html', copied))
  }
  // Splits in front of the div that starts the quote. The lookahead keeps that tag, so the parts
  // are what the user has written and the quote.
  const readParts = () => snapshot().body.split(/(?=<div id=)/)
  const [written, kept] = readParts()
  expect(written).toMatch(/See.*offer.*Now/)
  expect(written).not.toMatch(/news\.test|<img/)
  // The quote had two addresses, and the copy pasted into it brings two more, so 2 + 2 = 4. In the
  // user's own part the same copy must have lost them.
  expect(kept?.match(/news\.test/g)).toHaveLength(4)

  getSelection()?.selectAllChildren(original)
  // A point near the start of the paragraph, so that the drag takes hold of the selected words and
  // not of a picture.
  const onText = { x: 20, y: 8 }
  await userEvent.dragAndDrop(original, own, { sourcePosition: onText, targetPosition: onText })
  // The first part contained 'offer' since the paste above. That the quote no longer does is what
  // shows that the text has moved.
  expect(readParts().map(part => part.includes('offer'))).toEqual([true, false])
  expect(readParts()[0]).not.toMatch(/news\.test|<img/)
})

test('a drawing goes along as a file: Gmail and Outlook show none in the text', async () => {
  await showComposer({ prefillBody: '<p>See</p>' })
  paste(data => data.items.add(new File(['<svg/>'], 'Plan.svg', { type: 'image/svg+xml' })))
  await expect.element(page.getByRole('button', { name: 'Remove attachment: Plan.svg' })).toBeVisible()
  expect(pictures()).toEqual([])
})

test('a message waits for the user when a file could not be uploaded: it would leave without it', async () => {
  const sendable: boolean[] = []
  await showComposer({
    prefillTo: ['ada@post.example'],
    prefillBody: '<p>See</p>',
    onCanSendChange: canSend => sendable.push(canSend),
  })
  expect(sendable.at(-1)).toBe(true)
  paste(data => data.items.add(new File(['plan'], 'Plan.txt', { type: 'text/plain' })))
  await expect.element(page.getByText('Upload failed')).toBeVisible()
  // A failed file blocks sending until the user removes it, and the last line of this test sees
  // the message become sendable again.
  expect(sendable.at(-1)).toBe(false)
  await userEvent.click(body)
  // One Tab leads from the text to the button that removes the file, so the whole way out can be
  // gone by keyboard.
  await userEvent.tab()
  await expect.element(page.getByRole('button', { name: 'Remove attachment: Plan.txt' })).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(body).toHaveFocus()
  expect(sendable.at(-1)).toBe(true)
})

test('after a file is removed, the focus returns to the text, which does not scroll', async () => {
  // Eighty paragraphs do not fit into the box, so the text can scroll at all.
  await showComposer({ prefillBody: '<p>See</p>'.repeat(80) })
  paste(data => data.items.add(new File(['plan'], 'Plan.txt', { type: 'text/plain' })))
  const remove = page.getByRole('button', { name: 'Remove attachment: Plan.txt' })
  await expect.element(remove).toBeVisible()
  // The paste has left the caret at the end of the text. With the first paragraph in view, a focus
  // that scrolls to the caret would shift it, and the comparison below would notice.
  body.element().querySelector('p')?.scrollIntoView()
  const place = () => body.element().querySelector('p')?.getBoundingClientRect().top
  const before = place()
  await remove.click()
  await expect.element(body).toHaveFocus()
  expect(place()).toBe(before)
})

test('the translated draft stays on show while its pictures are uploaded', async () => {
  const { getComposer, snapshot, finishUpload } = await showComposer({ prefillBody: '<p>See</p>' })
  pasteFile(await drawPicture(30, 20))
  await expect.poll(() => pictures().length).toBe(1)
  getComposer()?.openTranslatePreview()
  const preview = page.getByRole('dialog', { name: 'Translation', exact: true })
  await expect.element(preview).toBeVisible()
  await finishUpload()
  // Reads the message again, as the next save does. That must not close the translation.
  await expect.poll(() => snapshot().attachments?.[0]?.status).toBe('uploaded')
  // Gives the dialog the chance to react to the new state. Checked at once, one that is about to
  // close would still be there.
  await nextTick()
  expect(preview.query()).not.toBeNull()
})

test('undo brings back the text that a pasted picture has replaced', async () => {
  const html = '<p>See</p><p>the <b>plan</b></p>'
  await showComposer({ prefillBody: html })
  await userEvent.click(body)
  const [first, second] = [...body.element().querySelectorAll('p')].map(({ firstChild }) => firstChild)
  // Selects from behind the 'S' of 'See' to behind 'th' in the second paragraph. What remains is
  // 'S' + 'e ' + 'plan', which is the 'Se plan' expected below.
  if (first && second) getSelection()?.setBaseAndExtent(first, 1, second, 2)
  const picture = new File([await drawPicture(30, 20)], 'shot.png', { type: 'image/png' })
  pasteOverSelection(data => data.items.add(picture))
  await expect.poll(() => pictures().length).toBe(1)
  expect(body.element().textContent).toBe('Se plan')
  // A single undo has to restore the removed text, the paragraph break and the bold word, and take
  // the picture out again. The comparison of the markup covers all of it.
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(body.element().innerHTML).toBe(html)
})

test('a picture that is dragged to another place of the text moves, and is not attached again', async () => {
  const { uploads, snapshot, finishUpload } = await showComposer({ prefillBody: '<p>above</p><p>below</p>' })
  pasteFile(await drawPicture(60, 40))
  await finishUpload()
  await expect.poll(() => snapshot().attachments?.[0]?.status).toBe('uploaded')
  const target = await boxAtRest(() => body.element().querySelector('p'))
  const { left, top } = await boxAtRest(() => onlyPicture())
  // Takes hold of the picture in its middle, as it measures 60 by 40. The moves go step by step
  // because a browser begins a drag only after the pointer has travelled a little with the button
  // down.
  await mouse('press', left + 30, top + 20)
  await mouse('move', left + 50, top + 20)
  await mouse('move', target.left + 1, target.top + 5)
  await mouse('move', target.left + 2, target.top + 5)
  await mouse('release', target.left + 2, target.top + 5)
  await expect.poll(() => onlyPicture().parentElement?.textContent).toBe('above')
  // A move must not count as a paste: there is still one upload and one attachment.
  expect([uploads.length, snapshot().attachments?.length]).toEqual([1, 1])
})

test('a picture that does not decode is sent all the same, and shows its name', async () => {
  const { snapshot, finishUpload } = await showComposer({ prefillBody: '<p>See</p>' })
  // These bytes are no image, so the browser cannot show them. The file itself is intact for the
  // user, and is therefore uploaded and cited like any other.
  pasteFile(new Blob(['no picture']), 'cut.png')
  await expect.poll(() => body.element().querySelector('.vdv-broken-img')?.textContent).toBe('cut.png')
  await finishUpload()
  await expect.poll(() => snapshot().attachments?.[0]?.status).toBe('uploaded')
  expect(snapshot().body).toContain(`src="cid:${snapshot().attachments?.[0]?.contentId}"`)
})

test('a picture inside pasted text is uploaded, survives its removal by undo, and is not uploaded again', async () => {
  const { uploads, snapshot, finishUpload } = await showComposer({ prefillBody: '<p>See</p>' })
  pasteHtml(`<p>Text <img alt="www.example.com" src="${await toDataUrl(await drawPicture(300, 200))}"></p>`)
  await finishUpload()
  // The description alone would be the name of a program, which mail servers refuse.
  const filename = 'www.example.com.png'
  await expect.poll(() => snapshot().attachments).toMatchObject([{ status: 'uploaded', filename }])
  const cid = snapshot().attachments?.[0]?.contentId
  expect(snapshot().body).toContain(`src="cid:${cid}"`)

  // The click selects the picture, so Delete removes it. An attachment that the text no longer
  // cites leaves the list as well.
  await userEvent.click(onlyPicture())
  await userEvent.keyboard('{Delete}')
  await expect.poll(() => snapshot().attachments).toEqual([])
  expect(pictures()).toEqual([])
  await userEvent.keyboard('{Control>}z{/Control}')
  // Undo brings back the element, and with it the entry under its old content id and stored
  // address. The count of uploads below confirms that the known result was used again.
  await expect
    .poll(() => snapshot().attachments)
    .toMatchObject([{ contentId: cid, storageUrl: `${STORED}0`, filename }])
  expect(snapshot().body).toContain(`src="cid:${cid}"`)
  expect(uploads).toHaveLength(1)
})

test('a preset and a drag are one step of undo each, and change nothing else of the mail', async () => {
  const src = await toDataUrl(await drawPicture(500, 250))
  const { snapshot, finishUpload } = await showComposer({
    prefillBody: `<p style="font-family: Georgia; color: rgb(1, 2, 3)">See <a href="https://x.test/"><img alt="a.png" src="${src}" width="500"></a> there</p>`,
  })
  await finishUpload()
  await expect.poll(() => snapshot().attachments?.[0]?.status).toBe('uploaded')
  const widthOf = () => onlyPicture().getBoundingClientRect().width
  const before = snapshot().body
  await expect.poll(widthOf).toBe(500)

  await userEvent.click(onlyPicture())
  await page.getByRole('button', { name: 'Small' }).click()
  expect(widthOf()).toBe(240)
  const small = snapshot()
  // The browser keeps the blanks beside what it inserts.
  const plain = small.body
    .replace(' style="width: 240px; height: auto;" width="240"', ' width="500"')
    .replaceAll('&nbsp;', ' ')
  expect(plain).toBe(before)
  expect(small.attachments).toHaveLength(1)

  const { right, bottom } = await boxAtRest(onlyPicture)
  // Grips the corner just outside the picture and pulls it 60 pixels to the right, from right + 1
  // to right + 61. The width grows from 240 to 300.
  await mouse('press', right + 1, bottom + 1)
  await mouse('move', right + 41, bottom + 1)
  await mouse('move', right + 61, bottom + 1)
  await mouse('release', right + 61, bottom + 1)
  expect(widthOf()).toBe(300)
  // The drag consisted of two moves, yet one undo leads from 300 straight to 240, and the next one
  // from there to the original 500.
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(widthOf()).toBe(240)
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(widthOf()).toBe(500)
  expect(snapshot().attachments).toHaveLength(1)

  // The picture that undo has restored is not replaced by the next letter.
  await userEvent.keyboard('x')
  expect(widthOf()).toBe(500)
})

test('a picture that was clicked can be copied and cut by key, and what is written next leaves it alone', async () => {
  const src = await toDataUrl(await drawPicture(100, 50))
  const { finishUpload } = await showComposer({
    prefillBody: `<div>Look</div><img alt="a.png" src="${src}">`,
  })
  await finishUpload()
  await expect.poll(() => onlyPicture().classList.contains('is-uploading')).toBe(false)
  const taken: string[] = []
  // Notes the description of the picture that is selected at the moment of the event, or an empty
  // text if there is none. It thus shows what the browser would put on the clipboard.
  const note = () => taken.push(getSelection()?.getRangeAt(0).cloneContents().querySelector('img')?.alt ?? '')
  for (const name of ['copy', 'cut']) body.element().addEventListener(name, note)

  await userEvent.click(onlyPicture())
  // The x follows the copy at once. It has to be written beside the picture, as a letter typed
  // over a selected one would replace it.
  await userEvent.keyboard('{Control>}c{/Control}x')
  expect([taken, pictures().length, body.element().textContent]).toEqual([['a.png'], 1, 'Lookx'])
  await userEvent.click(onlyPicture())
  await userEvent.keyboard('{Control>}x{/Control}')
  expect([taken, pictures().length]).toEqual([['a.png', 'a.png'], 0])
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(pictures()).toHaveLength(1)

  // The other one of two copies stays, also when the next key deletes.
  body.element().prepend(onlyPicture().cloneNode(), 'Two')
  await userEvent.click(pictures()[1] as Element)
  // After the cut the caret stands where the second copy was. The Backspace that follows must not
  // delete the remaining picture.
  await userEvent.keyboard('{Control>}x{/Control}{Backspace}')
  expect(pictures()).toHaveLength(1)
})

// Runs twice, as the click on the picture can come while the focus is in the text itself or in
// another field.
test.each(['Message', 'Subject'])(
  'writing with an input method after a click from "%s" on a picture changes the text, and keeps the picture',
  async name => {
    const src = await toDataUrl(await drawPicture(100, 50))
    const { finishUpload } = await showComposer({
      prefillBody: `<div>Look</div><img alt="a.png" src="${src}">`,
    })
    await finishUpload()
    await expect.poll(() => onlyPicture().classList.contains('is-uploading')).toBe(false)

    await userEvent.click(page.getByRole('textbox', { name, exact: true }), { position: { x: 5, y: 10 } })
    await userEvent.keyboard('{End}')
    await userEvent.click(onlyPicture())
    await expect.element(page.getByRole('toolbar', { name: 'Picture' })).toBeVisible()
    // Goes through the browser's debugging protocol because key presses from userEvent start no
    // composition. The first call opens one with a single character, and the second replaces it
    // with the final two.
    await cdp().send('Input.imeSetComposition', { text: 'に', selectionStart: 1, selectionEnd: 1 })
    await cdp().send('Input.insertText', { text: '日本' })
    await userEvent.keyboard('{Backspace}')
    // Backspace takes the last of the two characters, so one is left behind 'Look'. It must hit
    // the text and not the picture that was clicked.
    expect(body.element().textContent).toBe('Look日')
    expect(pictures()).toHaveLength(1)
  },
)

test("a reply and a reopened draft show their messages' pictures and cite them as before", async () => {
  const html = '<p>Logo <img src="cid:logo@x"> and again <img src="CID:Logo@x"></p>'
  // Two attachments carry the same content id, and the text cites it twice in different case. Both
  // citations have to lead to the first attachment, the one with the id 'part'.
  const originMail = exampleEmail('mail', 0, {
    accountId: GMAIL.id,
    htmlBody: html,
    attachments: [inlinePart(), inlinePart({ id: 'other' })],
  })
  const address = buildInlineAttachmentUrl(GMAIL.id, 'mail', 'part')
  const reply = await showComposer({ mode: 'reply', originMail })
  expect(pictures().map(({ src }) => src)).toEqual([address, address])
  const { body: sent, attachments } = reply.snapshot()
  expect(sent.match(/src="cid:logo@x"/g)).toHaveLength(2)
  // Although the picture is cited twice and two parts match, it goes along once.
  expect(attachments).toMatchObject([{ originMessageId: 'mail', originAttachmentId: 'part', isInline: true }])
  await reply.close()

  const draft = await showComposer({ mode: 'draft', originMail })
  expect(pictures().map(({ src }) => src)).toEqual([address, address])
  expect(draft.snapshot().body.match(/src="cid:logo@x"/g)).toHaveLength(2)
})

test('an answer leaves without the pictures that its server could not find', async () => {
  const originMail = exampleEmail('mail', 0, {
    accountId: GMAIL.id,
    htmlBody: '<p>Logo <img src="cid:logo@x"></p>',
    attachments: [inlinePart({ id: '' })],
  })
  const { snapshot } = await showComposer({ mode: 'reply', originMail })
  expect(snapshot().attachments).toBeUndefined()
  expect(snapshot().body).toContain('src="cid:logo@x"')
})

test('a picture that only the backend keeps comes through the main process, and never after the composer has closed', async () => {
  const bytes = new Uint8Array(await (await drawPicture(30, 20)).arrayBuffer())
  const originMail = exampleEmail('draft', 0, {
    accountId: GMAIL.id,
    htmlBody: '<p><img src="cid:logo@x"></p>',
    attachments: [inlinePart({ id: '', storageUrl: `${STORED}9` })],
  })
  const first = await showComposer({ mode: 'draft', originMail }, async () => ({
    success: true,
    data: { bytes },
  }))
  await expect.poll(() => onlyPicture().naturalWidth).toBe(30)
  expect(first.snapshot().body).toContain('src="cid:logo@x"')
  const { src } = onlyPicture()
  await first.close()
  // The address made for the display is released when the composer closes, so fetching it fails.
  // Otherwise the bytes would stay in memory as long as the page.
  await expect(fetch(src)).rejects.toThrow()

  // Holds the read open, so that its answer can arrive after the composer has closed.
  const arrival = Promise.withResolvers<IpcResult<{ bytes: Uint8Array }>>()
  const { createObjectURL } = URL
  const late = await showComposer({ mode: 'draft', originMail }, () => arrival.promise)
  await late.close()
  let created = 0
  // Counts the object addresses that are created from here on. One made for a closed composer
  // would have nobody left to release it.
  URL.createObjectURL = blob => {
    created++
    return createObjectURL(blob)
  }
  arrival.resolve({ success: true, data: { bytes } })
  // A timer runs after the pending promise callbacks, so whatever the late answer sets off has had
  // its turn before the count is read.
  await new Promise(resolve => setTimeout(resolve))
  // Put back before the check, so that a failing check does not leave the counter in place for
  // later tests.
  URL.createObjectURL = createObjectURL
  expect(created).toBe(0)

  const { snapshot } = await showComposer({ mode: 'draft', originMail })
  await expect.poll(() => body.element().querySelector('.vdv-broken-img')?.textContent).toBe('logo.png')
  // Removing the placeholder drops the attachment too, and undo has to restore both, though the
  // picture could never be read here.
  getSelection()?.selectAllChildren(body.element())
  await userEvent.keyboard('{Delete}')
  await expect.poll(() => snapshot().attachments).toEqual([])
  await userEvent.keyboard('{Control>}z{/Control}')
  // The message cites the picture again.
  await expect
    .poll(() => snapshot().attachments)
    .toMatchObject([{ contentId: 'logo@x', storageUrl: `${STORED}9` }])
})

test('a picture copied out of a message that has closed shows in the next one', async () => {
  const picture = await drawPicture(30, 20)
  const first = await showComposer({ prefillBody: '<p>See</p>' })
  pasteFile(picture)
  await first.finishUpload()
  await expect.poll(() => first.snapshot().attachments?.[0]?.status).toBe('uploaded')
  // The markup as the first composer displayed it, taken while it was open. The next composer has
  // to recognise it as a stored picture, and is given a readStored that succeeds.
  const copy = onlyPicture().outerHTML
  await first.close()
  const bytes = new Uint8Array(await picture.arrayBuffer())
  const { snapshot } = await showComposer({ prefillBody: '<p>See</p>' }, async () => ({
    success: true,
    data: { bytes },
  }))
  pasteHtml(copy)
  await expect.poll(() => onlyPicture().naturalWidth).toBe(30)
  expect(body.element().querySelector('.vdv-broken-img')).toBeNull()
  expect(snapshot().body).toContain(`src="cid:${snapshot().attachments?.[0]?.contentId}"`)
})

test('a picture that is cut out of a message while it uploads goes along with the next one', async () => {
  const first = await showComposer({ prefillBody: '<p>See</p>' })
  pasteFile(await drawPicture(30, 20))
  await expect.poll(() => first.uploads.length).toBe(1)
  const copy = onlyPicture().outerHTML
  // Removed in the middle of the upload, whose answer never comes in this test. The pasted markup
  // must therefore do without a stored address.
  onlyPicture().remove()
  await first.close()
  const { snapshot, finishUpload } = await showComposer({ prefillBody: '<p>See</p>' })
  pasteHtml(copy)
  // Counts the uploads of the second composer alone, so this passes only if that composer has sent
  // the picture itself.
  await finishUpload()
  await expect.poll(() => snapshot().attachments?.[0]?.status).toBe('uploaded')
  expect(snapshot().body).toContain(`src="cid:${snapshot().attachments?.[0]?.contentId}"`)
})

// Applies to all tests above, wherever it stands in the module. The window is larger than the 700
// by 560 box, so the points that the mouse is sent to lie in view.
beforeEach(() => page.viewport(800, 600))
