/*
 * Drives a whole composer in a browser page to check how templates go into a message, how a
 * message becomes a template, and how signatures and the promotional line are placed and replaced.
 * Each test calls `openComposer`, which answers the bridge with fixed data and returns the
 * component's own methods. Input then comes from the keyboard or those methods, and results are
 * read from the editor or from `snapshot()`. The signature store is shared with the component, so
 * a test changes `store.signatures` only once the composer is open and its signatures are loaded.
 */
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, shallowRef } from 'vue'
import { applyConfirmed } from '#renderer/core/preferences/preferences.ts'
import type { Signature } from '#shared/types/signature.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { buildEditorSnapshot } from '../ai-write/proposals/editor-snapshot.ts'
import type { ComposerInputs } from '../composer-context.ts'
import InlineComposer from '../inline-composer.vue'
import { useSignatures } from '../store/signature-store.ts'

const GMAIL = { ...exampleAccount('gmail', []), promoSignatureEnabled: true }
const OUTLOOK = { ...exampleAccount('outlook', []), promoSignatureEnabled: true }

const LOGO = 'https://viriroro.example/api/files/s/logo'
const PIXEL = 'R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'

/**
 * The id is part of the text, so `Ada, home` in the editor tells which signature stands there.
 */
const signature = (id: string): Signature => ({
  id,
  name: id,
  content: `<p style="color: #000">Ada, ${id}</p>`,
  source: null,
  isDefault: id === 'work',
  appliedAccounts: [],
  isDefaultFor: [],
  createdAt: '',
  updatedAt: '',
})

const editor = page.getByRole('textbox', { name: 'Message', exact: true })
const subject = page.getByRole('textbox', { name: 'Subject' })
/**
 * Browsers put no-break spaces into edited text where a plain one would collapse. Blocks add no
 * separator to `textContent`, hence expected strings such as `HiAda, home`.
 */
const readText = () => editor.element().textContent.replaceAll('\u00a0', ' ')
const undo = () => userEvent.keyboard('{Control>}z{/Control}')

/**
 * A test that passes its own `isOpen` can close the composer by setting it to false.
 */
const openComposer = async (inputs: Partial<ComposerInputs> = {}, isOpen = shallowRef(true)) => {
  openPageBridge({
    mail: {
      // The second account has `home` as its own default and the first has none, so it gets
      // `work`. A switch of accounts therefore shows as a change of signature.
      listSignatures: () => ({
        success: true,
        data: {
          signatures: ['work', 'home', 'private'].map(signature),
          defaultSignatureId: 'work',
          defaultSignaturePerAccount: { [OUTLOOK.email]: 'home' },
        },
      }),
      searchContacts: () => ({ success: true, data: [] }),
      searchContactsRemote: () => ({ success: true, data: [] }),
      // Only the logo has bytes. Any other address fails, which is how tests get a picture that
      // cannot be shown.
      fetchAttachmentBytesFromStorageUrl: ({ storageUrl }) =>
        storageUrl === LOGO
          ? { success: true, data: { bytes: Uint8Array.fromBase64(PIXEL) } }
          : { success: false, error: { message: 'Gone' } },
    },
  })
  const composer = shallowRef<InstanceType<typeof InlineComposer>>()
  showComponent(() =>
    h('div', { style: 'display: flex; block-size: 560px; inline-size: 760px' }, [
      isOpen.value &&
        h(InlineComposer, { mode: 'new', accounts: [GMAIL, OUTLOOK], ...inputs, ref: composer }),
    ]),
  )
  await nextTick()
  // Signatures arrive after the first render, and a test that typed earlier would race with them.
  // A draft is not waited for, so its test loads the signatures itself.
  if (inputs.mode !== 'draft') await expect.poll(readText).toContain('Ada, work')
  if (!composer.value) throw new Error('No composer')
  return composer.value
}

/**
 * Clicks near the upper left corner, so that the caret lands in the first line and not in the
 * signature below it.
 */
const typeAtTop = async (text: string) => {
  await editor.click({ position: { x: 30, y: 24 } })
  await userEvent.keyboard(text)
}

/**
 * The spaces, the style that would hide the editor and the click handler are there to be removed
 * on insertion.
 */
const TEMPLATE = {
  subject: ' Offer ',
  bodyHtml:
    '<style>body, .editor { display: none }</style><p onclick="steal()">Dear <b>client</b></p><p>Our offer</p>',
}

