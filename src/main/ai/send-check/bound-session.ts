// Binds requests to the session with which an operation began, so that mail and rules are never sent under that of the
// next user.

import { VURaziClient } from '#main/foundation/http/client.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import { keepSession } from '#main/session/hold-session.ts'

type Question = Readonly<{
  method: 'GET' | 'POST' | 'PUT'
  /** The path below that of the send check. */
  path?: string
  body?: object
  timeoutMs: number
  signal?: AbortSignal
}>

const SEND_CHECK_PATH = '/api/vu-zodar/send-check'

export type BoundSession = Readonly<{
  /** Whether the request was cancelled, or its user has signed out. */
  isOver: (signal?: AbortSignal) => boolean
  /** Throws when nobody waits for the answer any more, whatever it is. */
  ask: (question: Question) => Promise<VURaziClient>
}>

/** Undefined when nobody is signed in. */
export const bindSession = ({ auth, environment }: BackendAccess): BoundSession | undefined => {
  const sessionId = auth.getSessionId()
  if (!sessionId) return undefined
  const ofThisUser = keepSession(auth)
  const isOver = (signal?: AbortSignal) => signal?.aborted === true || auth.getSessionId() !== sessionId
  const refuseWhenOver = (signal?: AbortSignal) => {
    if (isOver(signal)) throw cancelled()
  }
  return {
    isOver,
    async ask({ method, path = '', body, timeoutMs, signal }) {
      refuseWhenOver(signal)
      const options = { withAuth: true, timeout: timeoutMs, maxRetries: 0 }
      const client = new VURaziClient(options, ofThisUser)
      const address = environment.getURL(SEND_CHECK_PATH + path)
      if (method === 'GET') await client.get(address, undefined, { signal })
      else await client[method === 'PUT' ? 'put' : 'post'](address, body, undefined, { signal })
      refuseWhenOver(signal)
      return client
    },
  }
}

export const cancelled = (): Error => new Error('send_check_cancelled')

/** For operations that report failures as plain texts. */
export const requireSession = (backend: BackendAccess): BoundSession => {
  const session = bindSession(backend)
  if (!session) throw new Error('not_authenticated')
  return session
}
