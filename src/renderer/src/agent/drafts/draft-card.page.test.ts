/*
 * Mounts the draft card in a real browser page and checks what it shows, saves, sends and deletes.
 * A helper opens the bridge that the card calls, records the calls in arrays and returns them
 * together with the objects from which the bridge takes its answers. A test works on the card as a
 * user would, changes those answers between steps and polls the arrays or the page, because saves,
 * uploads and reads end later. What the device remembers is keyed by project and path, and the
 * project is p1 throughout, so only the path separates the records of two cards.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowRef } from 'vue'
import InlineComposer from '#renderer/compose/inline-composer.vue'
import { useInternalUser } from '#renderer/core/internal-user.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { findOpenNames } from '#renderer/mail/open-names.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import type { VedovudDraftParams, VedovudDraftSaveResult } from '#shared/types/agent-mail.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { AttachmentPreviewInit } from '#shared/types/window-start.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import DraftCard from './draft-card.vue'

const GMAIL = exampleAccount('gmail', [])
const OUTLOOK = exampleAccount('outlook', [])
const FILE = `<vedovud-to>bo@mail.test, Ada</vedovud-to>
<vedovud-account>${GMAIL.email}</vedovud-account>
<vedovud-subject>Samples</vedovud-subject>
<vedovud-html><p>They are ready.</p></vedovud-html>
`

/** An attachment that the user has received. */
const PLAN = `<vedovud-attachment>
<vedovud-attachment-name>plan.pdf</vedovud-attachment-name>
<vedovud-attachment-origin-message-id>o1</vedovud-attachment-origin-message-id>
<vedovud-attachment-origin-attachment-id>a1</vedovud-attachment-origin-attachment-id>
</vedovud-attachment>
`

/**
 * The answer to a save unless a test replaces it. Repeated saves therefore keep the same ids, and
 * m1 is the message that later updates and deletions refer to.
 */
const SAVED = { draftId: 'd1', messageId: 'm1' }

const ok = <Data>(data: Data): IpcResult<Data> => ({ success: true, data })
const storedAt = (storageUrl: string) => ok({ storageUrl, pageUrl: null })

/**
 * Opens the bridge and shows one card for the file at this path. The returned arrays and objects
 * are the ones that the bridge uses, not copies, so a test may destructure them and still see
 * later calls. Pass no accounts to show a card that has no mailbox.
 */
