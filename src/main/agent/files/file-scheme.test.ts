/*
 * Drives the handler of the agent file scheme against a local backend whose requests are recorded
 * and whose answers can be replaced. `openScheme` fills the backend with files and installs the
 * handler, and its `request` passes an address straight to that handler. The tests compare the
 * answer, and some also the recorded requests and their cookies. The rules for the hosted backend
 * are checked on `findFileSource` alone, because the handler here runs with `isLocalhost`.
 */
import { expect, test } from 'vitest'
import { projectFiles } from '#local-backend/agent/project-files.ts'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { signedFiles } from '#local-backend/agent/signed-files.ts'
import { storedFiles } from '#local-backend/mail/files.ts'
import { bridgeHandbook } from '#local-backend/sample/agent/bridge-handbook.ts'
import { reviewSlides } from '#local-backend/sample/agent/review-slides.ts'
import { createNativeAgentHomeService } from '#main/agent/home/home-service.ts'
import { toAgentFileProxyUrl, toAgentQevServeUrl, toWidgetDocUrl } from '#shared/agent/file-url.ts'
import { AGENT_FILE_SCHEME } from '#shared/bridge/own-schemes.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { installAgentFileProxyHandler } from './file-scheme.ts'
import { findFileSource } from './file-source.ts'

const STORED = 'GET /api/files/s/{id}'
const SIGNED = 'GET /agent-files/{name}'
/**
 * Each digit equals its position, so bytes 3-5 are '345'.
 */
const DIGITS = '0123456789'

const openScheme = async () => {
  const { backend, auth, environment } = await openMailApi({ messagesPerMailbox: 0 })
  const { store, origins, requests } = backend
  const { id } = store
    .of(scriptedAgent)
    .projects.create({ type: 'vedovud_agent', name: '', sessionState: {} })
  for (const file of [...reviewSlides(), bridgeHandbook(), { path: 'digits.txt', content: DIGITS }])
    store.of(projectFiles).put(id, file)
  const file = { id: '1', filename: 'a.txt', mimeType: 'text/plain', size: DIGITS.length, text: DIGITS }
  store.of(storedFiles).set('1', file)

  const home = createNativeAgentHomeService({
    auth,
    environment,
    userDataPath: temporaryFolder(),
    // Listing project files needs only the requests of the home context, so no window and no
    // recents store has to exist.
    sendToAllWindows: () => undefined,
    agentRecentsStore: () => undefined,
  })
  afterUse(home.stop)
  home.startForUser('ada')
  // Only the first listed file is used. The tests expect the digits behind its signed address, so
  // digits.txt has to come first in the list.
  const [delivered] = await home.getProjectFiles(id)
  const schemes = installAgentFileProxyHandler({
    auth,
    environment: { ...environment, isLocalhost: true },
    loadsRemotePictures: () => false,
  })
  return {
    ...backend,
    signed: delivered?.downloadUrl ?? '',
    stored: `${origins.default}/api/files/s/1`,
    servePath: (path: string) => `/api/agent_sandbox/serve/${id}/${path}`,
    /** Whether each request contained the session. */
    sessionsSentTo: (endpoint: typeof STORED | typeof SIGNED) =>
      requests.to(endpoint).map(({ headers }) => headers.cookie === `session_id=${auth.getSessionId()}`),
    async request(url: string, headers: Record<string, string> = {}) {
      const asked = { url, method: 'GET', headers, signal: new AbortController().signal }
      const answer = await schemes[AGENT_FILE_SCHEME](asked)
      // A null body stays null, so that a refusal differs from an empty file.
      return { ...answer, body: answer.body && (await new Response(answer.body).text()) }
    },
  }
}

test('slides, documents, their resources, widgets and files arrive with the right type', async () => {
  const { request, requests, faults, servePath, signed, stored } = await openScheme()
  const slides = 'slide_serve/Design%20review.slides'
  // Maps each address to its type and a text from its body. 'JFIF' stands in plain letters near
  // the start of such a picture.
  const cases = {
    [toAgentQevServeUrl(servePath(`${slides}/slides/02.html?v=7`))]: ['text/html', 'Posts every 1.2 m'],
    [toAgentQevServeUrl(servePath(`${slides}/pictures/footbridge.jpg`))]: ['image/jpeg', 'JFIF'],
    [toAgentQevServeUrl(servePath('doc_serve/Bridge%20handbook.doc/index.html'))]: ['text/html', 'Oiling'],
    'vedovud-agent-file://qev-doc_serve/static/paged/paged.css': ['text/css', '.page'],
    [toWidgetDocUrl('<p>Tea</p>')]: ['text/html; charset=utf-8', '<p>Tea</p>'],
    [toAgentFileProxyUrl(signed)]: ['text/plain', DIGITS],
    [toAgentFileProxyUrl(stored)]: ['text/plain', DIGITS],
  }
  // The address is on both sides, so that a failure names its case.
  for (const [address, [type, text]] of Object.entries(cases)) {
    expect([address, await request(address)]).toEqual([
      address,
      {
        status: 200,
        headers: expect.objectContaining({ 'Content-Type': type }),
        body: expect.stringContaining(`${text}`),
      },
    ])
  }

  const headers = { 'content-type': 'text/plain', 'content-range': 'bytes 3-5/10' }
  // The handler must keep the 206, since a player would take a 200 for the whole file.
  faults.plan(STORED, { answer: { status: 206, headers, body: '345' } })
  const part = await request(toAgentFileProxyUrl(stored), { range: 'bytes=3-5' })
  expect(part).toMatchObject({ status: 206, headers: { 'Content-Range': 'bytes 3-5/10' }, body: '345' })
  expect(requests.to(STORED).at(-1)?.headers.range).toBe('bytes=3-5')
})

