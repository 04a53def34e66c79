/*
 * Follows a draft through its card in the conversation, the mailbox and the composer, and checks
 * that its latest text survives closing, quitting, killing and failing saves. `openCards` sets up
 * the mailboxes and returns one object that joins the screen, the card helpers and the backend.
 * Text typed in a card is then looked for in two stores: the drafts of a mailbox and the file in
 * the conversation. Saves run in the background, so most results are polled. Faults are planned
 * before the step that causes the request.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator } from 'playwright'
import { expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { refusal } from '#local-backend/answers.ts'
import { draftIdOf, isDraft } from '#local-backend/mail/sending/drafts.ts'
import { userCacheDir } from '#main/foundation/user-cache-dir.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { resolveFolderId } from '#shared/mail/folder-tree.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { draftCards, FILE_SAVE_ROUTE } from './support/app/draft-cards.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { dataOf } from './support/data-of.ts'
import { SAVE_ROUTE, SEND_ROUTE } from './support/queue/open-composer.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const QUOTE = '#vedovud-reference-message-container'

/**
 * The IMAP account and the letter have to exist before signing in. The helpers are functions
 * rather than values because the mailbox changes during a test and `expect.poll` calls them again
 * and again.
 */
const openCards = async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  const { gmail, outlook, app } = screen
  const imap = await screen.addDovecotAccount()
  const letter = gmail.deliver({ subject: 'Larch or oak?' })
  await screen.signIn()
  const cards = draftCards(screen)
  const draftsOf = (mailbox: typeof gmail) => mailbox.messages.filter(message => isDraft(message, mailbox))
  return {
    ...screen,
    ...cards,
    ...app.backend,
    imap,
    letter,
    drafts: () => draftsOf(gmail),
    // Gives undefined while Gmail has no draft, which polling takes as not yet there.
    draftText: () => draftsOf(gmail)[0]?.written?.html,
    otherDrafts: () => draftsOf(outlook),
    // `values` is spread last, so a test can replace single fields, for example the account or the
    // subject. Delivering the same path again stands for the agent writing the file anew.
    deliverNew: (path: string, values: Readonly<Record<string, string>> = {}) =>
      cards.deliver(path, {
        to: 'bo@mail.example',
        account: gmail.owner.address,
        subject: 'Samples',
        html: '<p>The samples are ready.</p>',
        ...values,
      }),
    async type(text: string): Promise<void> {
      await cards.editor().focus()
      await cards.page().keyboard.type(text)
    },
    heading: (name: string) => cards.dialog().getByRole('heading', { name, level: 3 }),
    // Waits until the dialog has left the page, so that the next `open` cannot find the old one.
    async close(): Promise<void> {
      await cards.button('Close').click()
      await cards.dialog().waitFor({ state: 'detached' })
    },
  }
}

test('a reply becomes one draft in the mailbox, which can be continued after a kill; a new mail can change its mailbox', async () => {
  const cards = await openCards()
  const { letter, gmail, drafts, draftText, requests, faults, app } = cards
  cards.deliver('Answer.vedovud', {
    to: letter.from.address,
    account: gmail.owner.address,
    subject: `Re: ${letter.subject}`,
    html: '<p>Larch.</p>',
    'reply-to-message-id': letter.id,
  })
  await cards.open('Answer.vedovud')
  await expect.poll(() => cards.editor().textContent()).toContain('Larch.')
  expect(await cards.editor().locator(QUOTE).count()).toBe(1)
  await cards.dialog().getByText(letter.from.name).first().waitFor()
  // Opening a card must not create a draft; that happens with the first change.
  expect(requests.to(SAVE_ROUTE)).toEqual([])

  const held = Promise.withResolvers<void>()
  faults.plan(SAVE_ROUTE, { heldUntil: held.promise })
  await cards.type('one ')
  await requests.waitFor(SAVE_ROUTE)
  // While the first save is held, three more changes and three clicks pile up. They must be merged
  // into one further request with the latest text, which gives the 2 requests counted below.
  for (const word of ['two ', 'three ', 'four ']) {
    await cards.type(word)
    await cards.button('Save draft').click()
  }
  held.resolve()
  await expect.poll(draftText).toContain('one two three four')
  expect(requests.to(SAVE_ROUTE)).toHaveLength(2)
  await expect.poll(() => cards.textOf('Answer.vedovud')).toContain('one two three four')

  const draftIds = () => drafts().map(draft => draftIdOf(draft, gmail))
  const [draftId] = draftIds()
  // A kill leaves the application no chance to save on its way out, so the text has to be stored
  // already. The polls above make sure of that.
  await app.process().kill()
  await app.startAgain()
  await cards.open('Answer.vedovud')
  await expect.poll(() => cards.editor().textContent()).toContain('one two three four')
  expect(await cards.editor().locator(QUOTE).count()).toBe(1)
  await cards.type('five ')
  await expect.poll(draftText).toContain('five')
  // The same id shows that the restarted application goes on with the old draft instead of
  // creating a second one.
  expect(draftIds()).toEqual([draftId])
  await cards.discard()
  await cards.heading('Discarded').waitFor()
  await cards.close()

  cards.deliverNew('Samples.vedovud')
  await cards.open('Samples.vedovud')
  await cards.type('Soon. ')
  await expect.poll(drafts).toHaveLength(1)
  await cards.button(/^From: /).click()
  await cards.page().getByRole('button', { name: cards.outlook.owner.address }).last().click()
  // Changing the sender moves the draft: it appears in Outlook with the typed text, and the one in
  // Gmail has to go.
  await expect.poll(() => cards.otherDrafts()[0]?.written?.html).toContain('Soon.')
  await expect.poll(drafts).toEqual([])
})