const showCard = (path: string, file = FILE, accounts = [GMAIL]) => {
  // Overrides for the copy in the mailbox. They are spread in at the time of a read, so a test
  // changes them first and then announces the update with a push.
  const stored: { htmlBody?: string; attachments?: EmailRow['attachments'] } = {}
  const sent: VedovudDraftParams[] = []
  const written: string[] = []
  const reviews: string[] = []
  const saved: VedovudDraftParams[] = []
  const previews: AttachmentPreviewInit[] = []
  const deleted: string[] = []
  /** The accounts in which a file was searched. */
  const asked: string[] = []
  // The handlers look up these fields on each call, so a function that a test assigns here applies
  // from the next request on.
  const server = {
    save: (): VedovudDraftSaveResult | Promise<VedovudDraftSaveResult> => SAVED,
    read: (id: string): IpcResult<EmailRow> => ok(readDraft(id)),
    /** The ids of messages that have files. */
    ids: [] as readonly string[],
  }
  // One entry for each upload, in the order of the calls. An upload stays pending until the test
  // resolves its entry, which lets a test save, close or change the account in the meantime.
  const uploads: PromiseWithResolvers<ReturnType<typeof storedAt>>[] = []
  // Answers with whatever id was asked for, but always as draft d1 of the Gmail account. The
  // overrides come last and win.
  const readDraft = (id: string): EmailRow =>
    exampleEmail(id, '2026-03-12T10:24:00Z', { accountId: GMAIL.id, draftId: 'd1', isDraft: true, ...stored })
  const { push, wouldQuitLoseWords } = openPageBridge({
    mail: {
      listAccounts: () => ok(accounts),
      listSignatures: () => ok({ signatures: [], defaultSignatureId: null, defaultSignaturePerAccount: {} }),
      getPendingDraft: () => ok(null),
      readEmail: ({ emailId }) => server.read(emailId),
      openAttachmentPreviewWindow(preview) {
        previews.push(preview)
        return { success: true, data: true }
      },
      // Notes the account before it answers, so failed searches are seen too. A file can be read
      // only while its message is listed and not yet deleted: a card that deleted its former draft
      // first could no longer fetch the files from it.
      fetchAttachmentBytes({ accountId, messageId }) {
        asked.push(accountId)
        return server.ids.includes(messageId) && !deleted.includes(messageId)
          ? ok({ bytes: new Uint8Array(5) })
          : { success: false, error: { message: 'HTTP_404' } }
      },
      deleteDraft({ emailId }) {
        deleted.push(emailId)
        return ok(true)
      },
      uploadAttachment() {
        const upload = Promise.withResolvers<ReturnType<typeof storedAt>>()
        uploads.push(upload)
        return upload.promise
      },
      uploadInlineImage: () => ok({ fileWrapperUrl: 'https://viriroro.example/api/files/s/logo' }),
    },
    sendCheck: {
      // The check never answers, so a message that waits for it stays unsent until the card is
      // closed.
      review(requestId) {
        reviews.push(requestId)
        return new Promise(() => {})
      },
    },
    nativeAgent: {
      vedovudSend(message) {
        sent.push(message)
        return ok({ messageId: 'm2' })
      },
      // The draft is recorded before the answer is awaited. The length of the list therefore
      // counts the saves that have begun, not those that have ended.
      async vedovudDraftUpsert(draft) {
        saved.push(draft)
        return ok(await server.save())
      },
      // Only records the text. The project goes on serving the first one, so whatever a card shows
      // beyond that after it was opened again must come from the device or the mailbox.
      projectFileSave({ content }) {
        written.push(content)
        return ok({})
      },
      homeProjectFiles: () => ok([{ name: path, path, kind: 'txt', downloadUrl: 'file' }]),
      homeFetchFileText: () => ok(file),
    },
  })
  const isOpen = shallowRef(true)
  const card = () => isOpen.value && h(DraftCard, { content: file, projectId: 'p1', path })
  // The input next to the card is a place outside it that can hold the focus.
  showComponent({ render: () => [h('input', { 'aria-label': 'Prompt' }), card()] })
  const close = (): void => {
    isOpen.value = false
  }
  const open = (): void => {
    isOpen.value = true
  }
  const calls = { sent, written, reviews, saved, previews, deleted }
  return { push, wouldQuitLoseWords, stored, ...calls, server, uploads, asked, close, open }
}

/**
 * Drops a file on the message. Its name is also its content, so Offer.txt has 9 bytes.
 */
const attach = (name: string): void => {
  const dataTransfer = new DataTransfer()
  dataTransfer.items.add(new File([name], name, { type: 'text/plain' }))
  const drop = new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer })
  page.getByRole('textbox', { name: 'Message', exact: true }).element().dispatchEvent(drop)
}

/**
 * Gives undefined when there is no draft yet, so that a poll can start before the first save.
 */
const namesOf = (draft: VedovudDraftParams | undefined) => draft?.attachments?.map(({ filename }) => filename)

test('a draft of the agent waits for the address of a person that it only names, even after it was opened again', async () => {
  const { sent, written } = showCard('out/Open name.vedovud')
  const to = page.getByRole('combobox', { name: 'To', exact: true })
  const send = page.getByRole('button', { name: 'Send', exact: true })
  await expect.element(to).toHaveValue('Ada')
  await page.getByRole('button', { name: 'Save draft' }).click()
  await expect.poll(() => written.at(-1)).toContain('<vedovud-to>bo@mail.test, Ada</vedovud-to>')
  await send.click()
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent('No single address was found for Ada. Complete it by hand.')
  await to.fill('ada@mail.test')
  await send.click()
  await expect.poll(() => sent).toMatchObject([{ to: ['bo@mail.test', 'ada@mail.test'] }])
})

