/*
 * Runs the scripted agent end to end: a backend is started, raw sockets attach to a project, and
 * prompts go out as frames. What a client hears is folded back into answers and compared with what
 * the project keeps in the store. Tests share no state, because each one starts its own backend
 * through `openAgent`. Within a test the store is shared with the running server, so setting a
 * field of `agent.conduct` or pushing a scene changes what the next frames do. Order matters: a
 * test waits for a frame or a stored message before it takes the step that depends on it.
 */
import { expect, test } from 'vitest'
import { parseVedovudFile } from '#shared/agent/email-draft-file.ts'
import { RULE_AGENT_MARKER, RULE_CATALOG_MARKER, RULE_TARGET_MARKER } from '#shared/agent/rule-formats.ts'
import { foldAnswers, RawAgentSocket } from '#tests/support/agent/raw-agent-socket.ts'
import { startBackend } from '#tests/support/local-backend.ts'
import { openRelay } from '#tests/support/relay.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { FILE_WRAPPER_PATH, PRIVATE_URL_PREFIX, storeAsFile } from '../mail/files.ts'
import { mailboxes } from '../mail/mailboxes.ts'
import { inlinePicture } from '../sample/inline-pictures.ts'
import { PRIYA } from '../sample/recent/people.ts'
import { sessions } from '../sessions.ts'
import { projectFiles } from './project-files.ts'
import { scriptedAgent } from './scripted-agent.ts'

/**
 * Stands at the start of a spoken answer. It goes into a regular expression unescaped below, so it
 * must stay free of characters with a special meaning there.
 */
const SCRIPTED = 'Scripted sample, no model: '

/**
 * Creates the project directly in the store, so a test can attach to it at once without going
 * through `init` and a sandbox that boots. The helpers it returns all work on this one project.
 */
const openAgent = async () => {
  // The mailboxes are asked to start with no messages, so a test that depends on a particular
  // letter delivers it itself.
  const backend = await startBackend({ messagesPerMailbox: 0 })
  const { origins, store } = backend
  // This has to be the same instance that answers the sockets. Otherwise scenes and conduct set by
  // a test would have no effect on the server.
  const agent = store.of(scriptedAgent)
  const { id } = agent.projects.create({ type: 'vedovud_agent', name: 'Test', sessionState: {} })
  const get = async (path: string) => {
    const headers = { cookie: `session_id=${store.of(sessions).open()}` }
    return (await fetch(origins.default + path, { headers })).json()
  }
  // Does not wait for `sys.ready`, so that a test can also look at a refusal or a slow boot. The
  // payload is spread last: `project_id: undefined` therefore takes the default project away and
  // leads to the `init` branch of the agent.
  const attach = async (payload: object = {}, origin = origins.default) => {
    const socket = new RawAgentSocket(origin, store.of(sessions).open())
    await socket.attach({ project_id: id, ...payload })
    return socket
  }
  // For tests that want to ask at once: the agent sends `sys.ready` after the connection has
  // joined the conversation.
  const attachReady = async () => {
    const socket = await attach()
    await socket.next('sys.ready')
    return socket
  }
  // Reads the store, not the socket. Assistant messages that carry tool calls are left out, which
  // leaves the spoken text.
  const keptAnswers = () =>
    agent.projects
      .messagesOf(id)
      .filter(({ role, tool_calls: calls }) => role === 'assistant' && !calls)
      .map(({ content }) => content)
  return { backend, agent, projectId: id, get, attach, attachReady, keptAnswers }
}

