import { randomBytes } from 'node:crypto'
import { type Answer, json } from './answers.ts'
import {
  type Endpoint,
  type ParametersOf,
  type ReceivedRequest,
  type Route,
  type RouteRequest,
  route,
} from './router.ts'
import type { SampleData, SampleUser } from './sample/sample-data.ts'
import type { BackendStore } from './store.ts'

const COOKIE = 'session_id='

/** Who is signed in. An id names its user, so an application stays signed in when the server starts again. */
class Sessions {
  readonly #user: SampleUser
  readonly #ended = new Set<string>()

  constructor(user: SampleUser) {
    this.#user = user
  }

  open(): string {
    return `${this.#user.id}.${randomBytes(24).toString('base64url')}`
  }

  end(sessionId: string): void {
    this.#ended.add(sessionId)
  }

  /** Nobody without a session, and with one that has ended. */
  userOf(request: Pick<ReceivedRequest, 'headers'>): SampleUser | undefined {
    const id = sessionIdOf(request)
    const known = id?.startsWith(`${this.#user.id}.`) && !this.#ended.has(id)
    return known ? this.#user : undefined
  }
}

export const sessionIdOf = ({ headers }: Pick<ReceivedRequest, 'headers'>): string | undefined => {
  const cookies = (headers.cookie ?? '').split(';').map(cookie => cookie.trim())
  return cookies.find(cookie => cookie.startsWith(COOKIE))?.slice(COOKIE.length)
}

export const sessions = ({ user }: SampleData): Sessions => new Sessions(user)

/** A route for somebody who is signed in. Anybody else gets the answer by which applications know that they are not. */
export const userRoute = <Text extends Endpoint>(
  endpoint: Text,
  handle: (
    request: RouteRequest<ParametersOf<Text>>,
    store: BackendStore,
    user: SampleUser,
  ) => Answer | Promise<Answer>,
): Route =>
  route(endpoint, (request, store) => {
    const user = store.of(sessions).userOf(request)
    if (user) return handle(request, store, user)
    return json({ status: 1, message: 'not logged in', data: { is_login: false } })
  })
