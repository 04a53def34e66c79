/*
 * Runs the card handlers with the real card service against a local backend, so the tests see both
 * what the window gets and what the server was asked. `openCards` opens a fresh backend for a
 * test, and its `adapt` plans one server answer and reads it back as cards. The service remembers
 * the cards of the last successful read, and `aiGenerate` looks cards up there, so a read has to
 * come before it. The tests go from real mail, through answers of different shapes, to malformed
 * answers and failures.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import type { Endpoint } from '#local-backend/router.ts'
import { RemoteCardHomeService } from '#main/ai/card-home/service.ts'
import type { CardHomeSummary } from '#shared/types/card-home.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { cardHomeHandlers } from './card-home-handlers.ts'

const TODAY: Endpoint = 'GET /api/inbox-brain/triage/today'
const ACTION: Endpoint = 'POST /api/inbox-brain/triage/action'

/**
 * The mailboxes start without messages, so a card can only come from mail that the test delivers
 * or an answer that it plans.
 */
const openCards = async () => {
  const opened = await openMailApi({ messagesPerMailbox: 0 })
  const { getSummary, complete, aiGenerate } = cardHomeHandlers({
    cardHome: new RemoteCardHomeService(opened),
  })
  const { window } = createTestWindow()
  // Unwraps the answer and throws on a failure, so tests can use the summary directly.
  // `getSummary` is handed out too, for the test that compares failures.
  const read = async (): Promise<CardHomeSummary> => {
    const result = await getSummary()
    if (!result.success) throw new Error(result.error.message)
    return result.data
  }
  return {
    ...opened,
    read,
    getSummary,
    // The cast lets a test send requests that the types forbid, such as one with an empty section.
    complete: (request: object) => complete(window, request as never),
    aiGenerate: (cardId: string, choiceId: string) =>
      aiGenerate(window, { cardId, choiceId, accountId: 'a', accountEmail: 'a@mail.test' }),
    /** Returns the cards that are made from these items. */
    async adapt(answer: object) {
      // The fault must be planned before the read, because it replaces the backend's answer to the
      // request that follows.
      opened.backend.faults.plan(TODAY, { answer: json(answer) })
      return read()
    },
  }
}

/**
 * A missing section gives an empty list, so a comparison fails with a readable difference instead
 * of a type error.
 */
const cardsOf = ({ sections }: CardHomeSummary, id: string) =>
  sections.find(section => section.id === id)?.cards ?? []