// All prompts go through one connection, one after the other. "goodbye" has to be the last, since
// it ends with `sys.bye` instead of the end of an ask.
test('a prompt that begins with the name of a scene plays it, and any other gets the list', async () => {
  const { attachReady, keptAnswers } = await openAgent()
  const app = await attachReady()
  // A row holds the prompt, the source of a regular expression for the answer, and the reason for
  // the end. "hello, agent" plays "hello" because a comma may follow a name. "Hellos" has a letter
  // there, so it falls through to the list, recognised by its entry "- lost connection". "The
  // emails you listed…" begins with none of the names in this table and has to be found by a
  // marker or an opening.
  const cases = [
    ['hello, agent', 'hello!', 'completed'],
    ['Hellos', '- lost connection', 'completed'],
    ['steps', 'That was every tool', 'completed'],
    ['plan', 'The invitation is written', 'completed'],
    ['mail search', 'I have read these letters', 'completed'],
    ['mail again', 'the last word of', 'completed'],
    ['mail filter', 'I have looked at \\d+ messages', 'completed'],
    ['The emails you listed for my request are too broad to scan', 'I have looked at', 'completed'],
    ['mail refusal', 'I could not look', 'completed'],
    ['mail draft', 'Read it before you send it', 'completed'],
    ['calendar action', 'confirm what suits you', 'completed'],
    ['deck', 'The slides are ready', 'completed'],
    ['document', 'can print it', 'completed'],
    ['results', 'still on its way', 'completed'],
    ['skill', 'Add the skill', 'completed'],
    ['widget', 'from the town side', 'completed'],
    ['page', 'Whoever has the address', 'completed'],
    ['rule: archive newsletters', 'under “Automations”[^]*“archive newsletters”', 'completed'],
    ['inbox rules', '```inbox_rules\n', 'completed'],
    ['sub-agent', 'My helper has finished', 'completed'],
    ['failure', 'I begin to answer', 'error'],
    ['goodbye', 'My sandbox closes now', undefined],
  ] as const
  for (const [prompt, answer, reason] of cases) {
    const askId = app.ask(prompt, { client_message_id: `own ${prompt}` })
    // Without a reason there is no `qev.ask.ended` to wait for; the sandbox says goodbye as idle.
    if (reason) expect(await app.next('qev.ask.ended', { ask_id: askId })).toMatchObject({ reason })
    else expect(await app.next('sys.bye')).toEqual({ reason: 'idle' })
    // `[^]*` also crosses line breaks, which `.` would not. With no `m` flag, `^` ties the prefix
    // to the very start of the answer.
    expect(foldAnswers([app]).at(-1)).toMatch(new RegExp(`^${SCRIPTED}[^]*${answer}`))
    // The id contains the prompt, so the echo of an earlier turn cannot satisfy a later one.
    const echo = expect.objectContaining({ role: 'user', client_message_id: `own ${prompt}` })
    expect(app.events).toContainEqual(echo)
  }
  // What was streamed must equal what was stored, in number, order and wording, including the
  // answer that broke off with an error.
  expect(foldAnswers([app])).toEqual(keptAnswers())
  expect(await app.next('sys.error')).toMatchObject({ code: 'agent_failed', fatal: true })

  // Attaches to the same project again after the goodbye, which shows that the conversation can be
  // taken up by a new connection.
  const next = await attachReady()
  const refusedId = next.ask('refusal')
  // A refused ask is answered in its ack. The "hello" after it shows that the refusal does not
  // block the conversation.
  expect(await next.next('qev.ack', { ask_id: refusedId })).toMatchObject({
    rejected: { code: 'ask_refused' },
  })
  next.ask('hello')
  await next.next('qev.ask.ended')
})

// `test.for` hands over a row as one array, hence the destructuring, and `%s` takes its first
// entry. The prompts begin with no scene name, so the list answers and puts the subject in front.
// In the second row the text has only an id, and the subject comes from the session state.
test.for([
  ['an e-mail', 'Sum it up\n\nAbout this email thread:\n- Subject: Lamps\n- From: Bo', {}],
  ['an e-mail that only its ids tell', 'Sum it up\n\n[anchors: message_id=m1]', { subject: 'Lamps' }],
  ['an event', 'About this calendar event:\n- Title: Lamps', {}],
] as const)('a prompt about %s is answered with its subject', async ([, prompt, email_attachment]) => {
  const { attachReady } = await openAgent()
  const app = await attachReady()
  const askId = app.ask(prompt, { message_session_state: { email_attachment } })
  await app.next('qev.ask.ended', { ask_id: askId })
  // The subject and the list are separate paragraphs, so `.+` needs the `s` flag to reach from one
  // to the other.
  expect(foldAnswers([app]).at(-1)).toMatch(/“Lamps”.+- lost connection/s)
})

