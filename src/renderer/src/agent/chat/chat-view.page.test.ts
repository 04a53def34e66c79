/*
 * Mounts the whole chat view in a browser page and plays both sides around it: the user, through
 * clicks and keys, and the agent, through a stubbed page bridge. Handlers on the bridge answer or
 * record the view's requests, and `push` sends events back. Most events must carry the `reqId`
 * that the view chose, so a test first waits for a recorded `start` or `resume` and reads the id
 * from it. What the view takes for received, running or finished depends on which of the events
 * `ack`, `message_start` and `ask-ended` a test sends, and many tests withhold one on purpose.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, ref, shallowReactive, shallowRef } from 'vue'
import type { CalendarAttachPayload } from '#renderer/core/ports/calendar-attachment.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { INBOX_RULES_FENCE } from '#shared/agent/rule-formats.ts'
import type { WireRecord } from '#shared/read-fields.ts'
import type { AgentEvent, AgentMessageEventType } from '#shared/types/agent-event.ts'
import type { NativeAgentSkill } from '#shared/types/agent-home.ts'
import type { AgentSendRequest, AgentStartRequest } from '#shared/types/agent-requests.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { buildCalendarContextBlock } from '../context/calendar-block.ts'
import { buildEmailRuleEditSeed } from '../rules/rule-seeds.ts'
import ChatView from './chat-view.vue'
import { foldSkillIntoSeed } from './prompt/fold-skill.ts'

/**
 * Builds the envelope in which bridge handlers answer. `as const` keeps `success` as the literal
 * `true`, which tells it apart from the failures that some tests return.
 */
const success = <Data>(data: Data) => ({ success: true, data }) as const

/**
 * The id doubles as the subject, so one word identifies the e-mail in both places where tests
 * look: `Remove Tides` on the chip and `message_id=Tides` in the prompt.
 */
const emailOf = (messageId: string) => ({
  messageId,
  subject: messageId,
  from: '',
  threadId: '',
  platform: 'gmail',
  accountEmail: '',
})

/** Opens a conversation in which the agent is working. */
const openRunningTurn = async (messages: readonly WireRecord[]) => {
  const resumed = recordCalls<[Readonly<{ reqId: string }>]>()
  const { push } = openPageBridge({
    nativeAgent: {
      // The history ends wherever `messages` ends. A tool call without a result message therefore
      // remains unfinished when the turn is resumed.
      homeProjectMessages: () =>
        success({ messages, history: [], currentSessionId: null, compactSessionId: null }),
      resume: resumed.answer,
    },
  })
  showComponent({ setup: () => () => h(ChatView, { projectId: 'past', embedded: true }) })
  // The view chooses the request id, so no event can be addressed before `resume` has been called.
  await expect.poll(() => resumed.calls).toHaveLength(1)
  // The fallback only satisfies the type checker, because the poll above has already seen one
  // call.
  const { reqId } = resumed.calls[0]?.[0] ?? { reqId: '' }
  push('nativeAgent', 'onEvent', { reqId, kind: 'status', state: 'ready' })
  // With `ready` and an accepted `ack` the turn counts as running. No `ask-ended` follows here; a
  // caller that wants the turn to end sends it with the returned `push`.
  push('nativeAgent', 'onEvent', { reqId, kind: 'ack', accepted: true, askId: 'a' })
  return { push, reqId }
}

test('a turn whose connection was lost is followed again when the servers answer', async () => {
  const resumed = recordCalls<[Readonly<{ reqId: string }>]>()
  const { push } = openPageBridge({
    mail: { opsGetNetworkState: () => success({ state: 'offline' }) },
    nativeAgent: {
      homeProjectMessages: () =>
        success({ messages: [], history: [], currentSessionId: null, compactSessionId: null }),
      resume: resumed.answer,
    },
  })
  showComponent({ setup: () => () => h(ChatView, { projectId: 'past', embedded: true }) })
  await expect.poll(() => resumed.calls).toHaveLength(1)
  const { reqId } = resumed.calls[0]?.[0] ?? { reqId: '' }
  // Goes through a normal beginning, then `recovering` and finally `error`. The button about the
  // lost connection is expected only after this whole sequence.
  const events: readonly AgentEvent[] = [
    { reqId, kind: 'status', state: 'ready' },
    { reqId, kind: 'project', projectId: 'past' },
    { reqId, kind: 'ack', accepted: true, askId: 'a' },
    { reqId, kind: 'status', state: 'recovering' },
    { reqId, kind: 'status', state: 'error' },
  ]
  for (const event of events) push('nativeAgent', 'onEvent', event)
  const lost = page.getByRole('button', { name: /^The connection to the agent is lost/ })
  await expect.element(lost).toBeVisible()

  // Nothing is clicked before the next check, so the second `resume` can only be caused by the
  // network coming back.
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(() => resumed.calls).toHaveLength(2)

  // No event has answered the second attempt, so the button is still there. Clicking it is the
  // other way to reconnect and must add a third call, then hand the focus to the composer.
  await lost.click()
  await expect.poll(() => resumed.calls).toHaveLength(3)
  await expect.element(page.getByRole('textbox')).toHaveFocus()
})

test('an unfinished result shows as pending only while the agent is working on it', async () => {
  // No message with the role `tool` follows this call, so its result stays open for the whole
  // test.
  const call = { id: 'c', function: { name: 'render_generated_image', arguments: '{}' } }
  const messages = [
    { id: 'u', role: 'user', content: 'Draw a boat' },
    { id: 'a', role: 'assistant', content: '', tool_calls: [call] },
  ]
  const { push, reqId } = await openRunningTurn(messages)
  const drawing = page.getByText('Drawing the picture…')
  await expect.element(drawing).toBeVisible()
  // The call still has no result afterwards. Only the end of the turn can remove the text, which
  // tells a stopped drawing from one in progress.
  push('nativeAgent', 'onEvent', { reqId, kind: 'ask-ended', reason: 'aborted' })
  await expect.element(drawing).not.toBeInTheDocument()
})

