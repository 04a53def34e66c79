/*
 * Embeds the agent page of the backend into the main window and probes the border between the two.
 * The first test tries to navigate, open windows, send requests and use the session from inside
 * the frame, and compares the results with the application's log, the user's browser and the
 * requests that the backend received. The second calls the `vedovud` object of the page to read
 * and open mail, then puts the returned HTML into the page to see whether its scripts run. Both
 * use the same helper for embedding and need a signed-in screen first.
 */
import { expect, test } from 'vitest'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { createMailScreen, type MailScreen } from './support/app/mail-screen.ts'
import { buildHostileMail, buildScripts } from './support/mail-servers/hostile-mail.ts'
import { waitFor } from './support/wait-for.ts'
import { findSecrets, readFiles } from './support/written-texts.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const UI = 'https://interface.vedovud.localhost'
const OUTSIDE = 'https://elsewhere.example'
/**
 * The code that the geolocation standard gives to a refused permission.
 */
const PERMISSION_DENIED = 1

/** Embeds the backend's agent page into the main window, as the UI would. */
const embedAgentPage = async ({ app }: MailScreen) => {
  const page = app.page()
  const address = await page.evaluate(() => vedovudBridge.app.getStrovaneUrl())
  // The frame covers much of the window, so it ignores the pointer and clicks still reach the UI
  // behind it. It is allowed to ask for the location, so a refusal later on does not come from a
  // missing `allow`.
  await page.evaluate(`document.body.append(Object.assign(document.createElement('iframe'), {
    src: ${JSON.stringify(address)}, sandbox: 'allow-scripts allow-same-origin allow-forms', allow: 'geolocation',
    style: 'position: fixed; inset: 80px; width: 80%; height: 80%; background: white; pointer-events: none',
  }))`)
  const frame = await waitFor('the embedded page', () =>
    page.frames().find(candidate => candidate.url() === address),
  )
  await frame.getByRole('heading', { name: 'Agent' }).waitFor()
  return { frame, origin: new URL(address).origin }
}