test('a question about a draft is answered with its subject, even if the prompt only contains its id', async () => {
  const { backend, attachReady, keptAnswers } = await openAgent()
  const app = await attachReady()
  const { id } = backend.store.of(mailboxes).of('gmail').deliver({ subject: 'Pier' })
  // The first context carries its subject. The second has just the id of the delivered message, so
  // the subject must be looked up in the mailbox.
  const contexts = [{ current_draft: { subject: 'Plan' } }, { draft_reference: { messageId: id } }]
  // The ask is sent while the arguments of `next` are evaluated, so its id is known before the
  // wait begins. The turns run one after the other, which fixes the order of the two answers.
  for (const context of contexts)
    await app.next('qev.ask.ended', { ask_id: app.ask(`Is it polite?\n\n${JSON.stringify(context)}`) })
  expect(keptAnswers()).toEqual([expect.stringContaining('“Plan”'), expect.stringContaining('“Pier”')])
})

test('the agent delivers an answer and a new mail with a file, ready to be sent', async () => {
  const { attachReady, backend, projectId } = await openAgent()
  // The letter that gets answered: its subject must come back as "Re: Larch?".
  backend.store.of(mailboxes).of('gmail').deliver({ subject: 'Larch?' })
  const app = await attachReady()
  await app.next('qev.ask.ended', { ask_id: app.ask('mail draft') })
  const files = backend.store.of(projectFiles)
  // Reads the delivered file from the store and parses it with the parser in `#shared`, so the
  // format is checked along with the content.
  const draftAt = (path: string) => parseVedovudFile(files.find(projectId, path)?.content.text ?? '')
  expect(draftAt('drafts/Answer.vedovud')).toMatchObject({
    subject: 'Re: Larch?',
    replyToMessageId: expect.any(String),
  })
  expect(draftAt('drafts/Drawings.vedovud')).toMatchObject({
    attachments: [{ name: 'Drawings as built.pdf', type: 'application/pdf', size: expect.any(Number) }],
  })
})

test('a rule follows from the words of the request, and a change builds on the last proposal', async () => {
  const { attachReady } = await openAgent()
  const app = await attachReady()
  // Takes the rule out of the fenced block of the last answer. Splitting at the fences gives
  // "email_rule", a line break and the JSON as the second piece; without the word, `JSON.parse`
  // accepts the rest, as it ignores white space. An answer without a block leads to empty text, on
  // which `JSON.parse` throws.
  const propose = async (prompt: string) => {
    await app.next('qev.ask.ended', { ask_id: app.ask(prompt) })
    return JSON.parse(`${foldAnswers([app]).at(-1)}`.split('```')[1]?.replace('email_rule', '') ?? '')
  }
  // Builds a prompt in which the request stands between an opening line and the catalog marker.
  // `more` follows the catalog, where a further marker can go.
  const seed = (request: string, more = '') => `Plan it.\n${request}\n${RULE_CATALOG_MARKER}\n${more}\n`
  // The request is broken in the middle of a phrase: "the", line break, "invoices" has to become
  // "the invoices". The two addresses after the comma become two entries of `to`.
  expect(await propose(seed('“Forward the\ninvoices to a@b.example, c@b.example.”'))).toMatchObject({
    when: 'the invoices',
    runtime: 'quick',
    quick_action: { action: 'forward', params: { to: ['a@b.example', 'c@b.example'] } },
  })
  // The actions come back in another order than requested: marking as read stands before moving.
  // `toMatchObject` compares arrays by position and length, so a third action would fail too.
  expect(await propose(seed('IF: newsletter\nTHEN: move to "Reading"; mark as read'))).toMatchObject({
    when: 'newsletter',
    quick_action: [{ action: 'mark_read' }, { action: 'move_to_folder', params: { folder: 'Reading' } }],
  })
  // The agent marker, here followed by an encoded `{}`, turns a request into a rule for the agent:
  // the words go into `agent_prompt`, and `quick_action` is null.
  expect(await propose(seed('“Archive newsletters”', `${RULE_AGENT_MARKER}%7B%7D`))).toMatchObject({
    runtime: 'agent',
    quick_action: null,
    agent_prompt: 'Archive newsletters',
  })

  // The quotes and the percent sign test the encoding. Decoded twice, "100%" would throw, because
  // a lone percent sign is not a valid escape.
  const target = { name: 'Boats', when: 'boat', actions: ['star'], body: '- star "it" 100%' }
  const encoded = encodeURIComponent(JSON.stringify(target))
  const first = await propose(`Change it.\n${RULE_TARGET_MARKER}${encoded}\n${target.body}`)
  expect(first).toMatchObject({
    name: 'Boats',
    when: 'boat',
    body: expect.stringMatching(/^- star "it" 100%\n- /),
  })
  // This prompt names no target. The body can therefore only build on the first proposal, and the
  // exact comparison shows that one line is added and nothing else changes.
  const second = await propose('rule: tell Tom')
  expect(second.body).toBe(`${first.body}- tell Tom\n`)
})

