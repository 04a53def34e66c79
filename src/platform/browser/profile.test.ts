/*
 * Checks what a start does to a profile folder that was used before. Two tests call
 * `prepareProfile` directly and read the preferences back. Two start a real browser: one counts
 * the connections that reach local servers, the other looks at what is left on the disk. The old
 * state must be in place before the start, since that is when the profile is prepared.
 */
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { startWebServer } from '#tests/support/web-server.ts'
import { openPages } from '../windows/pages.ts'
import { prepareProfile } from './profile.ts'
import { startBrowser } from './start-browser.ts'

process.env.VEDOVUD_HEADLESS = '1'

/**
 * `folder` is the parent that `prepareProfile` receives, which appends `browser` itself. `read`
 * parses the file anew on each call, because a start puts a new file in its place.
 */
const createUsedProfile = (preferences: unknown) => {
  const folder = temporaryFolder()
  mkdirSync(join(folder, 'browser/Default'), { recursive: true })
  const file = join(folder, 'browser/Default/Preferences')
  writeFileSync(file, JSON.stringify(preferences))
  return { folder, file, read: (): unknown => JSON.parse(readFileSync(file, 'utf8')) }
}

/**
 * Counts connections, not requests, because a `preconnect` opens one without asking for anything.
 * Read the count from the returned object, which goes on changing.
 */
const startHost = async () => {
  const { server, origin } = await startWebServer((_, response) => response.end())
  const host = { address: `${origin}/`, connections: 0 }
  server.on('connection', () => host.connections++)
  return host
}

test('a message connects to no host, even in a profile that once allowed it', async () => {
  const [sender, allowed] = await Promise.all([startHost(), startHost()])
  const browser = await startBrowser(createUsedProfile({ net: { network_prediction_options: 0 } }).folder)
  afterUse(browser.close)
  const { session } = await (await openPages(browser)).open()
  const message = `<meta http-equiv=Content-Security-Policy content="default-src 'none'">
    <a href=${sender.address}>A link</a> <link rel=preconnect href=${sender.address}>
    <iframe src=${sender.address}></iframe>`
  // The message becomes an attribute value, so its quotes are escaped: the first one in the policy
  // would otherwise end `srcdoc`. The protocol takes the body as base64.
  const body = btoa(
    `<iframe sandbox=allow-same-origin srcdoc="${message.replaceAll('"', '&quot;')}"></iframe>`,
  )
  session.on('Fetch.requestPaused', ({ requestId }) => {
    void session.send('Fetch.fulfillRequest', { requestId, responseCode: 200, body })
  })
  await session.send('Fetch.enable', { patterns: [{ urlPattern: 'https://ui.test/' }] })
  await session.send('Page.enable')
  await session.send('Runtime.runIfWaitingForDebugger')
  // Listens before the navigation, or the event could pass unheard.
  const loaded = new Promise(resolve => session.on('Page.loadEventFired', resolve))
  await session.send('Page.navigate', { url: 'https://ui.test/' })
  await loaded
  // Two default body margins of 8 pixels and the frame's border of 2 put the link at 18, so 30 and
  // 26 hit its text. Without a release it is pressed but not followed.
  await session.send('Input.dispatchMouseEvent', { type: 'mousePressed', button: 'left', x: 30, y: 26 })

  // This connection is requested later, so it arrives after any other.
  await session.send('Runtime.evaluate', { expression: `new Image().src = '${allowed.address}'` })
  await waitFor('the picture of the page itself', () => allowed.connections > 0)
  expect(sender.connections).toBe(0)
})

test('each start writes our preferences over the stored ones and keeps the others', () => {
  const { folder, read } = createUsedProfile({
    browser: { custom_chrome_frame: true, other: 1 },
    translate: null,
    spellcheck: { dictionaries: ['de', 'fr'] },
    printing: {
      print_preview_sticky_settings: { appState: '{"isHeaderFooterEnabled":true,"scaling":"90"}' },
    },
  })
  prepareProfile(folder, { spellCheckerLanguages: ['es'] })
  // Without languages, `spellcheck` is missing from the wanted preferences, so the merge keeps
  // `es` from the call before.
  prepareProfile(folder, {})
  expect(read()).toMatchObject({
    browser: { custom_chrome_frame: false, other: 1 },
    translate: { enabled: false },
    spellcheck: { dictionaries: ['es'] },
    printing: {
      print_preview_sticky_settings: {
        appState: '{"isHeaderFooterEnabled":false,"scaling":"90","version":2,"isCssBackgroundEnabled":true}',
      },
    },
  })
})

test.runIf(existsSync('/dev/full'))('on a full disk the stored preferences stay, with a warning', () => {
  const { folder, file, read } = createUsedProfile({ kept: true })
  // Writing through this link fails before the rename that would replace the stored file.
  symlinkSync('/dev/full', `${file}.new`)
  const warn = vi.fn()
  prepareProfile(folder, { log: { warn } })
  expect(warn).toHaveBeenCalledWith(expect.any(String), expect.objectContaining({ code: 'ENOSPC' }))
  expect(read()).toEqual({ kept: true })
})

test('a running browser stores no window titles', async () => {
  const { folder } = createUsedProfile({})
  const sessions = join(folder, 'browser/Default/Sessions')
  mkdirSync(sessions)
  writeFileSync(join(sessions, 'Session_1'), 'My salary')
  const browser = await startBrowser(folder)
  afterUse(browser.close)
  const { session } = await (await openPages(browser)).open()
  await session.send('Runtime.runIfWaitingForDebugger')
  await session.send('Runtime.evaluate', { expression: 'document.title = "My salary"' })
  // This read succeeds only where a file has taken the folder's place; reading a folder would
  // throw.
  expect(readFileSync(sessions, 'utf8')).toBe('')
})