test("the day's mail is shown as cards, and a completed card returns only with a newer message", async () => {
  const { mail, read, complete, aiGenerate, backend } = await openCards()
  // Nothing has been read yet, so the service knows no cards and answers with its own 404.
  expect(await aiGenerate('any', 'yes')).toMatchObject({ error: { code: 'card_not_found', status: 404 } })
  const gmail = mail.of('gmail')
  const from = { name: 'Ada', address: 'ada@mail.test' }
  const { id, threadId } = gmail.deliver({ from, subject: 'Lunch', paragraphs: ['Are you free?'] })
  const summary = await read()
  const card = cardsOf(summary, 'needs_you').find(({ emails }) => emails[0]?.id === id)
  if (!card) throw new Error('The message has no card')
  expect(card).toMatchObject({
    aiAction: 'ai_generate',
    aiReason: expect.stringContaining('Scripted sample'),
    emails: [{ threadId, accountEmail: gmail.owner.address, from: { name: 'Ada', email: from.address } }],
  })
  expect(await aiGenerate(card.id, 'yes')).toMatchObject({
    data: { draft: { to: [from.address], subject: 'RE: Lunch', contentType: 'text/plain' } },
  })
  // The card is known now, so the error names the choice and no longer the card.
  expect(await aiGenerate(card.id, 'maybe')).toMatchObject({ error: { code: 'choice_not_found' } })

  // The address starts with a space on purpose: the completion below still succeeds with it.
  const request = {
    cardId: card.id,
    sectionId: 'needs_you',
    accountEmail: ` ${gmail.owner.address}`,
    threadId,
  }
  const identity = { code: 'missing_disposition_identity', status: -1 }
  // The handler checks only the card, action and section, so a blank thread gets past it and is
  // refused by the service, with a code and the status -1.
  expect(await complete({ ...request, action: 'send', threadId: ' ' })).toMatchObject({ error: identity })
  expect(await complete({ ...request, action: 'ai_generate' })).toEqual({ success: true, data: true })
  // An empty section is stopped by the handler's own check, before the service is called. That
  // error has a message but no code.
  expect(await complete({ ...request, action: 'send', sectionId: '' })).toEqual({
    success: false,
    error: { message: 'vivazavizComplete: cardId / action / sectionId required' },
  })
  // None of the three completions above reached the server, not even the successful one for
  // `ai_generate`.
  expect(backend.requests.to(ACTION)).toEqual([])
  // The server is told `archived` when the user's action is `delete`.
  expect(await complete({ ...request, action: 'delete' })).toEqual({ success: true, data: true })
  expect(JSON.parse(`${backend.requests.to(ACTION)[0]?.body}`)).toMatchObject({ action: 'archived' })
  // Reads the summary again on each call, so the two checks below see the state after the
  // completion and after the new message.
  const openThreads = async () =>
    cardsOf(await read(), 'needs_you').flatMap(({ emails }) => emails.map(email => email.threadId))
  expect(await openThreads()).not.toContain(threadId)
  // Delivering into the same thread is what brings the card back; the completion hides the thread
  // only until then.
  gmail.deliver({ from, subject: 'Re: Lunch', paragraphs: ['Or tomorrow?'], threadId })
  expect(await openThreads()).toContain(threadId)
})

test('items of older and newer servers become the same kind of card, and completed ones are left out', async () => {
  const { adapt, aiGenerate } = await openCards()
  // This item has no list of emails, only the id of its first one. Spreading it below gives the
  // items the same id unless they override it.
  const item = { id: 'a', subject: 'Hi', account: 'a@mail.test', platform: 'Outlook', first_email_id: 'm1' }
  const html = '<p>Dear Ada,</p><p>thank <b>you</b>.</p>'
  // Of the four quick wins only the first becomes a card: the second is already replied to, the
  // third has an empty id, and the email of the fourth has no id. Of the four account entries two
  // are counted.
  const summary = await adapt({
    accounts: ['a@mail.test', ' ', { account: '', email: 'b@mail.test' }, { email: 'c@mail.test' }],
    quick_win: [
      { ...item, draft: { body_html: html } },
      { ...item, state: 'replied' },
      { ...item, id: '' },
      { id: 'b', emails: [{ sender: 'x' }] },
    ],
    needs_you: [
      {
        ...item,
        emails: [{ email_id: 'm2', platform: 'imap', attachments: [{ id: 'f' }] }, { email_id: 'm3' }],
        options: [{ name: 'No id' }, { id: 'o', prompt: ' Agree ' }],
      },
    ],
    cleanup: [
      { ...item, action: { type: 'DELETE' } },
      { ...item, id: 'c', unsubscribe: { capability: true, url: 'https://x.test' } },
    ],
    bootstrap: { per_account: [{ account: 'a@mail.test', progress: { percent: 40 } }] },
  })
  expect(summary).toMatchObject({
    accountCount: 2,
    bootstrap: { allReady: false, perAccount: [{ state: 'queued', percent: 40 }] },
  })
  // An item without a list of emails gets one email made from `first_email_id`, in the folder
  // INBOX. Its platform "Outlook" comes out as gmail, while the imap of an email further down is
  // kept.
  const legacy = { id: 'm1', folderId: 'INBOX', platform: 'gmail', accountEmail: 'a@mail.test' }
  expect(cardsOf(summary, 'quick_wins')).toMatchObject([
    {
      aiAction: 'send',
      emails: [legacy],
      draft: {
        subject: 'RE: Hi',
        bodyText: 'Dear Ada,\n\nthank you.',
        bodyHtml: html,
        contentType: 'text/html',
      },
    },
  ])
  // The option without an id is dropped. The other has no name, so its trimmed prompt becomes the
  // label, and the preview keeps the prompt with its spaces.
  expect(cardsOf(summary, 'needs_you')).toMatchObject([
    {
      emails: [
        { id: 'm2', platform: 'imap', hasAttachments: true },
        { id: 'm3', platform: 'gmail', accountEmail: 'a@mail.test' },
      ],
      aiChoices: [{ id: 'o', label: 'Agree', preview: ' Agree ' }],
    },
  ])
  // The action type is put in lower case. An item without an action but with unsubscribe data
  // becomes an unsubscribe action, and its capability `true` turns into text.
  expect(cardsOf(summary, 'cleanup').map(({ cleanupAction }) => cleanupAction)).toMatchObject([
    { type: 'delete' },
    { type: 'unsubscribe', capability: 'true', url: 'https://x.test' },
  ])
  // The id a occurs in three sections, and only the card in `needs_you` has the choice o. An id
  // leads to a single card, here one without that choice.
  expect(await aiGenerate('a', 'o')).toMatchObject({ error: { code: 'choice_not_found' } })
})