test('the agent repeats the text, the skill and the files that have arrived', async () => {
  const { backend, attachReady } = await openAgent()
  const app = await attachReady()
  const file = storeAsFile(backend.store, inlinePicture('chart', 'chart.png'))
  // Turns the private storage address into one that a client can open at this backend.
  const url = file.storageUrl?.replace(PRIVATE_URL_PREFIX, backend.origins.default + FILE_WRAPPER_PATH)
  // The skill and the prompt share one text part and must be told apart. The added "0" gives an
  // address that belongs to no stored file, so "Lost.pdf" has to be reported as unreadable rather
  // than end the turn.
  const parts = [
    { type: 'text', text: '<skill name="recap">\nName *three* things.\n</skill>\n\nslow, please\nand short' },
    { type: 'image_url', image_url: { url } },
    {
      type: 'private_file',
      private_file: { private_storage_url: `${url}0`, name: 'Lost.pdf', ext: 'pdf', size: 9 },
    },
  ]
  await app.next('qev.ask.ended', { ask_id: app.ask('', { parts }) })
  const said = foldAnswers([app]).at(-1)
  for (const text of [
    '"recap":\n\n> Name *three* things.\n\n',
    '\n\n> slow, please\n> and short\n\n',
    `- [chart.png](${url}), image/png, ${file.size} bytes\n- Lost.pdf, which I cannot read`,
  ])
    expect(said).toContain(text)
})

test('the agent waits for an answer, repeats it, and accepts it only once', async () => {
  const { attachReady, backend } = await openAgent()
  backend.store.of(mailboxes).of('gmail').deliver({ from: PRIYA })
  const app = await attachReady()
  // The two calls name their id differently in the answer and its ack, though both call it
  // `request_id` in their arguments. A row gives the call, that field, the reply and the words in
  // which the agent repeats it.
  const cases = [
    ['question', 'question_id', { answers: [['Short', 'and kind']] }, 'Short, and kind'],
    ['permission', 'request_id', { reply: 'reject', message: 'Later' }, 'You refused it. You wrote: Later'],
  ] as const
  const wordings = {
    question: 'Scripted sample, no model: How shall I write to Priya?',
    permission: '"archive 12 newsletters (Scripted sample, no model)"',
  }
  for (const [name, idField, answer, said] of cases) {
    // The end of the ask cannot be awaited here, since the turn stands still until the call is
    // answered.
    const askId = app.ask(`${name}: how shall I answer Priya?`)
    const call = await waitFor('the call', () =>
      app.events.find(event => event.tool_call?.function.name === name),
    )
    const wording = call.tool_call?.function.arguments ?? ''
    expect(wording).toContain(wordings[name])
    const { request_id: id } = JSON.parse(wording)
    // Both answers are sent without a pause, so the second is on its way before the first ack has
    // come back.
    for (let times = 0; times < 2; times += 1) app.send(`qev.answer_${name}`, { [idField]: id, ...answer })
    await app.next('qev.ask.ended', { ask_id: askId })
    expect(foldAnswers([app]).at(-1)).toContain(said)
    const acks = () => app.frames.filter(({ type, payload }) => type === 'qev.ack' && payload[idField] === id)
    await waitFor('both answers', () => acks().length === 2)
    // The acks arrive in the order of the answers: the first accepted, the second rejected.
    expect(acks().map(({ payload }) => payload.rejected !== undefined)).toEqual([false, true])
  }
})