test('a template goes to the top of a message that nobody has begun, and undo takes all of it out', async () => {
  const api = await openComposer()
  const before = api.snapshot()
  const undoInsert = api.insertTemplate(TEMPLATE)
  expect(readText()).toBe('Dear clientOur offerAda, workSent with Vedovud')
  await expect.element(subject).toHaveValue('Offer')
  expect(api.snapshot().body).toContain('<p>Dear <b>client</b></p><p>Our offer</p>')
  // The editor would be hidden here if the template's style had come through.
  expect(editor.element().checkVisibility()).toBe(true)
  undoInsert?.()
  await nextTick()
  expect(api.snapshot()).toEqual(before)

  // This time the editor's own history takes the template out. Only the body is compared, because
  // `insertTemplate` writes the subject straight into the state.
  api.insertTemplate(TEMPLATE)
  await undo()
  expect(api.snapshot().body).toBe(before.body)
})

test('the undo of a template ends with the next words, which would go with it, and with the composer', async () => {
  const isOpen = shallowRef(true)
  const api = await openComposer({}, isOpen)
  let isOutdated = false
  const undoInsert = api.insertTemplate(TEMPLATE, () => {
    isOutdated = true
  })
  // A new subject does not outdate the undo, but the undo then leaves it alone, as it is no longer
  // the inserted `Offer`.
  await subject.fill('Offer for Ada')
  expect(isOutdated).toBe(false)
  undoInsert?.()
  await expect.element(subject).toHaveValue('Offer for Ada')

  api.insertTemplate(TEMPLATE, () => {
    isOutdated = true
  })
  // The undo above and the second insertion may themselves call the first callback. The flag is
  // cleared here so that only the typed words count.
  isOutdated = false
  await userEvent.keyboard(', as promised')
  expect(isOutdated).toBe(true)

  api.insertTemplate(TEMPLATE, () => {
    isOutdated = true
  })
  isOutdated = false
  // Closing the composer disposes its scope, which must report the undo as outdated although the
  // body has not changed.
  isOpen.value = false
  await nextTick()
  expect(isOutdated).toBe(true)
})

test('a template goes to the caret, keeps the subject, and leaves what is around it alone', async () => {
  const api = await openComposer({ prefillSubject: 'Mine' })
  await typeAtTop('Hello world')
  // Five steps back from the end of `Hello world` put the caret before `world`. The click on the
  // subject then takes the focus away, so the insertion depends on the remembered range.
  await userEvent.keyboard('{ArrowLeft>5/}')
  await subject.click()
  api.insertTemplate({ subject: 'Offer', bodyHtml: '<b>dear</b> ' })
  expect(readText()).toBe('Hello dear worldAda, workSent with Vedovud')
  // Typing goes on directly behind the template, which shows that focus and caret are back in the
  // body.
  await userEvent.keyboard('old ')
  expect(readText()).toContain('Hello dear old world')
  await expect.element(subject).toHaveValue('Mine')
})

test('a template goes to the empty line in which the caret stands, and replaces what is selected', async () => {
  const api = await openComposer({ prefillBody: 'one<br><br>two' })
  await editor.click()
  const { childNodes } = editor.element()
  // The children are `one`, two line breaks and `two`, so offset 2 lies between the breaks, in the
  // empty line.
  getSelection()?.collapse(editor.element(), 2)
  await subject.click()
  api.insertTemplate({ subject: '', bodyHtml: 'new' })
  expect(editor.element().innerHTML).toMatch(/^one<br>new<br>two/)
  // Offsets 1 to 3 select `ne` in `one`, and `ld` in its place gives `old`.
  getSelection()?.setBaseAndExtent(childNodes[0] as Text, 1, childNodes[0] as Text, 3)
  await subject.click()
  api.insertTemplate({ subject: '', bodyHtml: 'ld' })
  expect(editor.element().innerHTML).toMatch(/^old<br>new<br>two/)
})

test('what is written after a template that ends with a table stands below it', async () => {
  const api = await openComposer()
  const table = '<table><tbody><tr><td>Price</td></tr></tbody></table>'
  api.insertTemplate({ subject: '', bodyHtml: `<p>Our offer</p>${table}` })
  await userEvent.keyboard('Regards')
  // The words must get a block of their own and not end up in the last cell.
  expect(api.snapshot().body).toContain(`${table}<div>Regards</div>`)
})

test('a message becomes a template without its signature', async () => {
  const api = await openComposer({ prefillSubject: 'Offer', prefillBody: '<p>Dear client</p>' })
  expect(api.templateSnapshot()).toEqual({
    subject: 'Offer',
    bodyHtml: '<p>Dear client</p>',
    hasUnsavedImages: false,
  })
  // A picture held as a data address is not on the backend, so the template is reported as having
  // unsaved pictures.
  api.insertTemplate({ subject: '', bodyHtml: `<img src="data:image/gif;base64,${PIXEL}">` })
  expect(api.templateSnapshot().hasUnsavedImages).toBe(true)
})