test('a name without an address is kept when the user leaves a draft of the agent, even as the only change', async () => {
  const { written, close } = showCard('out/Name only.vedovud', FILE.replace(', Ada', ''))
  const to = page.getByRole('combobox', { name: 'To', exact: true })
  // The name is typed but not confirmed with a key, and nothing is saved by hand. Closing the card
  // alone has to write it to the file.
  await userEvent.type(to, 'Mira')
  close()
  await expect.poll(() => written.at(-1)).toContain('<vedovud-to>bo@mail.test, Mira</vedovud-to>')
})

test('a name with a comma that waits for its address stays one person in a draft of the agent', async () => {
  const { written } = showCard('out/Comma.vedovud')
  const to = page.getByRole('combobox', { name: 'To', exact: true })
  // The semicolon separates two people here, while the comma belongs to the first name. If the
  // file were read with a comma as the separator, it would give three.
  await to.fill('Lovelace, Ada; Grace')
  await page.getByRole('button', { name: 'Save draft' }).click()
  await expect.poll(() => written.length).toBe(1)
  // The other path keeps the records of the first card out, so the names can only come from the
  // written text. Both cards are on the page now, hence the second field below.
  showCard('out/Comma again.vedovud', written[0])
  await expect.element(to.nth(1)).toHaveValue('Lovelace, Ada; Grace')
})

test('a draft of the agent that was only opened is not saved in the mailbox, even if a picture in it was uploaded', async () => {
  const picture = '<img src="data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7">'
  const file = FILE.replace(', Ada', '').replace('ready.', `ready. ${picture}`) + PLAN
  const { wouldQuitLoseWords, saved } = showCard('out/Picture.vedovud', file)
  // Wait until the picture has its content id. Otherwise the check below could pass before the
  // upload had changed anything in the text.
  await expect.poll(() => document.querySelector('.editor img[data-cid]')).toBeTruthy()
  await wouldQuitLoseWords()
  expect(saved).toEqual([])

  // Removing a file is a change by the user, so the same question about quitting now leads to a
  // save. Only the picture is left in it, which gives the single true.
  await page.getByRole('button', { name: 'Remove attachment: plan.pdf' }).click()
  await wouldQuitLoseWords()
  expect(saved.map(({ attachments }) => attachments?.map(({ isInline }) => isInline))).toEqual([[true]])
})