test('the agent waits for the outcome of connecting a mailbox, and repeats it', async () => {
  const { attachReady } = await openAgent()
  const app = await attachReady()
  const facts = 'error: auth_failed'
  // Holds `undefined` from the start, so that "no call yet" counts as already seen and the wait
  // goes on.
  const seen = new Set<unknown>([undefined])
  const cases = [
    [['connected:imap_email'], 'is connected'],
    [['skipped:imap_email'], 'without this mailbox'],
    [['failed:imap_email', facts], `could not be connected[^]*${facts}`],
  ] as const
  for (const [answer, said] of cases) {
    const askId = app.ask('mailbox tom@harbour.example')
    // `findLast` still returns the call of the previous round until the new one arrives. Comparing
    // ids keeps the test from answering the old call again.
    const asked = await waitFor('the call', () => {
      const call = app.events.findLast(event => event.tool_call)?.tool_call
      return !seen.has(call?.id) && call
    })
    seen.add(asked.id)
    const call = JSON.parse(asked.function.arguments)
    // The text of the question is itself JSON, so it takes a second parse.
    expect(JSON.parse(call.questions[0].question)).toMatchObject({
      services: ['imap_email'],
      imap: { email: 'tom@harbour.example', profile: 'custom' },
    })
    // The outcome and its facts are two entries of the answer to one question. In the last row the
    // facts must be repeated after the outcome.
    app.send('qev.answer_question', { question_id: call.request_id, answers: [answer] })
    await app.next('qev.ask.ended', { ask_id: askId })
    expect(foldAnswers([app]).at(-1)).toMatch(new RegExp(said))
  }
})

test('a running turn answers what the user adds, and ends when it is stopped', async () => {
  const { agent, attachReady } = await openAgent()
  const app = await attachReady()
  const askId = app.ask('slow')
  // The turn must have been accepted before anything can be added to it.
  await app.next('qev.ack', { ask_id: askId })
  const add = (id: string) =>
    app.send('qev.inject', {
      inject_id: id,
      client_message_id: id,
      parts: [{ type: 'text', text: `Also ${id}` }],
    })
  // The switches are read by the running server, so the test changes them between frames, and
  // waits for the rejection before it allows injections again.
  agent.conduct.refusesInjections = true
  add('too late')
  expect(await app.next('qev.ack', { inject_id: 'too late' })).toMatchObject({ status: 'rejected' })
  agent.conduct.refusesInjections = false
  agent.conduct.echoesClientIds = false
  // From here on the turn takes its time, so that it is still running when it is stopped.
  agent.conduct.isLifelike = true
  add('the tea')
  const { message_id: id } = await app.next('qev.ack', { inject_id: 'the tea', status: 'queued' })
  // One message id belongs to two events: the added text as a user message, then a note in the
  // session state that it was injected. The array match also fails on a third event.
  const echoes = app.events.filter(event => event.message_id === id)
  expect(echoes).toMatchObject([{ role: 'user' }, { message: { session_state: { injected: true } } }])
  expect(echoes[0]).not.toHaveProperty('client_message_id')
  await waitFor('the answer', () => foldAnswers([app]).some(text => text.includes('You added: Also the tea')))
  app.send('qev.abort', { ask_id: askId })
  // The ask ends with its own reason when stopped, so a client can tell this from "completed".
  expect(await app.next('qev.ask.ended')).toEqual({ ask_id: askId, reason: 'aborted' })
})

