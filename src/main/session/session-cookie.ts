import type { VURaziClient } from '#main/foundation/http/client.ts'

const NAME = 'session_id='

export const sessionCookie = (sessionId: string) => ({ Cookie: NAME + sessionId })

/** Whether the text can be part of a cookie. Other characters would end the cookie early and begin another one. */
export const isCookieValue = (text: string): boolean => /^[!#-+\--:<-[\]-~]+$/.test(text)

/** Returns the session that an answer has opened. */
export const newSessionIdOf = ({ headers }: Pick<VURaziClient, 'headers'>): string | undefined => {
  const cookie = headers?.getSetCookie().find(text => text.startsWith(NAME))
  return cookie?.slice(NAME.length).split(';')[0] || undefined
}
