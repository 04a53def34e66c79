import { createHash, randomBytes } from 'node:crypto'
import type { ReceivedRequest } from './http/request.ts'
import { keptRecords } from './store/kept.ts'
import type { UserStore } from './store/user-store.ts'

const COOKIE = 'session_id='

/** Sessions by the digest of their id, so that whoever reads the file cannot use them. */
const openSessions = keptRecords<Readonly<{ openedAt: number }>>('session')

const digestOf = (sessionId: string): string => createHash('sha256').update(sessionId).digest('hex')

/** The open sessions of one user. */
export const sessions = (store: UserStore) => {
  const kept = store.of(openSessions)
  return {
    open(): string {
      const sessionId = randomBytes(32).toString('base64url')
      kept.set(digestOf(sessionId), { openedAt: Date.now() })
      return sessionId
    },
    isOpen: (sessionId: string): boolean => kept.get(digestOf(sessionId)) !== undefined,
    isAnyOpen: (): boolean => kept.all().length > 0,
    end: (sessionId: string): void => void kept.delete(digestOf(sessionId)),
  }
}

/** Reads the session id from the cookies. Empty when there is none. */
export const sessionIdOf = ({ headers }: Pick<ReceivedRequest, 'headers'>): string => {
  const cookies = (headers.cookie ?? '').split(';').map(cookie => cookie.trim())
  return cookies.find(cookie => cookie.startsWith(COOKIE))?.slice(COOKIE.length) ?? ''
}