test("the agent's steps stay in one line until the user expands them", async () => {
  // The button is expected under the description, not under the command `ls boats`.
  const args = JSON.stringify({ description: 'Count the boats', command: 'ls boats' })
  const call = { id: 'c', function: { name: 'bash', arguments: args } }
  const messages = [
    { id: 'u', role: 'user', content: 'How many boats are there?' },
    { id: 'a', role: 'assistant', content: '', tool_calls: [call] },
  ]
  await openRunningTurn(messages)
  const step = page.getByRole('button', { name: 'Count the boats' })
  await expect.element(step).toHaveAttribute('aria-expanded', 'false')
})

test('a message that the agent has not received can still be sent again after a later one', async () => {
  const starts: AgentStartRequest[] = []
  const sent = recordCalls<[AgentSendRequest]>()
  const { push } = openPageBridge({
    nativeAgent: {
      // `push` returns the new length of the array: 1 for the first request, which fails, and 2
      // for the second, which succeeds. One expression thus both records the request and decides
      // its outcome.
      start: request =>
        starts.push(request) === 1 ? { success: false, error: { message: 'No network' } } : success(true),
      send: sent.answer,
    },
  })
  showComponent({ setup: () => () => h(ChatView, { embedded: true }) })
  const box = page.getByRole('textbox')
  const again = page.getByRole('button', { name: 'Try again' })
  await box.fill('One')
  await userEvent.keyboard('{Enter}')
  await expect.element(again).toBeVisible()
  await box.fill('Two')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => starts.length).toBe(2)
  // "One" is still undelivered, but its button is blocked while the agent is busy with "Two".
  await expect.element(again).toBeDisabled()

  // `starts[1]` belongs to "Two". Its client id in `message_start` lets the view match the
  // server's message to the one on screen, so that only "Two" counts as received.
  const { reqId = '', clientMessageId } = starts[1] ?? {}
  const payload = { message_id: 's', role: 'user', client_message_id: clientMessageId }
  const events: readonly AgentEvent[] = [
    { reqId, kind: 'status', state: 'ready' },
    { reqId, kind: 'ack', accepted: true, askId: 'a' },
    { reqId, kind: 'message', messageType: 'message_start', payload },
    { reqId, kind: 'ask-ended', askId: 'a', reason: 'completed' },
  ]
  for (const event of events) push('nativeAgent', 'onEvent', event)
  await again.click()
  // The session from the second start is still open, so the repeated message goes through `send`
  // and `starts` does not grow.
  await expect.poll(() => sent.calls).toMatchObject([[{ prompt: 'One' }]])
  await expect.element(again).not.toBeInTheDocument()
  await expect.element(box).toHaveFocus()
})

test('a screen reader announces that the agent has answered, but not that it was stopped', async () => {
  const started = recordCalls<[AgentStartRequest]>()
  const { push } = openPageBridge({ nativeAgent: { start: started.answer } })
  showComponent({ setup: () => () => h(ChatView, { embedded: true }) })
  // Asks a question and plays the agent's events up to the first words of the answer. The turn is
  // left running, and the returned function completes it, so the caller chooses between stopping
  // it and letting it end.
  const hearBeginning = async (id: string) => {
    // The count before asking is also the index of the new request: 0 for the first question and 1
    // for the second. It works because each question here causes a new `start`.
    const asked = started.calls.length
    await page.getByRole('textbox').fill('Any boats?')
    await userEvent.keyboard('{Enter}')
    await expect.poll(() => started.calls).toHaveLength(asked + 1)
    const { reqId = '', clientMessageId } = started.calls[asked]?.[0] ?? {}
    const tell = (event: AgentEvent) => push('nativeAgent', 'onEvent', event)
    const tellMessage = (messageType: AgentMessageEventType, payload: Readonly<Record<string, unknown>>) =>
      tell({ reqId, kind: 'message', messageType, payload })
    tell({ reqId, kind: 'status', state: 'ready' })
    tell({ reqId, kind: 'project', projectId: 'new' })
    tell({ reqId, kind: 'ack', accepted: true, askId: id })
    // The question needs an id other than the answer's, hence `A?` beside `A`.
    tellMessage('message_start', { message_id: `${id}?`, role: 'user', client_message_id: clientMessageId })
    tellMessage('message_start', { message_id: id, role: 'assistant' })
    tellMessage('message_field_delta', { message_id: id, field_name: 'content', delta: `Boat ${id}.` })
    // Text must be on screen before the caller goes on. Otherwise a stop could come before there
    // is any answer to announce.
    await expect.element(page.getByText(`Boat ${id}.`)).toBeVisible()
    return () => tell({ reqId, kind: 'ask-ended', askId: id, reason: 'completed' })
  }
  const news = page.getByText('New answer')
  const stop = page.getByRole('button', { name: 'Stop' })

  await hearBeginning('A')
  await stop.click()
  // The absence of an announcement is checked only after the stop has taken effect; checked
  // earlier, it would prove nothing.
  await expect.element(stop).not.toBeInTheDocument()
  expect(news.elements()).toEqual([])

  // The end is kept back, so that the next line can show that a growing answer is not announced
  // yet.
  const end = await hearBeginning('B')
  expect(news.elements()).toEqual([])
  end()
  await expect.element(news).toHaveAttribute('aria-live', 'polite')
})