test('pictures of the agent do not load automatically in its draft, while those of the user do, also in Drafts', async () => {
  // The page's own server, which answers every request.
  const site = `${location.origin}/drawn`
  // Returns the part of each address after /drawn/, with its query: a?4711 for the image of the
  // agent. Other resources give an empty array, which flatMap drops.
  const listLoadedFiles = () =>
    performance.getEntriesByType('resource').flatMap(({ name }) => /\/drawn\/(.+)/.exec(name)?.[1] ?? [])
  // Clears the list after the check, so that the next call sees only what was loaded since and the
  // same helper works for each view.
  const expectOwnPictureOnly = async () => {
    await expect.poll(listLoadedFiles).toEqual(['own'])
    performance.clearResourceTimings()
  }
  // The page's own files have filled the list of loaded ones.
  performance.clearResourceTimings()
  const text = page.getByRole('textbox', { name: 'Message', exact: true })
  // Writes the first letter as a CSS escape: http becomes \68 ttp, where 68 is the hexadecimal
  // code of h and the space ends the escape. The browser still reads the same address, but a
  // search of the style for http would miss it.
  const escapedSite = site.replace('h', String.raw`\68 `)
  const drawn = `<img src="${site}/a?4711"> <b style="background: url(${escapedSite}/b?4711)">Now</b>`
  const path = 'out/Drawn.vedovud'
  const { saved, written, close } = showCard(path, FILE.replace(', Ada', '').replace('ready.', drawn))
  useAccountsStore().userId = 'user'
  await expect.poll(() => text.query()?.textContent).toContain('Now')
  const clipboardData = new DataTransfer()
  // Pasted content counts as the user's own, even though its address is on the same site as the
  // pictures of the agent. The name of the file is all that tells them apart in the list.
  clipboardData.setData('text/html', `<p><img src="${site}/own"></p>`)
  getSelection()?.selectAllChildren(text.element())
  // Leaves only the caret at the end. With the whole text still selected, the paste would replace
  // the pictures of the agent that this test is about.
  getSelection()?.collapseToEnd()
  text
    .element()
    .dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await expectOwnPictureOnly()
  // Does the same as the browser when the user formats text: the whole style is written again.
  text.element().querySelector('b')?.style.setProperty('font-size', '20px')
  await page.getByRole('button', { name: 'Save draft' }).click()
  await expect.poll(() => written.length).toBe(1)
  close()
  const htmlBody = saved[0]?.body ?? ''
  // Blocking concerns only the display. The saved body must still have all three addresses,
  // including the one that was written with an escape, or the recipient would get a message
  // without its pictures.
  for (const file of ['a?4711', 'b?4711', 'own']) expect(htmlBody).toContain(`${site}/${file}`)

  const again = showCard(path, written[0])
  again.stored.htmlBody = htmlBody
  useAccountsStore().userId = 'user'
  await expectOwnPictureOnly()
  again.close()
  // The same saved body, now opened as an ordinary draft outside the card, must make the same
  // distinction.
  const originMail = exampleEmail('m1', '2026-03-12T10:24:00Z', { accountId: GMAIL.id, htmlBody })
  showComponent({
    setup() {
      useAccountsStore().userId = 'user'
      return () => h(InlineComposer, { mode: 'draft', accounts: [GMAIL], originMail })
    },
  })
  await expectOwnPictureOnly()
})

test('a name without an address that the user has removed from a draft of the agent does not return', async () => {
  const { wouldQuitLoseWords, written } = showCard('out/Removed name.vedovud')
  await page.getByRole('textbox', { name: 'Subject', exact: true }).fill('Two samples')
  await page.getByRole('button', { name: 'Save draft' }).click()
  await expect.element(page.getByText('Draft saved').first()).toBeVisible()
  await page.getByRole('combobox', { name: 'To', exact: true }).fill('')
  await wouldQuitLoseWords()
  expect(written.at(-1)).toContain('<vedovud-to>bo@mail.test</vedovud-to>')
})

test('names without addresses in a draft of the agent are known in Drafts, and still here after a change there', async () => {
  const { push, stored, server, close, open } = showCard('out/Named.vedovud')
  useAccountsStore().userId = 'user'
  await page.getByRole('button', { name: 'Save draft' }).click()
  await expect.poll(() => findOpenNames('m1')?.to).toEqual(['Ada'])
  const [to, text] = [
    page.getByRole('combobox', { name: 'To', exact: true }),
    page.getByRole('textbox', { name: 'Message', exact: true }),
  ]
  stored.htmlBody = '<p>Written on the phone.</p>'
  // Reports the message as changed, after which the card reads it again and gets the body set
  // above. The name without an address must outlast that reload.
  push('mail', 'onEmailDetailUpdated', { accountId: GMAIL.id, emailId: 'm1' })
  await expect.element(text).toHaveTextContent('Written on the phone.')
  await expect.element(to).toHaveValue('Ada')
  close()
  // Wait until the card is gone. Vue joins changes of the same tick, so closing and opening at
  // once would keep the old card instead of creating a new one.
  await expect.element(text).not.toBeInTheDocument()
  open()
  await expect.element(text).toHaveTextContent('Written on the phone.')
  await expect.element(to).toHaveValue('Ada')
  // The server is still processing an earlier save.
  const held = Promise.withResolvers<VedovudDraftSaveResult>()
  server.save = () => held.promise
  await to.fill('Ode')
  close()
  // The save is still held here, so the new name must be known for the message without waiting for
  // the server.
  await expect.poll(() => findOpenNames('m1')?.to).toEqual(['Ode'])
  // Releases the save that the closed card still waits for.
  held.resolve(SAVED)
})

