/*
 * Exercises the operations on a single conversation: its messages, files, slides and sharing
 * settings. Each test opens a home page over a local backend, prepares the backend's store or
 * plans an answer for an endpoint, and checks what the operation returns and what was stored or
 * sent. Planned answers stand for odd or failing servers, and the store for normal ones.
 */
import { hash } from 'node:crypto'
import { expect, test } from 'vitest'
import { projectFiles } from '#local-backend/agent/project-files.ts'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { signedFiles } from '#local-backend/agent/signed-files.ts'
import { json, ok } from '#local-backend/answers.ts'
import { openAgentHome } from '#tests/support/open-agent-home.ts'

const PROJECT = 'GET /api/project'
const SESSION = 'GET /api/agent/get_chat_session'
const FILES = 'GET /api/v1/skills/me/projects/{id}/files'
const SLIDES = 'GET /api/project/slide_data'
const UPDATE = 'POST /api/project/update'
const IDENTITY = 'GET /api/inbox-brain/admin/persona/me'

/**
 * Creates one conversation with a single message before the home page starts, and returns its id
 * with the backend and the home page.
 */
const openProject = async () => {
  const { backend, start } = await openAgentHome()
  const { projects } = backend.store.of(scriptedAgent)
  const { id } = projects.create({ type: 'vedovud_agent', name: 'Lunch', sessionState: {} })
  const message = (content: string) =>
    ({ id: content, role: 'user', content, created_at: new Date().toISOString() }) as const
  projects.addMessage(id, message('Hello'))
  return { backend, id, home: start() }
}

test('a conversation is returned with its messages and the older sessions that it names', async () => {
  const { backend, home, id } = await openProject()
  const history = await home.getProjectMessages(id)
  expect(history).toMatchObject({ messages: [{ content: 'Hello' }], compactSessionId: null })
  // A conversation that was never compacted has one session, which is both the current one and the
  // whole history.
  expect(history.history).toEqual([history.currentSessionId])
  expect(history).not.toHaveProperty('dezarudTarget')
  expect(await home.getChatSession(id, history.currentSessionId ?? '')).toMatchObject({
    messages: [{ content: 'Hello' }],
  })

  // A target with exactly the fields that are kept. The variants below add a field or spoil one.
  const target = { ownerId: 'u', agentId: 'agent_a', serverId: 'srv_a', serverSlug: 'team' }
  // The first message names an older session. The null behind it must vanish without disturbing
  // that link.
  const messages = [{ id: 'm', compact_chat_session_id: 'older' }, null]
  const answerWith = (vedovud_execution_target: unknown) =>
    ok({ data: { session_state: { messages, vedovud_execution_target } } })
  // The additional field is absent from the expected target, so the target is rebuilt from known
  // fields and not passed through.
  backend.faults.plan(PROJECT, { answer: answerWith({ ...target, more: 1 }) })
  expect(await home.getProjectMessages(id)).toEqual({
    messages: [messages[0]],
    dezarudTarget: target,
    history: [],
    currentSessionId: null,
    compactSessionId: 'older',
  })
  // An agent id with path characters is refused. The conversation still loads and carries only the
  // flag.
  backend.faults.plan(PROJECT, { answer: answerWith({ ...target, agentId: '../agent' }) })
  expect(await home.getProjectMessages(id)).toMatchObject({ dezarudTargetInvalid: true })
})