test('after copying from an answer, the user can continue to type in the composer', async () => {
  const answer = { id: 'a', role: 'assistant', content: '```\n18:40\n```' }
  openPageBridge({
    nativeAgent: {
      homeProjectMessages: () =>
        success({ messages: [answer], history: [], currentSessionId: null, compactSessionId: null }),
    },
  })
  showComponent({ setup: () => () => h(ChatView, { projectId: 'past', embedded: true }) })
  const box = page.getByRole('textbox')
  await box.fill('And ')
  // `Copy` also matches the button `Copy the answer`, so `first()` picks the one that comes
  // earlier in the page, at the code block.
  await page.getByRole('button', { name: 'Copy' }).first().click()
  // Typing goes to whatever has the focus. "And where?" can only result if the focus is back in
  // the box with the cursor after "And ".
  await userEvent.keyboard('where?')
  await expect.element(box).toHaveValue('And where?')
})

test('a copied answer contains only the visible text, without the proposal that a card shows', async () => {
  // Replaces the clipboard, so the test needs no permission for it and can read the exact text
  // that was written.
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  onTestFinished(() => write.mockRestore())
  const code = '```\n18:40\n```'
  // An empty list of rules is enough, since only the fence and its contents have to vanish from
  // the copy.
  const proposal = `${INBOX_RULES_FENCE}\n{"rules":[]}\n\`\`\``
  const messages = [
    { id: 'u1', role: 'user', content: 'Tidy my inbox' },
    { id: 'a1', role: 'assistant', content: `These would help.\n${proposal}\n${code}` },
    { id: 'u2', role: 'user', content: 'Without the second one' },
    { id: 'a2', role: 'assistant', content: proposal },
  ]
  openPageBridge({
    nativeAgent: {
      homeProjectMessages: () =>
        success({ messages, history: [], currentSessionId: null, compactSessionId: null }),
    },
  })
  showComponent({ setup: () => () => h(ChatView, { projectId: 'past', embedded: true }) })
  await expect.element(page.getByText('Without the second one')).toBeVisible()
  // There is only one such button, because the second answer has no text.
  await page.getByRole('button', { name: 'Copy the answer' }).click()
  // The line break before the proposal and the one after it both remain, which gives the empty
  // line between the sentence and the code. Nothing is left over at the end.
  expect(write.mock.calls).toEqual([[`These would help.\n\n${code}`]])
})

test('the focus returns to the composer when the last waiting message is removed', async () => {
  const resumed = recordCalls<[Readonly<{ reqId: string }>]>()
  const { push } = openPageBridge({
    nativeAgent: {
      homeProjectMessages: () =>
        success({ messages: [], history: [], currentSessionId: null, compactSessionId: null }),
      resume: resumed.answer,
    },
  })
  showComponent({ setup: () => () => h(ChatView, { projectId: 'past', embedded: true }) })
  await expect.poll(() => resumed.calls).toHaveLength(1)
  const { reqId } = resumed.calls[0]?.[0] ?? { reqId: '' }
  push('nativeAgent', 'onEvent', { reqId, kind: 'status', state: 'ready' })
  push('nativeAgent', 'onEvent', { reqId, kind: 'project', projectId: 'past' })
  // No `ask-ended` follows, so the agent stays busy and the message typed below has to wait.
  push('nativeAgent', 'onEvent', { reqId, kind: 'ack', accepted: true, askId: 'a' })
  await expect.element(page.getByRole('button', { name: 'Stop' })).toBeVisible()
  const box = page.getByRole('textbox')
  await box.fill('And the date?')
  await userEvent.keyboard('{Enter}')
  const remove = page.getByRole('button', { name: 'Remove' })
  await expect.element(remove).toBeVisible()
  // The key press removes the very button that has the focus. The browser would then leave the
  // focus on no control, so the view itself has to move it.
  remove.element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(box).toHaveFocus()
})

test('a message with a skill that is sent while the agent is working becomes its next task', async () => {
  const resumed = recordCalls<[Readonly<{ reqId: string }>]>()
  const sent = recordCalls<[AgentSendRequest]>()
  // Recorded only to show that it stays unused: a message with a skill must not be added to the
  // running turn.
  const inject = recordCalls()
  const report = { slug: 'report', label: 'Site report', enabled: true, preset: false } as NativeAgentSkill
  const { push } = openPageBridge({
    nativeAgent: {
      homeProjectMessages: () =>
        success({ messages: [], history: [], currentSessionId: null, compactSessionId: null }),
      homeLibrarySkills: () => success([]),
      // The skill comes from the user's own list, while the library is empty, so exactly one
      // option can match.
      homeSkills: () => success([report]),
      homeSkillBody: () => success('Sum up the sites'),
      resume: resumed.answer,
      send: sent.answer,
      inject: inject.answer,
    },
  })
  showComponent({ setup: () => () => h(ChatView, { projectId: 'past', embedded: true }) })
  await expect.poll(() => resumed.calls).toHaveLength(1)
  const { reqId } = resumed.calls[0]?.[0] ?? { reqId: '' }
  const tell = (event: AgentEvent) => push('nativeAgent', 'onEvent', event)
  tell({ reqId, kind: 'status', state: 'ready' })
  tell({ reqId, kind: 'project', projectId: 'past' })
  tell({ reqId, kind: 'ack', accepted: true, askId: 'a' })
  const box = page.getByRole('textbox')
  // The text matches the label "Site report" and not the slug `report`.
  await box.fill('/site')
  await page.getByRole('option', { name: /Site report/ }).click()
  await expect.element(page.getByRole('button', { name: 'Remove Site report' })).toBeVisible()
  // `fill` replaces everything in the box. The skill lasts because it is held as a chip and not as
  // text.
  await box.fill('for May')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('for May')).toBeVisible()
  // The bubble is already visible, yet nothing may go out before the running turn ends.
  expect(sent.calls).toEqual([])
  tell({ reqId, kind: 'ask-ended', askId: 'a', reason: 'completed' })
  // The body of the skill stands before the user's words. The `s` flag lets the pattern span the
  // line breaks between them.
  await expect
    .poll(() => sent.calls)
    .toMatchObject([[{ prompt: expect.stringMatching(/Sum up the sites.*for May/s) }]])
  expect(inject.calls).toEqual([])
})