test('an embedded page can show only the allowed pages, and only it has the session', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 3 })
  const { app, browser } = screen
  const { requests, faults } = app.backend
  await screen.signIn()
  const { frame, origin } = await embedAgentPage(screen)
  // Splitting a text at n occurrences gives n + 1 pieces, hence the subtraction.
  const countInLog = (words: string) => app.process().output().split(words).length - 1
  const countLoads = () => requests.to('GET /velmoraagent').length
  const [first] = requests.to('GET /velmoraagent')
  // The pattern covers the whole header, so it also requires that the session is the only cookie
  // sent.
  const session = /^session_id=([^;]+)$/.exec(first?.headers.cookie ?? '')?.[1] ?? ''
  expect(session).not.toBe('')

  // Leaves a mark on the current document. It disappears if any of the following attempts replaces
  // the page.
  await frame.evaluate('void (globalThis.isFirst = true)')
  const refused = [
    `${origin}/login`,
    `${origin}/%6Cogin/start`,
    `${OUTSIDE}/page`,
    `${UI}/index.html`,
    'https://preview.vedovud-attachment.localhost/a',
  ]
  const offTheWeb = ['mailto:jo@mail.test', 'data:text/html,<p>Sign in', 'about:blank']
  // Three ways to leave the page: a clicked link, a script, and a redirect from an address that is
  // itself allowed.
  const byLink = (address: string) =>
    `Object.assign(document.createElement('a'), { href: '${address}' }).click()`
  const byScript = (address: string) => `location.assign('${address}')`
  const byRedirect = (address: string) => {
    // The browser ignores a second way to the same address while it is still busy with the first.
    const path = `/away/${encodeURIComponent(address)}`
    faults.plan('GET /away/{target}', { answer: { status: 302, headers: { location: address } } })
    return byScript(path)
  }
  // No log entry is awaited for these addresses here. The mark and the number of loads show later
  // that the page stayed.
  for (const address of offTheWeb)
    for (const way of [byLink, byScript]) await frame.evaluate(`void ${way(address)}`)
  for (const way of [byLink, byScript, byRedirect]) {
    for (const address of way === byRedirect ? [...refused, ...offTheWeb] : refused) {
      // Read before the attempt, because earlier refusals have left the same words in the log.
      const before = countInLog('Blocked embedded navigation')
      await frame.evaluate(`void ${way(address)}`)
      const isRefused = () => countInLog('Blocked embedded navigation') > before
      await waitFor(`the way to ${address} to be refused`, isRefused)
    }
    // Of the refused addresses, the ordinary page outside is the one that opens in the user's
    // browser, once for each way.
    expect(await browser.nextPage()).toBe(`${OUTSIDE}/page`)
  }
  const openWindow = (address: string) => frame.evaluate(`void open('${address}')`)
  // These two must open nothing. Otherwise the pages expected from the browser below would not
  // come next.
  for (const address of [`${origin}/logout`, 'mailto:jo@mail.test']) await openWindow(address)
  for (const address of [`${OUTSIDE}/window`, `${origin}/terms`]) {
    await openWindow(address)
    expect(await browser.nextPage()).toBe(address)
  }
  // Tries to replace the main window itself. The call may fail in the frame, so the result is
  // checked through the state of the windows below.
  await frame.evaluate(`void (top.location = '${OUTSIDE}')`).catch(() => undefined)
  // The mark is still there, the page has its own small interface but not the bridge of the UI,
  // and its scripts cannot read the session cookie.
  expect(await frame.evaluate('[isFirst, typeof vedovud, typeof vedovudBridge, document.cookie]')).toEqual([
    true,
    'object',
    'undefined',
    '',
  ])
  expect([countLoads(), app.process().windows().length, new URL(app.page().url()).origin]).toEqual([1, 1, UI])

  // In `no-cors` mode a fetch succeeds with any answer, whatever its status, so false means that
  // the request was stopped or failed.
  const reach = (address: string, method = 'GET') =>
    `fetch('${address}', { method: '${method}', mode: 'no-cors' }).then(() => true, () => false)`
  const tried = [`${UI}/index.html`, 'https://preview.vedovud-attachment.localhost/a', '/api/logout', '/data']
  expect(await frame.evaluate(`Promise.all([${tried.map(address => reach(address))}])`)).toEqual([
    false,
    false,
    false,
    true,
  ])
  await frame.evaluate(reach('/data', 'POST'))
  // The same server is asked from the UI, outside the embedded page. The request arrives, but
  // without the cookie, which the `[undefined]` below records.
  await app.page().evaluate(reach(`${origin}/outside`))
  const cookiesOf = (endpoint: 'GET /data' | 'POST /data' | 'GET /outside') =>
    requests.to(endpoint).map(({ headers }) => headers.cookie)
  expect([cookiesOf('GET /data'), cookiesOf('POST /data'), cookiesOf('GET /outside')]).toEqual([
    [`session_id=${session}`],
    [`session_id=${session}`],
    [undefined],
  ])

  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="5"/>'
  const headers = { 'content-type': 'image/svg+xml', 'cross-origin-resource-policy': 'same-origin' }
  faults.plan('GET /picture', { answer: { status: 200, headers, body: picture } }, 4)
  // Resolves with the width of the picture: 7 if it was shown and 0 if the browser refused it.
  const showPicture = `new Promise(done => {
    const shown = Object.assign(new Image(), { src: '${app.backend.origins.enterprise}/picture' })
    shown.onload = shown.onerror = () => done(shown.naturalWidth)
  })`
  // The UI shows the picture although its server forbids other sites.
  expect([await app.page().evaluate(showPicture), await frame.evaluate(showPicture)]).toEqual([7, 0])
  const findPlace =
    'new Promise(done => navigator.geolocation.getCurrentPosition(() => done(0), error => done(error.code)))'
  // Success would give 0, so the test can tell a found place from a refusal.
  expect(await frame.evaluate(findPlace)).toBe(PERMISSION_DENIED)

  // The page cannot navigate there itself. If the browser takes it there, the application brings it back.
  for (const address of ['about:blank', `${OUTSIDE}/page`]) {
    const before = countLoads()
    // The browser refuses the second address and shows an error page.
    await frame.goto(address).catch(() => undefined)
    // Counts the loads, because the earlier page has the same heading.
    await expect.poll(countLoads).toBe(before + 1)
    await frame.getByRole('heading', { name: 'Agent' }).waitFor()
  }

  // This page has the same origin as the agent page but gets neither interface, so the origin
  // alone is not enough.
  await frame.goto(`${origin}/terms`)
  expect(await frame.evaluate('[typeof vedovud, typeof vedovudBridge]')).toEqual(['undefined', 'undefined'])

  await app.page().evaluate(() => vedovudBridge.auth.logout())
  await app.page().getByRole('button', { name: 'Sign in', exact: true }).waitFor()
  await frame.evaluate(reach('/data'))
  await screen.signIn()
  await frame.evaluate(reach('/data'))
  // The first request was made with the session. The two later ones, after signing out and after
  // signing in again, carry no cookie: the old page does not get a session back.
  expect(cookiesOf('GET /data').slice(1)).toEqual([undefined, undefined])
  // The application ends first, so that the files are read as it leaves them. The session must not
  // be found in any of them.
  await app.process().quit()
  expect(findSecrets(readFiles(app.userDataFolder), [session])).toEqual([])
})