test('a playlist can be read, but players do not get it, because they would contact the servers in it', async () => {
  const { request, stored, faults } = await openScheme()
  const body = '#EXTM3U\nhttp://songs.example/1'
  // The plan covers both requests below. The type claims a video, so only the first seven bytes,
  // '#EXTM3U', can give the playlist away.
  faults.plan(STORED, { answer: { status: 200, headers: { 'content-type': 'video/mp4' }, body } }, 2)
  const address = toAgentFileProxyUrl(stored)
  // 'bytes=0-' asks for the whole file, but the mere presence of a range makes `readFile` look at
  // the beginning.
  expect(await request(address, { range: 'bytes=0-' })).toEqual({ status: 415, headers: {}, body: null })
  expect(await request(address)).toMatchObject({ status: 200, body })
})

test('the session is sent only to the paths of files, even if those redirect elsewhere', async () => {
  const { request, signed, stored, faults, sessionsSentTo } = await openScheme()
  await request(toAgentFileProxyUrl(signed))
  expect(sessionsSentTo(SIGNED)).toEqual([false])
  faults.plan(STORED, { answer: { status: 302, headers: { location: signed } } })
  expect(await request(toAgentFileProxyUrl(stored))).toMatchObject({ status: 200, body: DIGITS })
  // The record keeps growing: the first false is from the direct request above, the second from
  // the redirect, for which `openFile` decided anew about the session.
  expect([sessionsSentTo(STORED), sessionsSentTo(SIGNED)]).toEqual([[true], [false, false]])

  // The address redirects to itself. `openFile` gives up after the first request and five
  // redirects, and `readFile` turns its error into 502.
  faults.plan(STORED, { answer: { status: 302, headers: { location: stored } } }, Infinity)
  expect(await request(toAgentFileProxyUrl(stored))).toMatchObject({ status: 502 })
})

test('no address makes the backend do anything but read a file', async () => {
  const { request, origins, requests, servePath } = await openScheme()
  // The setup has already sent requests, so only the difference counts.
  const before = requests.all.length
  for (const path of [
    '/api/project/delete?project_id=1',
    '/api/files/../project/delete?project_id=1',
    '/api/files/..%2Fproject/delete?project_id=1',
    '/api/files/%ff/..%2Fproject/delete?project_id=1',
    '/api/user',
  ]) {
    // The URL parser resolves a plain '..' itself, which leaves the path of the deletion. It keeps
    // '..%2F', which `leavesItsFolder` finds after decoding. '%ff' cannot be decoded, and that
    // counts as leaving too.
    const answer = await request(toAgentFileProxyUrl(origins.default + path))
    expect([path, answer]).toEqual([path, { status: 404, headers: {}, body: null }])
  }
  // Keeps only the project's id from the path, which gives 'qev-slide_serve/<id>/digits.txt'. The
  // file exists, but outside any deck.
  const unscoped = `vedovud-agent-file://qev-slide_serve${servePath('').replace(/.*serve/, '')}digits.txt`
  for (const address of [
    toAgentFileProxyUrl('https://elsewhere.example/a.png'),
    unscoped,
    'vedovud-agent-file://',
  ])
    expect(await request(address)).toMatchObject({ status: 404 })
  // `readFile` would pass on a 404 of the backend in the same form, so only the count proves that
  // nothing was sent.
  expect(requests.all).toHaveLength(before)
})

test('a failure reaches the window only as a status', async () => {
  const { request, signed, stored, store, faults } = await openScheme()
  store.of(signedFiles).expire()
  expect(await request(toAgentFileProxyUrl(signed))).toEqual({ status: 403, headers: {}, body: null })
  // Lasts for all attempts, so that a repetition by the client cannot succeed.
  faults.plan(STORED, { drop: 'before-effect' }, Infinity)
  expect(await request(toAgentFileProxyUrl(stored))).toEqual({ status: 502, headers: {}, body: null })
})

test.for([
  ['https://www.viriroro.example/api/files/s/1', true],
  ['https://eu.viriroro-enterprise.example/api/files/s/1', true],
  ['http://www.viriroro.example/api/files/s/1', true],
  ['https://www.viriroro.example/api/agent_sandbox/serve/p/doc_serve/a.doc/index.html', true],
  ['https://box.blob.core.windows.net/c/a.pdf?sig=1', false],
  ['http://box.blob.core.windows.net/c/a.pdf?sig=1', undefined],
  ['https://blob.core.windows.net.evil.example/a', undefined],
  ['https://viriroro.example.evil.example/api/files/s/1', undefined],
  ['https://eu.viriroro.example/api/agent_sandbox/serve/p/doc_serve/a.doc/index.html', undefined],
  ['http://127.0.0.1:4870/api/files/s/1', undefined],
  ['http://127.0.0.1:9000/agent-files/a?sig=1', undefined],
] as const)('the hosted backend: %s is read with the session: %s', ([address, withAuth]) => {
  const environment = { getURL: (path: string) => `https://www.viriroro.example${path}`, isLocalhost: false }
  // Also reads VEDOVUD_STORAGE_HOSTS from the process, so the accepted storage address depends on
  // that variable being unset or covering its host.
  const source = findFileSource(address, environment)
  expect(source?.withAuth).toBe(withAuth)
  // Accepted http addresses must come back as https. The replacement leaves https addresses alone,
  // as they do not contain 'http:'.
  if (source) expect(source.url).toBe(address.replace('http:', 'https:'))
})