/** Asks about the next e-mail while the agent is working on another one. */
const askAboutNextEmail = async () => {
  const started = recordCalls<[AgentStartRequest]>()
  const sent = recordCalls<[AgentSendRequest]>()
  const inject = recordCalls()
  const { push } = openPageBridge({
    nativeAgent: { start: started.answer, send: sent.answer, inject: inject.answer },
  })
  const first = emailOf('Tides')
  // Reactive, so that a later change of `attachEmail` redraws the view with new props, as when the
  // user opens another e-mail beside it.
  const inputs = shallowReactive({ seed: 'Sum up', seedEmailAttachment: first, attachEmail: first })
  showComponent({ setup: () => () => h(ChatView, { embedded: true, ...inputs }) })
  await expect.poll(() => started.calls).toHaveLength(1)
  const { reqId = '', clientMessageId } = started.calls[0]?.[0] ?? {}
  const tell = (event: AgentEvent) => push('nativeAgent', 'onEvent', event)
  tell({ reqId, kind: 'status', state: 'ready' })
  tell({ reqId, kind: 'project', projectId: 'new' })
  tell({ reqId, kind: 'ack', accepted: true, askId: 'a' })
  const payload = { message_id: 's', role: 'user', client_message_id: clientMessageId }
  // Confirms that the first question was received, so a later stop has no reason to bring it back.
  tell({ reqId, kind: 'message', messageType: 'message_start', payload })

  inputs.attachEmail = emailOf('Harbour')
  // The attachment changes only after a tick. Typing before the chip has changed could send the
  // question with the wrong e-mail.
  await expect.element(page.getByRole('button', { name: 'Remove Harbour' })).toBeVisible()
  // Later questions do not overtake earlier ones.
  for (const question of ['Until when?', 'How deep?']) {
    await page.getByRole('textbox').fill(question)
    await userEvent.keyboard('{Enter}')
    await expect.element(page.getByText(question)).toBeVisible()
  }
  return { reqId, tell, sent, inject }
}

test('a question about the next e-mail waits until the agent has finished with the first one', async () => {
  const { reqId, tell, sent, inject } = await askAboutNextEmail()
  // `exact` keeps `Remove Harbour` out of the match. A plain waiting message has a button named
  // just `Remove`; these questions must not have one.
  const joinsTurn = page.getByRole('button', { name: 'Remove', exact: true })
  expect([sent.calls, joinsTurn.elements()]).toEqual([[], []])
  tell({ reqId, kind: 'ask-ended', askId: 'a', reason: 'completed' })
  // The end of one turn releases one question only. The second stays back until `b` has been
  // accepted and completed as well.
  await expect.poll(() => sent.calls).toHaveLength(1)
  tell({ reqId, kind: 'ack', accepted: true, askId: 'b' })
  tell({ reqId, kind: 'ask-ended', askId: 'b', reason: 'completed' })
  // The e-mail travels with the first question alone. The second prompt is compared as a whole
  // string, so any context added to it would fail the test.
  await expect
    .poll(() => sent.calls)
    .toMatchObject([
      [{ prompt: expect.stringMatching(/Until when\?.*message_id=Harbour/s) }],
      [{ prompt: 'How deep?' }],
    ])
  expect(inject.calls).toEqual([])
})

test('when the user stops the agent, waiting questions return with their e-mail', async () => {
  await askAboutNextEmail()
  await page.getByRole('button', { name: 'Stop' }).click()
  // Waiting questions come back in the order in which they were asked, with an empty line between
  // them.
  await expect.element(page.getByRole('textbox')).toHaveValue('Until when?\n\nHow deep?')
  await expect.element(page.getByRole('button', { name: 'Remove Harbour' })).toBeVisible()
})

/**
 * `as const` keeps `kind` a literal, as the type of the prefilled context requires.
 */
const DRAFT = { kind: 'ai-write', title: 'Letter', content: 'Dear Ann' } as const

// The two rows reach the composer differently: the event is attached automatically because it is
// open beside the chat, while a prefill turns automatic attaching off and brings its own context.
test.each([
  [
    'event',
    'Meeting',
    { attachCalendar: { event_id: 'e1', title: 'Meeting' } as CalendarAttachPayload },
    /event_id=e1/,
  ],
  ['draft', 'Letter', { prefill: { text: '', context: DRAFT } }, /Dear Ann/],
])(
  'a question that is stopped before the agent has received it keeps its %s',
  async (_, title, inputs, told) => {
    const started = recordCalls<[AgentStartRequest]>()
    // `start` is recorded but no event follows, so the question stays unreceived until the user
    // stops it.
    openPageBridge({ nativeAgent: { start: started.answer } })
    showComponent({ setup: () => () => h(ChatView, { embedded: true, ...inputs }) })
    const chip = page.getByRole('button', { name: `Remove ${title}` })
    await expect.element(chip).toBeVisible()
    const box = page.getByRole('textbox')
    await box.fill('Is it too long?')
    await userEvent.keyboard('{Enter}')
    await expect.poll(() => started.calls).toHaveLength(1)
    // Sending takes the chip away. Without this check, finding it again after the stop would not
    // show that it was restored.
    await expect.element(chip).not.toBeInTheDocument()

    await page.getByRole('button', { name: 'Stop' }).click()
    await expect.element(box).toHaveValue('Is it too long?')
    await expect.element(chip).toBeVisible()
    await expect.element(box).toHaveFocus()
    await userEvent.keyboard('{Enter}')
    await expect.poll(() => started.calls).toHaveLength(2)
    // The typed question must open the prompt; what the agent is told about the subject comes
    // after it.
    expect(started.calls[1]?.[0].prompt).toMatch(/^Is it too long\?/)
    expect(started.calls[1]?.[0].prompt).toMatch(told)
  },
)

