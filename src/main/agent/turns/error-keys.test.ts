/*
 * Checks how failures become the message key that the user sees. The table sends one error per row
 * through describeForUser, which picks a path by the class of the error and then by its reason,
 * status or server text. The second test covers errorKeyOfCode, which handles the codes that
 * arrive in frames.
 */
import { expect, test } from 'vitest'
import { VURaziError, type VURaziErrorCode } from '#main/foundation/http/errors.ts'
import { AgentServerError } from '../api-envelope.ts'
import { QevError } from '../sandbox/qev-error.ts'
import { describeForUser, errorKeyOfCode } from './error-keys.ts'

/**
 * Without a status the error carries undefined, which is how the row that expects requestFailed
 * reaches the default of 0.
 */
const http = (errorCode: VURaziErrorCode, status?: number) =>
  new VURaziError(errorCode, 'failed', { code: 'X', status })

test.each<[Error, string, object?]>([
  [new AgentServerError(-5, 'not logged in'), 'auth'],
  [new AgentServerError(-7, 'Buy more.'), 'serverReason', { message: 'Buy more.' }],
  [new AgentServerError(-7), 'quotaExceeded'],
  [new AgentServerError(1), 'requestFailed'],
  [new AgentServerError(1, 'rate_limited'), 'rateLimited'],
  [new AgentServerError(-7, 'QUOTA_EXCEEDED'), 'quotaExceeded'],
  [new AgentServerError(1, '请求过于频繁'), 'serverReason', { message: '请求过于频繁' }],
  [new QevError('tls', 'bad certificate'), 'tls', { host: 'agent.example' }],
  [new QevError('closed', 'close'), 'generic'],
  [http('NetworkOffline'), 'offline'],
  [http('HttpStatusError', 403), 'auth'],
  [http('HttpStatusError', 429), 'rateLimited'],
  [http('HttpStatusError', 500), 'server'],
  [http('HttpStatusError'), 'requestFailed'],
  [new TypeError('x is not a function'), 'generic'],
])('the user reads why it failed: %s', (error, name, errorParams) => {
  // A row without a third value expects a result that has no errorParams.
  const shown = { errorKey: `agent.chat.error.${name}`, ...(errorParams && { errorParams }) }
  expect(describeForUser(error, 'agent.example')).toEqual(shown)
})

test('an unknown code of the agent counts as a general failure', () => {
  // The word constructor exists on every plain object, so a lookup that did not check for own keys
  // would find a function here.
  const codes = ['vedovud_agent_offline', 'constructor', undefined]
  expect(codes.map(errorKeyOfCode)).toEqual([
    'agent.chat.error.selectedAgentOffline',
    'agent.chat.error.agent',
    'agent.chat.error.agent',
  ])
})