test('an answer of the agent that was edited while the original could not be read still quotes it later', async () => {
  const file = `${FILE}<vedovud-reply-to-message-id>o1</vedovud-reply-to-message-id>\n`
  const { server, written, close, open } = showCard('out/Answer.vedovud', file)
  // Keeps the usual answer for the draft itself, because the function assigned later handles only
  // the original, o1.
  const { read } = server
  // Every read fails now, so the card has nothing to quote while the user edits and closes it.
  server.read = () => ({ success: false, error: { message: 'No network' } })
  const text = page.getByRole('textbox', { name: 'Message', exact: true })
  await text.fill('They are here.')
  close()
  await expect.poll(() => written.at(-1)).toContain('They are here.')

  server.read = id =>
    id === 'o1'
      ? ok(exampleEmail(id, '2026-03-12T10:24:00Z', { accountId: GMAIL.id, htmlBody: '<p>Any samples?</p>' }))
      : read(id)
  open()
  // The order matters: the words of the user come first, then the quoted original that could be
  // read only this time.
  await expect.poll(() => text.query()?.textContent).toMatch(/They are here\..*Any samples\?/)
})

test('a forwarded message of the agent includes the files, even if the device has only the text of the original', async () => {
  const file = `${FILE}<vedovud-forward-from-message-id>o1</vedovud-forward-from-message-id>\n`
  const { server, saved } = showCard('out/Forward.vedovud', file)
  const original = exampleEmail('o1', '2026-03-12T10:24:00Z', {
    accountId: GMAIL.id,
    htmlBody: '<p>The plan.</p>',
    hasAttachments: true,
  })
  const plan = { id: 'a1', filename: 'plan.pdf', mimeType: 'application/pdf', size: 5, contentId: null }
  // The first read says that there are files but does not list them, the second lists the plan.
  // The card has to ask again before it saves, or the forwarded message would go without the file.
  const answers = [original, { ...original, attachments: [{ ...plan, isInlineFromApi: false }] }]
  server.read = () => ok(answers.shift() ?? original)
  await page.getByRole('button', { name: 'Save draft' }).click()
  await expect.poll(() => namesOf(saved.at(-1))).toEqual(['plan.pdf'])
})

test('a file moves to another account from the former draft, if the original message was deleted since', async () => {
  const card = showCard('out/Plan.vedovud', FILE + PLAN, [GMAIL, OUTLOOK])
  const { server, saved, written, uploads, deleted } = card
  const plan = { id: 'a2', filename: 'plan.pdf', mimeType: 'application/pdf', size: 5, contentId: null }
  server.save = () => ({ ...SAVED, attachments: [{ ...plan, isInline: false, storageUrl: null }] })
  // The original, o1, cannot be read, so the former draft m1 has the only copy of the plan that is
  // left.
  server.ids = ['m1']
  await page.getByRole('button', { name: 'Save draft' }).click()
  await expect.poll(() => written.length).toBe(1)
  await page.getByRole('button', { name: /^From:/ }).click()
  await page
    .getByRole('dialog')
    .getByTitle(/outlook@/)
    .click()
  await expect.poll(() => uploads.length).toBe(1)
  // The upload is still pending. If m1 were deleted at this point and the upload failed, the file
  // would be lost.
  expect(deleted).toEqual([])
  uploads[0]?.resolve(storedAt('private://plan'))
  await expect.poll(() => deleted).toEqual(['m1'])
  await expect
    .poll(() => saved.at(-1)?.attachments)
    .toMatchObject([{ filename: 'plan.pdf', storageUrl: 'private://plan' }])
})

