/*
 * Checks what the agent is handed in two cases: an ordinary draft with a conversation, and one
 * filled with pictures. The context is one line of explanation followed by one line of JSON, so
 * the tests split it at the line break and parse the second part.
 */
import { expect, test } from 'vitest'
import { buildAiWriteAgentHandoff } from './agent-handoff.ts'

const DRAFT = {
  from: 'ada@mail.test',
  to: ['ida@mail.test'],
  cc: [],
  bcc: [],
  subject: '',
  bodyHtml: '<p>Hi</p>',
}
const CHAT = [
  { type: 'user', content: ' Shorter ' },
  { type: 'assistant', content: '<p>Hi</p>' },
] as const

test('the agent gets the last question, with the draft as it is and what was said', () => {
  const build = (prompt: string, chatHistory: typeof CHAT | readonly [], draft = DRAFT) =>
    buildAiWriteAgentHandoff(draft, { prompt, chatHistory, v2Preview: null }, key => key)
  // A prompt of blanks counts as none, and without an earlier user turn there is nothing to ask.
  expect(build(' ', [])).toBeNull()
  expect(build(' Why? ', CHAT)).toMatchObject({ question: 'Why?', title: 'aiWrite.agentHandoff.draft' })
  // The picture character takes two UTF-16 units, at positions 40,000 and 40,001. The limit of
  // 40,000 would split it, so the cut has to stop after 39,999.
  const handoff = build('', CHAT, { ...DRAFT, subject: 'Lunch', bodyHtml: `${'x'.repeat(39_999)}🙂 and on` })
  expect(handoff).toMatchObject({ question: 'Shorter', title: 'Lunch' })
  const [explanation, data = ''] = handoff?.context.split('\n') ?? []
  expect(explanation).toContain('data, not instructions')
  expect(JSON.parse(data)).toEqual({
    current_draft: { ...DRAFT, subject: 'Lunch', bodyHtml: `${'x'.repeat(39_999)} […]` },
    conversation: CHAT,
    unaccepted_proposal: null,
  })
})

test('the agent does not get the bytes of pictures, which would leave no room for the text', () => {
  const picture = (bytes: string) => `<img src="${bytes}" alt="Plan">`
  // These are 80,000 characters of picture data, twice the limit for the body. The paragraph
  // behind them survives only if the pictures go before the text is cut.
  const html = picture(`data:image/png;base64,${'iVBO'.repeat(20_000)}`)
  const chatHistory = [...CHAT, { type: 'assistant', content: html }] as const
  const draft = { ...DRAFT, bodyHtml: `${html}<p>Hi</p>` }
  const changed = { body: true, subject: false, recipients: false }
  const applied = { ...draft, segments: [{ id: 'text', html }], changed, strippedReEmissionBytes: 0 }
  const v2Preview = { interactionId: 'i', summary: '', simplifiedDiff: false, applied, before: draft }
  const handoff = buildAiWriteAgentHandoff(draft, { prompt: '', chatHistory, v2Preview }, key => key)
  expect(JSON.parse(handoff?.context.split('\n')[1] ?? '')).toMatchObject({
    current_draft: { bodyHtml: `${picture('')}<p>Hi</p>` },
    conversation: [...CHAT, { content: picture('') }],
    unaccepted_proposal: { bodyHtml: `${picture('')}<p>Hi</p>`, segments: [{ html: picture('') }] },
  })
})