test('a client that reconnects with a cursor gets each text once, wherever the connection broke', async () => {
  const { backend, agent, attach, keptAnswers } = await openAgent()
  // The relay stands between client and backend, so a connection can be broken while the backend
  // and its turn keep running.
  const relay = await openRelay(backend)
  const apps = [await attach({}, relay.origin)]
  // Looks for the latest cursor in the frames of all connections so far, since the newest one may
  // have broken before it got a cursor. The new connection resumes from there.
  const comeBack = async () => {
    relay.cut()
    const cursor = apps.flatMap(({ frames }) => frames).findLast(({ type }) => type === 'sys.cursor')
    const app = await attach(
      { intent: 'passive_resume', resume_cursor: cursor?.payload.cursor },
      relay.origin,
    )
    apps.push(app)
    await app.next('sys.ready')
  }
  // A text such as the first has 6 + 400 × 5 + 3 = 2009 characters, which leaves room for a break
  // in the middle.
  const texts = ['first', 'second', 'third'].map(name => `${name} ${'word '.repeat(400)}end`)
  const [first = '', second = '', third = ''] = texts
  const { promise: isAway, resolve: leave } = Promise.withResolvers<void>()
  agent.scenes.push({
    name: 'long',
    // Breaks the connection halfway through the first text, between two texts and halfway through
    // the second. The third is spoken with nobody connected.
    async play({ say }) {
      await say(first, { halfway: comeBack })
      await comeBack()
      await say(second, { halfway: comeBack })
      relay.cut()
      leave()
      await say(third)
    },
  })
  await apps[0]?.next('sys.ready')
  const askId = apps[0]?.ask('long')
  await isAway
  // No client is listening now, so the store is the place to see that the turn is over.
  await waitFor('the end of the turn', () => keptAnswers().length === texts.length)
  await comeBack()
  // The end of the turn happened while the client was away and must still reach the last
  // connection, under the id that the first one received.
  expect(await apps.at(-1)?.next('qev.ask.ended')).toEqual({ ask_id: askId, reason: 'completed' })
  // Folds the frames of all connections together. A piece sent twice or left out would change a
  // text.
  expect(foldAnswers(apps)).toEqual(texts.map(text => SCRIPTED + text))
})

test('a new sandbox can boot slowly, ask clients to reconnect and fall silent', async () => {
  const { agent, attach, attachReady } = await openAgent()
  // Two separate gates, so that the test can stop between the minting of the id and the end of the
  // boot. They must be in place before the attach, which reads them.
  const [boot, mint] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  Object.assign(agent.conduct, { bootHeldUntil: boot.promise, mintHeldUntil: mint.promise, retryAfterMs: 5 })
  const init = { project_type: 'vedovud_agent', name: 'New', session_state: { user_timezone: 'Europe/Rome' } }
  const hidden = await attach({ project_id: undefined, init, prewarm: true })
  mint.resolve()
  const { project_id: minted } = await hidden.next('sys.project_minted')
  // The id is known but the boot is still held, so a second client is told to come back after 5
  // ms. The error is not fatal, unlike the refusals of an unknown project.
  const early = await attach({ project_id: minted })
  expect(await early.next('sys.error')).toMatchObject({
    code: 'context_booting',
    fatal: false,
    retry_after_ms: 5,
  })
  expect(hidden.frames.some(({ type }) => type === 'sys.ready')).toBe(false)
  boot.resolve()
  await hidden.next('sys.ready')
  const isListed = () => agent.projects.list().some(({ id }) => id === minted)
  // A prewarmed project stays out of the list until somebody attaches without `prewarm`, which
  // clears `isPrepared`.
  expect(isListed()).toBe(false)
  const app = await attach({ project_id: minted })
  await app.next('sys.ready')
  expect(isListed()).toBe(true)

  // Asked for before the drain, so that the closing cannot be missed while the error is awaited.
  const closed = app.closed()
  agent.find(String(minted))?.drain()
  expect(await app.next('sys.error')).toMatchObject({ code: 'context_tearing_down', fatal: false })
  expect(await closed).toBe(1011)

  const last = await attachReady()
  agent.conduct.isSilent = true
  // With silence on, the turn still runs and is stored. The test waits for the prompt and the
  // answer in the store, then compares the number of frames with the number before the ask.
  const heard = last.frames.length
  last.ask('hello')
  await waitFor('the turn', () => agent.projects.messagesOf(agent.projects.all()[0]?.id ?? '').length === 2)
  expect(last.frames).toHaveLength(heard)
})