/**
 * The body is what tests look for in the prompt, and the display name is what they look for on the
 * chip.
 */
const SKILL = { slug: 'brief', displayName: 'Brief', bodyMd: 'Be short.' }
/** A question in the form in which the home passes it on. */
const SKILL_QUESTION = {
  seed: foldSkillIntoSeed('Is it urgent?', SKILL, 'en'),
  seedDisplay: 'Is it urgent?',
  seedParts: { skill: SKILL, event: null },
}
/**
 * Only the two fields that the tests read are given, hence the cast.
 */
const EVENT = { event_id: 'e1', title: 'Meeting' } as CalendarAttachPayload

// These views are not embedded, so nothing is attached automatically and a returning chip can only
// come from the seed. For the event and the skill, `seed` already contains text for the agent, and
// `seedDisplay` gives the words that belong in the box.
test.each([
  ['an e-mail', { seed: 'Is it urgent?', seedEmailAttachment: emailOf('Tides') }, 'Tides', /Is it urgent/],
  [
    'an event',
    {
      seed: `Is it urgent?\n\n${buildCalendarContextBlock(EVENT)}`,
      seedDisplay: 'Is it urgent?',
      seedParts: { skill: null, event: EVENT },
    },
    'Meeting',
    /event_id=e1/,
  ],
  ['a skill', SKILL_QUESTION, 'Brief', /Be short\./],
])(
  'a question from the home that is stopped before the agent has received it keeps %s',
  async (_, inputs, title, told) => {
    const started = recordCalls<[AgentStartRequest]>()
    openPageBridge({ nativeAgent: { start: started.answer } })
    showComponent({ setup: () => () => h(ChatView, inputs) })
    await expect.poll(() => started.calls).toHaveLength(1)
    await page.getByRole('button', { name: 'Stop' }).click()
    const box = page.getByRole('textbox')
    await expect.element(box).toHaveValue('Is it urgent?')
    await expect.element(page.getByRole('button', { name: `Remove ${title}` })).toBeVisible()
    await box.click()
    await userEvent.keyboard('{Enter}')
    await expect.poll(() => started.calls).toHaveLength(2)
    // Shows that the restored context is really sent again and is not merely displayed: the second
    // prompt must contain it once more.
    expect(started.calls[1]?.[0].prompt).toMatch(told)
  },
)

test('a question that is stopped before the agent has received it keeps its e-mail when the next one is open', async () => {
  const started = recordCalls<[AgentStartRequest]>()
  openPageBridge({ nativeAgent: { start: started.answer } })
  const first = emailOf('Tides')
  const inputs = shallowReactive({ seed: 'Sum up', seedEmailAttachment: first, attachEmail: first })
  showComponent({ setup: () => () => h(ChatView, { embedded: true, ...inputs }) })
  await expect.poll(() => started.calls).toHaveLength(1)
  // The question about Tides is still on its way when this changes, so the composer now holds
  // Harbour.
  inputs.attachEmail = emailOf('Harbour')
  await expect.element(page.getByRole('button', { name: 'Remove Harbour' })).toBeVisible()
  await page.getByRole('button', { name: 'Stop' }).click()
  await expect.element(page.getByRole('textbox')).toHaveValue('Sum up')
  // The restored question replaces the newer chip. Its text would otherwise be sent about an
  // e-mail that it was not asked about.
  await expect.element(page.getByRole('button', { name: 'Remove Tides' })).toBeVisible()
})

test.each([
  [
    'an e-mail',
    { seed: 'Is it urgent?', seedEmailAttachment: emailOf('Tides') },
    'Tides',
    /message_id=Tides/,
  ],
  ['an event', { attachCalendar: EVENT }, 'Meeting', /event_id=e1/],
  ['a skill', SKILL_QUESTION, 'Brief', /Be short\./],
])(
  'a question about %s that the agent has not received when the column closes keeps its subject',
  async (_, inputs, title, told) => {
    const started = recordCalls<[AgentStartRequest]>()
    openPageBridge({ nativeAgent: { start: started.answer } })
    // Null unmounts the view, and an object mounts a new one with these props.
    const chat = shallowRef<object | null>(inputs)
    showComponent({ setup: () => () => chat.value && h(ChatView, { embedded: true, ...chat.value }) })
    const box = page.getByRole('textbox')
    // Rows with a seed send their question on mounting. The event row has none, so its question is
    // typed by hand.
    if (!('seed' in inputs)) {
      await box.fill('Is it urgent?')
      await userEvent.keyboard('{Enter}')
    }
    await expect.poll(() => started.calls).toHaveLength(1)
    // By now the user has opened another e-mail, and opens one more before sending the question again.
    for (const next of ['Harbour', 'Lake']) {
      chat.value = null
      // Lets Vue unmount the view. Without this tick both assignments would end in a single
      // render, which would update the existing view and not create a new one.
      await nextTick()
      // No seed is passed this time, so text and subject can only come from what the closed view
      // left behind. The second round shows that they also outlast a view that merely restored
      // them.
      chat.value = { attachEmail: emailOf(next) }
      await expect.element(box).toHaveValue('Is it urgent?')
      await expect.element(page.getByRole('button', { name: `Remove ${title}` })).toBeVisible()
    }
    await box.click()
    await userEvent.keyboard('{Enter}')
    await expect.poll(() => started.calls).toHaveLength(2)
    expect(started.calls[1]?.[0].prompt).toMatch(told)
  },
)