test('a draft of the agent stays in its account while it alone has a picture that cannot be read', async () => {
  const file = FILE.replace('ready.', 'ready. <img src="cid:logo@x">')
  const { server, saved, written, deleted } = showCard('out/Picture.vedovud', file, [GMAIL, OUTLOOK])
  const logo = { id: 'a2', filename: 'logo.png', mimeType: 'image/png', size: 5, contentId: 'logo@x' }
  // The picture exists only in the saved draft: it has no storage address, and no message is
  // listed from which its bytes could be read.
  server.save = () => ({ ...SAVED, attachments: [{ ...logo, isInline: true, storageUrl: null }] })
  await page.getByRole('button', { name: 'Save draft' }).click()
  await expect.poll(() => written.length).toBe(1)
  await page.getByRole('button', { name: /^From:/ }).click()
  await page
    .getByRole('dialog')
    .getByTitle(/outlook@/)
    .click()
  // The text does move to the new account. Wait for that save, because the former draft may be
  // deleted only after it, and here it must stay for the picture.
  await expect.poll(() => saved.at(-1)?.accountId).toBe(OUTLOOK.id)
  expect(deleted).toEqual([])
})

test('a draft of the agent also stays for a picture that could not be read during an earlier save', async () => {
  const file = FILE.replace('ready.', 'ready. <img src="cid:logo@x">')
  const { server, saved, written, deleted, asked } = showCard('out/Busy.vedovud', file, [GMAIL, OUTLOOK])
  const logo = { id: 'a2', filename: 'logo.png', mimeType: 'image/png', size: 5, contentId: 'logo@x' }
  const answer = { ...SAVED, attachments: [{ ...logo, isInline: true, storageUrl: null }] }
  server.save = () => answer
  await page.getByRole('button', { name: 'Save draft' }).click()
  await expect.poll(() => written.length).toBe(1)
  const held = Promise.withResolvers<typeof answer>()
  // Holds the second save, so that the account changes and the search for the picture fails while
  // the answer is still missing. The answer then names the picture again, and the card must still
  // remember that it could not be read.
  server.save = () => held.promise
  await page.getByRole('button', { name: 'Save draft' }).click()
  await expect.poll(() => saved.length).toBe(2)
  await page.getByRole('button', { name: /^From:/ }).click()
  await page
    .getByRole('dialog')
    .getByTitle(/outlook@/)
    .click()
  // This account is the last one that is searched.
  await expect.poll(() => asked).toContain(OUTLOOK.id)
  held.resolve(answer)
  await expect.poll(() => saved.at(-1)?.accountId).toBe(OUTLOOK.id)
  expect(deleted).toEqual([])
})

test('a draft of the agent moves to another account without waiting for a file that was just added', async () => {
  const { written, uploads, deleted } = showCard('out/Moved.vedovud', FILE, [GMAIL, OUTLOOK])
  await page.getByRole('button', { name: 'Save draft' }).click()
  await expect.poll(() => written.length).toBe(1)
  const clipboardData = new DataTransfer()
  clipboardData.items.add(new File(['Plan'], 'plan.txt', { type: 'text/plain' }))
  const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
  page.getByRole('textbox', { name: 'Message', exact: true }).element().dispatchEvent(paste)
  await expect.poll(() => uploads.length).toBe(1)
  await page.getByRole('button', { name: /^From:/ }).click()
  await page
    .getByRole('dialog')
    .getByTitle(/outlook@/)
    .click()
  // The upload is never resolved in this test. The new file was not part of the former draft, so
  // deleting that draft loses nothing and need not wait.
  await expect.poll(() => deleted).toEqual(['m1'])
})

test('a default sender that is chosen in a draft of the agent shows there as the default', async () => {
  showCard('out/Sender.vedovud')
  await page.getByRole('button', { name: /^From:/ }).click()
  await expect.element(page.getByRole('button', { name: 'Make default' })).toBeVisible()
  // Puts the choice into the store, as if it had been accepted. The exact name below is needed
  // because “Make default” also contains the word.
  useAccountsStore().accounts = [{ ...GMAIL, preferredFromAddress: GMAIL.email }]
  await expect
    .element(page.getByRole('button', { name: 'Default', exact: true }))
    .toHaveAttribute('aria-pressed', 'true')
})