test('no draft is left after sending, scheduling or discarding, and the file says what has happened after a restart', async () => {
  const cards = await openCards()
  const { requests, faults, app, drafts } = cards
  // Saving the file fails for the whole test, as the limit is `Infinity`. What the card says after
  // the restart can therefore not depend on the outcome having been written to the file.
  faults.plan(FILE_SAVE_ROUTE, { answer: refusal(500, 'storage', 'The storage is full') }, Infinity)
  // The keys serve three purposes: they are the heading that the card shows at the end, the
  // subject, and the name of the file.
  const ends = {
    Sent: () => cards.page().keyboard.press('Control+Enter'),
    Discarded: () => cards.discard(),
    async Scheduled(): Promise<void> {
      await cards.button('Send later').click()
      await cards.page().getByRole('menuitem').first().click()
    },
  }
  for (const [end, finish] of Object.entries(ends)) {
    cards.deliverNew(`${end}.vedovud`, { subject: end })
    await cards.open(`${end}.vedovud`)
    await cards.type('Soon. ')
    // The draft must exist before it is finished. Otherwise the empty list checked afterwards
    // would prove nothing.
    await expect.poll(drafts, { message: end }).toHaveLength(1)
    await finish()
    await cards.heading(end).waitFor()
    await expect.poll(drafts, { message: end }).toEqual([])
    await cards.close()
  }
  // One of the three ways sends at once. Scheduling and discarding must not use this route.
  expect(requests.to(SEND_ROUTE)).toHaveLength(1)

  await app.process().quit()
  await app.startAgain()
  for (const end of Object.keys(ends)) {
    await cards.open(`${end}.vedovud`)
    await cards.heading(end).waitFor()
    await cards.close()
  }
})

test('in an IMAP mailbox the draft is only on this device; if the database is lost, the file can still be sent', async () => {
  const cards = await openCards()
  const { app, imap } = cards
  const { accountId, address, smtp } = imap
  // Reads the application's own cache through its bridge, because the draft is not in the mailbox
  // on the server.
  const listDrafts = async () => {
    const accounts = await dataOf(
      app.page().evaluate(() => vedovudBridge.mail.listAccounts({ includeFolders: true })),
    )
    const account = accounts.find(({ id }) => id === accountId)
    const query = { accountId, folderId: resolveFolderId(account, 'drafts') ?? '' }
    // The function runs in the page and cannot see variables of the test, so the query is passed
    // as an argument.
    const list = await dataOf(app.page().evaluate(given => vedovudBridge.mail.listFromCache(given), query))
    return list.emails.map(({ subject }) => subject)
  }
  cards.deliverNew('Plan.vedovud', { account: address, subject: 'Plan' })
  await cards.open('Plan.vedovud')
  await cards.type('See attached. ')
  await expect.poll(listDrafts).toEqual(['Plan'])
  await cards.button('Check').click()
  await cards.page().getByRole('button', { name: 'Continue in chat' }).click()
  // The expression gives undefined until the check has handed over a file, and polling goes on
  // until the name matches.
  await expect
    .poll(() => cards.page().evaluate('globalThis.handedOver?.files?.[0].name'))
    .toMatch(/^send-check-draft-/)
  await cards.page().evaluate('globalThis.handedOver = undefined')

  await app.process().quit()
  const cache = userCacheDir(app.userDataFolder, app.backend.store.user.id)
  // The database is deleted between quitting and starting again, while no process of the
  // application has it open. The file in the conversation is then the remaining source of the
  // text.
  rmSync(join(cache, 'offline-mail.db'))
  await app.startAgain()
  await cards.open('Plan.vedovud')
  await expect.poll(() => cards.editor().textContent()).toContain('See attached. ')
  await cards.type('Or not. ')
  await expect.poll(listDrafts).toEqual(['Plan'])
  const send = async () => {
    await cards.button('Send').click()
    await cards.page().getByRole('button', { name: 'Send anyway' }).click()
  }
  // If a draft is gone, it can also have been sent.
  await send()
  await cards.page().getByText('may have been sent').first().waitFor()
  // The first attempt after the loss ends in a warning, without a mail reaching the server. The
  // user has to send a second time, and that one goes out.
  expect(smtp.mails).toEqual([])
  await send()
  await cards.heading('Sent').waitFor()
  expect(smtp.mails.map(({ content }) => content.includes('Or not.'))).toEqual([true])
  await expect.poll(listDrafts).toEqual([])
})

