import { once } from 'node:events'
import { expect, test, vi } from 'vitest'
import { startLocalBackend } from '#local-backend/server.ts'
import { sessions } from '#local-backend/sessions.ts'
import { AiDraftWriteService } from '#main/ai/writing/draft-write.ts'
import type { AiDraftWriteEvent, AiWriteRequest } from '#shared/types/ai-write.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { type ModelConduct, sayPiece, startModelEndpoint } from '#tests/support/model-endpoint.ts'
import { waitFor } from '#tests/support/wait-for.ts'

const open = async (user: 'sample' | 'own', conduct?: ModelConduct) => {
  const model = conduct && (await startModelEndpoint(conduct))
  const backend = await startLocalBackend({ port: 0, model, sample: { messagesPerMailbox: 0 } })
  afterUse(backend.close)
  const sessionId = backend.users[user]?.of(sessions).open() ?? ''
  const events: AiDraftWriteEvent[] = []
  const service = new AiDraftWriteService(event => void events.push(event), {
    auth: { getSessionId: () => sessionId },
    environment: { getURL: path => backend.origins.default + path },
  })
  const start = (user_prompt: string, more: Partial<AiWriteRequest> = {}) => {
    events.length = 0
    const body: AiWriteRequest = {
      user_prompt,
      user_selection_text: '',
      mode: 'reply',
      language: 'en-US',
      chat_history: [],
      supports_tool_status: true,
      ...more,
    }
    service.start({ reqId: 'r', body })
  }
  return {
    events,
    start,
    cancel: () => service.cancel('r'),
    /** Waits for the end, and returns the whole text and how it ended. */
    async write(user_prompt: string, more?: Partial<AiWriteRequest>) {
      start(user_prompt, more)
      await waitFor('the end', () => events.some(({ type }) => type === 'done' || type === 'error'))
      const text = events.map(event => (event.type === 'chunk' ? event.data : '')).join('')
      const last = events.at(-1)
      return [text, last?.type === 'error' ? last.message : last?.type]
    },
    async suggest() {
      const email = { id: '', subject: 'Lunch', from: '', to: '', cc: '', html_body: '', snippet: '' }
      const { suggestions } = await service.fetchReplySuggestions({
        email: { ...email, text_body: 'Are you free?', platform: 'gmail' },
        metadata: { thread_id: null, message_id: null, mode: 'reply', language: 'en-US' },
      })
      return suggestions
    },
  }
}

const MARK = 'Scripted sample, no model: '

test('the words of a prompt choose the sample user’s text, and every text says that no model wrote it', async () => {
  const { write, suggest } = await open('sample')
  const people = { to: ['ada@x.example'], cc: ['Ben <b@x.example>'], bcc: [] }
  const cases: [prompt: string, more: Partial<AiWriteRequest>, answer: string | RegExp][] = [
    ['Decline politely', {}, /^<p>Scripted sample, no model: Hello,<\/p><p>.*Unfortunately/],
    [
      'Make it shorter',
      { user_selection_text: `<p>${MARK}One &amp; two. Three.</p><p>Four.</p>` },
      `<p>${MARK}One &amp; two.</p>`,
    ],
    [
      'Look up when I am free',
      {},
      /^<!--AI_WRITE_TOOL_STATUS {"phase":"running","tools":\[.+?\]}-->\n.*<p>Scripted sample, no model: /s,
    ],
    ['Ask me what you need', {}, `<clarify>${MARK}Which day suits you best?</clarify>`],
    ['Make “Lunch” the subject', {}, `<subject>${MARK}Lunch</subject><!-- SUBJECT_UPDATED -->`],
    [
      'A copy to eve@x.example, please',
      people,
      '<to>ada@x.example</to><cc>Ben &lt;b@x.example&gt;, eve@x.example</cc><bcc></bcc><!-- RECIPIENTS_UPDATED -->',
    ],
  ]
  for (const [prompt, more, answer] of cases) {
    const text = typeof answer === 'string' ? answer : expect.stringMatching(answer)
    expect(await write(prompt, more), prompt).toEqual([text, 'done'])
  }
  const suggestions = await suggest()
  expect(suggestions).toHaveLength(3)
  expect(suggestions.filter(text => !text.startsWith(MARK))).toEqual([])
})

test('without a model nobody writes or suggests anything for the user’s own mail', async () => {
  const { write, suggest } = await open('own')
  expect(await write('Decline')).toEqual(['', 'HTTP 403 Forbidden'])
  expect(await suggest()).toEqual([])
})

test('a model’s text arrives piece by piece, unchanged except for its code fence', async () => {
  const { promise: closed, resolve: noteClosed } = Promise.withResolvers<void>()
  const { events, start, write, suggest, cancel } = await open('own', async (response, { messages }) => {
    const [, { content = '' } = {}] = messages
    if (content.includes('Are you free?')) sayPiece(response, 'Sure: {"suggestions": ["Ja, gern"]}')
    else for (const piece of ['``', '`html\n<p>Grü', 'ße <b>`x`</b></p>', '\n``']) sayPiece(response, piece)
    if (!content.includes('for ever')) {
      sayPiece(response, '`')
      response.end('data: [DONE]\n\n')
      return
    }
    await once(response, 'close')
    noteClosed()
  })
  expect(await write('Greet them')).toEqual(['<p>Grüße <b>`x`</b></p>', 'done'])
  expect(await suggest()).toEqual(['Ja, gern'])

  start('Write for ever')
  await waitFor('the first piece', () => events.length > 0)
  cancel()
  await closed
  expect(events.filter(({ type }) => type !== 'chunk')).toEqual([])
})

test.each<[name: string, conduct: ModelConduct, text: string, reason: string, complaint: string]>([
  [
    'refuses the key',
    response => response.writeHead(401).end(),
    '',
    'HTTP 502 Bad Gateway',
    'The model has answered with status 401',
  ],
  [
    'stops in the middle',
    response => {
      sayPiece(response, '<p>Half a')
      response.end()
    },
    '<p>Half a',
    'terminated',
    'The answer of the model breaks off',
  ],
])(
  'a model that %s causes an error, and never counts as complete',
  async (_, conduct, text, reason, complaint) => {
    const complaints = vi.spyOn(console, 'error').mockImplementation(() => undefined)
    afterUse(() => complaints.mockRestore())
    const { write } = await open('own', conduct)
    expect(await write('Greet them')).toEqual([text, reason])
    expect(complaints.mock.calls).toEqual([[`[Local backend] Writing failed: ${complaint}`]])
  },
)