test('a message becomes a template with what is written above its signature, in the same block', async () => {
  const api = await openComposer()
  await typeAtTop('Dear client')
  // The keys go to the start of the signature, split its paragraph and step up into the new line.
  // That line is still inside the signature's container and keeps its style, which is why the
  // pattern accepts attributes on the paragraph.
  await userEvent.keyboard('{ArrowDown}{Home}{Enter}{ArrowUp}Our offer')
  expect(api.templateSnapshot().bodyHtml).toMatch(/^<div>Dear client<\/div><p[^>]*>Our offer<\/p>$/)
})

test('an answer becomes a template without the mail that it answers', async () => {
  const htmlBody = '<p>Question</p><img src="cid:logo">'
  const api = await openComposer({
    mode: 'reply',
    originMail: exampleEmail('origin', 0, { accountId: GMAIL.id, htmlBody }),
  })
  // Nothing is written yet, so the answered mail is all there is and it stays. Once there is text,
  // the quote goes, and its `cid:` picture no longer counts as unsaved.
  expect(api.templateSnapshot().bodyHtml).toContain('Question')
  await typeAtTop('Our hours are')
  expect(api.templateSnapshot()).toMatchObject({
    bodyHtml: '<div>Our hours are</div>',
    hasUnsavedImages: false,
  })
})

test("a template's pictures are shown again, and travel with the message", async () => {
  const api = await openComposer()
  const picture = (name: string) =>
    `<img src="${LOGO}" alt="${name}.gif" data-cid="${name}" data-fw-url="${LOGO.replace('logo', name)}">`
  // The insertion drops both `src` values, so what shows afterwards comes from the bridge: one
  // pixel for `logo`, and a box with the file name for `gone`.
  api.insertTemplate({ subject: '', bodyHtml: `<p>${picture('logo')}${picture('gone')}</p>` })
  const [logo, gone] = editor.element().querySelectorAll('img')
  await expect.poll(() => logo?.naturalWidth).toBe(1)
  await expect.poll(() => gone?.parentElement?.textContent).toBe('gone.gif')
  const { body, attachments } = api.snapshot()
  expect(body).toContain('<img alt="logo.gif" src="cid:logo">')
  // Neither local addresses nor the composer's own marks may leave with the message. The mark of
  // the signature is the one exception.
  expect(body).not.toMatch(/blob:|data-(?!vdv-sig)/)
  expect(attachments).toMatchObject([{ isInline: true, contentId: 'logo', storageUrl: LOGO }, {}])
  expect(api.templateSnapshot().bodyHtml).toMatch(/data-cid="logo".* src="https:[^"]+logo"/)
})

test('a picked signature replaces the other one, and what was typed can still be undone', async () => {
  const api = await openComposer()
  await typeAtTop('Hi')
  api.applySignature('home')
  // Picking the same signature again, or one that does not exist, must change nothing.
  api.applySignature('home')
  api.applySignature('deleted')
  expect(readText()).toBe('HiAda, homeSent with Vedovud')
  await userEvent.keyboard(' Bo')
  expect(readText()).toBe('Hi BoAda, homeSent with Vedovud')
  // Two undos take out ` Bo` and `Hi`. The picked signature stays, so its replacement has not cut
  // off the history of what was typed.
  await undo()
  await undo()
  expect(readText()).toBe('Ada, homeSent with Vedovud')
})

test.for([
  ['a new message', {}],
  ['an answer below the assistant', { mode: 'reply', originMail: exampleEmail('origin', 0) }],
] as const)('what other signatures replace in %s comes back with one undo', async ([, inputs]) => {
  applyConfirmed({ aiWriteAutoOpenOnReply: true })
  const api = await openComposer(inputs)
  if ('mode' in inputs) await expect.element(page.getByRole('region', { name: /assistant/ })).toBeVisible()
  ;(editor.element() as HTMLElement).focus()
  // `Ada, work` has nine characters, so the caret stands at its end and the next words become part
  // of the signature.
  getSelection()?.collapse(editor.getByText('Ada, work').element().firstChild, 9)
  await userEvent.keyboard(', and see you on Thursday')
  const before = api.snapshot().body
  // Both replacements must come back with one undo, including the words about Thursday that went
  // with the first.
  api.applySignature('home')
  api.applySignature('private')
  const after = api.snapshot().body
  expect(after).toMatch(/^(?!.*Thursday).*Ada, private/)
  await undo()
  expect(api.snapshot().body).toBe(before)
  await userEvent.keyboard('{Control>}y{/Control}')
  expect(api.snapshot().body).toBe(after)
})

