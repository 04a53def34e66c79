import { expect, test } from 'vitest'
import { startLocalBackend } from '#local-backend/server.ts'
import { sessions } from '#local-backend/sessions.ts'
import { AiDraftWriteService } from '#main/ai/writing/draft-write.ts'
import type { AiDraftWriteEvent, AiWriteProposalRequest, EditorSegment } from '#shared/types/ai-write.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { startModelEndpoint } from '#tests/support/model-endpoint.ts'
import { waitFor } from '#tests/support/wait-for.ts'

const MARK = 'Scripted sample, no model: '

const segment = (id: string, kind: EditorSegment['kind'], html: string): EditorSegment => ({
  ...{ id, kind, html },
  provenance: 'unknown',
})
const DRAFT = [
  segment('text', 'paragraph', '<p class="x">Hi <b>Ben</b>. I can’t come.</p>'),
  segment('signature', 'signature', '<div>Ada</div>'),
  segment('quote', 'quoted', '<blockquote>Hi</blockquote>'),
  segment('text-below', 'paragraph', '<p>Thanks</p>'),
]

/** Opens the service. The returned function sends a prompt and gives the proposed operation without its id. */
const open = async (user: 'sample' | 'own', hasModel = false) => {
  const model = hasModel ? await startModelEndpoint(response => void response.destroy()) : undefined
  const backend = await startLocalBackend({ port: 0, model, sample: { messagesPerMailbox: 0 } })
  afterUse(backend.close)
  const sessionId = backend.users[user]?.of(sessions).open() ?? ''
  const events: AiDraftWriteEvent[] = []
  const service = new AiDraftWriteService(event => void events.push(event), {
    auth: { getSessionId: () => sessionId },
    environment: { getURL: path => backend.origins.default + path },
  })
  return async (user_prompt: string, more: Partial<AiWriteProposalRequest> = {}) => {
    events.length = 0
    const body: AiWriteProposalRequest = {
      ...{ user_prompt, user_selection_text: '', mode: 'reply', language: 'en-US', chat_history: [] },
      supports_tool_status: true,
      client_capabilities: {
        operations: ['replace_body'],
        ...{ supports_agent_handoff: false, supports_suggested_actions: true },
      },
      ...{ editor_revision: 'rev1:1', editor_segments: DRAFT, editor_selections: [], editor_anchors: [] },
      attachment_sources: [],
      ...more,
    }
    service.start({ reqId: 'r', body, variant: 'v2' })
    await waitFor('the end', () => events.some(({ type }) => type === 'done'))
    return events.map(({ reqId: _, ...event }) => event)
  }
}

test('the words of a prompt choose what is changed, and every text says that no model wrote it', async () => {
  const propose = await open('sample')
  const selected = (text: string) => ({ editor_selections: [{ id: 's', segment_id: 'text', text }] })
  const caret = {
    editor_anchors: [{ id: 'c', segment_id: 'text', offset: 5 }],
    text_before_cursor: 'Hi',
  }
  const cases: [prompt: string, more: Partial<AiWriteProposalRequest>, operation: object][] = [
    [
      'Make it more formal',
      caret,
      {
        ...{ type: 'replace_body', target_id: 'body', preview_mode: 'word' },
        html: `<p class="x">${MARK}Dear <b>Ben</b>. I cannot come.</p><p>Thank you</p>`,
      },
    ],
    ['Shorter paragraphs', {}, { html: `<p>${MARK}Hi Ben.</p><p>Thanks</p>`, preview_mode: 'paragraph' }],
    ['Decline', { editor_segments: [] }, { html: expect.stringMatching(`^<p>${MARK}Hello,.*Unfortunately`) }],
    [
      'Decline',
      { editor_segments: [segment('text', 'paragraph', '<div><img src="cid:a"></div>')] },
      { html: expect.stringMatching('Unfortunately.*<img src="cid:a">$') },
    ],
    ['A formal signature', {}, { target_id: 'signature', html: `<div>${MARK}Ada</div>` }],
    ['Formal', selected('I can’t'), { type: 'replace_selection', target_id: 's', html: `${MARK}I cannot` }],
    ['Formal', selected('Hi</p><p>Thanks'), { html: `${MARK}Dear<br>Thank you` }],
    [
      'Add a sentence',
      caret,
      { type: 'insert_at_anchor', target_id: 'c', html: expect.stringContaining(MARK) },
    ],
    ['Make “Lunch” the subject', {}, { type: 'set_subject', subject: `${MARK}Lunch` }],
    [
      'A copy to eve@x.example',
      { to: ['Ada <ada@x.example>'], cc: [], bcc: [] },
      { type: 'set_recipients', to: ['ada@x.example'], cc: ['eve@x.example'], bcc: [] },
    ],
    ['Ask me back', {}, { type: 'ask_clarification', question: expect.stringContaining(MARK) }],
    ['Is this good?', {}, { type: 'no_change', message: expect.stringContaining(MARK) }],
  ]
  for (const [prompt, more, operation] of cases) {
    const events = await propose(prompt, more)
    const mutation = { base_revision: 'rev1:1', operations: [operation] }
    expect(events.slice(-2), prompt).toMatchObject([{ type: 'v2-mutation', mutation }, { type: 'done' }])
  }
})

