/*
 * Runs the home's prompt against a small imitation of the text field and checks what would be
 * sent. Text, skill and subject go into the box, `submit` passes them to `prompt.send`, and the
 * finished payload lands in `sent`. Homes opened in the same test share the Pinia stores, which is
 * how one home leaves its subject to the next through `storeContext` and `restoreContext`. Seeding
 * waits for a tick, so a test has to await it before it reads the box.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, test } from 'vitest'
import { shallowRef } from 'vue'
import { stripAgentPromptMetadata } from '#shared/agent/prompt-metadata.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import { ATTACHED_EMAIL as EMAIL, ATTACHED_EVENT as EVENT } from '#tests/support/example-attachments.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import type { AgentPromptComposer, AgentSubmitPayload } from '../chat/prompt/composer-state.ts'
import { type HomeSubmitPayload, useHomePrompt } from './home-prompt.ts'

const EMPTY: AgentSubmitPayload = {
  text: '',
  images: [],
  files: [],
  skill: null,
  attachContext: null,
  dezarudDestination: null,
}
const SKILL = { slug: 'brief', displayName: 'Brief me', bodyMd: 'Be brief.' }
const EXAMPLE = {
  meta: { subject: 'Railing', messageId: 'm1', threadId: 't1', accountEmail: 'me@x.example' },
  brief: { intro: 'Two versions.', sections: [], agentCanDo: [] },
} as unknown as AgentTodo
/**
 * The ids from the `meta` of the example, in the form in which they are added to the text.
 */
const ANCHORS = '[anchors: message_id=m1 thread_id=t1 account_email=me@x.example]'

/** Opens a home whose composer stores what it is given. */
const openHome = ({ isForTeam = false } = {}) => {
  const sent: HomeSubmitPayload[] = []
  let held = EMPTY
  const box = {
    setText: text => Object.assign(held, { text }),
    setSkill: skill => Object.assign(held, { skill }),
    setAttachContext: attachContext => Object.assign(held, { attachContext }),
    readAttachContext: () => held.attachContext,
    readSkill: () => held.skill,
    focus() {},
    readUnsent: () => held,
    setUploadsAside: () => () => {},
    // Puts the returned text before whatever the box holds, with a blank line between them only if
    // both exist.
    takeBack: ({ text }) => box.setText([text, held.text].filter(Boolean).join('\n\n')),
    // Replaces the object instead of changing it, so a draft that was read earlier keeps its text.
    // The chip of the subject stays, but text and skill go.
    prepareHandoff() {
      held = { ...EMPTY, attachContext: held.attachContext }
    },
    submit() {
      const payload = { ...held, text: held.text.trim() }
      // The box is empty before the prompt is sent, so `send` has to take the chip from the
      // payload and not from the box.
      held = { ...EMPTY }
      prompt.send(payload)
    },
  } satisfies Partial<AgentPromptComposer> as unknown as AgentPromptComposer
  // Replaces `EMPTY` with a copy. Without this, the setters would write into the constant that all
  // homes share.
  box.prepareHandoff()
  const prompt = useHomePrompt({
    composer: shallowRef(box),
    submit: payload => sent.push(payload),
    isForTeam: () => isForTeam,
  })
  return {
    prompt,
    shell: useNativeAgentShellStore(),
    box,
    boxText: () => held.text,
    // Without an argument, the box is sent as it is. An empty string clears its text first.
    send(text?: string): HomeSubmitPayload | undefined {
      if (text !== undefined) box.setText(text)
      box.submit()
      return sent.at(-1)
    },
  }
}

// New stores for each test, so that no stored subject or waiting request reaches the next one.
beforeEach(() => setActivePinia(createPinia()))

test.for([
  ['as it was put into the box', undefined, 'Reply'],
  ['in the words of the user', 'Say no', 'Say no'],
  ['without a word', '', ''],
] as const)('a to-do is sent %s, with what is known of it, and only once', async ([, typed, shown]) => {
  const { prompt, send } = openHome()
  await prompt.seedFromTodo(EXAMPLE, { boxText: 'Reply' })
  const sent = send(typed)
  expect(sent?.text).toBe(`${shown}\n\n${ANCHORS}\n\nAbout this to-do:\nTwo versions.`)
  expect(stripAgentPromptMetadata(`${sent?.text}`)).toBe(shown)
  // Without any text, the bubble falls back to the subject of the mail.
  expect(sent).toMatchObject({
    displayText: shown || 'Railing',
    emailAttachment: { messageId: 'm1' },
    sessionState: { email_attachment: { message_id: 'm1' } },
  })
  // The first prompt has used up the to-do, so the second goes out without ids or notes. `toEqual`
  // treats the undefined `attachContext` as missing.
  expect(send('And now?')).toEqual({ ...EMPTY, text: 'And now?', attachContext: undefined })
})

