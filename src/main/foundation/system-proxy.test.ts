/*
 * Checks the way from the system's proxy answer to a connection, and the reasons given for a
 * failed socket. The look-up test replaces the resolver and the tracker, which are shared by the
 * whole module, and reads the outcome from the result, the tracked events and the log.
 */
import { expect, test } from 'vitest'
import { captureLog } from '#tests/support/captured-log.ts'
import { setProxyResolver } from './http/connections.ts'
import { getLogger } from './logger.ts'
import { parsePacResult } from './proxy-answer.ts'
import { classifySocketFailure, resolveSystemProxyAgent } from './system-proxy.ts'
import { setTracker } from './tracking/facade.ts'

// An entry is skipped, not fatal, if it has an unknown keyword, no host, no port, or a port
// outside 1 to 65,535. In the fifth case four entries fail in this way before `SOCKS5 b:1` is
// taken.
test.each([
  ['', undefined],
  [' ; ', undefined],
  ['DIRECT; PROXY a:1', undefined],
  ['proxy a:80', { kind: 'http', host: 'a', port: 80 }],
  ['PROXY a; PROXY a:; PROXY :80; PROXY a:70000; SOCKS5 b:1', { kind: 'socks5', host: 'b', port: 1 }],
  ['QUIC a:1;HTTPS   b:443 ;DIRECT', { kind: 'https', host: 'b', port: 443 }],
  ['PROXY [::1]:0; SOCKS4 [::1]:8080', { kind: 'socks4', host: '::1', port: 8080 }],
  ['SOCKS a:1', { kind: 'socks5', host: 'a', port: 1 }],
])('the first usable proxy in the answer "%s" is used', (answer, proxy) => {
  expect(parsePacResult(answer)).toEqual(proxy)
})

test('a look-up that hangs or fails leads to a direct connection, and is reported', async () => {
  const tracked: unknown[] = []
  setTracker({ track: (name, properties) => void tracked.push([name, properties?.surface]) })
  const readLog = captureLog()
  const resolve = (deadlineMs?: number) =>
    resolveSystemProxyAgent('https://a.example', getLogger('main'), '[Test]', 'voice_realtime', deadlineMs)

  // This promise never settles, so only the deadline of 5 ms can end the look-up.
  setProxyResolver(() => new Promise(() => {}))
  expect(await resolve(5)).toEqual({ status: 'resolve_failed' })
  setProxyResolver(() => Promise.reject(new Error('bus gone')))
  expect(await resolve()).toEqual({ status: 'resolve_failed' })
  expect(tracked).toEqual(Array(2).fill(['app_proxy_resolve_failed', 'voice_realtime']))
  setProxyResolver(async () => 'DIRECT; PROXY a:1')
  expect(await resolve()).toEqual({ status: 'direct' })

  const log = await readLog()
  expect(log).toContain('reason:resolveProxy timed out after 5ms')
  // Blanks in the answer become underscores, which keeps it one word in the log line.
  expect(log).toContain('proxy resolved via_proxy:no pac:DIRECT;_PROXY_a:1')
  setTracker(undefined)
})

// The error is examined before the close code: 1001 with a 403 response gives "auth", and "server"
// is left for a 1001 whose message says nothing. The status must end after three digits, so 4010
// is not taken for 401.
test.each([
  [1006, { code: 'cert_has_expired', message: '' }, 'tls'],
  [1001, { message: 'Hostname/IP does not match certificate' }, 'tls'],
  [1006, { message: 'write EPROTO: SSL routines' }, 'tls'],
  [1006, { message: 'no subtlety' }, 'network'],
  [1006, { message: 'Unexpected server response: 407' }, 'proxy_auth'],
  [1001, { message: 'Unexpected server response: 403' }, 'auth'],
  [1006, { message: 'Unexpected server response: 4010' }, 'network'],
  [1001, undefined, 'server'],
  [undefined, undefined, 'network'],
] as const)(
  'a socket that closes with %s after %o has failed for the reason "%s"',
  (closeCode, error, reason) => {
    expect(classifySocketFailure(closeCode, error)).toBe(reason)
  },
)
