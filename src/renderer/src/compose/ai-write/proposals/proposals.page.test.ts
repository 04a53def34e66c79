/*
 * Plays whole proposal turns against a writing panel in a real browser. A test opens the panel on
 * a message, asks something, feeds in the events that the server would send, and compares what the
 * editor holds. Proposals take their base revision from the latest request, so a prompt has to be
 * asked before one can be built. While a proposal waits, session.serializeBody() gives the message
 * without it, and editor.innerHTML is compared with the expected text once the proposal is
 * accepted or gone.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page } from 'vitest/browser'
import { applyConfirmed } from '#renderer/core/preferences/preferences.ts'
import type { AiWriteProposalRequest, DraftOperation } from '#shared/types/ai-write.ts'
import { openWritingPanel, type PanelAnswer } from '#tests/support/page/writing-panel.ts'
import { readCursorContext } from '../host/context.ts'

/**
 * The emoji takes two UTF-16 units, so an offset counted in whole characters would miss the places
 * behind it.
 */
const TEXT = '<p>Hello 👋 Ida,</p><p>see you soon.</p>'
const SIGNATURE = '<div id="vedovud-signature"><b>Ada</b></div>'
const QUOTE = '<div class="gmail_quote">On Monday <i>Ida</i> wrote:<br>Lunch?</div>'
const BELOW = '<p>PS: bring the book</p>'
/**
 * The request splits this into four segments, in this order: text, signature, quote and the text
 * below. Operations name them by ids such as "text", "signature" and "text-below".
 */
const BODY = TEXT + SIGNATURE + QUOTE + BELOW

/**
 * A bar in the body marks the caret, and two bars mark a selection; they do not become part of the
 * message. The preference is shared by the tests, so it is set back when the test ends.
 */