test("a question about a to-do follows the user's own text, and is replaced by the next one", async () => {
  const { prompt, box, boxText } = openHome()
  box.setText('In German, please')
  await prompt.seedFromTodo(EXAMPLE, { boxText: 'Reply' })
  await prompt.seedFromTodo(EXAMPLE, { boxText: 'Thank them' })
  // The suggestion is stored with the gap before it, as `\n\nReply`, so replacing it leaves no
  // extra blank lines.
  expect(boxText()).toBe('In German, please\n\nThank them')
  await prompt.seedFromTodo(EXAMPLE, { boxText: '', skill: SKILL })
  expect(boxText()).toBe('In German, please')
})

test('a question about a to-do is replaced by the next one even after a conversation, or when another one is sent at once', async () => {
  const { prompt, box } = openHome()
  box.setText('In German, please')
  await prompt.seedFromTodo(EXAMPLE, { boxText: 'Reply' })
  // While this is sent, "Decline" is the suggestion. Afterwards `\n\nReply` has to count as the
  // suggestion again, or the next seed would be added after it.
  await prompt.seedFromTodo(EXAMPLE, { boxText: 'Decline', autoSubmit: true })
  prompt.storeContext()
  const next = openHome()
  next.box.setText('In German, please\n\nReply')
  next.prompt.restoreContext()
  await next.prompt.seedFromTodo(EXAMPLE, { boxText: 'Thank them' })
  expect(next.boxText()).toBe('In German, please\n\nThank them')
})

test("an action for a to-do is sent at once, and the user's own text stays with its subject", async () => {
  const { prompt, box, boxText } = openHome()
  prompt.attachEvent(EVENT)
  box.setText('Half a thought')
  await prompt.seedFromTodo(EXAMPLE, { boxText: 'Reply', autoSubmit: true })
  expect(boxText()).toBe('Half a thought')

  prompt.storeContext()
  const next = openHome()
  // The stored text is now behind an older one. It still matches, because it is at the end and
  // follows a blank line.
  next.box.setText('An older one\n\nHalf a thought')
  next.prompt.restoreContext()
  expect(next.send()?.text).toMatch(/^An older one\n\nHalf a thought\n\nAbout this calendar event:/)
  // The first call has emptied the store, so a second one restores nothing.
  next.prompt.restoreContext()
  expect(next.send('Hello')?.text).toBe('Hello')

  // A new conversation has taken the text.
  prompt.storeContext()
  const last = openHome()
  last.prompt.restoreContext()
  expect(last.send('Hello')?.text).toBe('Hello')
})

test('a selected skill stays with unfinished text, even after a conversation', async () => {
  const { prompt, box, send } = openHome()
  box.setText('Half a thought')
  box.setSkill(SKILL)
  await prompt.seedFromTodo(EXAMPLE, { boxText: 'Reply', autoSubmit: true })
  // Stores a skill without a subject, since the to-do was used up by the prompt that was sent at
  // once.
  prompt.storeContext()
  expect(send()).toMatchObject({ text: 'Half a thought', skill: SKILL })
  const next = openHome()
  next.box.setText('Half a thought')
  next.prompt.restoreContext()
  expect(next.send()).toMatchObject({ text: 'Half a thought', skill: SKILL })
})

test('unfinished text keeps its event after another screen has sent something meanwhile', () => {
  const first = openHome()
  first.prompt.attachEvent(EVENT)
  first.box.setText('Half a thought')
  first.prompt.storeContext()
  const asked = openHome()
  asked.shell.requestAttach({ kind: 'email', email: EMAIL, thread: [] })
  asked.prompt.handleRequests()
  expect(asked.send('Sum it up')).toMatchObject({ emailAttachment: EMAIL })
  // This home has neither subject nor skill left, so it must not overwrite the entry that still
  // has text.
  asked.prompt.storeContext()
  const next = openHome()
  next.box.setText('Half a thought')
  next.prompt.restoreContext()
  expect(next.send()).toMatchObject({ event: EVENT })
})

test('an event without text does not return after another screen has sent something', () => {
  const first = openHome()
  first.prompt.attachEvent(EVENT)
  first.prompt.storeContext()
  const asked = openHome()
  asked.shell.requestAttach({ kind: 'calendar', event: EVENT })
  asked.prompt.handleRequests()
  asked.send('Is it urgent?')
  // The earlier entry has no text, so this call replaces it, and the event is gone.
  asked.prompt.storeContext()
  const next = openHome()
  next.prompt.restoreContext()
  expect(next.send('Hello')?.text).toBe('Hello')
})

