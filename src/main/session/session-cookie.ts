import type { VURaziClient } from '#main/foundation/http/client.ts'

const NAME = 'session_id='

export const sessionCookie = (sessionId: string) => ({ Cookie: NAME + sessionId })

/** Anything else would end the cookie early and begin another one. */
export const isCookieValue = (text: string): boolean => /^[!#-+\--:<-[\]-~]+$/.test(text)

/** The session that an answer opens. */
export const newSessionIdOf = ({ headers }: Pick<VURaziClient, 'headers'>): string | undefined => {
  const cookie = headers?.getSetCookie().find(text => text.startsWith(NAME))
  return cookie?.slice(NAME.length).split(';')[0] || undefined
}
