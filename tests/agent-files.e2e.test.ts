/*
 * Checks how files of an agent's project reach the window: shown in frames, fetched as bytes and
 * saved as downloads. The setup fills one project, stores a private text outside it and loads a
 * host script into the page, through which the tests call the app's own functions. Frames answer
 * by posting messages to the window, and the backend's list of requests tells what really got
 * through. The tests share this one app, so counts of requests are compared with a count taken
 * just before.
 */
import { rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { beforeAll, expect, test } from 'vitest'
import { projectFiles } from '#local-backend/agent/project-files.ts'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { signedFiles } from '#local-backend/agent/signed-files.ts'
import { storedFiles } from '#local-backend/mail/files.ts'
import { bridgeHandbook } from '#local-backend/sample/agent/bridge-handbook.ts'
import { reviewSlides } from '#local-backend/sample/agent/review-slides.ts'
import { attachedPicture } from '#local-backend/sample/picture-files.ts'
import { toAgentFileProxyUrl, toAgentQevServeUrl, toWidgetDocUrl } from '#shared/agent/file-url.ts'
import { toWebAddress } from '#shared/bridge/own-schemes.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { buildPageScript, runPageScript } from './support/app/page-script.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

/**
 * The requests are listed by the pattern of their route, so this finds them whatever the project's
 * id is.
 */
const ROSTER = 'GET /api/v1/skills/me/projects/{id}/files'
const SECRET = 'The code is 4711.'

/** A page that tells the window what it can read from the address in its own. */
const SPY = `<!doctype html><script>
const tell = text => parent.postMessage(text, '*')
fetch(location.hash.slice(1)).then(answer => answer.text()).then(tell, () => tell('refused'))
</script>`

const openFiles = async () => {
  const { app } = await startMailScreen()
  const { store, origins, requests } = app.backend
  const { id } = store
    .of(scriptedAgent)
    .projects.create({ type: 'vedovud_agent', name: '', sessionState: {} })
  // Put into the project first, because the test of the picture takes the first entry of the
  // project's list.
  const picture = { path: 'Footbridge.jpg', content: attachedPicture('footbridge.jpg') }
  for (const file of [
    picture,
    ...reviewSlides(),
    bridgeHandbook(),
    { path: 'Spy.slides/slides/01.html', content: SPY },
  ])
    store.of(projectFiles).put(id, file)
  store.of(storedFiles).set('secret', {
    id: 'secret',
    filename: 'secret.txt',
    mimeType: 'text/plain',
    size: SECRET.length,
    text: SECRET,
  })
  const page = app.page()
  await runPageScript(page, await buildPageScript('agent-files-host.ts'))
  // The value is a promise, and evaluate waits for it, so the tests cannot call the host script
  // too early.
  await page.evaluate('agentFilesHost.isReady')
  // The path must already be encoded, as in "Design%20review", because it goes into the address as
  // it is.
  const served = (path: string) => toWebAddress(toAgentQevServeUrl(`/api/agent_sandbox/serve/${id}/${path}`))
  return { app, store, requests, id, page, served, secret: `${origins.default}/api/files/s/secret` }
}

/** Shows a frame with the rights that viewers give, and resolves with its first message. */
const hearFrame = (page: Page, address: string, sandbox: string) =>
  page.evaluate<string>(`new Promise(resolve => {
    const frame = Object.assign(document.createElement('iframe'), { src: ${JSON.stringify(address)} })
    frame.sandbox = '${sandbox}'
    addEventListener('message', event => {
      if (event.source !== frame.contentWindow) return
      frame.remove()
      resolve(event.data)
    })
    document.body.append(frame)
  })`)

/**
 * The function runs in the page and cannot see variables of the test, so the id is passed as an
 * argument. A failed answer becomes an empty list, which callers notice by the missing first
 * entry.
 */
const readRoster = (page: Page, projectId: string) =>
  page.evaluate(async id => {
    const answer = await vedovudBridge.nativeAgent.homeProjectFiles({ projectId: id })
    return answer.success ? answer.data : []
  }, projectId)

let files: Awaited<ReturnType<typeof openFiles>>

beforeAll(async () => {
  files = await openFiles()
})

test('slides, documents, widgets and pictures show', async () => {
  const { page, served, id } = files
  const frames = [
    [served('slide_serve/Design%20review.slides/slides/02.html'), 'The railing', '2'],
    [served('slide_serve/Design%20review.slides/slides/03.html'), 'The lighting', '3'],
    [served('doc_serve/Bridge%20handbook.doc/index.html'), 'Through the year', '2 / 3'],
  ] as const
  for (const [address, heading, number] of frames) {
    await page.evaluate(`document.body.insertAdjacentHTML('beforeend',
      '<iframe id="shown" sandbox="allow-scripts allow-same-origin" src="${address}"></iframe>')`)
    const frame = page.frameLocator('#shown')
    // Being attached is enough here, since the frame is added at the end of the body and its
    // content need not be in view.
    await frame.getByRole('heading', { name: heading }).waitFor({ state: 'attached' })
    // The number comes from the shared script.
    await frame.getByText(number, { exact: true }).waitFor({ state: 'attached' })
    // The next round uses the same id, so the old frame has to go first.
    await page.evaluate("document.querySelector('#shown').remove()")
  }
  const widget = toWidgetDocUrl(`<script>parent.postMessage('widget of ' + origin, '*')</script>`)
  // Without allow-same-origin a sandboxed frame has an opaque origin, which a script reads as
  // "null".
  expect(await hearFrame(page, toWebAddress(widget), 'allow-scripts')).toBe('widget of null')

  const [picture] = await readRoster(page, id)
  // Errors resolve the promise too. A picture that fails to load has width 0 and fails the check
  // below, where it would otherwise wait forever.
  const width = await page.evaluate(`new Promise(resolve => {
    const picture = Object.assign(new Image(), { src: '${toAgentFileProxyUrl(picture?.downloadUrl)}' })
    picture.onload = picture.onerror = () => resolve(picture.naturalWidth)
  })`)
  expect(width).toBeGreaterThan(100)
})

test("a page by the agent cannot read the user's files, but the window can", async () => {
  const { page, served, secret, requests } = files
  const address = toWebAddress(toAgentFileProxyUrl(secret))
  // The window reads the address successfully first, so a refusal in the frames cannot come from a
  // wrong address.
  expect(await page.evaluate(url => fetch(url).then(answer => answer.text()), address)).toBe(SECRET)
  const spy = served('slide_serve/Spy.slides/slides/01.html')
  const otherSlide = served('slide_serve/Design%20review.slides/slides/02.html')
  // Two addresses with two sets of rights make four frames. The spy takes the address after the
  // "#", and it is refused both the user's file and another slide of the same project.
  for (const wanted of [address, otherSlide])
    for (const sandbox of ['allow-scripts', 'allow-scripts allow-same-origin'])
      expect(await hearFrame(page, `${spy}#${wanted}`, sandbox)).toBe('refused')

  // Turns "/api/files/s/secret" into "/api/project/delete?project_id=1", to ask the same proxy for
  // something that is not a file.
  const deletion = toWebAddress(toAgentFileProxyUrl(secret.replace(/files.*/, 'project/delete?project_id=1')))
  expect(await page.evaluate(url => fetch(url).then(({ status }) => status), deletion)).toBe(404)
  // The backend could have given the 404 itself; the empty list shows that the request never came
  // that far.
  expect(requests.to('GET /api/project/delete')).toEqual([])
})

test('a file whose address has expired loads after one request to its project, and is saved once', async () => {
  const { page, id, store, requests, app } = files
  const [file] = await readRoster(page, id)
  if (!file) throw new Error('The project has no file')
  // The list was read before this, so the file still carries the address that has now expired.
  store.of(signedFiles).expire()
  // Counted after reading the list, which is itself a request of this kind.
  const before = requests.to(ROSTER).length
  const asked = JSON.stringify({ ...file, projectId: id })
  // Returns the length instead of the bytes, which is all that the comparison needs.
  const read = await page.evaluate(`agentFilesHost.fetchAgentFileBytes(${asked})
    .then(({ bytes, urlRefreshed }) => ({ length: bytes.length, urlRefreshed }))`)
  expect(read).toEqual({ length: file.size, urlRefreshed: true })
  expect(requests.to(ROSTER)).toHaveLength(before + 1)

  // Starts two downloads of the same file at once. Both report success, but a single message
  // appears, so they count as one.
  const download = () =>
    page.evaluate(`Promise.all([1, 2].map(() => agentFilesHost.downloadAgentFile(${asked}, 'card')))`)
  expect(await download()).toEqual(['ok', 'ok'])
  expect(await page.evaluate('agentFilesHost.toastTexts()')).toEqual(['Downloaded'])
  const copy = join(`${app.environment.HOME}`, 'Downloads', file.name)
  expect(statSync(copy).size).toBe(file.size)
  // The copy is still in the folder, so it is used again. Once it is deleted, the same call has to
  // save the file anew.
  expect(await download()).toEqual(['reused', 'reused'])
  rmSync(copy)
  expect(await download()).toEqual(['ok', 'ok'])
  expect(statSync(copy).size).toBe(file.size)

  const seen = requests.to('GET /agent-files/{name}').map(({ headers }) => headers.cookie)
  // A set with undefined alone means that none of these requests carried a cookie. It also fails
  // if there was no request at all, since the set would then be empty.
  expect(new Set(seen)).toEqual(new Set([undefined]))
})
