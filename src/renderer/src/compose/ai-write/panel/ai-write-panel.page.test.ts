/*
 * Drives the writing panel in a browser through its buttons, keys and clicks, while the test plays
 * the server. A turn begins with `ask` or a press on a suggestion, `answer` delivers its pieces,
 * and it ends with `done`, an `error` or a stop. The tests then compare the requests, the
 * cancellations and what was accepted. While an answer waits, the DOM of the editor holds it but
 * `session.serializeBody()` does not, so the two are checked for different things.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { nextTick } from 'vue'
import {
  PANEL_BODY as BODY,
  openWritingPanel as openPanel,
  type PanelAnswer,
} from '#tests/support/page/writing-panel.ts'

/**
 * Without `exact`, a name also matches inside a longer one: "Yes" would find "Yes, gladly" too.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })

test('replies are suggested once the servers answer', async () => {
  // The list is still empty when the first request is made. It is filled afterwards through the
  // same reference, so the button can only come from a second request, which the news of being
  // online sets off.
  const suggestions: string[] = []
  const { asked, tellNetworkState } = await openPanel({ trigger: 'auto_reply', suggestions })
  await expect.poll(() => asked.length).toBe(1)
  suggestions.push('Yes, gladly')
  tellNetworkState('online')
  await expect.element(button('Yes, gladly')).toBeVisible()
})

test('a prompt becomes text in the message, which is kept only when the user accepts it', async () => {
  const { ask, answer, editor, session, requests, accepted, prompt, inputs } = await openPanel()
  await ask('Decline')
  expect(requests[0]?.body).toMatchObject({
    user_prompt: 'Decline',
    mode: 'reply',
    chat_history: [],
    subject: 'Lunch',
    existing_draft_content: BODY,
  })
  // The closing tag arrives in another piece than its opening tag, so the subject can't be read
  // from one piece alone. The paragraph is unfinished as well, and is shown all the same.
  answer({ type: 'chunk', data: '<subject>No' }, { type: 'chunk', data: '</subject><p>Sorry' })
  await expect.element(page.getByText('Sorry')).toBeVisible()
  // The answer is visible in the editor by now, yet the body that would be saved or sent is still
  // the user's own.
  expect(session.serializeBody()).toBe(BODY)
  answer({ type: 'chunk', data: ', no</p>' }, { type: 'done' })
  await expect.element(button('Accept')).toBeVisible()

  // The subject changes between two turns of one conversation. The accepted metadata must still
  // compare with "Lunch", the state before the first answer.
  inputs.emailContext = { subject: 'Supper', to: [], cc: [], bcc: [] }
  await ask('Warmer')
  expect(requests[1]?.body).toMatchObject({
    user_selection_text: '<p>Sorry, no</p>',
    chat_history: [
      { role: 'user', content: 'Decline' },
      { role: 'assistant', content: '<p>Sorry, no</p>' },
    ],
  })
  answer({ type: 'chunk', data: '<cc>Ben</cc><p>I am so sorry</p>' }, { type: 'done' })
  await button('Accept').click()
  // The subject of the first answer was never accepted, and what the user has typed since is newer.
  const metadata = {
    subject: 'No',
    cc: 'Ben',
    before: { subject: 'Lunch', to: ['ida@x.example'], cc: [], bcc: [] },
  }
  // The metadata gathers both turns: the subject comes from the first answer and the copy
  // recipient from the second. The text is that of the second alone, since it has replaced the
  // first.
  expect(accepted).toEqual([{ content: null, metadata, aiHtml: '<p>I am so sorry</p>', bodyBefore: BODY }])
  expect(editor.innerHTML).toBe(`<p>I am so sorry</p>${BODY}`)
  await expect.element(prompt).not.toBeInTheDocument()
})

// One `|` in a body marks the caret, and two mark a selection. The answer has two paragraphs.
// Where text stands on both sides they are joined to the line with a `<br>`, as in "a one<br>two
// c". Elsewhere they stay paragraphs, and a block around the caret is split or, if it is empty or
// wholly selected, replaced.
test.for([
  ['inside a line', '<p>Hello |Ida</p>', '<p>Hello one<br>twoIda</p>'],
  ['at the end of a line', '<p>Hello|<br>Ida</p>', '<p>Hello</p><p>one</p><p>two</p><p><br>Ida</p>'],
  ['in an item', '<ul><li>a |b</li></ul>', '<ul><li>a one<br>twob</li></ul>'],
  ['on an empty line', '<p>a</p><p>|<br></p>', '<p>a</p><p>one</p><p>two</p>'],
  [
    'below a block of two lines',
    '<div><div>a<br>b</div>|Ida</div>',
    '<div><div>a<br>b</div></div><p>one</p><p>two</p><div>Ida</div>',
  ],
  ['for some words', '<p>a |b| c</p>', '<p>a one<br>two c</p>'],
  ['for a paragraph', '<p>a</p><p>|b|</p>', '<p>a</p><p>one</p><p>two</p>'],
] as const)('an answer continues a line with text on both sides: %s', async ([, body, expected]) => {
  const { ask, answer, editor } = await openPanel({ body })
  await ask('Go on')
  answer({ type: 'chunk', data: '<p>one</p><p>two</p>' }, { type: 'done' })
  await button('Accept').click()
  expect(editor.innerHTML).toBe(expected)
})

// Each row gives a refusal at the start, the text that arrives, how the turn ends, and the message
// expected. A turn can also fail by ending normally: the last row brings a paragraph with nothing
// but a blank in it.
test.for<[name: string, refusal: string, text: string, end: PanelAnswer, told: RegExp]>([
  ['refused', 'No session', '', { type: 'done' }, /could not answer/],
  ['401', '', '', { type: 'error', message: 'HTTP 401 Unauthorized' }, /could not answer/],
  ['403', '', '', { type: 'error', message: 'HTTP 403 Forbidden' }, /not available to your account/],
  ['cut off', '', '<p>Half', { type: 'error', message: 'terminated' }, /could not answer/],
  ['empty', '', '<p> </p>', { type: 'done' }, /nothing to write/],
])(
  'an answer that fails keeps the prompt and the answer before it: %s',
  async ([, refusal, text, end, told]) => {
    const { ask, answer, editor, start, prompt, requests, session } = await openPanel()
    // Runs twice in each case: first with no answer in the editor, then with a finished one that
    // the failure must not touch.
    const fail = async () => {
      if (refusal) start.answer = { success: false, error: { message: refusal } }
      await ask('Shorter, please')
      answer({ type: 'chunk', data: text })
      // Waits until the half text is drawn. Otherwise its absence later on would not show that it
      // had been removed.
      if (text.includes('Half')) await expect.element(page.getByText('Half')).toBeVisible()
      answer(end)
      await expect.element(page.getByText(told)).toBeVisible()
      await expect.element(prompt).toHaveValue('Shorter, please')
      await expect.element(prompt).toHaveFocus()
      // Lets the next turn start again, since a refusal set above would otherwise last.
      start.answer = { success: true, data: true }
    }
    await fail()
    expect(editor.textContent).not.toContain('Half')
    expect(session.serializeBody()).toBe(BODY)

    await ask('Write')
    // The failed turn has left no trace in the history, neither the prompt nor the half answer.
    // The server sees the next prompt as the first.
    expect(requests.at(-1)?.body.chat_history).toEqual([])
    answer({ type: 'chunk', data: '<p>Whole</p>' }, { type: 'done' })
    await expect.element(button('Accept')).toBeVisible()
    await fail()
    await button('Accept').click()
    // "Whole" came before the second failure and can still be accepted, so a failed turn puts the
    // former answer back.
    expect(editor.innerHTML).toBe(`<p>Whole</p>${BODY}`)
  },
)

test('a stop keeps what has arrived, or else the prompt', async () => {
  const { ask, answer, editor, panel, prompt, cancelled, requests, tracked } = await openPanel()
  await ask('Write')
  answer({ type: 'chunk', data: '<p>Half</p>' })
  await expect.element(page.getByText('Half')).toBeVisible()
  await button('Stop').click()
  // The server is told to end exactly the request that was running, by its id.
  expect(cancelled).toEqual([requests[0]?.reqId])
  // A piece that comes after the stop must be ignored. The body at the end of this test holds
  // "Half" without it.
  answer({ type: 'chunk', data: 'late' })
  await expect.element(button('Accept')).toBeVisible()
  await expect.element(prompt).toHaveValue('')
  await expect.element(prompt).toHaveFocus()

  await ask('Go on')
  // This turn ends without a press on the button and before any text has come, so the earlier
  // answer "Half" stays in place.
  panel.dropRunningTurn()
  // The next prompt runs before the stopped one has noticed its end.
  panel.prefillPrompt('Warmer')
  // The event is dispatched directly because it takes effect at once. Waiting for simulated typing
  // would give the dropped turn time to finish, and the overlap would not be tested.
  prompt.element().dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }))
  await expect.poll(() => requests.length).toBe(3)
  await button('Stop').click()
  expect(cancelled).toEqual(requests.map(({ reqId }) => reqId))
  // The last turn brought no text, so its prompt is given back, unlike the first one, whose stop
  // left an answer and an empty field.
  await expect.element(prompt).toHaveValue('Warmer')
  await button('Accept').click()
  expect(editor.innerHTML).toBe(`<p>Half</p>${BODY}`)
  // The order counts here: the dropped turn has to report its result before the next one reports
  // its start, and none may report twice.
  const results = tracked.filter(name => name.startsWith('vedovud_ai_draft_generate'))
  const round = ['vedovud_ai_draft_generate_start', 'vedovud_ai_draft_generate_result']
  expect(results).toEqual([...round, ...round, ...round])
})

test('a double click sends a prompt without stopping the answer, or stops it without sending again', async () => {
  const { ask, answer, prompt, cancelled } = await openPanel()
  await ask('Write')
  answer({ type: 'chunk', data: '<p>Dear Ida</p>' }, { type: 'done' })
  await expect.element(button('Accept')).toBeVisible()
  await userEvent.fill(prompt, 'Warmer')
  // The first click sends, and “Stop” then appears. The second click of the pair must not be taken
  // as a press on it, so nothing may be cancelled.
  await button('Send the request').dblClick()
  await expect.element(button('Stop')).toBeVisible()
  expect(cancelled).toEqual([])

  await button('Stop').click()
  await expect.element(prompt).toHaveValue('Warmer')
  // The reverse case: `detail` is the click count, so 2 makes this the second half of a double
  // click whose first half pressed “Stop”. The prompt has just come back, and would be sent again
  // if this click counted.
  const secondHalf = new MouseEvent('click', { detail: 2, bubbles: true })
  button('Send the request').element().dispatchEvent(secondHalf)
  await nextTick()
  await expect.element(prompt).toHaveValue('Warmer')
})

test('a prompt outlives a panel that closes before its answer comes', async () => {
  const { ask, session, prompt } = await openPanel()
  await ask('Write')
  // Closes the panel while the turn still runs and no piece has arrived. The prompt would
  // otherwise be lost, as it is neither in the field nor answered.
  session.commit('bail')
  await expect.element(prompt).not.toBeInTheDocument()
  session.open({ trigger: 'toolbar', savedRange: null, hasSelection: false })
  await expect.element(prompt).toHaveValue('Write')
})

// The third value is the text that must be left. In the second row the answer stands over a
// selected word, so dropping it means bringing that word back.
test.for([
  ['beside the own text', BODY, BODY],
  ['over some of it', '<p>Hello |Ida|, and Ben</p>', '<p>Hello Ida, and Ben</p>'],
])(
  'a send takes nothing of an answer that is still being written, nor of the one that it changes: %s',
  async ([, body, own]) => {
    const { ask, answer, editor, panel, session, accepted, cancelled, prompt } = await openPanel({ body })
    await ask('Write')
    answer({ type: 'chunk', data: '<p>First</p>' }, { type: 'done' })
    await expect.element(button('Accept')).toBeVisible()
    await ask('Warmer')
    answer({ type: 'chunk', data: '<p>Half' })
    await expect.element(page.getByText('Half')).toBeVisible()
    // This piece has arrived, but was not drawn yet.
    answer({ type: 'chunk', data: '</p><bcc>eve@x.example</bcc>' })
    // A timer lets the piece be delivered but does not wait for a frame, which keeps the drawing
    // pending when the send comes.
    await new Promise(resolve => setTimeout(resolve))
    expect(panel.forceCommit()).toBe(true)
    // Neither the unfinished answer nor "First", which it was to change, is accepted. The running
    // turn is cancelled once, and the panel closes.
    expect([editor.innerHTML, accepted, cancelled.length, session.isOpen]).toEqual([own, [], 1, false])

    // Lets a frame and a further task pass, so that a drawing still pending would have run by now.
    // If it wrote its recipient into the state, the reopened panel would list it as a definition.
    await new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)))
    session.open({ trigger: 'toolbar', savedRange: null, hasSelection: false })
    await expect.element(prompt).toHaveValue('Warmer')
    await expect.element(page.getByRole('definition')).not.toBeInTheDocument()
  },
)

test('a send takes over a change of the recipients alone', async () => {
  const { ask, answer, panel, accepted, session } = await openPanel()
  await ask('To Ben instead')
  answer({ type: 'chunk', data: '<to>ben@x.example</to><!-- RECIPIENTS_UPDATED -->' }, { type: 'done' })
  await expect.element(button('Accept')).toBeVisible()
  // Unlike a turn that is still running, a finished change is accepted by the send, even though it
  // has put no text into the editor.
  panel.forceCommit()
  expect(accepted).toMatchObject([{ metadata: { to: 'ben@x.example', recipients_updated: 'true' } }])
  expect(session.isOpen).toBe(false)
})

test('a question of the assistant and a change of recipients leave the text alone', async () => {
  const { ask, answer, editor, prompt, requests, accepted } = await openPanel()
  await ask('Invite them')
  // "Well" stands before the question and must not reach the message. The question itself arrives
  // in two pieces and holds an entity, which is decoded for the user but goes back to the server
  // in its escaped form.
  answer({ type: 'chunk', data: 'Well<clarify>Ida &amp; who' })
  answer({ type: 'chunk', data: '?</clarify>' }, { type: 'done' })
  await expect.element(page.getByText('Ida & who?')).toBeVisible()
  expect(editor.textContent).not.toContain('Well')

  await ask('Ben')
  expect(requests[1]?.body).toMatchObject({
    ai_write_intent: 'reply',
    chat_history: [{ role: 'user' }, { role: 'assistant', content: '<clarify>Ida &amp; who?</clarify>' }],
  })
  // Only `to` is given, but the marker says that the recipients as a whole are new. The missing
  // fields therefore become empty strings, which clear them, and `aiHtml` is null because no text
  // came.
  answer({ type: 'chunk', data: '<to>Ben</to><!-- RECIPIENTS_UPDATED -->' }, { type: 'done' })
  await expect.element(page.getByRole('definition').first()).toHaveTextContent('Ben')
  await expect.element(prompt).toHaveFocus()
  await button('Accept').click()
  const metadata = { to: 'Ben', cc: '', bcc: '', recipients_updated: 'true' }
  expect(accepted).toMatchObject([{ content: null, metadata, aiHtml: null }])
  expect(editor.innerHTML).toBe(BODY)
})

test('Escape closes an unused panel, throws a text away, and asks before it ends a conversation', async () => {
  const { ask, answer, editor, session, panel, prompt, cancelled } = await openPanel()
  const reopen = () => session.open({ trigger: 'toolbar', savedRange: null, hasSelection: false })
  await userEvent.fill(prompt, 'Typed')
  // With nothing but typed words there is nothing to lose: the panel closes without a question,
  // and the words are back when it opens again.
  panel.handleEscapeKey()
  expect(session.isOpen).toBe(false)
  await expect.element(prompt).not.toBeInTheDocument()

  reopen()
  await expect.element(prompt).toHaveValue('Typed')
  await ask('Write')
  answer({ type: 'chunk', data: '<p>Half</p>' })
  await expect.element(page.getByText('Half')).toBeVisible()
  // During a running turn Escape also closes at once. It cancels the request and takes the half
  // text out of the message.
  panel.handleEscapeKey()
  expect([session.isOpen, cancelled.length, editor.innerHTML]).toEqual([false, 1, BODY])
  await expect.element(prompt).not.toBeInTheDocument()

  reopen()
  await ask('Ask me')
  answer({ type: 'chunk', data: '<clarify>Who?</clarify>' }, { type: 'done' })
  await expect.element(page.getByText('Who?')).toBeVisible()
  // An open question is a conversation, so the first Escape asks, with the focus on “Keep”. The
  // second takes the confirmation away and returns to the prompt, and the third asks again, so
  // that “Discard” can be pressed.
  panel.handleEscapeKey()
  await expect.element(button('Keep')).toHaveFocus()
  panel.handleEscapeKey()
  await expect.element(prompt).toHaveFocus()
  panel.handleEscapeKey()
  await button('Discard').click()
  expect([session.isOpen, editor.innerHTML]).toEqual([false, BODY])
})

test('a click on the answer accepts it, and a click elsewhere asks before it would be discarded', async () => {
  const { ask, answer, editor, session } = await openPanel()
  await ask('Write')
  answer({ type: 'chunk', data: '<p>New</p>' }, { type: 'done' })
  await expect.element(button('Accept')).toBeVisible()
  // A click on the user's own text while an answer waits opens the confirmation. After “Keep” the
  // answer is still there for the next steps.
  await page.getByText('Hello Ida,').click()
  await button('Keep').click()
  // The right button opens a context menu and must not count as accepting.
  await page.getByText('New').click({ button: 'right' })
  expect(session.isOpen).toBe(true)
  await page.getByText('New').click()
  expect([session.isOpen, editor.innerHTML]).toEqual([false, `<p>New</p>${BODY}`])

  // The new panel has neither an answer nor a conversation, so the same click elsewhere closes it
  // without asking.
  session.open({ trigger: 'toolbar', savedRange: null, hasSelection: false })
  await expect.element(page.getByRole('region')).toBeVisible()
  await page.getByText('Hello Ida,').click()
  expect(session.isOpen).toBe(false)
})

test('on a reply the panel suggests what to say, and leaves the keyboard to the text', async () => {
  const { asked, requests, tracked, editor, session } = await openPanel({
    trigger: 'auto_reply',
    body: '<p>|</p>',
  })
  await expect.element(button('Yes')).toBeVisible()
  // The panel has opened by itself above an empty reply. If it took the focus, the user's first
  // keys would land in the prompt.
  expect(document.activeElement).toBe(editor)
  expect(asked).toMatchObject([
    { email: { text_body: 'Are you free?' }, metadata: { mode: 'reply', language: 'de-DE' } },
  ])
  // A suggestion is sent as a prompt at once, without a further press on the send button.
  await button('Yes').click()
  await expect.poll(() => requests.length).toBe(1)
  expect(requests[0]?.body.user_prompt).toBe('Yes')
  expect(tracked).toContain('vedovud_ai_reply_suggestions_start')
  session.commit('close')
  await expect.poll(() => tracked).toContain('vedovud_ai_reply_suggestions_result')
})

test('the place of suggestions that are still loading closes with the first prompt', async () => {
  // The promise never settles, so the suggestions stay in loading and the placeholder can vanish
  // only because a prompt was sent.
  const { ask } = await openPanel({ trigger: 'auto_reply', suggestions: new Promise(() => {}) })
  const isReserved = () => document.querySelector('.ai-panel .skeleton') !== null
  await expect.poll(isReserved).toBe(true)
  await ask('Decline')
  await expect.poll(isReserved).toBe(false)
})

test('an own prompt that is made for a reply writes it, in the language that the user has chosen', async () => {
  const prompt = { instruction: 'Thank them', category: 'general', is_active: true, order: 0 } as const
  const {
    answer,
    requests,
    prompt: field,
  } = await openPanel({
    ownPrompts: [
      { ...prompt, id: '1', name: 'Thanks' },
      { ...prompt, id: '2', name: 'For replies', category: 'reply' },
      { ...prompt, id: '3', name: 'For new mail', category: 'compose' },
      { ...prompt, id: '4', name: 'Switched off', is_active: false },
    ],
  })
  await button('Your prompts').click()
  const items = page.getByRole('menuitem')
  // The panel writes a reply here, so general prompts and those for replies are offered. The one
  // for new mail and the inactive one are left out.
  await expect
    .poll(() => items.elements().map(item => item.textContent?.trim()))
    .toEqual(['Thanks', 'For replies'])
  await items.first().click()
  await expect.poll(() => requests.length).toBe(1)
  expect(requests[0]?.body).toMatchObject({ user_prompt: 'Thank them', language: 'de-DE' })
  // The menu item that had the focus is gone, so the focus has to move to the field for typing to
  // go on.
  await expect.element(field).toHaveFocus()
  answer({ type: 'chunk', data: '<p>Thank you</p>' }, { type: 'done' })
  await expect.element(button('Accept')).toBeVisible()
})

test('the field grows with the prompt, up to six lines', async () => {
  const { prompt } = await openPanel()
  const heights: number[] = []
  for (const lines of [1, 2, 10]) {
    await userEvent.fill(prompt, Array(lines).fill('x').join('\n'))
    heights.push(prompt.element().clientHeight)
  }
  // Two lines at 48 and the limit at 144 fit 24 pixels a line, which makes the limit six lines. A
  // single line gets 34, and ten lines don't grow beyond the limit.
  expect(heights).toEqual([34, 48, 144])
})

test('in a narrow window a further prompt has room beside all that can be done with a text', async () => {
  const prompts = { instruction: 'x', category: 'general', is_active: true, order: 0 } as const
  const { ask, answer, editor, prompt } = await openPanel({
    ownPrompts: [{ ...prompts, id: 'p', name: 'Own' }],
  })
  editor.style.inlineSize = '340px'
  await ask('Decline')
  answer({ type: 'chunk', data: '<p>No</p>' }, { type: 'done' })
  await expect.element(button('Shorter')).toBeVisible()
  await expect.element(button('Your prompts')).toBeVisible()
  expect(prompt.element().clientWidth).toBeGreaterThan(100)
  const panel = document.querySelector('.ai-panel')
  // Equal widths mean that nothing sticks out sideways. The check on the field alone would miss
  // buttons pushed over the edge.
  expect(panel?.scrollWidth).toBe(panel?.clientWidth)
})

test('dictated words follow the typed ones, and belong to a prompt that is sent or kept', async () => {
  // The promise stays pending, so neither a microphone nor a permission is needed. The words come
  // from `hear` instead.
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockReturnValue(new Promise(() => {}))
  onTestFinished(() => void vi.restoreAllMocks())
  const { prompt, hear, requests, panel, editor } = await openPanel()
  await userEvent.fill(prompt, 'Decline ')
  await button('Dictate').click()
  await hear('but thank them ')
  await expect.element(page.getByText('but thank them')).toBeVisible()
  await prompt.click()
  await userEvent.keyboard('{Enter}')
  // The typed part ends with a blank and the spoken part does too, yet they are joined by a single
  // blank and trimmed at the end. Sending also ends the dictation, as the state of the button
  // shows.
  await expect.poll(() => requests[0]?.body.user_prompt).toBe('Decline but thank them')
  await expect.element(button('Dictate')).toHaveAttribute('aria-pressed', 'false')

  // The key for dictation works from the text of the message too.
  editor.focus()
  panel.toggleVoiceInput()
  await expect.element(prompt).toHaveFocus()
  await hear('and be brief')
  await expect.element(page.getByText('and be brief')).toBeVisible()
  // Dictation is still on, but the exported prompt already holds the words heard so far. A panel
  // parked in the middle of a sentence would lose them otherwise.
  expect(panel.exportState().prompt).toBe('and be brief')
})

test('dictated words stay when a press in the text closes the panel, but not after “Discard”', async () => {
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockReturnValue(new Promise(() => {}))
  onTestFinished(() => void vi.restoreAllMocks())
  const { ask, answer, prompt, hear, session } = await openPanel()
  const speak = async (text: string) => {
    await button('Dictate').click()
    await hear(text)
    await expect.element(page.getByText(text)).toBeVisible()
  }
  // Waits until the old panel has left the page. A field found too early could be the former one,
  // with its former value.
  const reopen = async () => {
    await expect.element(prompt).not.toBeInTheDocument()
    session.open({ trigger: 'toolbar', savedRange: null, hasSelection: false })
  }
  await speak('Thank them')
  await page.getByText('Hello Ida,').click()
  await reopen()
  await expect.element(prompt).toHaveValue('Thank them')

  await ask('Write')
  answer({ type: 'chunk', data: '<p>Thanks</p>' }, { type: 'done' })
  await expect.element(button('Accept')).toBeVisible()
  await speak('but shorter')
  // Throws away the waiting answer together with the words spoken for the next turn, so the field
  // is empty afterwards, whereas the press in the text above has kept them.
  await button('Discard').click()
  await reopen()
  await expect.element(prompt).toHaveValue('')
})

test('a selected text goes out without the bytes of its pictures, and its new version shows them', async () => {
  const picture = (name: string, bytes: string) => `<img src="${bytes}" alt="${name}">`
  // The two addresses differ in one letter, which is enough to notice if the pictures were
  // exchanged.
  const [cat, dog] = ['data:image/gif;base64,R0lG', 'data:image/gif;base64,R0lH']
  const { ask, answer, requests, editor } = await openPanel({
    body: `<p>|Our ${picture('cat', cat)} and ${picture('dog', dog)} here|</p>`,
  })
  await ask('Shorter')
  expect(requests[0]?.body.user_selection_text).toBe(
    `Our ${picture('cat', '')} and ${picture('dog', '')} here`,
  )
  // The answer names the pictures in reverse order and without bytes. Filling them in by position
  // would give each the other's bytes, so the order is part of the test.
  answer({ type: 'chunk', data: `${picture('dog', '')}, ${picture('cat', '')}` }, { type: 'done' })
  await expect.element(button('Accept')).toBeVisible()
  await ask('Again')
  // By now the waiting answer shows the pictures with their bytes again. They must be taken out
  // anew, from the text to change as well as from the history, so the whole request is searched.
  expect(JSON.stringify(requests[1])).not.toContain('base64')
  answer({ type: 'chunk', data: `${picture('dog', '')}, ${picture('cat', '')}` }, { type: 'done' })
  await button('Accept').click()
  expect(editor.innerHTML).toBe(`${picture('dog', dog)}, ${picture('cat', cat)}`)
})

test('a panel that was left comes back with its text and its conversation', async () => {
  const first = await openPanel()
  await first.ask('Write')
  first.answer({ type: 'chunk', data: '<subject>Lunch</subject><p>New</p>' }, { type: 'done' })
  await expect.element(button('Accept')).toBeVisible()
  // The state has to be exported before the session closes, as closing ends the conversation that
  // is to come back.
  const parked = first.panel.exportState()
  const { session, editor } = first
  const preview = 'preview' in session.state ? session.state.preview : null
  const shown = editor.innerHTML
  session.commit('bail')
  // Puts the message back from its markup, with the waiting answer in it. These are new nodes, so
  // the panel must find its containers by id and can't rely on former references.
  editor.innerHTML = shown
  // The saved markup also holds a dead copy of the panel itself. It is emptied, so that the panel
  // can be shown there anew.
  editor.querySelector('[data-ai-edit-anchor]')?.replaceChildren()
  await expect.element(button('Accept')).not.toBeInTheDocument()

  session.adopt({ kind: 'settled', hasSelection: false, initialMode: 'ai_write', selection: null, preview })
  await expect.element(first.prompt).toBeVisible()
  // Comes after the field is visible, because the panel that takes the state must exist first.
  first.panel.importState(parked)
  await first.ask('Shorter')
  expect(first.requests[1]?.body).toMatchObject({
    user_selection_text: '<p>New</p>',
    chat_history: [{ content: 'Write' }, { content: '<p>New</p>' }],
  })
  first.answer({ type: 'error', message: 'HTTP 500' })
  // The failed turn leaves the imported answer usable, and the subject that came with it before
  // the panel was left is still accepted.
  await button('Accept').click()
  expect(first.accepted).toMatchObject([{ metadata: { subject: 'Lunch' }, aiHtml: '<p>New</p>' }])
  expect(editor.innerHTML).toBe(`<p>New</p>${BODY}`)

  session.open({ trigger: 'toolbar', savedRange: null, hasSelection: false })
  await expect.element(first.prompt).toBeVisible()
  // The state contradicts itself: it names containers and a replacement but says that no answer
  // waits. The import drops both, so that later steps don't look for a text that isn't there.
  first.panel.importState({ ...parked, hasGeneratedContent: false, isReplacementMode: true })
  expect(first.panel.exportState()).toMatchObject({ generatedContainerId: null, isReplacementMode: false })
})
