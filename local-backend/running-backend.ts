// Tells the launcher of the installed application whether a local backend runs already. The application will
// send it the user's session, so it must be ours and belong to the same system user.

import { Agent, get } from 'node:http'
import { json } from 'node:stream/consumers'
import { isSameSystemUser } from './http/socket-owner.ts'

const TIMEOUT_MS = 3000

/** Whether a local backend of this system user holds the port and the next one. */
export const isOwnBackendRunning = async (port: number): Promise<boolean> =>
  (await Promise.all([port, port + 1].map(isOwnBackend))).every(Boolean)

const isOwnBackend = async (port: number): Promise<boolean> => {
  const { promise, resolve, reject } = Promise.withResolvers<boolean>()
  const signal = AbortSignal.timeout(TIMEOUT_MS)
  // A connection belongs to its program from the moment it is accepted until it is closed, so it stays open meanwhile.
  const agent = new Agent({ keepAlive: true })
  get({ host: '127.0.0.1', port, path: '/api/user', agent, signal }, response => {
    const isOwn = isSameSystemUser(response.socket)
    json(response).then(answer => resolve(isOwn && isSignedOutAnswer(answer)), reject)
  }).once('error', reject)
  return promise.catch(() => false).finally(() => agent.destroy())
}

/** Recognises the answer that a local backend gives to a request without a session. */
const isSignedOutAnswer = (answer: unknown): boolean =>
  typeof answer === 'object' &&
  answer !== null &&
  'data' in answer &&
  JSON.stringify(answer.data) === '{"is_login":false}'
