/*
 * Checks the agent's projects over HTTP: the list and its changes, signed file addresses, served
 * sample files and the chain of earlier chat sessions. Each test calls openProjects for a backend
 * with an open session, prepares data directly in the store, and then reads it through the API as
 * an application would. Refusals mostly show in the "status" of the JSON answer, not in the HTTP
 * status.
 */
import { expect, test } from 'vitest'
import { startBackend } from '#tests/support/local-backend.ts'
import type { SampleOptions } from '../sample/sample-data.ts'
import { sessions } from '../sessions.ts'
import { projectFiles } from './project-files.ts'
import type { StoredMessage } from './project-records.ts'
import { scriptedAgent } from './scripted-agent.ts'
import { signedFiles } from './signed-files.ts'

type Answer = Readonly<{ status: number; data: Readonly<Record<string, unknown>> }>

/**
 * Mailboxes are empty by default, as these tests need no mail. The options of a test are spread
 * last, so they can override that.
 */
const openProjects = async (sample: SampleOptions = {}) => {
  const { origins, store } = await startBackend({ messagesPerMailbox: 0, ...sample })
  const { projects } = store.of(scriptedAgent)
  const headers = { cookie: `session_id=${store.of(sessions).open()}` }
  const get = async (path: string) =>
    (await fetch(origins.default + path, { headers })).json() as Promise<Answer>
  const update = async (body: object) => {
    const request = { method: 'POST', headers, body: JSON.stringify(body) }
    return (await fetch(`${origins.default}/api/project/update`, request)).json()
  }
  const create = (name: string, isPrepared = false) =>
    projects.create({ type: 'vedovud_agent', name, sessionState: {}, isPrepared }).id
  const list = async (query = '') => {
    const { data } = await get(`/api/project/my?from=agents&${query}`)
    return data.projects as Readonly<{ id: string; name: string; is_delete: boolean }>[]
  }
  // encodeURI escapes spaces but keeps the slashes, so a nested path stays a path.
  const isServed = async (path: string) => (await fetch(origins.default + encodeURI(path), { headers })).ok
  return { store, projects, headers, get, isServed, update, create, list }
}

test('the list has the latest change first, includes deleted conversations and leaves out prepared ones', async () => {
  const { projects, get, update, create, list } = await openProjects()
  const [first, second, third] = ['first', 'second', 'third'].map(name => create(name))
  create('prepared', true)
  // Five seconds ahead, so that the message counts as a later change than the update of the third
  // project, which comes after it in the test.
  const createdAt = new Date(Date.now() + 5000).toISOString()
  projects.addMessage(`${first}`, { id: 'm', role: 'user', content: 'Hello', created_at: createdAt })
  expect(await update({ id: third, is_pinned: true, name: ' Third ' })).toEqual({ status: 0 })
  expect((await list())[0]).toMatchObject({ id: first })
  expect((await list('skip_pinned=true')).map(({ id }) => id)).not.toContain(third)
  expect(projects.get(`${third}`)?.name).toBe('Third')

  await get(`/api/project/delete?project_id=${second}`)
  const gone = (await list()).filter(project => project.is_delete)
  expect(gone.map(({ id }) => id)).toEqual([second])
  // The first, the third and the deleted second project. The prepared one is missing.
  expect(await list()).toHaveLength(3)
  expect(await get(`/api/project?id=${second}`)).toMatchObject({ status: -2 })
  expect(await update({ id: second, name: 'Back' })).toMatchObject({ status: -2 })
})

test('a file can be read by its signed address without a session, until the address expires', async () => {
  const { store, headers, get, create } = await openProjects()
  const id = create('Files')
  store.of(projectFiles).put(id, { path: 'out/a b.json', content: '{ "n": 12345678901234567890 }' })
  // Fetched anew on each call, because the addresses it contains can expire during the test.
  const roster = async () =>
    (await get(`/api/v1/skills/me/projects/${id}/files`)) as unknown as {
      files: [{ download_url: string }]
    }
  const { files } = await roster()
  // The size is in bytes: 7 up to the number, 20 digits and 2 after it make 29. The number exceeds
  // what JavaScript holds exactly, so parsing and printing the file again would change its digits.
  expect(files).toMatchObject([{ name: 'a b.json', path: 'out/a b.json', kind: 'json', size: 29 }])
  const address = files[0].download_url
  expect(await (await fetch(address)).text()).toBe('{ "n": 12345678901234567890 }')
  // With the session cookie the same address is answered with 400, which tells this case from the
  // 403 of an altered or expired address.
  expect((await fetch(address, { headers })).status).toBe(400)
  expect((await fetch(`${address}x`)).status).toBe(403)
  store.of(signedFiles).expire()
  expect((await fetch(address)).status).toBe(403)
  expect((await fetch((await roster()).files[0].download_url)).status).toBe(200)
})

test.for([
  ['sample-review', 'slide_serve', 5],
  ['sample-bridge', 'doc_serve', 1],
] as const)('the files of the agent in %s are listed and can be opened', async ([id, route, count]) => {
  const { get, isServed } = await openProjects({ isLifelike: true })
  const { data } = await get(`/api/project?id=${id}`)
  const { messages } = data.session_state as { messages: StoredMessage[] }
  // The content of the tool message is JSON. A deck lists its slides; a document has no such list,
  // so its index page stands in as the one path to open.
  const { doc, slides = [`${doc}.doc/index.html`] } = JSON.parse(
    `${messages.find(({ role }) => role === 'tool')?.content}`,
  )
  const served = slides.map((path: string) => isServed(`/api/agent_sandbox/serve/${id}/${route}/${path}`))
  // Comparing with an array of the expected length checks the number of files as well as that each
  // one opens.
  expect(await Promise.all(served)).toEqual(Array(count).fill(true))
})

test("a long sample conversation can be read back to its beginning, and a colleague's one cannot be changed", async () => {
  const { get, update, list } = await openProjects({ isLifelike: true })
  const { data: project } = await get('/api/project?id=sample-boathouse')
  const beginningOf = ({ messages }: Record<string, unknown>) => (messages as StoredMessage[])[0]
  let first = beginningOf(project.session_state as Record<string, unknown>)
  const visited: unknown[] = [project.current_chat_session_id]
  // A session that continues an earlier one begins with a message that names it. The loop follows
  // these ids back until the first message names none.
  while (first?.compact_chat_session_id) {
    const id = first.compact_chat_session_id
    visited.push(id)
    const { data } = await get(
      `/api/agent/get_chat_session?project_id=sample-boathouse&chat_session_id=${id}`,
    )
    first = beginningOf(data)
  }
  expect(first?.role).toBe('user')
  // The ids were visited from the present session backwards, so the history must have the newest
  // first.
  expect(project.chat_session_history).toEqual(visited.map(id => ({ id })))

  const foreign = 'sample-harbour-club'
  // A colleague's project answers -13, unlike the -2 of a deleted one, and must still be listed as
  // not deleted afterwards.
  expect(await update({ id: foreign, name: 'Mine' })).toMatchObject({ status: -13 })
  expect(await get(`/api/project/delete?project_id=${foreign}`)).toMatchObject({ status: -13 })
  expect((await list()).find(({ id }) => id === foreign)?.is_delete).toBe(false)
})