test('an answer with a wrong type in every field gives four empty sections', async () => {
  const { adapt } = await openCards()
  const fields =
    'as_of accounts hours quick_win needs_you just_archive cleanup coverage pipeline_health bootstrap'
  // The fourth value is a list, so it gets past a check for lists and tests the single entries.
  // The last is an object with wrong contents.
  for (const wrong of [7, 'text', null, [7, null, { id: 7, emails: 7 }], { status: 1, per_account: 'x' }]) {
    const data = Object.fromEntries(fields.split(' ').map(name => [name, wrong]))
    // With status 0 the summary is taken from `data`; the other tests send the fields at the top
    // level.
    const { sections, accountCount } = await adapt({ status: 0, data })
    expect(sections.map(({ id, cards }) => [id, cards.length])).toEqual([
      ['quick_wins', 0],
      ['needs_you', 0],
      ['just_archive', 0],
      ['cleanup', 0],
    ])
    expect(accountCount).toBe(0)
  }
})

test('a failure is returned with its code and status, and the cards that were read are kept', async () => {
  const { adapt, aiGenerate, getSummary, backend } = await openCards()
  const item = { id: 'a', email_id: 'm', options: [{ id: 'o' }] }
  // This read must succeed first: the last line of the test relies on its card.
  await adapt({ needs_you: [item] })
  // The rows are a refusal inside a normal answer, an HTTP error, a body of the wrong shape and a
  // lost connection. The status comes from the body, then from HTTP, and is -1 where there is
  // none.
  const cases = [
    [{ answer: json({ status: 3, message: 'Busy', error: 'busy' }) }, 'Busy', 3, 'busy'],
    [{ answer: json({}, 502) }, 'getSummary failed: HTTP 502 Bad Gateway', 502, undefined],
    [{ answer: json([]) }, 'getSummary: server returned non-object', -1, undefined],
    [{ drop: 'before-effect' }, expect.any(String), -1, 'ENETWORK'],
  ] as const
  for (const [fault, message, status, code] of cases) {
    // The lost connection is planned for two requests, so that a second try of the same read fails
    // as well.
    backend.faults.plan(TODAY, fault, 'drop' in fault ? 2 : 1)
    expect(await getSummary()).toEqual({ success: false, error: { message, status, ...(code && { code }) } })
  }
  // After four failed reads the card is still found. The error is about its missing sender and not
  // `card_not_found`.
  expect(await aiGenerate('a', 'o')).toMatchObject({ error: { code: 'card_missing_sender', status: 422 } })
})
