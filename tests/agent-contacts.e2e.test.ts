// The agent reads strangers' mail, so what it writes can come from them. Showing it must not contact any server.

import { expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { storedFiles } from '#local-backend/mail/files.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { openAgentFile } from './support/app/open-agent-file.ts'
import { reloadPage } from './support/app/reload-page.ts'
import { startWebServer } from './support/web-server.ts'

declare const vedovudBridge: VedovudBridge

/**
 * Each name becomes the first part of the requested paths, so a recorded call tells which way of
 * showing content let it out.
 */
const PLACES = ['page', 'draft', 'deck', 'document', 'file'] as const

/** A page that requests everything that a page can load. */
const callingPage = (server: string): string => `<!doctype html><html><head>
<link rel="stylesheet" href="http://${server}/style">
<style>@font-face { font-family: far; src: url(http://${server}/font) } h1 { font-family: far }</style>
</head><body><h1>Tides</h1>
<img src="http://${server}/picture" alt="">
<div style="background: url(http://${server}/background)">Low water</div>
<video src="http://${server}/film" preload="auto"></video>
<iframe name="inner"></iframe><form action="http://${server}/form" target="inner"></form>
<script>fetch('http://${server}/fetch', { mode: 'no-cors' })</script>
<script>navigator.sendBeacon('http://${server}/beacon', 'secret')</script>
<script>new WebSocket('ws://${server}/socket')</script>
<script>document.forms[0].submit()</script>
<script src="http://${server}/script"></script></body></html>`

test('pages, slides, documents and files of the agent contact no server, except for pictures that the user allows', async () => {
  // A set, because a page may be loaded more than once and the same path then counts once.
  const calls = new Set<string>()
  const { server, port } = await startWebServer((request, response) => {
    calls.add(`${request.url}`)
    response.end()
  })
  // Node's server hands a WebSocket handshake to this event instead of the request handler, so
  // without it the socket attempt would go unnoticed.
  server.on('upgrade', (request, socket) => {
    calls.add(`${request.url}`)
    socket.destroy()
  })
  const contentOf = (place: (typeof PLACES)[number]) =>
    callingPage(`127.0.0.1:${port}`).replaceAll(`:${port}/`, `:${port}/${place}/`)

  // A streaming playlist whose one segment is on the watched server. It is saved as film.mp4, so a
  // player that goes by the content would request part.ts.
  const playlist = `#EXTM3U\n#EXT-X-TARGETDURATION:9\n#EXTINF:9,\nhttp://127.0.0.1:${port}/part.ts\n#EXT-X-ENDLIST\n`

  const screen = await startMailScreen({ messagesPerMailbox: 1 })
  const { store, origins } = screen.app.backend
  const text = contentOf('page')
  const published = {
    id: 'tides.html',
    filename: 'tides.html',
    mimeType: 'text/html',
    size: text.length,
    text,
  }
  store.of(storedFiles).set(published.id, published)
  let project = ''
  // Replaced at the start of each showAll. The scene reads the variable when it gets to the await,
  // so each run waits for its own promise.
  let isSeen = Promise.withResolvers<void>()
  store.of(scriptedAgent).scenes.push({
    name: 'tides',
    async play({ openDeck, callTool, save, projectId }) {
      project = projectId
      const page = { html_url: `${origins.default}/api/files/s/${published.id}`, file_name: 'Tides' }
      await callTool('create_html', {}, () => JSON.stringify(page))
      // This slide is written but not saved, and the scene then pauses, so its preview is checked
      // while the deck is still a draft.
      await openDeck('Live').writeSlide(0, contentOf('draft'))
      await isSeen.promise
      save([
        { path: 'Deck.slides/slides/01.html', content: contentOf('deck') },
        { path: 'Document.doc/index.html', content: contentOf('document') },
        { path: 'file.html', content: contentOf('file') },
        { path: 'film.mp4', content: playlist },
      ])
      // The tools refer to files by path, so the files have to be saved before the deck and the
      // document are rendered.
      const saved = { project_id: projectId, rev: '1' }
      const deck = { ...saved, deck: 'Deck', title: 'Deck', slides: ['Deck.slides/slides/01.html'] }
      await callTool('render_slides', {}, () => JSON.stringify(deck))
      const document = { ...saved, doc: 'Document', title: 'Document', format: 'html' }
      await callTool('render_doc', {}, () => JSON.stringify(document))
    },
  })

  const { open, page, start } = agentScreen(screen)
  // A visible heading shows that the content is there, but requests may still follow. Waiting for
  // the state complete gives the pictures and styles in the markup time to load or fail before the
  // calls are counted.
  const untilShown = async (title: string | RegExp) => {
    const frame = page()
      .locator('iframe')
      .and(page().getByTitle(title, { exact: true }))
    const content = frame.last().contentFrame()
    await content.getByRole('heading', { name: 'Tides' }).waitFor()
    await expect.poll(() => content.locator('html').evaluate('document.readyState')).toBe('complete')
    // Without a doctype, browsers would use their old layout rules.
    expect(await content.locator('html').evaluate('document.compatMode')).toBe('CSS1Compat')
  }
  // The order matters: the published page and the draft are checked first, then the promise lets
  // the scene save the rest, and the saved files are opened last.
  const showAll = async () => {
    isSeen = Promise.withResolvers()
    await open()
    await start('tides')
    await untilShown('Tides')
    await untilShown(/^Preview 1 \/ 1$/)
    isSeen.resolve()
    for (const title of ['Deck', 'Document']) {
      await page()
        .getByRole('article')
        .filter({ hasText: title })
        .getByRole('button', { name: title })
        .click()
      await page().getByRole('region', { name: title, exact: true }).waitFor()
      await untilShown(/^Preview/)
    }
    await openAgentFile(page(), project, 'file.html')
    await untilShown('file.html')
    await openAgentFile(page(), project, 'film.mp4')
    // The playlist must end in a message instead of a film, in both runs.
    await page().getByText('could not be loaded').waitFor()
  }

  await showAll()
  expect([...calls]).toEqual([])

  await page().evaluate(() => vedovudBridge.config.setAutoLoadRemoteImages(true))
  await reloadPage(screen.app)
  await showAll()
  // Two paths for each of the five places make ten. The comparison is exact, so even with pictures
  // allowed, a call for a style, font, film, script, form, socket or playlist segment fails the
  // test. Both lists are sorted, because the order of arrival is not fixed.
  const pictures = PLACES.flatMap(place => [`/${place}/background`, `/${place}/picture`])
  await expect.poll(() => [...calls].sort()).toEqual(pictures.sort())
})
