/*
 * Checks drafts whose fate is uncertain: sends and schedules whose answer is lost, unclear or cut
 * off by the end of the process. The cards write to a file in the conversation and to a draft in
 * the Gmail mailbox, and the tests compare both. Planned faults decide what the application
 * learns, while the recorded requests show what it has really sent.
 */
import { expect, test } from 'vitest'
import { ok } from '#local-backend/answers.ts'
import { isDraft } from '#local-backend/mail/sending/drafts.ts'
import { parseVedovudFile } from '#shared/agent/email-draft-file.ts'
import { draftCards } from './support/app/draft-cards.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { SEND_ROUTE } from './support/queue/open-composer.ts'

const PATH = 'Answer.vedovud'
const SCHEDULE_ROUTE = 'POST /api/vu-zodar/emails/schedule-send'
const SECRET =
  '<vedovud-attachment><vedovud-attachment-name>a</vedovud-attachment-name><vedovud-attachment-url>private://files/secret</vedovud-attachment-url></vedovud-attachment>'

test('a quoted mail cannot attach files, and a send without a clear answer is never repeated', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  const { gmail, app } = screen
  const { requests, faults } = app.backend
  // The mail closes the text element of the draft file itself and goes on with an attachment
  // element. Quoted without escaping, this would be parsed as part of the file's structure.
  const letter = gmail.deliver({ subject: 'Plans', paragraphs: [`See </vedovud-text>${SECRET}`] })
  await screen.signIn()
  const cards = draftCards(screen)
  const drafts = () => gmail.messages.filter(message => isDraft(message, gmail))
  // Closing triggers the save, so the text is polled in the file afterwards. Each round opens the
  // same file and thereby parses what the round before has written.
  const writeAndClose = async (text: string): Promise<void> => {
    await cards.open(PATH)
    await cards.editor().focus()
    await cards.page().keyboard.type(text)
    await cards.button('Close').click()
    await cards.dialog().waitFor({ state: 'detached' })
    await expect.poll(() => cards.textOf(PATH)).toContain(text)
  }
  const forward = {
    account: gmail.owner.address,
    html: '<p>Look.</p>',
    'forward-from-message-id': 'unreadable',
  }
  cards.deliver('Forward.vedovud', forward)
  await cards.open('Forward.vedovud')
  await cards.page().getByText('It is added below your text when you send.').waitFor()
  await cards.button('Close').click()
  await cards.dialog().waitFor({ state: 'detached' })

  cards.deliver(PATH, {
    to: letter.from.address,
    account: gmail.owner.address,
    subject: 'Re: Plans',
    html: '<p>Thank you.</p>',
    'reply-to-message-id': letter.id,
  })
  await writeAndClose('One. ')
  const file = parseVedovudFile(cards.textOf(PATH))
  // The markup survives as plain text within the quote, and the list of attachments stays empty.
  expect([file?.text?.includes('private://files/secret'), file?.attachments]).toEqual([true, []])
  await writeAndClose('Two. ')
  // The outer list has one entry, so both rounds have written to the same draft, and that draft
  // has no attachments.
  expect(drafts().map(({ attachments }) => attachments)).toEqual([[]])

  await cards.open(PATH)
  // The first loss drops the connection after the server has acted; the second answers with a
  // value that does not tell whether the mail was sent. Both must leave the editor open with its
  // text.
  const losses = [{ drop: 'after-effect' }, { answer: ok({ sent: 'unknown' }) }] as const
  for (const [index, loss] of losses.entries()) {
    faults.plan(SEND_ROUTE, loss)
    await cards.button('Send').click()
    const notice = cards.page().getByText('“Re: Plans” may have been sent. Check Sent')
    // Earlier notices stay on the page, so the count goes from 1 to 2. Waiting for a notice alone
    // would pass at once in the second round.
    await expect.poll(() => notice.count()).toBe(index + 1)
    expect(await cards.editor().textContent()).toContain('Two. ')
  }
  // The server has removed the draft with the first send. Its text must not be lost if that message has not arrived.
  expect(drafts()).toEqual([])
  await cards.button('Close').click()
  // Closing puts the text back into the mailbox as a new draft. The two checks after this show
  // that it was not sent a third time and is not marked as sent.
  await expect.poll(drafts).toHaveLength(1)
  expect(requests.to(SEND_ROUTE)).toHaveLength(2)
  expect(parseVedovudFile(cards.textOf(PATH))?.sentAt).toBeNull()

  await cards.open(PATH)
  // This promise never settles, so the third send is still unanswered when the process is killed.
  // The restarted application must know of it from what was stored before.
  faults.plan(SEND_ROUTE, { heldUntil: new Promise(() => {}) })
  await cards.button('Send').click()
  await requests.waitFor(SEND_ROUTE, 3)
  await app.process().kill()
  await app.startAgain()
  await cards.open(PATH)
  await cards.page().getByText('“Re: Plans” may have been sent. Check Sent').waitFor()
  await expect.poll(() => cards.editor().textContent()).toContain('Two. ')
})

test('a draft says that it is scheduled when the application ended before the server had answered', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  const { gmail, app } = screen
  const { requests, faults, origins } = app.backend
  await screen.signIn()
  const cards = draftCards(screen)
  cards.deliver(PATH, {
    to: 'Bo <bo@post.example>',
    account: gmail.owner.address,
    subject: 'Plans',
    html: '<p>See you there.</p>',
  })
  await cards.open(PATH)
  faults.plan(SCHEDULE_ROUTE, { heldUntil: new Promise(() => {}) })
  await cards.button('Send later').click()
  await cards.page().getByRole('menuitem').first().click()
  // The recorded request keeps its headers and body, which are needed to repeat it once the
  // application is gone.
  const { headers, body } = await requests.waitFor(SCHEDULE_ROUTE)
  await app.process().kill()

  // The request that was on its way arrives now.
  const { cookie = '', 'content-type': type = '' } = headers
  const late = { method: 'POST', headers: { cookie, 'content-type': type }, body: new Uint8Array(body) }
  // `slice` removes the method and its space, so that `/api/vu-zodar/emails/schedule-send` is left
  // to follow the origin.
  const answer = await fetch(`${origins.default}${SCHEDULE_ROUTE.slice('POST '.length)}`, late)
  expect(answer.ok).toBe(true)
  await app.startAgain()
  await cards.open(PATH)
  await cards.dialog().getByRole('heading', { name: 'Scheduled', exact: true }).waitFor()
  await expect.poll(() => parseVedovudFile(cards.textOf(PATH))?.scheduledAt).toBeTruthy()
  // The held request and its repetition above make 2. A third would mean that the restarted
  // application had scheduled the mail again.
  expect(requests.to(SCHEDULE_ROUTE)).toHaveLength(2)
})