test('a selected skill is still there for unfinished text when the column opens beside another e-mail', async () => {
  const own = { slug: 'brief', label: 'Brief', enabled: true, preset: false } as NativeAgentSkill
  openPageBridge({
    nativeAgent: {
      homeLibrarySkills: () => success([]),
      homeSkills: () => success([own]),
      homeSkillBody: () => success('Be short.'),
    },
  })
  const title = ref('Tides')
  showComponent({
    // The changing key replaces the view in one render, so the old one closes at the same moment
    // as the new one opens.
    setup: () => () => h(ChatView, { key: title.value, embedded: true, attachEmail: emailOf(title.value) }),
  })
  const box = page.getByRole('textbox')
  await box.fill('/brief')
  await page.getByRole('option', { name: /Brief/ }).click()
  await expect.element(page.getByRole('button', { name: 'Remove Brief' })).toBeVisible()
  await box.fill('The news')
  title.value = 'Harbour'
  // Text that was not sent is not tied to its e-mail: the chip follows to Harbour, while the words
  // and the skill stay.
  await expect.element(page.getByRole('button', { name: 'Remove Harbour' })).toBeVisible()
  await expect.element(box).toHaveValue('The news')
  await expect.element(page.getByRole('button', { name: 'Remove Brief' })).toBeVisible()
})

test('unfinished text keeps its skill when the column closes', async () => {
  const own = { slug: 'brief', label: 'Brief', enabled: true, preset: false } as NativeAgentSkill
  openPageBridge({
    nativeAgent: {
      homeLibrarySkills: () => success([]),
      homeSkills: () => success([own]),
      homeSkillBody: () => success('Be short.'),
    },
  })
  const isOpen = ref(true)
  showComponent({ setup: () => () => isOpen.value && h(ChatView, { embedded: true }) })
  const box = page.getByRole('textbox')
  await box.fill('/brief')
  await page.getByRole('option', { name: /Brief/ }).click()
  await expect.element(page.getByRole('button', { name: 'Remove Brief' })).toBeVisible()
  await box.fill('The news')
  isOpen.value = false
  // Waits until the view is really gone, so that reopening creates a new one.
  await expect.element(box).not.toBeInTheDocument()
  isOpen.value = true
  await expect.element(box).toHaveValue('The news')
  await expect.element(page.getByRole('button', { name: 'Remove Brief' })).toBeVisible()
})

test('a question that waits for its picture when the column closes keeps its e-mail beside another one', async () => {
  // The upload does not settle, so the question is held back for as long as the test runs.
  openPageBridge({ mail: { uploadInlineImage: () => new Promise(() => {}) } })
  const title = ref('Tides')
  showComponent({
    setup: () => () => h(ChatView, { key: title.value, embedded: true, attachEmail: emailOf(title.value) }),
  })
  // Unlike in the test with unfinished text, Enter has been pressed here, so the question must
  // stay with Tides although Harbour is open by the end.
  const chip = page.getByRole('button', { name: 'Remove Tides' })
  await expect.element(chip).toBeVisible()
  const box = page.getByRole('textbox')
  await box.fill('Is it this one?')
  const clipboardData = new DataTransfer()
  // The content is not a real picture; the file only has to be typed as one, so that pasting it
  // starts an upload.
  clipboardData.items.add(new File(['no picture'], 'plan.png', { type: 'image/png' }))
  const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
  box.element().dispatchEvent(paste)
  await userEvent.keyboard('{Enter}')
  // Replaces the view while the question is still waiting for its upload.
  title.value = 'Harbour'
  await expect.element(box).toHaveValue('Is it this one?')
  await expect.element(chip).toBeVisible()
})

test('a question from the home keeps its e-mail even if it is stopped together with a later one', async () => {
  const started = recordCalls<[AgentStartRequest]>()
  openPageBridge({ nativeAgent: { start: started.answer } })
  const inputs = { seed: 'Is it urgent?', seedEmailAttachment: emailOf('Tides') }
  showComponent({ setup: () => () => h(ChatView, inputs) })
  await expect.poll(() => started.calls).toHaveLength(1)
  const box = page.getByRole('textbox')
  await box.fill('Until when?')
  await userEvent.keyboard('{Enter}')
  // An empty box shows that the second question was taken over before the stop. Both must then
  // return together.
  await expect.element(box).toHaveValue('')
  await page.getByRole('button', { name: 'Stop' }).click()
  // The seeded question comes first, and its e-mail returns although the later question had none.
  await expect.element(box).toHaveValue('Is it urgent?\n\nUntil when?')
  await expect.element(page.getByRole('button', { name: 'Remove Tides' })).toBeVisible()
})

const TEAM_AGENT = { ownerId: 'ada', agentId: 'studio', serverId: 'srv', serverSlug: 'ellison' }

test("messages that a team's agent has received do not return when the user stops it", async () => {
  const started = recordCalls<[AgentStartRequest]>()
  const { push } = openPageBridge({ nativeAgent: { start: started.answer } })
  const seedEmailAttachment = emailOf('Tides')
  const inputs = { seed: 'Is it urgent?', seedEmailAttachment, executionTarget: TEAM_AGENT }
  showComponent({ setup: () => () => h(ChatView, inputs) })
  await expect.poll(() => started.calls).toHaveLength(1)
  const { reqId = '' } = started.calls[0]?.[0] ?? {}
  push('nativeAgent', 'onEvent', { reqId, kind: 'project', projectId: 'new' })
  // Only the `ack` arrives, without a `message_start`. For a team's agent this must be enough to
  // count the question as received.
  push('nativeAgent', 'onEvent', { reqId, kind: 'ack', accepted: true, askId: 'a' })
  await page.getByRole('button', { name: 'Stop' }).click()
  // The box is empty before the stop as well, so the checks below mean something only once the
  // stop is complete.
  await expect.element(page.getByRole('button', { name: 'Stop' })).not.toBeInTheDocument()
  await expect.element(page.getByRole('textbox')).toHaveValue('')
  await expect.element(page.getByRole('button', { name: 'Remove Tides' })).not.toBeInTheDocument()
})