const openPanel = async (body = BODY) => {
  applyConfirmed({ aiWriteV2Effective: true })
  onTestFinished(() => applyConfirmed({ aiWriteV2Effective: false }))
  const opened = await openWritingPanel({ body })
  const { inputs, editor, session, requests, answer } = opened
  // The context is read from the session's own anchor and saved range, so the marks in the body
  // decide what a request says about caret and selection.
  inputs.getCursorContext = () => readCursorContext(editor, session.anchorEl, session.savedRange)
  // A function rather than a value, since the tests ask several times and need the latest request.
  const request = () => requests.at(-1)?.body as AiWriteProposalRequest
  // The revision is that of the request, even if the user has typed since. The tests for refused
  // proposals rest on this.
  const build = (...operations: DraftOperation[]) => ({
    ...{ contract_version: 'ai-write-2', request_id: 'r', summary: 'Done as you wished', operations },
    base_revision: request().editor_revision,
  })
  return {
    ...opened,
    request,
    // No 'done' follows, so the turn stays open and more previews or the whole proposal can come.
    preview: (...operations: DraftOperation[]) =>
      answer({ type: 'v2-preview', mutation: build(...operations) }),
    propose: (...operations: DraftOperation[]) =>
      answer({ type: 'v2-mutation', mutation: build(...operations) }, { type: 'done' }),
  }
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
const changes = (editor: Element, kind: 'deleted' | 'inserted') =>
  [...editor.querySelectorAll(`[data-ai-write-change="${kind}"]`)].map(({ textContent }) => textContent)

// Replacing "body" drops the text and the part below, but keeps the quote and a single signature,
// though the answer brings one too. A new signature goes into the existing signature element,
// inside a div of its own. The selection over two paragraphs runs from behind the emoji to behind
// "see", so inserting " and" joins them into one: "Hello 👋 and you soon."
test.for<[name: string, body: string, operation: DraftOperation, expected: string]>([
  [
    'all of it, which the answer signs and quotes again',
    BODY,
    { type: 'replace_body', target_id: 'body', html: `<p>Bye</p>${SIGNATURE}` },
    `<p>Bye</p>${SIGNATURE}${QUOTE}`,
  ],
  [
    'one part',
    BODY,
    { type: 'replace_body', target_id: 'text-below', html: '<p>PS: no book</p>' },
    `${TEXT}${SIGNATURE}${QUOTE}<p>PS: no book</p>`,
  ],
  [
    'the signature, which stays one',
    BODY,
    { type: 'replace_body', target_id: 'signature', html: '<div id="vedovud-signature"><b>A.</b></div>' },
    BODY.replace(SIGNATURE, '<div id="vedovud-signature"><div><b>A.</b></div></div>'),
  ],
  [
    'a selection',
    BODY.replace('see you soon', 'see |you| soon'),
    { type: 'replace_selection', target_id: 'selection', html: 'him' },
    BODY.replace('see you', 'see him'),
  ],
  [
    'a selection over two paragraphs',
    BODY.replace('👋 Ida,</p><p>see', '👋| Ida,</p><p>see|'),
    { type: 'replace_selection', target_id: 'selection', html: ' and' },
    BODY.replace(' Ida,</p><p>see', ' and'),
  ],
  [
    'a place behind an emoji',
    BODY.replace('👋', '👋|'),
    { type: 'insert_at_anchor', target_id: 'caret', html: ' dear' },
    BODY.replace('👋', '👋 dear'),
  ],
  [
    'the start of a line',
    BODY.replace('see', '|see'),
    { type: 'insert_at_anchor', target_id: 'caret', html: 'I will ' },
    BODY.replace('see', 'I will see'),
  ],
])('a proposal changes what it names, and not a letter more: %s', async ([, body, operation, expected]) => {
  const { ask, propose, editor, session, accepted } = await openPanel(body)
  await ask('Change it')
  propose(operation)
  await expect.element(page.getByText('Done as you wished')).toBeVisible()
  expect(changes(editor, 'inserted').length).toBeGreaterThan(0)
  // The proposal is visible in the editor, but the message itself is still the old one until it is
  // accepted.
  expect(session.serializeBody()).toBe(BODY)
  await button('Accept').click()
  expect([session.isOpen, editor.innerHTML]).toEqual([false, expected])
  // The undo data holds the body from before the proposal.
  expect(accepted[0]?.v2?.undo.bodyHtml).toBe(BODY)
})

test('a text for an empty line stands on that line', async () => {
  // The empty line is a div whose bold element holds only a line break. The text must land inside
  // that element, before the break, so that line and formatting both stay.
  const lines = (text: string) => `<div>Hi Ida,</div><div><br></div><div><b>${text}<br></b></div>${SIGNATURE}`
  const { ask, propose, editor } = await openPanel(lines('|'))
  await ask('Thank her')
  propose({ type: 'insert_at_anchor', target_id: 'caret', html: 'Thanks!' })
  await button('Accept').click()
  expect(editor.innerHTML).toBe(lines('Thanks!'))
})

test('a text goes behind words that stand in no paragraph, also when its beginning has shown', async () => {
  const { ask, preview, propose, editor } = await openPanel(`Hi|${SIGNATURE}`)
  const insert = (html: string) => ({ type: 'insert_at_anchor', target_id: 'caret', html }) as const
  await ask('Greet her')
  preview(insert(' Id'))
  await expect.element(page.getByText('Hi Id', { exact: true })).toBeVisible()
  // The whole proposal takes the place of its beginning. If it were added behind it, the result
  // would be "Hi Id Ida".
  propose(insert(' Ida'))
  await button('Accept').click()
  expect(editor.innerHTML).toBe(`Hi Ida${SIGNATURE}`)
})

test('subject and recipients show in the panel and leave the text alone', async () => {
  const { ask, propose, editor, accepted } = await openPanel()
  await ask('Invite Ben')
  propose(
    { type: 'set_subject', subject: 'Dinner' },
    { type: 'set_recipients', to: ['ida@x.example', 'ben@x.example'], cc: [], bcc: [] },
  )
  // Waits for the recipients, the last entry, before the entries are counted, because the count
  // below is not retried.
  await expect.element(page.getByRole('definition').last()).toHaveTextContent('ida@x.example, ben@x.example')
  // Two entries, subject and recipients: the empty cc and bcc get none.
  expect(
    page
      .getByRole('definition')
      .elements()
      .map(({ textContent }) => textContent),
  ).toHaveLength(2)
  await button('Accept').click()
  expect(editor.innerHTML).toBe(BODY)
  // With the body unchanged there is no HTML to hand over, so aiHtml is null and only the envelope
  // counts.
  expect(accepted).toMatchObject([
    {
      aiHtml: null,
      v2: { subject: 'Dinner', to: ['ida@x.example', 'ben@x.example'], changed: { body: false } },
    },
  ])
})

test('the beginning of a proposal shows for a while, and a stop or a send leaves nothing of it', async () => {
  const { ask, preview, answer, editor, session, panel, prompt, cancelled, request } = await openPanel(
    BODY.replace('see', '|see|'),
  )
  const early = { type: 'replace_selection', target_id: 'selection', html: 'meet' } as const
  await ask('Other word')
  // The two bars around "see" have become a selection inside the first segment.
  expect(request().editor_selections).toMatchObject([{ text: 'see', segment_id: 'text' }])
  answer({ type: 'v2-status', stage: 'reading' })
  await expect.element(page.getByText('Reading your message…').first()).toBeVisible()
  preview(early)
  await expect.element(page.getByText('meet you soon.')).toBeVisible()
  // The panel has moved, and with it the field in which the user is typing.
  expect([editor.firstElementChild, document.activeElement]).toEqual([session.anchorEl, prompt.element()])
  // When the assistant starts to look things up, the early text goes and the selection is back on
  // the user's own word.
  answer({ type: 'v2-status', stage: 'retrieving', tools: ['search_contacts'] })
  await expect.element(page.getByText('Looking through your contacts…').first()).toBeVisible()
  expect([editor.textContent.includes('meet'), session.savedRange?.toString()]).toEqual([false, 'see'])

  preview(early)
  await expect.element(page.getByText('meet you soon.')).toBeVisible()
  // A stop cancels the request once, gives the prompt back to its field and restores text and
  // selection.
  await button('Stop').click()
  await expect.element(prompt).toHaveValue('Other word')
  expect([session.serializeBody(), session.savedRange?.toString(), cancelled.length]).toEqual([
    BODY,
    'see',
    1,
  ])

  await ask('Again')
  preview(early)
  await expect.element(page.getByText('meet you soon.')).toBeVisible()
  // Only a beginning has arrived, so committing closes the panel with the message as it was.
  panel.forceCommit()
  expect([session.isOpen, editor.innerHTML]).toEqual([false, BODY])
})

test('a proposal grows where its beginning stands, and goes once the user writes beside it', async () => {
  const { ask, preview, editor, session } = await openPanel()
  const body = (html: string) => ({ type: 'replace_body', target_id: 'body', html }) as const
  const below = { type: 'replace_body', target_id: 'text-below', html: '<p>PS: no book</p>' } as const
  await ask('Shorter')
  preview(body('<p>Hel'))
  await expect.element(page.getByText('Hel', { exact: true })).toBeVisible()
  // Keeps the element itself, to check by identity that the next preview grows in the same place
  // and is not built anew.
  const place = editor.querySelector('[id^="ai-generated-"]')
  preview(body('<p>Hello.</p>'))
  await expect.element(page.getByText('Hello.', { exact: true })).toBeVisible()
  expect(editor.querySelector('[id^="ai-generated-"]')).toBe(place)
  // The new beginning has another target, so the one for the whole body has to give way first.
  preview(below)
  await expect.element(page.getByText('PS: no book')).toBeVisible()
  expect([editor.textContent.includes('Hello.'), session.serializeBody()]).toEqual([false, BODY])

  // The user writes in the quote, which is not what the proposal replaces. The next preview is
  // still not shown and the old one goes, while the words typed stay in the message.
  editor.querySelector('.gmail_quote i')?.append(' B.')
  preview(below)
  await expect.element(page.getByText('PS: no book')).not.toBeInTheDocument()
  expect(session.serializeBody()).toBe(BODY.replace('Ida</i>', 'Ida B.</i>'))
})

test('a send takes a proposal that shows, but none that the user has just asked to be changed', async () => {
  const { ask, answer, propose, editor, session, panel, requests, accepted } = await openPanel()
  const shorter = { type: 'replace_body', target_id: 'text', html: '<p>Short</p>' } as const
  // The first round commits while the second prompt is unanswered. The second round commits after
  // the server has turned it down and the panel has asked for a plain text instead.
  for (const isAnsweredWithText of [false, true]) {
    await ask('Shorter')
    propose(shorter)
    await expect.element(button('Accept')).toBeVisible()
    await ask('Friendlier')
    if (isAnsweredWithText) {
      answer({ type: 'v2-error', message: 'busy', fallback: 'v1' }, { type: 'done' })
      // A request without a variant is the one for a plain text. It is sent only after the answer
      // has been handled, hence the poll.
      await expect.poll(() => requests.at(-1)?.variant).toBeUndefined()
    }
    panel.forceCommit()
    expect([session.isOpen, editor.innerHTML, accepted]).toEqual([false, BODY, []])
    // The commit has closed the session, and the next round needs an open one.
    session.open({ trigger: 'toolbar', savedRange: null, hasSelection: false })
  }

  await ask('Shorter')
  propose(shorter)
  await expect.element(button('Accept')).toBeVisible()
  // The same call as in the loop, but with no newer prompt under way, so here the waiting proposal
  // is taken.
  panel.forceCommit()
  expect(editor.innerHTML).toBe(BODY.replace(TEXT, '<p>Short</p>'))
})

test('a save while the assistant thinks is no change of the message, but another file is', async () => {
  const { ask, propose, inputs } = await openPanel()
  const describe = (id: string) =>
    ({ id, filename: `${id}.txt`, mime_type: 'text/plain', source: 'draft', status: 'ready' }) as const
  const [plan, list] = [describe('plan'), describe('list')]
  const stored = { platform: 'gmail', account_id: 'gmail-a', message_id: 'm', attachment_id: '1' } as const
  const shorter = { type: 'replace_body', target_id: 'text', html: '<p>Short</p>' } as const
  inputs.attachmentContextSources = [plan, list]
  await ask('Shorter')
  // Both files are still there, in another order and one with the place where it is stored. That
  // must not count as a change.
  inputs.attachmentContextSources = [{ ...list, ...stored }, plan]
  propose(shorter)
  await expect.element(page.getByText('Done as you wished')).toBeVisible()
  await ask('Even shorter')
  // Now one of the two files that the second request named is missing, so its proposal no longer
  // fits.
  inputs.attachmentContextSources = [plan]
  propose(shorter)
  await expect.element(page.getByRole('alert')).toMatchTextContent('has changed in the meantime')
})

test('a quoted mail goes out without the bytes of its pictures, also with later prompts', async () => {
  // Builds the same picture with and without data, so that the quote as sent can be compared with
  // the quote as written.
  const picture = (bytes: string) => `<img src="${bytes && `data:image/gif;base64,${bytes}`}">`
  const quote = (bytes: string) => `<div class="gmail_quote">Lunch?${picture(bytes)}</div>`
  const { ask, propose, request } = await openPanel(TEXT + quote('R0lG'))
  await ask('Shorter')
  expect(request().editor_segments.at(-1)?.html).toBe(quote(''))
  // The new text has a picture of its own, outside the quote, which has to survive in the history.
  propose({ type: 'replace_body', target_id: 'text', html: `<p>Short</p>${picture('T3du')}` })
  await expect.element(button('Accept')).toBeVisible()
  await ask('Friendlier')
  // Searched as one string, because bodies stand in several places of the history: in the draft at
  // the time of the request and in the result.
  const history = JSON.stringify(request().chat_history)
  expect(history).not.toContain('R0lG')
  // The request for the next proposal includes the last one, with the pictures of the user's text.
  expect(history).toContain('T3du')
})

test('a proposal for a text that has changed is refused, and the prompt can be sent again', async () => {
  const { ask, propose, editor, session, prompt, requests, tracked } = await openPanel()
  const shorter = { type: 'replace_body', target_id: 'text', html: '<p>Short</p>' } as const
  await ask('Shorter')
  editor.focus()
  // Typed after the request has gone out, so the proposal's base revision is out of date when it
  // arrives.
  editor.lastElementChild?.append('!')
  propose(shorter)
  await expect.element(page.getByRole('alert')).toMatchTextContent('has changed in the meantime')
  await expect.element(prompt).toHaveValue('Shorter')
  // The user is still writing in the message.
  expect(document.activeElement).toBe(editor)
  // The user's exclamation mark is there and nothing of the refused proposal is.
  expect(session.serializeBody()).toBe(BODY.replace('book', 'book!'))
  await button('Try again').click()
  await expect.poll(() => requests.length).toBe(2)
  // Built from the second request, which already includes the typed mark, so the same change now
  // fits.
  propose(shorter)
  await button('Accept').click()
  expect(editor.innerHTML).toBe(`<p>Short</p>${SIGNATURE}${QUOTE}${BELOW.replace('book', 'book!')}`)
  // One result for the refused turn and one for the accepted one.
  expect(tracked.filter(name => name.endsWith('generate_result'))).toHaveLength(2)
})

// Three ways to end up without a proposal: an error that names a fallback, a rejection that names
// one, and a stream that ends with nothing but 'done'.
test.for<[name: string, events: readonly PanelAnswer[]]>([
  ['the server asks for it', [{ type: 'v2-error', message: 'HTTP 500', fallback: 'v1' }]],
  ['it cannot be read', [{ type: 'v2-rejected', rejections: [], fallback: 'v1' }]],
  ['there is none', []],
])('without a proposal the prompt is answered with a text: %s', async ([, events]) => {
  const { ask, answer, preview, editor, requests } = await openPanel('<p>Hi</p>')
  await ask('Write')
  // A beginning is already on show when the proposal fails, so the tests also cover taking it
  // away.
  preview({ type: 'replace_body', target_id: 'body', html: '<p>Early</p>' })
  await expect.element(page.getByText('Early')).toBeVisible()
  answer(...events, { type: 'done' })
  await expect.poll(() => requests.length).toBe(2)
  expect(requests[1]).not.toHaveProperty('variant')
  // The second request has an id of its own, so its events cannot be mixed up with those of the
  // first.
  expect(requests[1]?.reqId).not.toBe(requests[0]?.reqId)
  answer({ type: 'chunk', data: '<p>Plain</p>' }, { type: 'done' })
  await expect.element(button('Accept')).toBeVisible()

  // A proposal would ignore the text that waits, so a text is asked for.
  await ask('Shorter')
  expect(requests[2]).not.toHaveProperty('variant')
  answer({ type: 'chunk', data: '<p>Pl</p>' }, { type: 'done' })
  await button('Accept').click()
  // The second text has replaced the first, so "Plain" is gone as well as "Early". The text lands
  // above what the user had written.
  expect(editor.innerHTML).toBe('<p>Pl</p><p>Hi</p>')
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
})

test('a waiting proposal stays after a question, a refusal and a stop, and is replaced by a newer one', async () => {
  const { ask, propose, answer, editor, request, session } = await openPanel()
  await ask('Shorter')
  propose({ type: 'replace_body', target_id: 'text', html: '<p>Short</p>' })
  await expect.element(page.getByText('Short', { exact: true })).toBeVisible()

  // The user can go on writing beside the proposal.
  editor.lastElementChild?.append('!')
  const body = BODY.replace('book', 'book!')
  await ask('And friendlier')
  // The request carries the user's own first paragraphs, not the proposed ones. The proposal is
  // known to the server through the history, where its entry has the status 'previewed'.
  expect(request()).toMatchObject({
    editor_segments: [{ html: TEXT }, {}, {}, {}],
    chat_history: [{ content: 'Shorter' }, { metadata: { status: 'previewed' } }],
  })
  // While the next prompt is being answered, the waiting proposal is hidden. Each answer below
  // that proposes nothing must bring it back.
  expect(editor.textContent).not.toContain('Short')
  // The angle brackets check that the question is shown as text and not read as a tag.
  propose({ type: 'ask_clarification', question: 'How <friendly>?' })
  await expect.element(page.getByText('How <friendly>?')).toBeVisible()
  await expect.element(page.getByText('Short', { exact: true })).toBeVisible()

  await ask('Very')
  answer(
    { type: 'v2-rejected', rejections: [{ code: 'unsafe', detail: '' }], fallback: '' },
    { type: 'done' },
  )
  await expect.element(page.getByRole('alert')).toMatchTextContent('did not fit')
  await expect.element(page.getByText('Short', { exact: true })).toBeVisible()

  await ask('Very')
  await button('Stop').click()
  await expect.element(page.getByText('Short', { exact: true })).toBeVisible()

  await ask('Very')
  propose({ type: 'no_change', message: 'It is friendly already.' })
  await expect.element(page.getByText('It is friendly already.')).toBeVisible()

  await ask('Still')
  propose({ type: 'replace_body', target_id: 'text', html: '<p>Dear</p>' })
  await expect.element(page.getByText('Dear')).toBeVisible()
  // Two proposals have been shown by now, and the message has still changed by nothing but the
  // typed mark.
  expect(session.serializeBody()).toBe(body)
  await button('Accept').click()
  expect(editor.innerHTML).toBe(`<p>Dear</p>${SIGNATURE}${QUOTE}${BELOW.replace('book', 'book!')}`)
})

const PICTURE =
  '<img src="data:," class="vdv-inline-image is-uploading" data-pending-id="pending-1" data-cid="vdv-1">'

// The waiting proposal replaces the first segment, so it stays when that part is the same apart
// from the state or source of its picture. One letter typed there is enough to lose it, and so is
// removing the part below.
test.for<[name: string, change: (editor: Element) => void, stays: boolean]>([
  ['writes below it', editor => editor.lastElementChild?.append('!'), true],
  [
    'gets a picture uploaded in it',
    editor => editor.querySelector('img')?.removeAttribute('data-pending-id'),
    true,
  ],
  [
    'opens the message again',
    editor => editor.querySelector('img')?.setAttribute('src', 'data:image/png,'),
    true,
  ],
  ['writes into it', editor => editor.querySelector(':scope > p')?.append('!'), false],
  ['deletes what stood below it', editor => editor.lastElementChild?.remove(), false],
])(
  'a proposal stays after another was refused, as long as nobody has changed its own part: the user %s',
  async ([, change, stays]) => {
    const { ask, propose, editor, session } = await openPanel(BODY.replace('soon', PICTURE))
    await ask('Shorter')
    propose({ type: 'replace_body', target_id: 'text', html: '<p>Short</p>' })
    await expect.element(button('Accept')).toBeVisible()
    await ask('Friendlier')
    // The change falls between request and answer. In all five cases it makes the second proposal
    // out of date, also where the first one survives.
    change(editor)
    const body = session.serializeBody()
    // Touches only the subject, and is refused all the same because its revision no longer
    // matches.
    propose({ type: 'set_subject', subject: 'Friends' })
    await expect.element(page.getByRole('alert')).toMatchTextContent('has changed in the meantime')
    expect(session.serializeBody()).toBe(body)
    expect(button('Accept').elements()).toHaveLength(stays ? 1 : 0)
    if (!stays) return
    await button('Accept').click()
    // From the signature on the user's present message is expected, including what was typed
    // below. Only the part before it comes from the proposal.
    expect(editor.innerHTML).toBe(`<p>Short</p>${body.slice(body.indexOf(SIGNATURE))}`)
  },
)

test('beside a proposal the user can go on, and loses neither words nor pictures', async () => {
  const picture =
    '<img src="data:," alt="a" class="vdv-inline-image is-uploading" data-pending-id="pending-1">'
  const { ask, propose, editor, accepted, request } = await openPanel(BODY.replace('soon', picture))
  await ask('Shorter')
  // The answer names the picture by its source alone. On acceptance it has to have the class, alt
  // text and ids of the user's picture again.
  propose({ type: 'replace_body', target_id: 'text', html: `<p>Look: <img src="data:,"></p>` })
  await expect.element(page.getByText('Look:')).toBeVisible()
  expect(request().editor_segments[0]?.html).toContain('pending-1')
  // The upload ends for each copy that the editor shows.
  for (const image of editor.querySelectorAll('[data-pending-id]')) {
    // The user's original and the proposal each have a copy of the picture, and an upload that
    // ended in only one of them would leave the other pending.
    image.removeAttribute('data-pending-id')
    image.className = 'vdv-inline-image'
    image.setAttribute('data-cid', 'vdv-1')
  }
  editor.lastElementChild?.append('!')
  await button('Accept').click()
  const uploaded = '<img src="data:," alt="a" class="vdv-inline-image" data-cid="vdv-1">'
  expect(editor.innerHTML).toBe(
    `<p>Look: ${uploaded}</p>${SIGNATURE}${QUOTE}${BELOW.replace('book', 'book!')}`,
  )
  // The undo body has the finished upload and the typed mark too, so it is the message as it was
  // on acceptance, not as it was sent.
  expect(accepted[0]?.v2?.undo.bodyHtml).toBe(BODY.replace('soon', uploaded).replace('book', 'book!'))
})

test('a proposal runs nothing, restyles nothing and loads nothing, early or whole', async () => {
  const { ask, preview, propose, editor } = await openPanel()
  const html = `<p style="position:fixed;color:red">Harmless</p><style>p{display:none}</style>
    <img src="https://tracker.test/a.png" onerror="window.hacked=1"><iframe src="https://tracker.test"></iframe>`
  // Looks only inside the generated part, for elements and styles that must have been removed
  // before it was shown.
  const isClean = () =>
    expect(editor.querySelector('[id^=ai-generated] :is(style, img, iframe, [style*=position])')).toBeNull()
  await ask('Write')
  // Early and whole proposals are both tried, since the first is shown before the second has
  // arrived.
  for (const show of [preview, propose]) {
    show({ type: 'replace_body', target_id: 'text', html })
    await expect.element(page.getByText('Harmless')).toBeVisible()
    isClean()
  }
  await button('Accept').click()
  // The colour is kept and the position is dropped from the same style attribute.
  expect(editor.innerHTML).toContain('<p style="color: red;">Harmless</p>')
  expect(editor.querySelector('style, img, iframe')).toBeNull()
  // The browser lists what it has fetched, so this also notices a picture that was loaded and then
  // removed.
  const requested = performance
    .getEntriesByType('resource')
    .filter(({ name }) => name.includes('tracker.test'))
  expect([Reflect.get(window, 'hacked'), requested]).toEqual([undefined, []])
})

test('a parked proposal comes back, and can be accepted or thrown away', async () => {
  const { ask, propose, editor, session, panel, accepted } = await openPanel()
  await ask('Shorter')
  propose({ type: 'replace_body', target_id: 'text', html: '<p>Short</p>' })
  await expect.element(page.getByText('Short', { exact: true })).toBeVisible()
  const parked = panel.exportState()
  const shown = editor.innerHTML
  // The ids of both containers are needed to adopt the preview again. The defaults only cover a
  // list without entries.
  const [{ generatedId: generatedContainerId = '', originalId: originalContainerId = '' } = {}] =
    parked.v2PreviewContainers
  // Ends the session without the proposal, puts the saved HTML back as a reopened draft would have
  // it, and lets a new session take it over. The panel's state is imported last, once the panel is
  // there.
  const comeBack = async () => {
    session.commit('bail')
    await expect.element(button('Accept')).not.toBeInTheDocument()
    expect(editor.innerHTML).toBe(BODY)
    editor.innerHTML = shown
    // The saved HTML includes whatever stood in the anchor, so that is emptied before a session
    // uses the anchor again.
    editor.querySelector('[data-ai-edit-anchor]')?.replaceChildren()
    const preview = { generatedContainerId, originalContainerId, isReplacementMode: true, isInline: false }
    session.adopt({
      ...{ kind: 'settled', hasSelection: false, initialMode: 'ai_write', selection: null },
      preview: { ...preview, metadata: null },
    })
    await expect.element(page.getByRole('region')).toBeVisible()
    panel.importState(parked)
    await expect.element(button('Accept')).toBeVisible()
  }
  await comeBack()
  await button('Discard').click()
  expect(editor.innerHTML).toBe(BODY)
  // Discarding has ended the session, and comeBack begins by closing one.
  session.open({ trigger: 'toolbar', savedRange: null, hasSelection: false })
  await comeBack()
  // A click on the proposed text accepts it, just as the button does.
  await page.getByText('Short', { exact: true }).click()
  expect(editor.innerHTML).toBe(`<p>Short</p>${SIGNATURE}${QUOTE}${BELOW}`)
  // The proposal that was discarded has not been reported as accepted.
  expect(accepted).toHaveLength(1)
})