test('a screen reader does not announce every save of a draft of the agent', async () => {
  showCard('out/Heard.vedovud')
  await page.getByRole('button', { name: 'Save draft' }).click()
  const saved = page.getByText('Draft saved')
  await expect.element(saved).toBeVisible()
  // Searches from the text upwards, because a live region announces changes anywhere inside it.
  expect(saved.element().closest('[role="status"], [role="alert"], [aria-live]')).toBeNull()
})

test("the focus stays in the agent's composer when the card shows changes from another device", async () => {
  const { push, stored } = showCard('out/Samples.vedovud')
  const text = page.getByRole('textbox', { name: 'Message', exact: true })
  await page.getByRole('button', { name: 'Save draft' }).click()
  await expect.element(page.getByText('Draft saved')).toBeVisible()

  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  await prompt.click()
  stored.htmlBody = '<p>Written on the phone.</p>'
  push('mail', 'onEmailDetailUpdated', { accountId: GMAIL.id, emailId: 'm1' })
  await expect.element(text).toHaveTextContent('Written on the phone.')
  // The keys go to whichever element has the focus. If the reload had moved it into the card, the
  // prompt would stay empty.
  await userEvent.keyboard('Thanks')
  await expect.element(prompt).toHaveValue('Thanks')
})

test('a file from another device opens in a draft of the agent even after a save, which changes both ids', async () => {
  const { push, stored, server, saved, previews } = showCard('out/From the phone.vedovud')
  const save = page.getByRole('button', { name: 'Save draft' })
  await save.click()
  await expect.element(page.getByText('Draft saved')).toBeVisible()
  const plan = { id: 'a1', filename: 'plan.pdf', mimeType: 'application/pdf', size: 5, contentId: null }
  stored.htmlBody = '<p>Written on the phone.</p>'
  stored.attachments = [{ ...plan, isInlineFromApi: false }]
  push('mail', 'onEmailDetailUpdated', { accountId: GMAIL.id, emailId: 'm1' })
  // The name must end with the size, which leaves out the button that removes the same file.
  const chip = page.getByRole('button', { name: /plan\.pdf 5 B$/ })
  await expect.element(chip).toBeVisible()

  const attachments = [{ ...plan, id: 'a2', isInline: false, storageUrl: null }]
  // The save gives the message and its file new ids: m1 becomes m2 and a1 becomes a2. The chip on
  // the page was made from the old ones, and a preview must ask for the new ones.
  server.save = () => ({ ...SAVED, messageId: 'm2', attachments })
  await page.getByRole('textbox', { name: 'Subject', exact: true }).fill('Two samples')
  await save.click()
  await expect.poll(() => saved.length).toBe(2)
  // The length above shows only that the save has begun. The new ids are known once the button can
  // be used again.
  await expect.element(save).toBeEnabled()
  await chip.click()
  await expect.poll(() => previews).toMatchObject([{ messageId: 'm2', attachments: [{ id: 'a2' }] }])
})

test('a user who leaves a draft of the agent during the send check is told that it was not sent', async () => {
  const { reviews, sent, close } = showCard('out/Checked.vedovud')
  const to = page.getByRole('combobox', { name: 'To', exact: true })
  await expect.element(to).toHaveValue('Ada')
  await to.fill('ada@mail.test')
  const user = useInternalUser()
  await expect.poll(() => user.dogfoodLoaded).toBe(true)
  user.isDogfood = true
  await page.getByRole('button', { name: 'Send', exact: true }).click()
  await expect.poll(() => reviews.length).toBe(1)
  // The check is still open, so closing the card ends the attempt. The user has to hear of it
  // outside the card, which is gone.
  close()
  await expect
    .poll(() => useAppToast().toasts.value.map(({ text }) => text))
    .toContain('“Samples” was not sent')
  expect(sent).toEqual([])
})