test.each([
  ['the agent', null],
  ['an agent of a team', TEAM_AGENT],
])(
  'an e-mail that was sent without text returns when %s is stopped before it was received',
  async (_, executionTarget) => {
    const started = recordCalls<[AgentStartRequest]>()
    openPageBridge({ nativeAgent: { start: started.answer } })
    const inputs = { embedded: true, attachEmail: emailOf('Tides'), executionTarget }
    showComponent({ setup: () => () => h(ChatView, inputs) })
    const chip = page.getByRole('button', { name: 'Remove Tides' })
    await expect.element(chip).toBeVisible()
    // The click only moves the focus to the box. It stays empty, so Enter sends the e-mail alone.
    await page.getByRole('textbox').click()
    await userEvent.keyboard('{Enter}')
    await expect.poll(() => started.calls).toHaveLength(1)
    await expect.element(chip).not.toBeInTheDocument()
    await page.getByRole('button', { name: 'Stop' }).click()
    await expect.element(chip).toBeVisible()
  },
)

/** Opens a conversation in which the agent has proposed a change of a rule. */
const openRuleChat = (inputs: Readonly<{ attachEmail?: ReturnType<typeof emailOf> }> = {}) => {
  const resumed = recordCalls<[Readonly<{ reqId: string }>]>()
  const sent = recordCalls<[AgentSendRequest]>()
  const rule = { slug: 'tides', source: 'sandbox', name: 'Tides', mode: 'on_demand', when: '' } as const
  // The rule in the seed and the one in the proposal share the slug `tides` and differ only in the
  // body, "Read them." against "Read them aloud.", so the proposal is a change and not a new rule.
  const seed = buildEmailRuleEditSeed({ ...rule, actions: [], body: 'Read them.' })
  const proposal = JSON.stringify({ ...rule, actions: [], body: 'Read them aloud.' })
  const messages = [
    { id: 'u', role: 'user', content: seed },
    { id: 'a', role: 'assistant', content: `\`\`\`email_rule\n${proposal}\n\`\`\`` },
  ]
  const { push } = openPageBridge({
    userCenter: { getInfo: () => ({ isDogfood: true }) as UserCenterInfo },
    nativeAgent: {
      homeProjectMessages: () =>
        success({ messages, history: [], currentSessionId: null, compactSessionId: null }),
      // Reading a skill's body fails on each call. The test about the focus needs this, because it
      // looks for the button to try again.
      homeSkillBody: () => ({ success: false, error: { message: 'No network' } }),
      resume: resumed.answer,
      send: sent.answer,
    },
  })
  showComponent({ setup: () => () => h(ChatView, { projectId: 'past', embedded: true, ...inputs }) })
  return { push, resumed, sent }
}

test('an e-mail that the agent has received does not return to the prompt when the user stops the request of a button', async () => {
  const { push, resumed, sent } = openRuleChat({ attachEmail: emailOf('Harbour') })
  await expect.poll(() => resumed.calls).toHaveLength(1)
  const { reqId } = resumed.calls[0]?.[0] ?? { reqId: '' }
  const tell = (event: AgentEvent) => push('nativeAgent', 'onEvent', event)
  tell({ reqId, kind: 'status', state: 'ready' })
  tell({ reqId, kind: 'project', projectId: 'past' })
  const chip = page.getByRole('button', { name: 'Remove Harbour' })
  await expect.element(chip).toBeVisible()
  await page.getByRole('textbox').click()
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => sent.calls).toHaveLength(1)
  // Taken from the recorded request, because the view makes up this id. The three events below
  // then complete the first turn, so its e-mail is received beyond doubt.
  const payload = { message_id: 's', role: 'user', client_message_id: sent.calls[0]?.[0].clientMessageId }
  tell({ reqId, kind: 'ack', accepted: true, askId: 'a' })
  tell({ reqId, kind: 'message', messageType: 'message_start', payload })
  tell({ reqId, kind: 'ask-ended', askId: 'a', reason: 'completed' })

  await page.getByRole('button', { name: 'Ask for a change' }).click()
  // The request of the button gets no `ack`, so it is the only message that the stop can still
  // take back.
  await expect.poll(() => sent.calls).toHaveLength(2)
  const stop = page.getByRole('button', { name: 'Stop' })
  await stop.click()
  await expect.element(stop).not.toBeInTheDocument()
  // Stopping the second request must not dig up the e-mail of the first, which the agent already
  // has.
  await expect.element(chip).not.toBeInTheDocument()
})

test('the focus stays on the card of a rule that is read again', async () => {
  openRuleChat()
  const card = page.getByRole('region', { name: 'Rule for your mail' })
  const retry = card.getByRole('button', { name: 'Try again' })
  await expect.element(retry).toBeVisible()
  // The button is pressed from the keyboard, so it has the focus when the card begins to read
  // again. The focus must go to the card itself and not get lost.
  retry.element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(card).toHaveFocus()
})

