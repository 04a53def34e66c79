import type { IncomingMessage } from 'node:http'
import { expect, test, vi } from 'vitest'
import { MailTranslationService } from '#main/ai/mail-translation.ts'
import type { MailTranslateEvent } from '#shared/types/mail-translate.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { runBackendProcess } from '#tests/support/app/backend-process.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import {
  type ChatRequest,
  MODEL_KEY,
  type ModelConduct,
  sayPiece,
  startModelEndpoint,
} from '#tests/support/model-endpoint.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { startLocalBackend } from '../server.ts'
import { sessions } from '../sessions.ts'
import { readChosenModel } from './chosen-model.ts'

/** Opens the translation of "Your own mail", with a local endpoint as the model. */
const openTranslation = async (conduct: ModelConduct, silenceMs?: number) => {
  const model = await startModelEndpoint(conduct, silenceMs)
  const backend = await startLocalBackend({ port: 0, model })
  afterUse(backend.close)
  const sessionId = backend.users.own?.of(sessions).open() ?? ''
  const events: MailTranslateEvent[] = []
  const service = new MailTranslationService(event => void events.push(event), {
    auth: { getSessionId: () => sessionId },
    environment: { getURL: path => backend.origins.default + path },
  })
  const start = (texts: readonly string[]) =>
    service.start({
      reqId: 'run',
      nodes: texts.map((text, index) => ({ node_id: `n-${index}`, text })),
      targetLanguage: 'German',
      emailContext: 'Hello Anna',
      emailId: '',
      accountId: '',
    })
  const translate = async (texts: readonly string[]) => {
    start(texts)
    await waitFor('the run to end', () => events.some(({ type }) => type === 'done' || type === 'error'))
    return events.filter(({ type }) => type !== 'progress')
  }
  return { service, start, translate }
}

test('the chosen model translates "Your own mail", and texts that it leaves out count as failed', async () => {
  let asked: ChatRequest | undefined
  let head: IncomingMessage | undefined
  const { translate } = await openTranslation((response, body, request) => {
    asked = body
    head = request
    for (const piece of ['```json\n{"t0": "Hal', 'lo", "t2": "Tschüss"}\n```']) sayPiece(response, piece)
    response.end('data: [DONE]\n\n')
  })
  const node = { reqId: 'run', type: 'node', status: 'success' }
  expect(await translate(['Hello ', 'you', '\nBye'])).toEqual([
    { ...node, nodeId: 'n-0', translatedText: 'Hallo ' },
    { ...node, nodeId: 'n-1', translatedText: '', status: 'error', error: 'No translation came' },
    { ...node, nodeId: 'n-2', translatedText: '\nTschüss' },
    { reqId: 'run', type: 'done', failedCount: 1 },
  ])
  expect([head?.url, head?.headers.authorization, asked?.model]).toEqual([
    '/v1/chat/completions',
    `Bearer ${MODEL_KEY}`,
    'small',
  ])
  expect(asked?.messages.map(({ content }) => content)).toEqual([
    expect.stringContaining('German'),
    expect.stringContaining('{"t0":"Hello","t1":"you","t2":"Bye"}'),
  ])
})

/** Texts so long that each goes to the model in a request of its own. */
const LONG_TEXTS = Array.from({ length: 6 }, () => 'Hello '.repeat(300))

test('a useless answer loses only its own texts, and after three in a row the model is not asked again', async () => {
  const complaints = vi.spyOn(console, 'error').mockImplementation(() => undefined)
  afterUse(() => complaints.mockRestore())
  const answers = ['Hallo', '{"t0": "eins"}', 'Hallo', 'Hallo', 'Hallo', '{"t0": "zwei"}']
  const { translate } = await openTranslation(response => {
    sayPiece(response, answers.shift() ?? '')
    response.end('data: [DONE]\n\n')
  })
  const events = await translate(LONG_TEXTS)
  const texts = events.map(event => (event.type === 'node' ? event.translatedText.trim() : event.type))
  expect(texts).toEqual(['', 'eins', '', '', '', '', 'done'])
  expect(answers).toEqual(['{"t0": "zwei"}'])
})