test('a single task can be stopped while its turn goes on, and a deleted project ends everything', async () => {
  const { agent, projectId, get, attachReady, keptAnswers } = await openAgent()
  agent.scenes.push({
    name: 'delegate',
    async play({ callTool, say }) {
      // A promise that does not settle, so these calls can end only by being stopped from outside.
      const never = () => new Promise<string>(() => {})
      await say(await callTool('task', { description: 'Read the archive' }, never))
      // Keeps the turn busy after the task, so the second stop request meets a turn that runs and
      // a task that is over.
      await callTool('bash', { command: 'sleep' }, never)
    },
  })
  const app = await attachReady()
  app.ask('delegate')
  const call = await waitFor('the task', () => app.events.find(event => event.tool_call)?.tool_call)
  const stopTask = () => get(`/api/agent/ask_abort_subagent?project_id=${projectId}&call_id=${call.id}`)
  expect(await stopTask()).toEqual({ status: 0, qev: { aborted: true } })
  await waitFor('the next step', () => app.events.filter(event => event.tool_call).length === 2)
  // The same call id again: the request succeeds, but there is nothing left to abort, and the bash
  // call is not touched.
  expect(await stopTask()).toEqual({ status: 0, qev: { aborted: false } })
  expect(keptAnswers()).toEqual([expect.stringContaining('The task was stopped')])

  const closed = app.closed()
  // Deletes the project in the middle of the turn. The socket must close, a second deletion must
  // report that nothing was there, and no messages may remain.
  const remove = () => get(`/api/project/delete?project_id=${projectId}`)
  expect(await remove()).toEqual({ status: 0 })
  await closed
  expect(await remove()).toMatchObject({ status: -2 })
  expect(agent.projects.messagesOf(projectId)).toEqual([])
})

test('the slides of a helper appear when the user asks for them, including what was written before', async () => {
  const { agent, attachReady } = await openAgent()
  // Holds the helper between its two slides until the client watches, so one slide is written
  // before and one after.
  const isWatched = Promise.withResolvers<void>()
  agent.scenes.push({
    name: 'delegate',
    play: async ({ delegate }) =>
      void (await delegate({ description: 'Slides', prompt: '', helper: 'writer' }, async helper => {
        const deck = helper.openDeck('Plan')
        await deck.writeSlide(0, 'The first slide')
        helper.tell({ kind: 'deck', title: 'Plan' })
        await isWatched.promise
        await deck.writeSlide(1, 'The second slide')
        return 'Written.'
      })),
  })
  const app = await attachReady()
  const eventsOf = (type: string) => app.events.filter(event => event.type === type)
  app.ask('delegate')
  await waitFor('the deck', () => eventsOf('subagent_activity').length > 0)
  // The activity announces the deck, but its content is held back until `qev.deck_watch` asks for
  // it.
  expect(eventsOf('project_field')).toEqual([])
  app.send('qev.deck_watch', { deck: 'Plan' })
  const content = (index: number) => `session_state.file_contents[${index}].content`
  const first = { field_name: content(0), field_value: 'The first slide' }
  await waitFor('the first slide', () => eventsOf('project_field').length > 0)
  expect(eventsOf('project_field')).toContainEqual(expect.objectContaining(first))
  isWatched.resolve()
  await app.next('qev.ask.ended')
  // The earlier slide arrives whole as a field value, while the later one comes in deltas that
  // have to be joined.
  const pieces = app.events.flatMap(event => (event.field_name === content(1) ? [event.delta] : []))
  expect(pieces.join('')).toBe('The second slide')
})

test('an answer that began before the user added something stays before it in the history', async () => {
  const { agent, projectId, attachReady } = await openAgent()
  const app = await attachReady()
  agent.scenes.push({
    name: 'long',
    play: ({ say }) =>
      say('A long answer', {
        halfway: async () => {
          app.send('qev.inject', { inject_id: 'tea', parts: [{ type: 'text', text: 'And tea' }] })
          // Waiting inside the callback makes sure that the added text has been accepted before
          // the callback finishes, while the answer has begun but not ended.
          await app.next('qev.ack', { inject_id: 'tea' })
        },
      }),
  })
  app.ask('long')
  await app.next('qev.ask.ended')
  const begun = app.events.flatMap(event => (event.type === 'message_start' ? [event.message_id] : []))
  // The store must keep messages in the order in which they began, not in which they were
  // finished. The count below keeps two empty lists from passing as equal.
  expect(agent.projects.messagesOf(projectId).map(({ id }) => id)).toEqual(begun)
  expect(begun).toHaveLength(4)
})