test('the latest text is kept, however the card closes, unless the agent has written a new one', async () => {
  const cards = await openCards()
  const { app, faults, requests, draftText } = cards
  cards.deliverNew('Samples.vedovud')
  const ways = {
    Escape: () => cards.page().keyboard.press('Escape'),
    // The point lies close to the left edge of the window, outside the card.
    backdrop: () => cards.page().mouse.click(5, 300),
    async quit(): Promise<void> {
      await app.process().quit()
      await app.startAgain()
    },
  }
  // The rounds share one file, so each also starts from the text that the one before has left. The
  // way's name in the text tells the rounds apart: `Left by quit.` cannot be mistaken for `Left by
  // Escape.`
  for (const [way, leave] of Object.entries(ways)) {
    await cards.open('Samples.vedovud')
    await cards.type(`Left by ${way}. `)
    await leave()
    await expect.poll(draftText, { message: way }).toContain(`Left by ${way}.`)
    await expect.poll(() => cards.textOf('Samples.vedovud'), { message: way }).toContain(`Left by ${way}.`)
  }

  // `plan` returns a function that ends the fault. Until it is called, saving the draft in the
  // mailbox is refused.
  const recover = faults.plan(
    SAVE_ROUTE,
    { answer: refusal(500, 'storage', 'The storage is full') },
    Infinity,
  )
  await cards.open('Samples.vedovud')
  await cards.type('Left without a server. ')
  await cards.close()
  await cards.page().getByText('The draft could not be saved').first().waitFor()
  recover()
  await cards.open('Samples.vedovud')
  // Nothing is typed after the server has recovered. Opening the card again is enough to bring the
  // kept text to the mailbox and the file.
  await expect.poll(draftText).toContain('Left without a server.')
  await expect.poll(() => cards.textOf('Samples.vedovud')).toContain('Left without a server.')

  const held = Promise.withResolvers<void>()
  faults.plan(SAVE_ROUTE, { heldUntil: held.promise })
  // Earlier saves, including the refused ones, are counted too, so the next one is recognised by
  // its number.
  const savesBefore = requests.to(SAVE_ROUTE).length
  await cards.type('Too late. ')
  await requests.waitFor(SAVE_ROUTE, savesBefore + 1)
  // The agent replaces the file while a save of the older text is still on its way. When that save
  // is answered, it must not write `Too late.` over the new text.
  cards.deliverNew('Samples.vedovud', { html: '<p>Written anew.</p>' })
  held.resolve()
  await cards.open('Samples.vedovud')
  await expect.poll(() => cards.editor().textContent()).toContain('Written anew.')
  expect(cards.textOf('Samples.vedovud')).not.toContain('Too late.')
})