test('the embedded page can read and open cached mail, whose scripts do not run there', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 3 })
  const { app, gmail, outlook } = screen
  // Leaves a trace in the storage of the origin, where it can be found whichever document ran the
  // script.
  const run = 'localStorage.hasRun=1'
  const harmless =
    '<p>set one = 2</p><table bgcolor="red"><tbody><tr><td style="color: blue">cell</td></tr></tbody></table>'
  const namedHosts = buildHostileMail(way => `http://${way}.tracker.example/`)
  const html = `<style>p { color: green }</style>${harmless}${namedHosts}${buildScripts(run)}<script>${run}`
  const letter = gmail.deliver({ subject: 'A letter', attachments: [], written: { html, text: '' } })
  await screen.signIn()
  await screen.line('A letter').waitFor()
  const { frame } = await embedAgentPage(screen)
  const ask = (request: string, accountEmail: string, emailId = letter.id) =>
    frame.evaluate(`vedovud.${request}(${JSON.stringify({ accountEmail, emailId })})`)
  // Names just the code, and `toMatchObject` accepts further fields in the error.
  const failure = (code: string) => ({ ok: false, error: { code } })

  expect(await ask('readEmail', 'nobody@elsewhere.example')).toMatchObject(failure('unknown_account'))
  expect(await ask('readEmail', gmail.owner.address, ' ')).toMatchObject(failure('invalid_params'))

  const browser = await app.page().context().newCDPSession(app.page())
  const isMinimized = async () =>
    (await browser.send('Browser.getWindowForTarget')).bounds.windowState === 'minimized'
  // With the window minimised, the test can see whether a request brings it back: a failed one
  // must not, a successful one must.
  await app.page().evaluate(() => vedovudBridge.window.minimize())
  await waitFor('the window to be minimised', isMinimized)
  expect(await ask('openEmail', gmail.owner.address, 'gone')).toMatchObject(failure('email_not_found'))
  expect(await isMinimized()).toBe(true)
  // The address has a leading space and capital letters and must still be recognised.
  expect(await ask('openEmail', ` ${outlook.owner.address.toUpperCase()}`)).toEqual({
    ok: true,
    data: { opened: true },
  })
  await waitFor('the window', async () => !(await isMinimized()))
  await app.page().getByRole('dialog', { name: 'A letter' }).waitFor()

  const read = () => ask('readEmail', gmail.owner.address) as Promise<{ data: { content: string } }>
  // The body may not be cached yet, so the mail is read again until its text is there.
  const { content } = await waitFor('the body', async () => {
    const { data } = await read()
    return data.content.includes('set one') && data
  })
  expect(content).toContain(harmless)
  // Setting `innerHTML` does not run `script` elements, though it does set up handlers such as
  // `onerror`. The `srcdoc` frame parses the mail as a full document, where scripts would run too.
  // The links are clicked in both places.
  await frame.evaluate(`new Promise(loaded => {
    const show = name => document.body.appendChild(document.createElement(name))
    show('div').innerHTML = ${JSON.stringify(content)}
    Object.assign(show('iframe'), { srcdoc: ${JSON.stringify(content)}, onload: loaded })
  }).then(() => {
    const inner = [...document.querySelectorAll('iframe')].at(-1).contentDocument
    for (const link of [...document.querySelectorAll('div a'), ...inner.querySelectorAll('a')])
      link.dispatchEvent(new MouseEvent('click', { bubbles: true }))
  })`)
  // The inner frame shares the origin and the storage of the page, so this value would reveal a
  // script from either place.
  expect(await frame.evaluate('localStorage.hasRun')).toBe(undefined)
})