test('a proposal can be watched while it is written', async () => {
  const propose = await open('sample')
  const events = await propose('Look up a day')
  const shown = events.map(event => (event.type === 'v2-status' ? event.stage : event.type))
  expect([...new Set(shown)]).toEqual([
    ...['reading', 'retrieving', 'writing', 'v2-preview', 'checking', 'v2-mutation', 'done'],
  ])
})

test.for([
  ['the user’s own mail without a model', 'own', false, 'HTTP 403 Forbidden'],
  ['the user’s own mail with a model', 'own', true, 'model_writes_text_only'],
  ['sample mail with a model', 'sample', true, 'model_writes_text_only'],
] as const)('nothing is proposed for %s', async ([, user, hasModel, message]) => {
  const propose = await open(user, hasModel)
  expect(await propose('Decline')).toEqual([{ type: 'v2-error', message, fallback: 'v1' }, { type: 'done' }])
})

test('a prompt builds on a proposal that the user has not accepted yet', async () => {
  const propose = await open('sample')
  const after = async (user_prompt: string, status: string, ...operations: object[]) => {
    const metadata = { status, proposal: { operations } }
    const events = await propose(user_prompt, {
      editor_anchors: [{ id: 'caret', segment_id: 'text', offset: 5 }],
      chat_history: [
        { role: 'assistant', content: '', metadata },
        { role: 'assistant', content: 'Who?', metadata: { status: 'answered' } },
      ],
    })
    const last = events.findLast(({ type }) => type === 'v2-mutation')
    return last?.type === 'v2-mutation' ? last.mutation.operations : []
  }
  const copy = { type: 'set_recipients', to: [], cc: ['ida@mail.test'], bcc: [] }
  const text = { type: 'replace_body', target_id: 'body', html: '<p>Whole. New.</p>' }
  expect(await after('Shorter', 'previewed', copy, text)).toEqual([
    copy,
    { ...text, preview_mode: 'word', html: `<p>${MARK}Whole.</p>` },
  ])
  expect(await after('Copy ben@mail.test', 'previewed', copy, text)).toEqual([
    text,
    { ...copy, cc: ['ida@mail.test', 'ben@mail.test'] },
  ])
  const words = { type: 'insert_at_anchor', target_id: 'caret', html: 'New words' }
  const gone = { ...words, type: 'replace_selection', target_id: 'selection' }
  const subject = { type: 'set_subject', subject: `${MARK}Lunch` }
  expect(await after('Make “Lunch” the subject', 'previewed', words, gone)).toEqual([words, subject])
  expect(await after('Ask me', 'previewed', copy)).toMatchObject([{ type: 'ask_clarification' }])
  expect(await after('Shorter', 'discarded', copy)).toHaveLength(1)
})
