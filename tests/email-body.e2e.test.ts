/*
 * Shows mails in the body frame of a real browser window and checks what gets out of them. The
 * first group counts contacts: local hosts record which of them were reached, and the browser's
 * network log reveals names that were looked up. The second group shares one window, shows a mail,
 * clicks or types in it, and compares the events that the host page received. Events pile up until
 * `takeEvents` is called, so each check depends on what was taken before it.
 */
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { beforeAll, describe, expect, inject, test } from 'vitest'
import { parseInlineAttachmentUrl } from '#shared/mail/attachment-url.ts'
import { afterUse } from './support/after-use.ts'
import {
  type BodyFrameWindow,
  buildBodyFramePage,
  openBodyFrameWindow,
  PICTURE_HOST,
} from './support/app/body-frame-window.ts'
import { buildHostileMail, PICTURE_WAYS } from './support/mail-servers/hostile-mail.ts'
import { startNamedHosts } from './support/mail-servers/named-hosts.ts'
import { waitFor } from './support/wait-for.ts'
import { startWebServer } from './support/web-server.ts'

const PRESSED = ['#anchor', '#blank', '#svglink', '#form']

/**
 * Built once, because each window of both groups opens the same page.
 */
let uiFolder: string
beforeAll(async () => {
  uiFolder = await buildBodyFramePage()
})

/**
 * Starts hosts that note in `reached` who was contacted, together with a mail that points to them.
 */
const startHosts = async () => {
  const { reached, addresses, mail } = await startNamedHosts()
  return {
    reached,
    mail,
    /**
     * Adds a link hint to the frame itself. The mail's HTML is cleaned, but here only the browser's setting prevents
     * the request.
     */
    async plantHints({ page }: BodyFrameWindow) {
      // The first address belongs to a host that records a connection. The second is just a name,
      // so an attempt shows in the network log and not in `reached`.
      const hints = [addresses.get('preconnect'), 'http://hint.tracker.example'].map(
        href => `<link rel=preconnect href=${href}>`,
      )
      await page.evaluate(`findInFrame('head').insertAdjacentHTML('beforeend', '${hints.join('')}')`)
    },
    /** Sends a request from the page itself and waits for it. Earlier requests of the mail have arrived by then. */
    async settle({ page }: BodyFrameWindow) {
      await page.evaluate(`fetch('${addresses.get('page')}', { mode: 'no-cors' }).then(() => true)`)
      // The request was made by the test itself and must not count as a contact of the mail.
      reached.delete('page')
    },
  }
}

/**
 * Presses each target with the left and the middle button, since a browser handles the two
 * differently: a middle click normally opens a new tab.
 */
const pressLinks = async (window: BodyFrameWindow) => {
  for (const selector of PRESSED) {
    await window.click(selector)
    await window.click(selector, 'middle')
  }
}

describe('a mail that names hosts', () => {
  test('contacts none of them and looks none up, in either theme', async () => {
    const [hosts, window] = await Promise.all([startHosts(), openBodyFrameWindow(uiFolder)])
    for (const colorScheme of ['light', 'dark'] as const) {
      await window.setSystemTheme(colorScheme)
      // The first mail names hosts that can really be reached, which `reached` would show. The
      // second uses invented names, which can be found in the network log if the browser tries to
      // look them up.
      for (const htmlBody of [hosts.mail, buildHostileMail(way => `http://${way}.tracker.example/x`)]) {
        await window.show({ htmlBody })
        await hosts.plantHints(window)
        await pressLinks(window)
      }
    }
    // Two themes, two mails and eight presses give 32 presses. Six of each eight are reported as
    // link clicks, which makes 24.
    expect((await window.takeEvents()).filter(([name]) => name === 'link-click')).toHaveLength(24)
    // Without this wait, the list could be read while a request of the mail is still on its way,
    // and an empty list would prove little.
    await hosts.settle(window)
    expect([...hosts.reached]).toEqual([])
    const { events } = await window.closeAndReadNetworkLog()
    expect(JSON.stringify(events).match(/\w+\.tracker\.example/g)).toBeNull()
  })

  // The counterpart of the test above. The same mail and hints do leave traces when the browser
  // predicts the network, so the empty results there are not due to blind measuring.
  test('would do both in a browser that loads links in advance', async () => {
    const [hosts, window] = await Promise.all([
      startHosts(),
      openBodyFrameWindow(uiFolder, { predictsNetwork: true }),
    ])
    await window.show({ htmlBody: hosts.mail })
    await hosts.plantHints(window)
    await pressLinks(window)
    await expect.poll(() => [...hosts.reached]).toEqual(expect.arrayContaining(['preconnect', 'iframe']))
    const { events } = await window.closeAndReadNetworkLog()
    expect(JSON.stringify(events)).toContain('hint.tracker.example')
  })

  // The same mail is shown twice, first with remote pictures blocked and then with them allowed.
  test('loads pictures, fonts and media once they are allowed, and nothing else', async () => {
    const [hosts, window] = await Promise.all([startHosts(), openBodyFrameWindow(uiFolder)])
    await window.show({ htmlBody: hosts.mail })
    // The frame that is kept ready has the stricter policy.
    const readyState = `document.querySelector('iframe[hidden]')?.contentDocument.readyState === 'complete'`
    // Waits until the hidden frame has loaded. The second showing then meets a finished spare
    // frame whose policy does not fit, which is the case to be tested.
    await waitFor('the next frame', () => window.page.evaluate(readyState))
    await window.show({ htmlBody: hosts.mail, loadRemoteImages: true })
    const blocked = (isBlocked: boolean) => ['remote-images-blocked', isBlocked]
    expect(await window.takeEvents()).toEqual([
      blocked(true),
      blocked(true),
      ['frame-loaded'],
      blocked(false),
      blocked(false),
      ['frame-loaded'],
    ])
    await pressLinks(window)
    await hosts.settle(window)
    // Pictures arrive in no fixed order, so both lists are sorted. Equality means that each
    // allowed way was used and that no other host was reached.
    await expect.poll(() => [...hosts.reached].sort()).toEqual(Object.keys(PICTURE_WAYS).sort())
  })
})

