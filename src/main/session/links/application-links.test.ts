/*
 * Feeds links to a `DeepLinkService` and checks where they lead. `openService` replaces the
 * surroundings with arrays that collect routes, opened addresses and usage events, and `openLog`
 * sends the log to a temporary folder and reads it back. Routes and addresses are compared right
 * after the call, but log lines reach the file later, so those tests wait for them first. Sign-in
 * links go to a separate handler, and the tests also check that their values leave no trace in the
 * log or the events.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { envProvider } from '#main/foundation/env-provider.ts'
import { initLogger } from '#main/foundation/logger.ts'
import { setTracker } from '#main/foundation/tracking/facade.ts'
import { openLinks } from '#platform/links/links.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { type DeepLinkRoute, DeepLinkService } from './application-links.ts'

const openService = () => {
  const routes: DeepLinkRoute[] = []
  const opened: string[] = []
  const tracked: unknown[] = []
  // The tracker stays set after this function returns, so it is removed after the test; otherwise
  // events of a later test could land in this array.
  setTracker({ track: (...event) => void tracked.push(event) })
  afterUse(() => setTracker(undefined))
  const links = openLinks(['vedovud', 'vedovud-email'], console)
  const service = new DeepLinkService({
    environment: envProvider,
    links,
    shell: { openAddress: async address => void opened.push(address) },
    launch: { variables: {}, facts: appFacts },
  })
  service.setNavigateHandler(route => void routes.push(route))
  return { service, links, routes, opened, tracked }
}

const openLog = () => {
  const logsDir = temporaryFolder()
  initLogger({ logsDir })
  const read = () => readFileSync(join(logsDir, 'app.log'), 'utf8')
  // Captures what follows the tag up to the end of the line, because a dot does not match a line
  // break. Level and tag are part of the pattern, so information lines do not count as warnings.
  const warnings = () => Array.from(read().matchAll(/ warn main \[DeepLink\] (.*)/g), ([, text]) => text)
  return { read, warnings }
}

// Pairs a link with the one route expected from it. Empty values are mostly left out, though a
// reconnect link without an address yields an empty `email`. A value in the wrong form is dropped
// while the route stays: `Cohost` and `../7` vanish, but the booking page still opens. `tab` is
// kept for the booking page and not for a calendar event. A cancelled sign-in overrides
// `success=true`, and `B.example,,b.example` shrinks to a single lower-case domain.
test.each<[link: string, route: DeepLinkRoute]>([
  ['vedovud://settings/', { name: 'settings' }],
  ['vedovud://inbox', { name: 'inbox' }],
  ['vedovud://open_path?path=%2Fa%20b', { name: 'path', params: { path: '/a b' } }],
  ['vedovud://notif?emailId=&accountId=imap-a%40b', { name: 'notif', params: { accountId: 'imap-a@b' } }],
  ['vedovud://reconnect?platform=gmail', { name: 'reconnect', params: { email: '', platform: 'gmail' } }],
  [
    'vedovud://open_local_page?page=calendar_event&event_id=7&notification_type=reminder&tab=cohost',
    {
      name: 'openLocalPage',
      params: { page: 'calendar_event', event_id: '7', notification_type: 'reminder' },
    },
  ],
  [
    'vedovud://open_local_page?page=booking_settings&tab=cohost&event_type_id=type_7-a',
    { name: 'openLocalPage', params: { page: 'booking_settings', tab: 'cohost', event_type_id: 'type_7-a' } },
  ],
  [
    'vedovud://open_local_page?page=booking_settings&tab=Cohost&event_type_id=..%2F7',
    { name: 'openLocalPage', params: { page: 'booking_settings' } },
  ],
  [
    'vedovud://oauth/bind/?bind_code=b&client_ref=r&error=',
    { name: 'oauthBind', params: { bindCode: 'b', clientRef: 'r' } },
  ],
  [
    'vedovud://oauth/redirect?success=true&oauth_cancelled=1&reason=denied&merged_into=a%40b&attempt=3',
    {
      name: 'oauthCompleted',
      params: { ok: 'false', cancelled: 'true', errorCode: 'denied', attempt: '3' },
    },
  ],
  [
    'vedovud://oauth/redirect?success=true&oauth_error=&reason=x&merged_into=a%40b&requested_email=c%40b&allowed_domains=B.example,,b.example&mail_provider=google',
    {
      name: 'oauthCompleted',
      params: {
        ok: 'true',
        cancelled: 'false',
        mailProvider: 'google',
        allowedDomains: 'b.example',
        mergedInto: 'a@b',
        requestedEmail: 'c@b',
      },
    },
  ],
  [
    'vedovud-email://gmail-mara%40mail.example/18c%2Ff0',
    { name: 'emailDetail', params: { account: 'gmail-mara@mail.example', emailId: '18c/f0' } },
  ],
])('%s leads on', (link, route) => {
  const { service, routes } = openService()
  service.handleURL(link)
  // Nothing is awaited before this check, so the handler has to be called before `handleURL`
  // returns.
  expect(routes).toEqual([route])
})

test('a link that leads nowhere still brings the application to the front, and is logged in one short line', async () => {
  const { service, routes, opened } = openService()
  const log = openLog()
  let activations = 0
  // Counts one activation for a refused link too, even for one that cannot be parsed as a URL.
  service.setActivateCallback(() => void activations++)
  // Pairs a link with its exact warning. Text taken from the link is cut: of x and 99 y, 80
  // characters remain, and of the million slashes 479 remain after the x, which makes 480. The
  // value of `email` is replaced by REDACTED, and the link that cannot be parsed is not quoted at
  // all. The sign-in link ends here because this test sets no auth service.
  const refused = [
    [
      'vedovud://open_link?url=file%3A%2F%2F%2Fetc%2Fpasswd',
      'open_link blocked non-http target:file:///etc/passwd',
    ],
    ['vedovud://open_link?url=javascript:alert(1)', 'open_link blocked non-http target:javascript:alert(1)'],
    ['vedovud://open_link?url=vedovud://inbox', 'open_link blocked non-http target:vedovud://inbox'],
    [`vedovud://open_link?url=x${'y'.repeat(99)}`, `open_link blocked non-http target:x${'y'.repeat(79)}`],
    ['vedovud://open_link', 'open_link missing url param'],
    ['vedovud://open_path', 'open_path missing path param'],
    ['vedovud://Settings', 'Unknown route route:Settings'],
    ['vedovud://open_local_page?page=inbox', 'Unknown route route:open_local_page'],
    ['vedovud-email://%zz/1', 'email_link invalid_encoding'],
    ['vedovud-email://a%40b/?email=a%40b', 'email_link malformed url:vedovud-email://a%40b/?email=REDACTED'],
    ['vedovud://[?code=secret', 'Failed to parse URL'],
    ['other://settings', 'Unknown scheme scheme:other:'],
    ['vedovud://auth/callback?Code=secret&token=secret', 'AuthService not wired, ignoring callback'],
    [`vedovud://x${'/'.repeat(1_000_000)}x`, `Unknown route route:x${'/'.repeat(479)}`],
  ] as const
  for (const [link] of refused) service.handleURL(link)
  // Waits for at least as many lines as there are links, so that a surplus line is reported by the
  // comparison below instead of keeping the wait going.
  await waitFor('the lines', () => log.warnings().length >= refused.length)
  expect(log.warnings()).toEqual(refused.map(([, line]) => line))
  expect(log.read()).not.toContain('secret')
  // The link with a million slashes would break this limit by itself if it were written in full
  // anywhere in the log, at whatever level.
  expect(log.read().length).toBeLessThan(10_000)
  expect([routes, opened, activations]).toEqual([[], [], refused.length])
})

test('web addresses open in the browser', () => {
  const { service, opened } = openService()
  // The target has to be encoded, or its `&b=2` would be read as a parameter of the outer link.
  // The upper-case scheme is accepted, and the address is handed on unchanged.
  service.handleURL(`vedovud://open_link?url=${encodeURIComponent('HTTPS://mail.example/?a=1&b=2')}`)
  expect(opened).toEqual(['HTTPS://mail.example/?a=1&b=2'])
})

test('a sign-in link is passed on with all its values, which appear neither in the log nor in usage events', async () => {
  const { service, tracked } = openService()
  const log = openLog()
  const callbacks: unknown[] = []
  // The first callback answers false and the later two throw, which gives the two forms of the
  // warning expected below: one without a reason, and two with the message of the error.
  service.setAuthService({
    handleCallback: async callback => {
      callbacks.push(callback)
      if (callbacks.length > 1) throw new Error('no keychain')
      return false
    },
  })
  service.handleURL('vedovud://auth/callback?code=secret%201&state=&provider=google&other=secret')
  service.handleURL('vedovud://x/adb2c/api/auth/?SESSION_ID=secret&session_id=secret&token=secret')
  service.handleURL('vedovud://auth/callback?state=secret&user=%7B%22email%22:%22secret%22%7D&%63ode=secret')
  // `state` is passed on even when it is empty, while `other` and the upper-case `SESSION_ID` are
  // dropped. `%63` is an encoded c, so `%63ode` arrives as `code`.
  expect(callbacks).toEqual([
    { code: 'secret 1', state: '', provider: 'google' },
    { session_id: 'secret', token: 'secret' },
    { state: 'secret', user: '{"email":"secret"}', code: 'secret' },
  ])
  await waitFor('the lines', () => log.warnings().length === 3)
  expect(log.warnings()).toEqual([
    'Auth callback processing failed',
    ...Array(2).fill('Auth callback processing failed reason:no keychain'),
  ])
  // The log tells only whether a code, session id or token was present, not its value; the
  // provider is written out.
  expect(log.read()).toContain('code:true session_id:false token:false provider:google api_host:-')
  expect(log.read()).not.toContain('secret')
  // The events carry the scheme and the path without its closing slash, and nothing from the
  // query.
  expect(tracked).toEqual([
    ['app_deep_link_received', { scheme: 'vedovud:', route: 'auth/callback' }],
    ['app_deep_link_received', { scheme: 'vedovud:', route: 'x/adb2c/api/auth' }],
    ['app_deep_link_received', { scheme: 'vedovud:', route: 'auth/callback' }],
  ])
})

test('a link that started the application waits for the UI, unless it is a sign-in', async () => {
  const { service, links, routes } = openService()
  // Without a script of its own, this process registers nothing with the system.
  const [script = ''] = process.argv.splice(1, 1)
  // Puts the script path back at index 1, where it was taken out, so that later tests see the
  // arguments unchanged.
  afterUse(() => process.argv.splice(1, 0, script))
  const held: string[] = []
  const callbacks: unknown[] = []
  service.setStartLinkHolder(link => void held.push(link))
  service.setAuthService({ handleCallback: async callback => callbacks.push(callback) > 0 })
  // Arrives before `register` and must not be lost: it ends up with the holder, not with the
  // navigate handler.
  links.receive(['vedovud://inbox'], { startedTheApplication: true })
  await service.register()
  // Also started the application, yet it goes straight to the auth service. The link after it
  // reaches a running application and is routed at once.
  links.receive(['vedovud://auth/callback?token=t'], { startedTheApplication: true })
  links.receive(['vedovud://about'], { startedTheApplication: false })
  expect([held, callbacks, routes]).toEqual([['vedovud://inbox'], [{ token: 't' }], [{ name: 'about' }]])
})