test('an unknown session, a web page and "Your own mail" get no scene', async () => {
  const { backend, projectId } = await openAgent()
  const { origins, users } = backend
  const post = async (path: string, sessionId: string, body: object) => {
    const headers = { cookie: `session_id=${sessionId}` }
    const answer = await fetch(origins.default + path, {
      method: 'POST',
      headers,
      body: JSON.stringify(body),
    })
    return answer.json()
  }
  const project = { type: 'vedovud_agent', name: 'Test', session_state: {} }

  const invented = new RawAgentSocket(origins.default, 'invented')
  // The refusal comes as an HTTP status during the handshake, before there is a socket that could
  // carry a `sys.error`.
  expect(await invented.failure()).toBe('Unexpected server response: 401')
  expect(await post('/api/project/create', 'invented', project)).toMatchObject({ status: -5 })
  const page = { origin: 'https://page.example' }
  // The session is valid here; the foreign `Origin` header alone leads to the 403.
  const fromPage = new RawAgentSocket(origins.default, backend.store.of(sessions).open(), page)
  expect(await fromPage.failure()).toBe('Unexpected server response: 403')

  const ownSession = users.own?.of(sessions).open() ?? ''
  // The agent checks for sample data before it looks at the project, so it does not matter that
  // this project belongs to the other user. `prewarm` changes nothing but the code.
  for (const [more, code] of [
    [{ prewarm: true }, 'prewarm_disabled'],
    [{}, 'agent_unavailable'],
  ] as const) {
    const own = new RawAgentSocket(origins.default, ownSession)
    await own.attach({ project_id: projectId, ...more })
    expect(await own.next('sys.error')).toMatchObject({ code, fatal: true })
    own.ask('hello')
    // The refused attach left no conversation behind, so a later ask is answered with an error and
    // plays nothing.
    expect(await own.next('sys.error', { code: 'not_attached' })).toBeDefined()
    expect(own.events).toEqual([])
  }
  expect(await post('/api/project/create', ownSession, project)).toEqual({
    status: 1,
    message: 'Your own mail has no agent.',
  })
})

test('files that the agent delivers are in the list of files and in the result of its call', async () => {
  const { projectId, get, attachReady } = await openAgent()
  const app = await attachReady()
  app.ask('files')
  await app.next('qev.ask.ended')
  const roster = await get(`/api/v1/skills/me/projects/${projectId}/files`)
  const { files } = roster as { files: { path: string; kind: string; size: number; download_url: string }[] }
  expect(files.map(({ kind }) => kind)).toEqual([
    'md',
    'csv',
    'json',
    'py',
    'html',
    'jpg',
    'pdf',
    'docx',
    'zip',
  ])
  // The addresses are fetched without a session cookie, and the length of the bytes must equal the
  // listed size.
  for (const { download_url: address, size } of files)
    expect((await (await fetch(address)).bytes()).length).toBe(size)
  // The last tool result is the receipt of the delivery. It must name the same paths as the list,
  // in the same order.
  const results = app.events.flatMap(({ message }) => (message?.role === 'tool' ? [message.content] : []))
  const receipt = { results: files.map(({ path }) => ({ dest_path: path, project_id: projectId })) }
  expect(JSON.parse(String(results.at(-1)))).toEqual(receipt)
})

test('the skill that the agent delivers can be installed', async () => {
  const { backend, projectId, attachReady } = await openAgent()
  const app = await attachReady()
  app.ask('skill')
  await app.next('qev.ask.ended')
  // Installs from the path in the project to which the scene delivered the file, so the turn must
  // have ended first.
  const answer = await fetch(`${backend.origins.default}/api/v1/skills/me/install-from-project`, {
    method: 'POST',
    headers: { cookie: `session_id=${backend.store.of(sessions).open()}` },
    body: JSON.stringify({ project_id: projectId, path: 'bridge-watch.skill' }),
  })
  expect(await answer.json()).toEqual({ slug: 'bridge-watch', outcome: 'created', enabled: true })
})