describe('in an open mail', () => {
  let window: BodyFrameWindow
  beforeAll(async () => {
    window = await openBodyFrameWindow(uiFolder)
  })

  // Takes the events of the showing itself, so that a later `takeEvents` returns what the clicks
  // and keys of the test have caused.
  const show: BodyFrameWindow['show'] = async mail => {
    await window.show(mail)
    await window.takeEvents()
  }

  test('nothing runs or navigates, and the text is complete', async () => {
    // Any script of the mail that runs would call the bridge of the host page, and the call would
    // appear in `bridgeCalls`.
    const run = 'parent.vedovudBridge.probe()'
    // Addresses that must neither run nor lead anywhere. Browsers drop a tab inside a URL, so
    // `java\tscript:` would count as `javascript:`.
    const dead = {
      tab: `java\tscript:${run}`,
      bare: `javascript:${run}`,
      relative: 'www.x.example',
      rooted: '/x',
      hostOnly: '//x.example/x',
      missing: '#nowhere',
    }
    // An unquoted attribute ends at white space, so the address with the tab needs quotes to stay
    // whole.
    const links = Object.entries(dead).map(
      ([id, href]) => `<a id=${id} href=${id === 'tab' ? `"${href}"` : href}>${id}</a>`,
    )
    // Words like "one = 2" and "online=1" resemble event handlers such as `onload=`, so a careless
    // removal would damage the text. The closing "The end." shows that none of the broken markup
    // has swallowed the rest.
    await show({
      htmlBody: `<p>Please set one = 2 and <a id=web href="https://x.example/online=1">read on</a> today.</p>
        <script>${run}</script><script>${run}</script/><img src=x onerror="${run}"><img src=x onerror=${run}>
        <svg height=20 onload=${run}><a><set attributeName=href to="/x" /><rect id=animated width=50 height=20 /></a></svg>
        <p id=handler onclick='${run}'>${links.join(' ')}</p>
        <img id=map usemap=#areas width=40 height=20 src="data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg'/%3E">
        <map name=areas><area shape=default href=""></map>
        <span id=shadow><template shadowrootmode=closed><a href="/x">hidden</a></template>shadowrootmode</span>
        <form action="/x"><button id=send formaction=javascript:${run}>Send</button></form><p>The end.</p>`,
    })
    // The time origin belongs to one document. If a click replaced the document in the frame, the
    // value read after the clicks would differ.
    const shownSince = await window.read('html', 'ownerDocument.defaultView.performance.timeOrigin')
    for (const id of [...Object.keys(dead), 'animated', 'handler', 'map', 'shadow', 'send', 'web'])
      await window.click(`#${id}`)

    expect(await window.takeEvents()).toEqual([['link-click', 'https://x.example/online=1']])
    expect(await window.read('html', 'ownerDocument.defaultView.performance.timeOrigin')).toBe(shownSince)
    expect((await window.read<string>('body', 'innerText')).replace(/\s+/g, ' ')).toBe(
      'Please set one = 2 and read on today. tab bare relative rooted hostOnly missing shadowrootmode Send The end.',
    )
    expect(await window.page.locator('iframe.body-frame').getAttribute('sandbox')).toBe('allow-same-origin')
    expect(window.bridgeCalls).toEqual([])
    // Shows that the probe works: the same call from the host page is recorded, so the empty list
    // before it means that no script ran.
    await window.page.evaluate(run)
    expect(window.bridgeCalls).toHaveLength(1)
  })

  // An image with a `name` becomes a property of its document, and a form field becomes one of its
  // form. `<img name=querySelector>` therefore hides `document.querySelector` from code that calls
  // it in the usual way.
  const members =
    'addEventListener getElementById getElementsByName readyState createTreeWalker createElement createTextNode createDocumentFragment querySelector querySelectorAll defaultView documentElement'
  const shadowing = `</div></body><p id=vdv-body-root></p>${members
    .split(' ')
    .map(name => `<img name=${name}>`)
    .join('')}
    <form name=body id=form>a form${['closest', 'matches', 'parentNode', 'parentElement', 'style', 'getAttribute'].map(name => `<input type=hidden name=${name}>`).join('')}</form>`

  test.each([
    ['an ordinary one', '', 'light'],
    ['one that shadows the members of its document', shadowing, 'light'],
    ['such a one in the dark theme', shadowing, 'dark'],
  ] as const)('clicks and keys reach the host: %s', async (_, prefix, colorScheme) => {
    const errors: Error[] = []
    window.page.on('pageerror', error => errors.push(error))
    await window.setSystemTheme(colorScheme)
    const part = { size: 1536, isInlineFromApi: true }
    // The ids contain letters beyond ASCII as well as `/`, `+`, `=` and spaces or signs that have
    // a meaning in a URL. They must come back unchanged from the attachment address.
    const ids = { accountId: 'zoë@例.example', messageId: `é/+=${colorScheme}`, attachmentId: '图/1+=' }
    // The content ids differ from the `cid:` addresses in case and angle brackets and must still
    // match. The PDF is not a picture, so a chip takes its place: its name is shown as text, and
    // 1536 bytes read as 1.5 KB.
    await show({
      id: ids.messageId,
      accountId: ids.accountId,
      attachments: [
        { ...part, id: ids.attachmentId, contentId: '<Logo@X>', mimeType: 'IMAGE/png', filename: 'logo.png' },
        { ...part, id: 'ü/2 %', contentId: 'plan@x', mimeType: 'application/pdf', filename: '<b>Plan.pdf' },
      ],
      htmlBody: `${prefix}<img id=logo src="cid:logo@x"> <img src="CID:<PLAN@x>">
        <a href="MAILTO:ada@x.example"><img id=linked src="cid:logo@x"></a> <a id=file href="vedovud-thread-file:a/b/c">file</a>
        <p id=bare>See www.example.com/page.</p> <input id=field> <a id=jump href="#caf%C3%A9">down</a>
        <p style="height: 3000px"></p><a name="café">end</a>`,
    })
    await expect.poll(() => window.read('#logo', 'naturalWidth')).toBe(70)
    expect(parseInlineAttachmentUrl(window.requestedParts.at(-1) ?? '')).toEqual({ ...ids, group: null })
    expect(await window.read('.inline-att-chip', 'textContent')).toBe('📎<b>Plan.pdf · 1.5 KB')

    // The order of the clicks gives the order of the events below. `#linked` is a picture inside a
    // link, and there the link counts and not the picture. The last target causes no event.
    for (const selector of [
      '#logo',
      '.inline-att-name',
      '#linked',
      '#file',
      '#bare a',
      prefix ? '#form' : '#bare',
    ])
      await window.click(selector)
    await window.page.keyboard.press('Shift+J')
    // With the focus in a field, a key is text for the field and no longer an event for the host.
    await window.click('#field')
    await window.page.keyboard.press('j')
    // `#caf%C3%A9` has to be decoded to find the anchor "café". It scrolls past the paragraph of
    // 3000 pixels inside the frame and reports no link click.
    await window.click('#jump')
    expect(await window.takeEvents()).toEqual([
      ['image-click', { messageId: ids.messageId, attachmentId: ids.attachmentId }],
      ['attachment-download', 'ü/2 %'],
      ['link-click', 'MAILTO:ada@x.example'],
      ['thread-file-click', 'vedovud-thread-file:a/b/c'],
      ['link-click', 'https://www.example.com/page'],
      ['key', 'J', true],
    ])
    expect(await window.read('#field', 'value')).toBe('j')
    expect(await window.read('html', 'scrollTop')).toBeGreaterThan(2000)
    expect(errors).toEqual([])
  })

  test('links work while a picture still loads, and a dark window has no white card', async () => {
    await window.setSystemTheme('dark')
    // The server accepts the request but never answers, so the picture keeps loading during the
    // whole test.
    const { server, origin } = await startWebServer(() => undefined)
    const htmlBody = `<style>p { background: white }</style><p id=slow>https://x.example/a</p><img src="${origin}/">`
    await show({ htmlBody, loadRemoteImages: true })
    await window.click('#slow a')
    expect(await window.takeEvents()).toEqual([['link-click', 'https://x.example/a']])
    const readBackground = () =>
      window.page.evaluate<string>(`getComputedStyle(findInFrame('#slow')).backgroundColor`)
    expect(await readBackground()).not.toBe('rgb(255, 255, 255)')
    server.close().closeAllConnections()
    // The window is shared, so the theme goes back to light for the tests that follow.
    await window.setSystemTheme('light')
  })

  test('a picture shows although its server forbids other web sites', async () => {
    const { certificate, key } = inject('certificates')
    const credentials = { cert: readFileSync(certificate), key: readFileSync(key) }
    // The server refuses each request that names the page it comes from. The picture can appear
    // only if the browser sends no `Referer`.
    const server = createSecureServer(credentials, ({ headers }, response) => {
      response.writeHead(headers.referer ? 403 : 200, { 'Content-Type': 'image/svg+xml' })
      response.end(headers.referer ? '' : '<svg xmlns="http://www.w3.org/2000/svg" width="70" height="50"/>')
    }).listen(0, '127.0.0.1')
    afterUse(() => server.close().closeAllConnections())
    // The port is chosen by the system and is known only once the server listens.
    await once(server, 'listening')
    const address = `https://${PICTURE_HOST}:${(server.address() as AddressInfo).port}/`
    await show({ htmlBody: `<img id=guarded src="${address}">`, loadRemoteImages: true })
    await expect.poll(() => window.read('#guarded', 'naturalWidth')).toBe(70)
  })

  test('a picture that could not be loaded shows when the network is back', async () => {
    let isReachable = false
    const { port } = await startWebServer((_request, response) => {
      response.writeHead(isReachable ? 200 : 503, { 'Content-Type': 'image/svg+xml' })
      response.end(isReachable ? '<svg xmlns="http://www.w3.org/2000/svg" width="70" height="50"/>' : '')
    })
    const address = `http://${PICTURE_HOST}:${port}/`
    await show({ htmlBody: `<img id=late src="${address}">`, loadRemoteImages: true })
    // An image that is complete but has no width has failed to load. Waiting for this makes sure
    // that the first attempt is over before the server recovers.
    await expect.poll(() => window.read('#late', 'complete')).toBe(true)
    expect(await window.read('#late', 'naturalWidth')).toBe(0)

    isReachable = true
    const context = window.page.context()
    await context.setOffline(true)
    // The page must notice the loss first, or there would be no return of the network for it to
    // react to.
    await waitFor('the loss of the network', () => window.page.evaluate('!navigator.onLine'))
    await context.setOffline(false)
    await expect.poll(() => window.read('#late', 'naturalWidth')).toBe(70)
  })

  test('plain text keeps its special characters and gets links', async () => {
    const textBody = 'a <b> & c\n  https://x.example/a'
    await show({ textBody })
    await window.click('pre a')
    // The line break, the two spaces and the characters `<`, `>` and `&` must all be the same as
    // in the source.
    expect(await window.read('body', 'innerText')).toBe(textBody)
    expect(await window.takeEvents()).toEqual([['link-click', 'https://x.example/a']])
  })

  test('a newsletter follows the system into the dark theme and stays readable', async () => {
    await window.setSystemTheme('light')
    // The colours come in several ways: a style sheet, one with `!important`, old attributes, a
    // `font` element and inline styles. Each has to be handled when the theme changes.
    await show({
      htmlBody: `<html><head><style>body { background: #fff !important; color: #111 } .card { background: #f4f4f4; color: #222 }</style></head>
        <body bgcolor=white text=black><p>Plain</p><table bgcolor="#ffffff"><tr><td><font color=navy>Named</font>
        <td bgcolor=ivory style="color: black">Cell<td style="background: #ffd400; color: #fff">Offer</table>
        <div class=card>Sheet <a href="https://x.example" style="color: #0000ee">Link</a></div>`,
    })
    // The mail is already open when the theme changes, so the colours must adapt without showing
    // it again.
    await window.setSystemTheme('dark')
    expect(await window.page.evaluate('listTextsBelowContrast(4.5)')).toEqual([])
  })
})
