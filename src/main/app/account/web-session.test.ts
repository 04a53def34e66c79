import { expect, test } from 'vitest'
import type { WebCookie, WebSession } from '#platform/browser/web-session.ts'
import { allowedStrovaneOrigins } from '../embedded-page/origins.ts'
import { WebSignIn } from './web-session.ts'

const ORIGINS = allowedStrovaneOrigins(['https://www.viriroro.example', 'http://127.0.0.1:4870'])

test('the pages of the backend may come from each of its hosts, with and without "www."', () => {
  expect([...ORIGINS]).toEqual([
    'https://www.viriroro.example',
    'https://viriroro.example',
    'http://127.0.0.1:4870',
  ])
})

test('a sign-out that meets a cookie on its way waits for it, and then clears it', async () => {
  const cookies = new Map<string, WebCookie>()
  const written = Promise.withResolvers<void>()
  const webSession: Pick<WebSession, 'writeCookie' | 'clearData'> = {
    writeCookie: async (origin, cookie) => {
      await written.promise
      cookies.set(origin, cookie)
    },
    clearData: async origins => {
      for (const origin of origins) cookies.delete(origin)
    },
  }
  const signIn = new WebSignIn(async () => webSession, ORIGINS)
  const first = signIn.writeCookie({ sessionId: 'secret' })
  const cleared = signIn.clear()
  written.resolve()
  expect(await first).toBe(true)
  await cleared
  expect(cookies.size).toBe(0)

  expect(await signIn.writeCookie({ sessionId: 'secret' })).toBe(true)
  const cookie = { name: 'session_id', value: 'secret', httpOnly: true, sameSite: 'lax' }
  expect([...cookies]).toEqual(
    [...ORIGINS].map(origin => [origin, { ...cookie, secure: origin.startsWith('https') }]),
  )
})

test('a browser that never answers holds nobody up', async () => {
  const never = () => new Promise<void>(() => undefined)
  const signIn = new WebSignIn(async () => ({ writeCookie: never, clearData: never }), ORIGINS, 20)
  expect(await signIn.writeCookie({ sessionId: 'secret' })).toBe(false)
  await signIn.clear()
})