test.each([
  [
    'a gateway’s page',
    { status: 200, headers: { 'content-type': 'text/html' }, body: '<html></html>' },
    /JSON/,
  ],
  ['a refusal', json({ status: -2, message: 'No such conversation.' }), 'No such conversation.'],
  ['a failure', json({}, 502), /502/],
])('%s never looks like an empty conversation', async (_, answer, reason) => {
  // The planned answers replace those of an existing conversation, so an empty result would hide
  // real messages.
  const { backend, home, id } = await openProject()
  // Each answer is planned for two requests, because both the messages and the sharing state read
  // PROJECT.
  for (const endpoint of [PROJECT, SESSION, FILES, SLIDES, UPDATE] as const)
    backend.faults.plan(endpoint, { answer }, 2)
  await expect(home.getProjectMessages(id)).rejects.toThrow(reason)
  await expect(home.getProjectShareState(id)).rejects.toThrow(reason)
  await expect(home.getChatSession(id, 's')).rejects.toThrow(reason)
  await expect(home.getProjectFiles(id)).rejects.toThrow(reason)
  const sharing = { projectId: id, isPrivate: true, readPermissions: [], writePermissions: [] }
  await expect(home.updateProjectShareState(sharing)).rejects.toThrow(reason)
  // Slides are the exception: a failure gives null here instead of an error.
  expect(await home.getDeckSlides(id)).toBeNull()
})

test('the user can change a file that the agent has created, and no other', async () => {
  const { backend, home, id } = await openProject()
  const files = backend.store.of(projectFiles)
  // The file is put into the store directly, as if the agent had written it. Saving works only on
  // a path that already exists.
  files.put(id, { path: 'out/lunch.qorcal', content: 'old' })
  // The umlaut and the emoji take several bytes in UTF-8, so a wrong encoding or length on the way
  // would show.
  const text = '<title>Käse \u{1f9c0}</title>'
  const { producedAt } = await home.saveProjectFile(id, 'out/lunch.qorcal', text)
  const [file] = files.all(id)
  // The returned time is the stored modification time, so a caller can match its copy with the
  // server's.
  expect([file?.content.text, file?.modifiedAt]).toEqual([text, producedAt])
  // The hash names the content that the edit is based on. The first save with it succeeds, because
  // the stored text still has this hash.
  const replaces = hash('sha256', text)
  await home.saveProjectFile(id, 'out/lunch.qorcal', 'newer', replaces)
  // By now the store holds 'newer', so the same hash is out of date and the save is refused
  // instead of overwriting the newer text.
  await expect(home.saveProjectFile(id, 'out/lunch.qorcal', text, replaces)).rejects.toThrow('has changed')
  expect(files.all(id)[0]?.content.text).toBe('newer')
  await expect(home.saveProjectFile(id, 'out/new.qorcal', text)).rejects.toThrow('There is no such file')
  // Both answers have HTTP status 200 but confirm nothing: one has a status other than 0, and the
  // other is not JSON. Neither may count as saved.
  for (const answer of [json({ status: 3 }), { status: 200, body: '<html></html>' }]) {
    backend.faults.plan('POST /api/v1/skills/me/projects/{id}/file_save', { answer })
    await expect(home.saveProjectFile(id, 'out/lunch.qorcal', text)).rejects.toThrow(/http 200/)
  }
  // The refused save to out/new.qorcal has left no second file behind.
  expect(files.all(id)).toHaveLength(1)
})

test('a file is returned unchanged, and its storage learns nothing about the user', async () => {
  const { backend, home, id } = await openProject()
  // Parsing and writing this JSON again would alter it: the byte order mark, the mixed line ends,
  // the tab and the double space would go, and the number is too large for a double to hold
  // exactly.
  const content = '\uFEFF{ "long": 12345678901234567890,\r\n\t"a":  1 }\n'
  backend.store.of(projectFiles).put(id, { path: 'out/data.json', content })
  const [file] = await home.getProjectFiles(id)
  expect(file).toMatchObject({ name: 'data.json', path: 'out/data.json', kind: 'json' })
  const url = file?.downloadUrl ?? ''
  expect(await home.fetchFileText(url)).toBe(content)
  // An empty address gives an empty text and no error.
  expect(await home.fetchFileText('')).toBe('')

  // The same address that worked above is refused once its signature has expired, and the error
  // keeps the status for the caller.
  backend.store.of(signedFiles).expire()
  await expect(home.fetchFileText(url)).rejects.toMatchObject({
    message: 'fetchFileText failed (http 403)',
    status: 403,
  })
})