test('loading older messages keeps the current scroll position', async () => {
  // Sixty lines make each message much taller than the 400 pixels of the view, so there is always
  // something to scroll.
  const says = (id: string) => ({ id, role: 'user', content: `${id}\n`.repeat(60) })
  // Holds the older messages back, so that the test can scroll while they are loading.
  const older = Promise.withResolvers<void>()
  const failures = ['Network offline']
  openPageBridge({
    nativeAgent: {
      homeProjectMessages: () =>
        success({
          messages: [says('newer'), says('last')],
          history: ['now'],
          currentSessionId: null,
          compactSessionId: 'before',
        }),
      // The first call takes the one entry of `failures` and reports it. The second finds the list
      // empty and waits for `older`.
      async homeChatSession() {
        const message = failures.shift()
        if (message) return { success: false, error: { message } }
        await older.promise
        return success({ id: 'before', messages: [says('older')], compactSessionId: null })
      },
    },
  })
  const place = { style: 'display: flex; block-size: 400px' }
  showComponent({ setup: () => () => h('div', place, h(ChatView, { projectId: 'past' })) })
  const shown = page.getByText(/^last/)
  await expect.element(shown).toBeVisible()
  const scroller = document.querySelector('.scroller')
  scroller?.scrollTo({ top: 0 })
  const button = page.getByRole('button', { name: 'Show earlier messages' })
  const toasts = () => useAppToast().toasts.value.map(({ text }) => text)
  await button.click()
  // The user reads a translated sentence and not the raw "Network offline", and the button remains
  // for another attempt.
  await expect.poll(toasts).toEqual(['No connection. Check your network and try again.'])
  await button.click()
  const bubble = shown.element()
  bubble.scrollIntoView()
  // Measured while loading is still in progress. The older message is inserted above this bubble
  // and would push it down by its full height if the view did not scroll along.
  const before = bubble.getBoundingClientRect().top
  older.resolve()
  await expect.element(button).not.toBeInTheDocument()
  await nextTick()
  // Allows less than two pixels for rounding.
  expect(Math.abs(bubble.getBoundingClientRect().top - before)).toBeLessThan(2)
  // The button that was clicked has gone, since there is nothing earlier to load, so the focus has
  // to go to the composer.
  await expect.element(page.getByRole('textbox')).toHaveFocus()

  scroller?.scrollTo({ top: 0 })
  await page.getByRole('button', { name: 'To the end' }).click()
  await expect.element(page.getByRole('textbox')).toHaveFocus()
})

/**
 * `{Meta>}` holds the key down until `{/Meta}` releases it, so the second entry is a shortcut of
 * two keys.
 */
const KEYS_TO_BEGINNING = ['{Home}', '{Meta>}{ArrowUp}{/Meta}']
test.each(KEYS_TO_BEGINNING)(
  'only %s scrolls directly to the beginning of a long conversation',
  async keys => {
    const messages = Array.from({ length: 200 }, (_, index) => ({
      id: `${index}`,
      role: 'user',
      content: `Message ${index}\n\nand more`,
    }))
    openPageBridge({
      nativeAgent: {
        homeProjectMessages: () =>
          success({ messages, history: [], currentSessionId: null, compactSessionId: null }),
      },
    })
    const place = { style: 'display: flex; block-size: 400px' }
    showComponent({ setup: () => () => h('div', place, h(ChatView, { projectId: 'past' })) })
    const scroller = () => document.querySelector('.scroller') as Element
    // Reads which message is at the top by looking at a point 40 pixels below the upper edge and
    // 40 from the right one. The first element there whose text begins with "Message" wins; an
    // empty string means that there was none.
    const topMessage = (): string => {
      const { left, top, width } = scroller().getBoundingClientRect()
      const shown = document
        .elementsFromPoint(left + width - 40, top + 40)
        .map(({ textContent }) => textContent)
      return shown.find(text => text.startsWith('Message')) ?? ''
    }
    // The view moves to the end by itself after loading. Scrolling up before that would be undone.
    await expect.poll(() => scroller().scrollTop).toBeGreaterThan(0)
    scroller().scrollTo({ top: 0 })
    // Read at once, before the view can react. Of messages 0 to 199 one numbered in the 180s is on
    // top, so the earlier ones are not drawn yet.
    const before = topMessage()
    // Drawing more messages above moves the position away from 0, although nobody scrolls.
    await expect.poll(() => scroller().scrollTop).toBeGreaterThan(0)
    // The same message must still be on top, so plain scrolling reaches further back in steps and
    // does not jump to the beginning.
    expect([before, topMessage()]).toEqual([expect.stringContaining('Message 18'), before])

    await userEvent.keyboard(keys)
    scroller().scrollTo({ top: 0 })
    // Only the first message can match: "Message 10", for example, does not contain "Message 0".
    await expect.poll(topMessage).toContain('Message 0')
  },
)

test('dictated text is still there after a look at something else', async () => {
  // The microphone request stays open, so the test needs neither a device nor permission. The
  // dictated text comes from the bridge instead.
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockReturnValue(new Promise(() => {}))
  onTestFinished(() => void vi.restoreAllMocks())
  const dictations = recordCalls<[Readonly<{ sessionId: string }>]>()
  const { push } = openPageBridge({
    nativeAgent: {
      homeProjectMessages: () =>
        success({ messages: [], history: [], currentSessionId: null, compactSessionId: null }),
    },
    voice: { start: dictations.answer, stop: () => success(true) },
  })
  const isShown = ref(true)
  showComponent({ setup: () => () => isShown.value && h(ChatView, { projectId: 'past' }) })
  await page.getByRole('button', { name: 'Dictate' }).click()
  await expect.poll(() => dictations.calls).toHaveLength(1)
  const { sessionId } = dictations.calls[0]?.[0] ?? { sessionId: '' }
  // A single delta arrives and nothing that ends the dictation, so the text is still provisional
  // when the view closes.
  push('voice', 'onEvent', { sessionId, type: 'transcription_delta', text: 'Find the invoice' })
  await expect.element(page.getByText('Find the invoice')).toBeVisible()
  isShown.value = false
  // Without this tick, hiding and showing would cancel out in one render and the view would not
  // close at all.
  await nextTick()
  isShown.value = true
  // What was only shown as dictation before has to be ordinary text in the box of the new view.
  await expect.element(page.getByRole('textbox')).toHaveValue('Find the invoice')
})