test('in a reopened reply the signature stands above the quote and the promotional line', async () => {
  const originMail = exampleEmail('origin', 0, { accountId: GMAIL.id, htmlBody: '<p>Question</p>' })
  const reply = await openComposer({ mode: 'reply', originMail })
  const { body } = reply.snapshot()
  const draft = await openComposer({
    mode: 'draft',
    currentDraftId: 'draft',
    originMail: exampleEmail('draft', 0, { accountId: GMAIL.id, htmlBody: body }),
  })
  // `openComposer` does not wait for a draft's signatures, and `applySignature` below needs them.
  await useSignatures().ensureLoaded()
  // The assistant may rewrite the text, but neither the signature nor the quote.
  const { segments } = buildEditorSnapshot({
    ...{ bodyHtml: editor.last().element().innerHTML, textBeforeCursor: null },
    ...{ subject: '', to: [], cc: [], bcc: [] },
  })
  expect(new Set(segments.map(({ kind }) => kind))).toEqual(new Set(['paragraph', 'signature', 'quoted']))
  draft.applySignature('home')
  // The `s` flag lets the pattern run across lines. It asks for the order of signature,
  // promotional line and quote, and for no trace of the old signature.
  expect(draft.snapshot().body).toMatch(/^(?!.*Ada, work).*Ada, home.*Sent with Vedovud.*Question/s)
})

/**
 * Goes one entry down in the list, so it reaches the second account only while the first one is in
 * use.
 */
const switchAccount = async () => {
  await page.getByRole('button', { name: /^From:/ }).click()
  await userEvent.keyboard('{ArrowDown}{Enter}')
}

test.for([
  ['follows the account also when text was written', null, 'HiAda, homeSent with Vedovud'],
  ['stays when the user has picked it', 'private', 'HiAda, privateSent with Vedovud'],
] as const)('a signature %s', async ([, picked, text]) => {
  const api = await openComposer()
  await typeAtTop('Hi')
  if (picked) api.applySignature(picked)
  await switchAccount()
  expect(api.snapshot().accountId).toBe(OUTLOOK.id)
  expect(readText()).toBe(text)
})

test.for([
  ['below it', '{Control>}{End}{/Control}{Enter}{Enter}', '<p>Ada, work</p>'],
  ['below its bare lines', '{Control>}{End}{/Control}{Enter}', 'Ada, work<br>Phone'],
  ['above it', '{ArrowDown}{Home}{Enter}{ArrowUp}', '<p>Ada, work</p>'],
  ['above its bare lines', '{ArrowDown}{Home}{Enter}{ArrowUp}', 'Ada, work'],
] as const)(
  'a signature follows the account also when something is written %s',
  async ([, keys, content]) => {
    // Without the promotional line the signature is the last thing in the message, and the end key
    // combination lands right in it.
    const accounts = [GMAIL, OUTLOOK].map(account => ({ ...account, promoSignatureEnabled: false }))
    await openComposer({ accounts })
    const store = useSignatures()
    // Gives `work` the markup of the case, with or without a paragraph, while nothing is typed yet
    // and the message can still take it over.
    store.signatures = store.signatures.map(one => (one.id === 'work' ? { ...one, content } : one))
    await nextTick()
    await typeAtTop('Hi')
    await userEvent.keyboard(`${keys}PS: bring maps`)
    await switchAccount()
    // The result is the same for all four cases: the written words stand above the new signature,
    // even when they were typed below the old one.
    expect(readText()).toBe('HiPS: bring mapsAda, home')
  },
)

test('a signature is replaced by one that differs only in its logo', async () => {
  const api = await openComposer()
  const store = useSignatures()
  // All signatures now have the text `Ada`, so a comparison by text alone would find nothing to
  // replace.
  store.signatures = store.signatures.map(one => ({
    ...one,
    content: `<p>Ada</p><img src="data:image/gif;base64,${PIXEL}" alt="${one.id}">`,
  }))
  await expect.poll(() => api.snapshot().body).toContain('alt="work"')
  await typeAtTop('Hi')
  await switchAccount()
  expect(api.snapshot().body).toContain('alt="home"')
  expect(api.snapshot().body).not.toContain('alt="work"')
})

