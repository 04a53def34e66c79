import { randomBytes } from 'node:crypto'
import type { SampleData, SampleUser } from '#dev/sample-data/sample-data.ts'
import type { ReceivedRequest } from './routes.ts'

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
  userOf({ headers }: Pick<ReceivedRequest, 'headers'>): SampleUser | undefined {
    const cookies = (headers.cookie ?? '').split(';').map(cookie => cookie.trim())
    const id = cookies.find(cookie => cookie.startsWith(COOKIE))?.slice(COOKIE.length)
    const known = id?.startsWith(`${this.#user.id}.`) && !this.#ended.has(id)
    return known ? this.#user : undefined
  }
}

export const sessions = ({ user }: SampleData): Sessions => new Sessions(user)
