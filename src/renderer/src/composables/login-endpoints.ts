import type { LoginEndpointDescription } from '#shared/types/session.ts'

export const DEFAULT_LOGIN_ENDPOINT_ID = 'default'

type EndpointName = Pick<LoginEndpointDescription, 'name' | 'nameKey' | 'nameKeyWin'>

/** Returns the name of a backend for the user: a message of the UI, else the backend's own name. */
export const resolveLoginEndpointName = (
  { name, nameKey, nameKeyWin }: EndpointName,
  translate: (key: string) => string,
  platform: string | undefined,
): string => {
  const key = (platform === 'win32' && nameKeyWin) || nameKey
  const text = key ? translate(key) : ''
  return text === key ? name : text || name
}