test('a file whose upload ends during a save stays in a draft of the agent', async () => {
  const { wouldQuitLoseWords, saved, server, uploads } = showCard('out/Files.vedovud')
  const save = page.getByRole('button', { name: 'Save draft' })
  await expect.element(save).toBeEnabled()
  attach('Offer.txt')
  await expect.poll(() => uploads.length).toBe(1)
  uploads[0]?.resolve(storedAt('private://offer'))
  await expect.element(save).toBeEnabled()
  attach('Plan.txt')
  await expect.poll(() => uploads.length).toBe(2)

  const answer = Promise.withResolvers<VedovudDraftSaveResult>()
  server.save = () => answer.promise
  // Not awaited yet, because this save ends only when the test resolves the answer below.
  const saving = wouldQuitLoseWords()
  await expect.poll(() => saved.length).toBe(1)
  // The second upload ends after the save has left with its list of files and before the answer
  // arrives.
  uploads[1]?.resolve(storedAt('private://plan'))
  await expect.element(save).toBeEnabled()
  const offer = { id: 'a1', filename: 'Offer.txt', mimeType: 'text/plain', size: 9 }
  const attachments = [{ ...offer, contentId: null, isInline: false, storageUrl: null }]
  // The answer lists only Offer.txt. The card must combine it with its own files rather than take
  // it as the whole list, or Plan.txt would vanish from the next save.
  answer.resolve({ ...SAVED, attachments })
  await saving
  await save.click()
  await expect.poll(() => namesOf(saved.at(-1))).toEqual(['Offer.txt', 'Plan.txt'])
})

test('quitting during an upload into a draft of the agent asks first, even after the card has closed', async () => {
  const { wouldQuitLoseWords, saved, uploads, close } = showCard('out/Late file.vedovud')
  const save = page.getByRole('button', { name: 'Save draft' })
  await expect.element(save).toBeEnabled()
  attach('Plan.txt')
  await expect.poll(() => uploads.length).toBe(1)
  expect(await wouldQuitLoseWords()).toBe(true)
  close()
  await expect.element(save).not.toBeInTheDocument()
  // The upload goes on without the card, so quitting would still lose the file. Only after the
  // upload and the save that follows may the answer be false.
  expect(await wouldQuitLoseWords()).toBe(true)
  uploads[0]?.resolve(storedAt('private://plan'))
  await expect.poll(() => namesOf(saved.at(-1))).toEqual(['Plan.txt'])
  expect(await wouldQuitLoseWords()).toBe(false)
})

test('text in a draft of the agent from before there was an account is still there when it opens again', async () => {
  const { close, open } = showCard('out/Early.vedovud', FILE, [])
  const message = page.getByRole('textbox', { name: 'Message', exact: true })
  await message.fill('Early words.')
  close()
  await expect.element(message).not.toBeInTheDocument()
  open()
  // Without an account there is no draft in the mailbox, and the project still serves the first
  // text. The words can only come from what the device has kept.
  await expect.element(message).toHaveTextContent('Early words.')
})

test('a draft of the agent that was discarded before there was an account does not return', async () => {
  const { wouldQuitLoseWords, close, open } = showCard('out/Thrown away.vedovud', FILE, [])
  const message = page.getByRole('textbox', { name: 'Message', exact: true })
  await message.fill('Early words.')
  // Lets the card store the words before they are discarded, so that there is something that could
  // wrongly return.
  await wouldQuitLoseWords()
  await page.getByRole('button', { name: 'Discard', exact: true }).click()
  // The card has a button with the same name, so the search is limited to the dialog.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Discard' }).click()
  const notice = page.getByRole('heading', { name: 'Discarded' })
  await expect.element(notice).toBeVisible()
  close()
  await expect.element(notice).not.toBeInTheDocument()
  open()
  // The project still serves the text of the draft, so the card must recognise it as discarded and
  // show the notice instead.
  await expect.element(notice).toBeVisible()
})
