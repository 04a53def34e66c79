/*
 * Sends the backend's mail requests and gives callers the client that carried each one. A verb
 * such as `get` calls `run`, which builds a client, hands the HTTP call to `_send` and returns the
 * client once the call has resolved. Failures leave `_send` as an abort, a `VURaziError` or a
 * `MailApiError`, so callers have three kinds to tell apart. No state is shared between requests
 * except the token provider and the environment.
 */
import { VURaziClient } from '#main/foundation/http/client.ts'
import type {
  CallOptions,
  ClientOptions,
  QueryParameters,
  TokenProvider,
} from '#main/foundation/http/client-options.ts'
import { VURaziError } from '#main/foundation/http/errors.ts'
import type { Payload } from '#main/foundation/http/payload.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import { messageOf } from '#shared/outside-values.ts'
import { MailApiError } from '../mail-api-error.ts'

type RequestOptions = Pick<
  ClientOptions,
  'timeout' | 'maxRetries' | 'retryDelay' | 'retryTimeouts' | 'responseType' | 'headers'
>

/** `auth` replaces the session of the user who is signed in at the moment of sending. */
type VerbOptions = RequestOptions & CallOptions & Readonly<{ auth?: TokenProvider }>

type Verb = (client: VURaziClient, signal: CallOptions) => Promise<void>

const LOGGED_MESSAGE_LENGTH = 120

const log = getLogger('main')

/** Runs one request and logs its failure. Any answer counts as success, whatever its status. */
export const _send = async <Answer>(request: () => Promise<Answer>, action: string): Promise<Answer> => {
  try {
    return await request()
  } catch (error) {
    // An abort passes through unchanged and unlogged, and must be tested first, or it would end up
    // below as a network error.
    if (error instanceof Error && error.name === 'AbortError') throw error
    if (error instanceof VURaziError) {
      const { code, status, message } = error
      // Only the log gets the shortened message; the error thrown next keeps its full text.
      const words = { code, status, message: message.slice(0, LOGGED_MESSAGE_LENGTH) }
      log.warn(`[MailApi] ${action} http_failed`, words)
      throw error
    }
    log.error(`[MailApi] ${action} unexpected_error`, error)
    const message = messageOf(error)
    // Anything that is neither an abort nor a `VURaziError` is reported under one code, with the
    // first error kept as the cause.
    throw new MailApiError({ message, code: 'NetworkError', cause: error })
  }
}

/**
 * Sends mail requests in the name of the signed-in user. Each request has its own client and returns it, so
 * that the gates and the envelope can read status and body.
 */
export const createTransport = ({ auth, environment }: BackendAccess) => {
  const urlOf = (path: string): string => environment.getURL(path)

  // The two fixed flags come after the spread, so options cannot switch them off. An undefined
  // token provider falls back to the session's `auth`, which is what happens when `run` gets no
  // `auth` option.
  const _newClient = (options: RequestOptions = {}, tokenProvider: TokenProvider = auth): VURaziClient =>
    new VURaziClient({ ...options, withAuth: true, withStandardHeaders: true }, tokenProvider)

  const run = async (
    action: string,
    { signal, auth: givenAuth, ...options }: VerbOptions,
    verb: Verb,
  ): Promise<VURaziClient> => {
    const client = _newClient(options, givenAuth)
    await _send(() => verb(client, { signal }), action)
    return client
  }

  return {
    auth,
    urlOf,
    _newClient,
    get: (action: string, path: string, query?: QueryParameters, options: VerbOptions = {}) =>
      run(action, options, (client, call) => client.get(urlOf(path), query, call)),
    post: (action: string, path: string, body?: Payload, options: VerbOptions = {}) =>
      run(action, options, (client, call) => client.post(urlOf(path), body, undefined, call)),
    put: (action: string, path: string, body?: Payload, options: VerbOptions = {}) =>
      run(action, options, (client, call) => client.put(urlOf(path), body, undefined, call)),
    patch: (action: string, path: string, body?: Payload, options: VerbOptions = {}) =>
      run(action, options, (client, call) => client.patch(urlOf(path), body, undefined, call)),
    // Takes no signal, unlike the other verbs, and so ignores the call options that `run` passes.
    delete: (
      action: string,
      path: string,
      query?: QueryParameters,
      options: Omit<VerbOptions, 'signal'> = {},
    ) => run(action, options, client => client.delete(urlOf(path), query)),
  }
}

export type Transport = ReturnType<typeof createTransport>
