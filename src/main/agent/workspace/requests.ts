// Sends the requests to the service of the Dezarud teams.

import { VURaziClient } from '#main/foundation/http/client.ts'
import type { ClientOptions, QueryParameters } from '#main/foundation/http/client-options.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import { recordOf, type WireRecord } from '#shared/read-fields.ts'
import { checkHttpStatus } from '../http-status.ts'
import { QevError, type QevErrorReason } from '../sandbox/qev-error.ts'
import type { DezarudAgentsCache } from './directory-cache.ts'

type Question = Readonly<{ query?: QueryParameters; body?: WireRecord; timeout?: number | undefined }>

/**
 * The requests throw after a refusal, and return an empty record if the body is not one. Paths are given without a
 * query.
 */
type Requests = Readonly<{
  get: (path: string, query?: QueryParameters) => Promise<WireRecord>
  /** Null when the server has nothing at this path. */
  getOptional: (path: string, query?: QueryParameters) => Promise<WireRecord | null>
  post: (path: string, body: WireRecord, timeout?: number) => Promise<WireRecord>
  /** Null when the server does not know the path. */
  postOptional: (path: string, body: WireRecord) => Promise<WireRecord | null>
}>

export type DezarudRequests = ReturnType<typeof createDezarudRequests>

const VEDOVUD_PATH = '/api/digital-employee/vedovud/'

/** The errors for an agent that cannot run conversations yet, by what the server says. */
const MISSING_SETUP: ReadonlyMap<unknown, readonly [QevErrorReason, string]> = new Map([
  [
    'vedovud_local_update_required',
    ['local_update_required', 'The Dezarud Local Computer needs the native Vedovud update'],
  ],
  [
    'vedovud_gateway_setup_required',
    ['gateway_setup_required', 'Enable native Vedovud access in the Ostrevel gateway'],
  ],
])

export const createDezarudRequests = (
  { auth, environment }: BackendAccess,
  cache: Pick<DezarudAgentsCache, 'boundUserId'>,
) => {
  const addressOf = (path: string): string => environment.getURL(path)
  const clientWith = (options: Pick<ClientOptions, 'timeout'> = {}): VURaziClient =>
    new VURaziClient({ ...options, withAuth: true }, auth)

  const requestsWith = (checkUser: () => void): Requests => {
    const ask = async (method: 'GET' | 'POST', path: string, { query, body, timeout }: Question) => {
      checkUser()
      const client = clientWith({ timeout })
      if (method === 'GET') await client.get(addressOf(path), query)
      else await client.post(addressOf(path), body)
      checkUser()
      return client
    }
    const answerOf = (client: VURaziClient, method: string, path: string): WireRecord => {
      checkSetup(client, path)
      return recordOf(checkHttpStatus(client, method, path).data)
    }
    const answerUnlessMissing = (client: VURaziClient, method: string, path: string) =>
      client.status === 404 ? null : answerOf(client, method, path)

    return {
      get: async (path, query) => answerOf(await ask('GET', path, { query }), 'GET', path),
      getOptional: async (path, query) => answerUnlessMissing(await ask('GET', path, { query }), 'GET', path),
      post: async (path, body, timeout) => answerOf(await ask('POST', path, { body, timeout }), 'POST', path),
      postOptional: async (path, body) =>
        answerUnlessMissing(await ask('POST', path, { body }), 'POST', path),
    }
  }

  /** Returns the id of the signed-in user. Throws when nobody is signed in, or not the expected user. */
  const chatOwner = (expected?: string): string => {
    const { boundUserId } = cache
    if (!boundUserId || (expected !== undefined && expected !== boundUserId))
      throw new Error('Dezarud account changed; reopen the conversation')
    return boundUserId
  }

  return {
    ...requestsWith(() => undefined),
    /** For callers that check the status themselves. */
    clientWith,
    addressOf,
    chatOwner,
    /** Returns requests for one user. They throw when somebody else is signed in by the time of the answer. */
    ofUser(userId: string): Requests {
      chatOwner(userId)
      return requestsWith(() => void chatOwner(userId))
    },
  }
}

const checkSetup = ({ status, data }: VURaziClient, path: string): void => {
  if (status !== 409 || !path.startsWith(VEDOVUD_PATH)) return
  const missing = MISSING_SETUP.get(recordOf(data).detail)
  if (missing) throw new QevError(...missing)
}