test('an e-mail from another screen is sent with the prompt, including its conversation if known', () => {
  const { prompt, shell, send } = openHome()
  shell.requestAttach({ kind: 'email', email: EMAIL, thread: [] })
  prompt.handleRequests()
  expect(shell.pendingAttach).toBeNull()
  expect(send()).toMatchObject({ text: '\n\n[anchors: message_id=m2 platform=gmail]', displayText: 'Lamps' })

  // With messages, the whole conversation goes into the text and the ids come at its end. An empty
  // thread, as above, adds only the ids.
  shell.requestAttach({ kind: 'email', email: EMAIL, thread: [{ body: 'How many?' }] })
  prompt.handleRequests()
  const sent = send('Count')
  expect(sent?.text).toMatch(
    /^Count\n\nAbout this email thread:\n.*How many\?\n.*\[anchors: .*message_id=m2\]$/s,
  )
  expect(sent?.displayText).toBe('Count')
})

test("a team's agent gets only the ids of a conversation that exceeds the length limit", () => {
  // Each body has 7,000 characters. Four of them exceed a team's limit, while three still fit.
  const thread = Array(4).fill({ body: 'How many? '.repeat(700) })
  const textFor = (isForTeam: boolean, messages = thread) => {
    const { prompt, shell, send } = openHome({ isForTeam })
    shell.requestAttach({ kind: 'email', email: EMAIL, thread: messages })
    prompt.handleRequests()
    return send('Count')?.text
  }
  expect(textFor(true)).toBe('Count\n\n[anchors: message_id=m2 platform=gmail]')
  expect(textFor(true, thread.slice(1))).toContain('How many?')
  expect(textFor(false)).toContain('--- Message 4')
})

test("a team's agent gets an event without its description if that exceeds the length limit", () => {
  // The description alone is too long for a team, so the event is sent without it.
  const event = { ...EVENT, description_html: 'a'.repeat(24_000) }
  const textFor = (isForTeam: boolean) => {
    const { prompt, send } = openHome({ isForTeam })
    prompt.attachEvent(event)
    return send('Move it')?.text
  }
  expect(textFor(true)).toMatch(/^Move it\n\nAbout this calendar event:\n- Title: Review\n/)
  expect(textFor(true)).not.toContain('aaa')
  expect(textFor(false)).toContain('aaa')
})

test("an e-mail from another screen replaces a suggested text, but never the user's own", async () => {
  const { prompt, shell, box, boxText } = openHome()
  await prompt.seedFromTodo(EXAMPLE, { boxText: 'Reply' })
  // In the first round the box still ends with the suggestion, which is removed. In the second no
  // suggestion is left, so the text counts as the user's.
  for (const [before, after] of [
    ['Reply', ''],
    ['Half a thought', 'Half a thought'],
  ] as const) {
    box.setText(before)
    shell.requestAttach({ kind: 'email', email: EMAIL, thread: [] })
    prompt.handleRequests()
    expect(boxText()).toBe(after)
  }
})

test('an event is sent with the prompt, and a skill that runs on it provides the label', async () => {
  const { prompt, shell, send, box } = openHome()
  shell.requestAttach({ kind: 'calendar', event: EVENT })
  prompt.handleRequests()
  const sent = send('Move it')
  expect(sent?.text).toMatch(/^Move it\n\nAbout this calendar event:\n- Title: Review\n/)
  expect(sent?.displayText).toBe('Move it')
  // Each prompt uses up its event, so it has to be attached again.
  prompt.attachEvent(EVENT)
  expect(send()).toMatchObject({ displayText: 'Review' })
  prompt.attachEvent(EVENT)
  box.setSkill(SKILL)
  expect(send()).toMatchObject({ displayText: 'Run “Brief me”', skill: SKILL })
})

test('text and subjects that the user has removed or replaced are not sent', async () => {
  const { prompt, shell, box, send } = openHome()
  prompt.attachEvent(EVENT)
  // Stands for the user removing the chip. The event is still prepared, but is not sent without
  // its chip.
  box.setAttachContext(null)
  expect(send('Hello')?.text).toBe('Hello')
  await prompt.seedFromTodo(EXAMPLE, { boxText: 'Reply' })
  // A text from another screen replaces the suggestion and also drops the to-do, so no ids follow
  // it.
  shell.pendingHomeSeed = 'Plan my day'
  prompt.handleRequests()
  expect(send()?.text).toBe('Plan my day')
  box.setSkill(SKILL)
  expect(send()).toMatchObject({ text: '', displayText: 'Run “Brief me”' })
})