test('a draft shows the latest text, in Drafts and in the conversation', async () => {
  const cards = await openCards()
  const { gmail, folder, line, draftText, drafts } = cards
  cards.deliverNew('Samples.vedovud')
  const { open, openPast, page, sidePane } = agentScreen(cards)
  // Card and composer have the same role and name. The card is looked up within its side pane, the
  // composer in the whole page while Mail is shown.
  const card = () => sidePane('Samples.vedovud').getByRole('textbox', { name: 'Message', exact: true })
  const composer = () => page().getByRole('textbox', { name: 'Message', exact: true })
  const write = async (editor: Locator, text: string): Promise<void> => {
    await editor.focus()
    // Each text is put at the very start, so the order reads backwards: after three rounds the
    // draft begins with `Three. Two. One. `
    await page().keyboard.press('Control+Home')
    await page().keyboard.type(text)
    await expect.poll(draftText).toContain(text)
  }
  const showMail = () => page().getByRole('button', { name: 'Mail', exact: true }).click()

  await open()
  await page().getByRole('button', { name: 'Look for new conversations' }).click()
  await openPast('Letters')
  await page().getByRole('button', { name: 'Files', exact: true }).click()
  await sidePane('Files').getByRole('button', { name: 'Samples.vedovud' }).click()
  await write(card(), 'One. ')
  await showMail()
  await folder('Drafts', gmail.owner.address).click()
  await line('Samples').click()
  await expect.poll(() => composer().textContent()).toContain('One. ')
  await write(composer(), 'Two. ')
  await open()
  // The card was left open in the conversation and is not opened again here, so it has to take
  // over what the composer has saved.
  await expect.poll(() => card().textContent()).toContain('Two. One. ')
  await expect.poll(() => cards.textOf('Samples.vedovud')).toContain('Two. One. ')
  await write(card(), 'Three. ')
  await showMail()
  // When Gmail reports the replaced message, the composer can close.
  for (const name of ['Inbox', 'Drafts']) await folder(name, gmail.owner.address).click()
  await line('Samples').click()
  await expect.poll(() => composer().textContent()).toContain('Three. Two. One. ')
  await write(composer(), 'Four. ')
  // The number 1 shows that card and composer have edited the same draft all along.
  expect([drafts().length, draftText()]).toEqual([1, expect.stringContaining('Four. Three. Two. One. ')])
})

test('a message to the agent waits until the draft beside it is saved in its file', async () => {
  const cards = await openCards()
  const { app, faults, requests } = cards
  /** Each prompt, and whether the draft's file was up to date when it arrived. */
  const prompts: (readonly [text: string, isFileCurrent: boolean])[] = []
  // The file is read at the moment the prompt arrives. A check after the test's last step would
  // not tell whether the save came before the prompt.
  app.backend.store.of(scriptedAgent).conduct.onFrame = frame => {
    if (frame.type === 'qev.ask')
      prompts.push([JSON.stringify(frame.payload), cards.textOf('Samples.vedovud').includes('Again. ')])
  }
  cards.deliverNew('Samples.vedovud')
  const { open, openPast, page, sidePane, transcript, ask } = agentScreen(cards)
  await open()
  await page().getByRole('button', { name: 'Look for new conversations' }).click()
  await openPast('Letters')
  await page().getByRole('button', { name: 'Files', exact: true }).click()
  await sidePane('Files').getByRole('button', { name: 'Samples.vedovud' }).click()
  const draft = sidePane('Samples.vedovud')
  const type = async (text: string): Promise<void> => {
    await draft.getByRole('textbox', { name: 'Message', exact: true }).focus()
    await page().keyboard.type(text)
  }

  const recover = faults.plan(
    FILE_SAVE_ROUTE,
    { answer: refusal(500, 'storage', 'The storage is full') },
    Infinity,
  )
  await type('Changed. ')
  await draft.getByText('Not saved').waitFor()
  // With the change unsaved, this prompt must be held back and an alert shown. It is missing from
  // the list compared at the end.
  await ask('Make it shorter')
  await transcript().getByRole('alert').waitFor()
  recover()

  const held = Promise.withResolvers<void>()
  faults.plan(FILE_SAVE_ROUTE, { heldUntil: held.promise })
  const savesBefore = requests.to(FILE_SAVE_ROUTE).length
  await type('Again. ')
  await requests.waitFor(FILE_SAVE_ROUTE, savesBefore + 1)
  // Asked while the save is held. If the prompt did not wait, it would arrive before the file has
  // `Again. ` and be recorded with false.
  await ask('Make it longer')
  held.resolve()
  // The list must have a single entry: the second prompt, which also names the draft's file, with
  // the file up to date.
  await expect
    .poll(() => prompts)
    .toEqual([[expect.stringMatching(/Make it longer.*Samples\.vedovud/s), true]])
})