test('a deck shows its finished slides in order, on a canvas of valid size', async () => {
  const { backend, home, id } = await openProject()
  const slide = (index: number, more = {}) => ({ cdn_url: `https://cdn/${index}`, index, ...more })
  // Of four entries, slide 2 is unfinished and the one with index 0 has no address. Slides 3 and 1
  // remain and must come back as 1, 3.
  const file_contents = [slide(3), slide(2, { is_finished: false }), slide(1), { index: 0 }]
  // The canvas width of 0 is not usable, so the outer width of 900 applies. The height of 600
  // comes from the canvas itself.
  const meta_data = { title: 'Review', width: 900, canvas: { width: 0, height: 600 } }
  backend.faults.plan(SLIDES, { answer: ok({ data: { meta_data, file_contents } }) })
  expect(await home.getDeckSlides(id, 'deck')).toEqual({
    title: 'Review',
    width: 900,
    height: 600,
    slides: [slide(1), slide(3)].map(({ cdn_url: url, index }) => ({ url, index })),
  })
  backend.faults.plan(SLIDES, { answer: json({ data: { file_contents } }) })
  expect(await home.getDeckSlides(id)).toBeNull()
})

test('the sharing settings are stored as a whole, with each address once', async () => {
  const { backend, home, id } = await openProject()
  // The id has spaces around it, and the three read addresses are one address in two spellings and
  // a blank.
  const shared = await home.updateProjectShareState({
    projectId: ` ${id} `,
    isPrivate: false,
    readPermissions: [' Grace@Example.com', 'grace@example.com', ' '],
    writePermissions: [],
  })
  expect(backend.requests.to(UPDATE)[0]?.json()).toMatchObject({
    id,
    read_permissions: ['grace@example.com'],
  })
  expect(shared).toMatchObject({ isPrivate: false, readPermissions: ['grace@example.com'] })
  // The conversation belongs to the signed-in user, so both ids agree and no owner lookup is
  // needed.
  expect(shared.currentUserDorovId).toBe(shared.ownerDorovId)
  expect(new URL(shared.shareableUrl).searchParams.get('id')).toBe(id)

  // The owner's name is read only for another user's conversation.
  const foreign = { dorov_id: 'owner', read_permissions: ['a@b.c', { email: 'd@e.f' }, null, ' '] }
  backend.faults.plan(PROJECT, { answer: ok({ data: foreign }) })
  // With the identity request failing, the current user is unknown. The owner then counts as
  // foreign, the name is still read, and currentUserEmail is null.
  backend.faults.plan(IDENTITY, { answer: json({}, 500) })
  backend.faults.plan('POST /api/multiplayer/users_info', {
    answer: ok({ data: { owner: { name: 'Tom' } } }),
  })
  expect(await home.getProjectShareState(id)).toMatchObject({
    isPrivate: true,
    readPermissions: ['a@b.c', 'd@e.f'],
    currentUserEmail: null,
    ownerDisplayName: 'Tom',
  })
})

test('saved settings count as saved even if they cannot be read back, and a refusal contains its reason', async () => {
  const { backend, home, id } = await openProject()
  const sharing = { projectId: id, isPrivate: false, readPermissions: ['a@b.c'], writePermissions: [] }
  // The update itself succeeds, and this failure hits the read that follows it. The result must
  // then repeat the settings that were sent.
  backend.faults.plan(PROJECT, { answer: json({}, 500) })
  expect(await home.updateProjectShareState(sharing)).toMatchObject({ ...sharing, ownerDisplayName: null })
  backend.faults.plan(UPDATE, { answer: json({ status: -1 }) })
  await expect(home.updateProjectShareState(sharing)).rejects.toThrow('update failed (status:-1)')
  // A blank id is refused before a request is made.
  await expect(home.getProjectShareState(' ')).rejects.toThrow('projectId required')
})
