/*
 * Checks which addresses an embedded page may show, which may use the bridge and which open in the
 * browser, and then when a window gets an address to embed.
 */
import { expect, test } from 'vitest'
import { shouldOpenStrovanePopupExternally } from './guards.ts'
import { allowedStrovaneOrigins } from './origins.ts'
import { getWebSurfaceUrl, isAllowedStrovaneNavigation, isStrovaneBridgeUrl } from './page-address.ts'

const ORIGIN = 'https://www.viriroro.example'
const origins = allowedStrovaneOrigins([ORIGIN, 'https://dev.viriroro.example'])

test.each([
  [`${ORIGIN}/VelmoraAgent/?x=1`, true, true, true],
  ['https://viriroro.example/velmoraagent', true, true, true],
  [`${ORIGIN}/velmoraagent/chat`, true, false, true],
  ['https://www.dev.viriroro.example/velmoraagent', false, false, true],
  [`${ORIGIN}.evil.example/velmoraagent`, false, false, true],
  [`${ORIGIN}/api/app_auth/start`, false, false, false],
  [`${ORIGIN}/%4cogin/%`, false, false, false],
  [`blob:${ORIGIN}/velmoraagent`, false, false, false],
  ['mailto:ada@post.example', false, false, false],
  ['https://', false, false, false],
])(
  '%s may be embedded: %s, with the bridge: %s, opened in the browser: %s',
  (address, isShown, hasBridge, opens) => {
    expect([
      isAllowedStrovaneNavigation(address, origins),
      isStrovaneBridgeUrl(address, origins),
      shouldOpenStrovanePopupExternally(address, origins),
    ]).toEqual([isShown, hasBridge, opens])
  },
)

test('a window gets an address to embed once it is known who is signed in', async () => {
  const restored = Promise.withResolvers<void>()
  let sessionId: string | null = null
  const needs = {
    auth: { getSessionId: () => sessionId },
    environment: { getURL: (path: string) => ORIGIN + path },
    sessionRestored: () => restored.promise,
  }
  // Asked while `sessionId` is still null: an address comes back only if the session is read after
  // the wait.
  const asked = getWebSurfaceUrl('/skills?tab=mine', needs)
  sessionId = 'a'
  restored.resolve()
  // The path already has a query, so the time is added with `&`.
  expect(await asked).toMatch(/^https:\/\/www\.viriroro\.example\/skills\?tab=mine&t=\d+$/)
  sessionId = null
  expect(await getWebSurfaceUrl('/velmoraagent', needs)).toBe('')
})