test.for([
  ['that of another account', null],
  ['one that the user picks', 'private'],
] as const)('a signature whose logo cannot be shown gives way to %s as a whole', async ([, picked]) => {
  const api = await openComposer()
  // The bridge has no bytes for this address, so the logo turns into a box that shows its file
  // name.
  const address = LOGO.replace('logo', 'gone')
  const logo = `<img src="${address}" alt="logo.gif" data-cid="gone" data-fw-url="${address}">`
  const store = useSignatures()
  store.signatures = store.signatures.map(one =>
    one.id === 'work' ? { ...one, content: one.content + logo } : one,
  )
  // The box must be in place before the signature is replaced, because its label is what could be
  // left behind.
  await expect.poll(readText).toContain('logo.gif')
  await typeAtTop('Hi')
  if (picked) api.applySignature(picked)
  else await switchAccount()
  expect(readText()).toBe(`HiAda, ${picked ?? 'home'}Sent with Vedovud`)
})

test.for([
  ['below the signature', false],
  ['below the promotional line', true],
] as const)('a postscript %s stays when the message gets another signature', async ([, isPromoted]) => {
  const accounts = [GMAIL, OUTLOOK].map(account => ({ ...account, promoSignatureEnabled: isPromoted }))
  const api = await openComposer({ accounts })
  await typeAtTop('Hi')
  await userEvent.keyboard('{Control>}{End}{/Control}{Enter}PS: bring maps')
  api.applySignature('private')
  // The patterns ask that the postscript stays and the old signature goes, but leave open which of
  // the postscript and the new signature comes first.
  expect(readText()).toMatch(/^Hi(?!.*Ada, work).*PS: bring maps/)
  expect(readText()).toContain('Ada, private')
})

test('what is written below an earlier mail that was pasted stays when the message gets another signature', async () => {
  const api = await openComposer()
  await typeAtTop('Hi')
  const clipboardData = new DataTransfer()
  // The pasted mail brings a container with the id of a signature. It is part of what the user
  // pasted, so `Ada, then` must stay while the message's own signature is replaced.
  clipboardData.setData('text/html', '<p>Earlier</p><div id="vedovud-signature"><p>Ada, then</p></div>')
  // A dispatched paste event makes the browser insert nothing by itself, so the text can only come
  // from the composer's own handling.
  editor.element().dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  await userEvent.keyboard('{Enter}Now')
  api.applySignature('private')
  expect(readText()).toBe('HiEarlierAda, thenNowAda, privateSent with Vedovud')
})

test('an earlier mail that is pasted over the whole message brings the signature that another one replaces', async () => {
  const api = await openComposer()
  await typeAtTop('Hi')
  // Selecting everything includes the signature. After the paste the only one left is the pasted
  // one, and that is what the pick must replace.
  await userEvent.keyboard('{Control>}a{/Control}')
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/html', '<p>Earlier</p><div id="vedovud-signature"><p>Ada, work</p></div>')
  editor.element().dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  api.applySignature('private')
  expect(readText()).toMatch(/^Earlier(?!.*Ada, work).*Ada, private/)
})

test('the promotional line stays behind when the message goes to an account without it', async () => {
  const api = await openComposer({ accounts: [GMAIL, { ...OUTLOOK, promoSignatureEnabled: false }] })
  await typeAtTop('Hi')
  // A picked signature survives the switch, so the promotional line is all that the new account
  // changes.
  api.applySignature('private')
  await switchAccount()
  expect(api.snapshot().accountId).toBe(OUTLOOK.id)
  expect(readText()).toBe('HiAda, private')
})

test.for([
  ['that nobody has begun', '', 'Ada, work'],
  ['with text', 'Hi', 'HiAda, work'],
] as const)('switched off, the promotional line leaves a message %s', async ([, typed, text]) => {
  const accounts = shallowRef([GMAIL])
  await openComposer({
    // A getter, because `openComposer` spreads the inputs inside its render function. Each render
    // reads the current accounts, and a plain value would stay at the first list.
    get accounts() {
      return accounts.value
    },
  })
  if (typed) await typeAtTop(typed)
  expect(readText()).toBe(`${text}Sent with Vedovud`)
  accounts.value = [{ ...GMAIL, promoSignatureEnabled: false }]
  await expect.poll(readText).toBe(text)
})

test('streamed text keeps its lines and its characters', async () => {
  const api = await openComposer({ prefillBody: '' })
  // The line break must become a `<br>`, the tag must show as characters, and the empty chunk must
  // add nothing.
  for (const chunk of ['one <b>\n', '', 'two']) api.streamBody(chunk)
  expect(editor.element().innerHTML).toMatch(/one &lt;b&gt;<br>two$/)
})

// Hooks are registered before the first test runs, so this holds for the tests above too. The size
// leaves room for the composer of 760 by 560 pixels, in which `typeAtTop` clicks at a fixed
// position.
beforeEach(() => page.viewport(800, 600))