test('a model that refuses is not asked again', async () => {
  const complaints = vi.spyOn(console, 'error').mockImplementation(() => undefined)
  afterUse(() => complaints.mockRestore())
  const refuse = vi.fn<ModelConduct>(response => response.writeHead(401).end())
  const { translate } = await openTranslation(refuse)
  await translate(LONG_TEXTS)
  expect(refuse).toHaveBeenCalledOnce()
})

test('cancelling ends the request to the model', async () => {
  const { promise: closed, resolve } = Promise.withResolvers<void>()
  const { promise: asked, resolve: hear } = Promise.withResolvers<void>()
  const { service, start } = await openTranslation(response => {
    response.once('close', resolve)
    hear()
  })
  start(['Hello'])
  await asked
  service.cancel('run')
  await closed
})

test.each<[name: string, conduct: ModelConduct, reason: string]>([
  [
    'refuses the key',
    response => response.writeHead(401).end(MODEL_KEY),
    'The model has answered with status 401',
  ],
  [
    'leads elsewhere',
    response => response.writeHead(307, { location: 'http://127.0.0.1:1/' }).end(),
    'unexpected redirect',
  ],
  [
    'stops in the middle',
    response => {
      sayPiece(response, '{"t0": "Hallo"}')
      response.end()
    },
    'The answer of the model breaks off',
  ],
  [
    'reaches its limit',
    response => {
      sayPiece(response, '{"t0": "Hallo"}')
      response.end('data: {"choices":[{"delta":{},"finish_reason":"length"}]}\n\ndata: [DONE]\n\n')
    },
    'The model has cut its answer off: length',
  ],
  [
    'loses the connection',
    response => {
      sayPiece(response, '{"t0": "Hallo"}')
      setImmediate(() => response.destroy())
    },
    'other side closed',
  ],
  ['falls silent', response => sayPiece(response, '{"t0": "Hal'), 'The model has fallen silent'],
  [
    'sends broken pieces',
    response => response.write('data: Hallo Anna\n\n'),
    'The model sends pieces that are no JSON',
  ],
  [
    'answers something else',
    response => {
      sayPiece(response, 'Hallo')
      response.end('data: [DONE]\n\n')
    },
    'The model has not answered with the JSON that it was asked for',
  ],
])('a model that %s fails the translation, and its key is in no log', async (name, conduct, reason) => {
  const readLog = captureLog()
  const complaints = vi.spyOn(console, 'error').mockImplementation(() => undefined)
  afterUse(() => complaints.mockRestore())
  const { translate } = await openTranslation(conduct, name === 'falls silent' ? 300 : undefined)
  const error = { nodeId: 'n-0', translatedText: '', status: 'error', error: reason }
  expect(await translate(['Hello'])).toEqual([
    { reqId: 'run', type: 'node', ...error },
    { reqId: 'run', type: 'error', message: 'Translation failed for all nodes failed:1' },
  ])
  expect(complaints.mock.calls).toEqual([[`[Local backend] Translation failed: ${reason}`]])
  expect(await readLog()).not.toContain(MODEL_KEY)
})

test('only an https address or one on this computer can be the model’s', async () => {
  const hostOf = (url: string) => readChosenModel({ VEDOVUD_MODEL_URL: url, VEDOVUD_MODEL_NAME: 'm' })?.host
  const allowed = ['https://models.example/v1', 'http://localhost:8080', 'http://[::1]:8080/v1']
  expect(allowed.map(hostOf)).toEqual(['models.example', 'localhost:8080', '[::1]:8080'])
  const refused = ['http://models.example', 'http://127.0.0.1.example', 'ftp://localhost', 'models', '']
  for (const url of [...refused, 'https://user:key@models.example', 'https://models.example?key=k'])
    expect(() => hostOf(url), url).toThrow('VEDOVUD_MODEL_')
  const variables = { VEDOVUD_MODEL_URL: 'http://models.example', VEDOVUD_MODEL_NAME: 'm' }
  await expect(runBackendProcess(temporaryFolder(), 0, variables)).rejects.toThrow(
    'Ended with code 1: VEDOVUD_MODEL_URL has to begin with https',
  )
})
