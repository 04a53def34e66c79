/*
 * Calls the bridge from the page of a signed-in window while a scripted agent plays its scenes,
 * and checks the events that come back. One window and one growing `heard` list serve all tests
 * here, so each conversation has its own reqId to be told apart by. The tests depend on their
 * order: the first expects no earlier events, and the last needs conversations that the one before
 * it left running. Signing out comes last because it ends the session they share.
 */
import { beforeAll, expect, test } from 'vitest'
import type { Scene } from '#local-backend/agent/scene.ts'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import type { AgentEvent } from '#shared/types/agent-event.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { dataOf } from './support/data-of.ts'
import { waitFor } from './support/wait-for.ts'

declare const vedovudBridge: VedovudBridge
/** Exists in the window: all events of the agent's conversations. */
declare const heard: AgentEvent[]

const LONG_ANSWER_WORDS = 20_000
const LARGE_FIELD_LENGTH = 20 * 2 ** 20

/**
 * The steps wait for the window in the same order in which the first test acts: an addition, an
 * answer, a permission. Changing one side alone leaves the other waiting.
 */
const everything: Scene = {
  name: 'everything',
  async play(agent) {
    await agent.say('Add something.')
    await agent.waitForAddition(0)
    const [answers] = await agent.ask([{ header: 'Tone', question: 'Which?', options: [] }])
    const { reply } = await agent.askPermission('archive', ['*'])
    // `answers` is the list for the first question, here ['Short'], and the template turns it into
    // "Short", so with the reply "once" the text is "Short and once".
    await agent.say(`${answers} and ${reply}`)
    // Keeps the turn open after the last text, so that the test has something to cancel.
    await agent.waitForAddition(0)
  },
}
const endless: Scene = { name: 'endless', play: agent => agent.waitForAddition(0) }
const flood: Scene = {
  name: 'flood',
  async play(agent) {
    agent.setField('notes', 'x'.repeat(LARGE_FIELD_LENGTH))
    await agent.say('word '.repeat(LONG_ANSWER_WORDS))
  },
}

/** Opens a signed-in window that listens to the agent. */
const openWindow = async () => {
  const { app } = await startMailScreen()
  const agent = app.backend.store.of(scriptedAgent)
  agent.scenes.push(everything, endless, flood)
  const page = app.page()
  // Listening has to begin before the first conversation starts, because the first test also
  // checks which event came first.
  await page.evaluate('window.heard = []; void vedovudBridge.nativeAgent.onEvent(event => heard.push(event))')
  return {
    agent,
    page,
    /** Returns what a view that opens now would get. */
    generating: () =>
      page.evaluate(
        () =>
          new Promise<readonly string[]>(resolve => {
            // The callback uses `stop`, so the first report must arrive after `onGenerating` has
            // returned; a report during the call would hit the constant before it has a value.
            // Later reports are not heard.
            const stop = vedovudBridge.nativeAgent.onGenerating(({ projectIds }) => {
              stop()
              resolve(projectIds)
            })
          }),
      ),
    /** Waits for the first event for which the expression on `event` is true. */
    hear: (expression: string) =>
      waitFor(expression, () =>
        page.evaluate<Extract<AgentEvent, { kind: 'message' }>>(`heard.find(event => ${expression})`),
      ),
  }
}

let shown: Awaited<ReturnType<typeof openWindow>>

beforeAll(async () => {
  shown = await openWindow()
})

test('a window starts a conversation, adds to it, answers its questions and stops it', async () => {
  const { agent, page, hear } = shown
  // The text is placed between single quotes in an expression, so it must not contain one itself.
  // `includes?.` passes over contents without such a method.
  const hearAnswer = (text: string) =>
    hear(`event.kind === 'message' && event.payload.message?.content?.includes?.('${text}')`)
  // The id under which the agent waits for an answer is in the JSON text of the tool call's
  // arguments, so it has to be read from the event before the window can answer.
  const awaitedId = async (tool: string): Promise<string> => {
    const { payload } = await hear(`event.payload?.tool_call?.function.name === '${tool}'`)
    const { function: call } = payload.tool_call as { function: { arguments: string } }
    return JSON.parse(call.arguments).request_id
  }
  const reqId = 'of the window'
  await page.evaluate(id => vedovudBridge.nativeAgent.start({ reqId: id, prompt: 'everything' }), reqId)
  await hearAnswer('Add something.')
  const injection = { reqId, injectId: 'i', prompt: 'a thought', clientMessageId: 'm' }
  const injected = await page.evaluate(asked => vedovudBridge.nativeAgent.inject(asked), injection)
  expect(injected).toEqual({ success: true, data: true })
  await hearAnswer('You added: a thought')
  const question = { reqId, kind: 'question', id: await awaitedId('question'), answer: [['Short']] } as const
  await page.evaluate(asked => vedovudBridge.nativeAgent.answer(asked), question)
  const permission = { reqId, kind: 'permission', id: await awaitedId('permission'), reply: 'once' } as const
  await page.evaluate(asked => vedovudBridge.nativeAgent.answer(asked), permission)
  await hearAnswer('Short and once')

  const [project] = agent.projects.all()
  await page.evaluate(id => vedovudBridge.nativeAgent.cancel(id), reqId)
  await hear("event.state === 'closed'")
  const events = await page.evaluate(() => heard)
  expect(new Set(events.map(event => event.reqId))).toEqual(new Set([reqId]))
  expect(events[0]).toEqual({ reqId, kind: 'project', projectId: project?.id })
  expect(events).toContainEqual(
    expect.objectContaining({ kind: 'inject-ack', injectId: 'i', accepted: true }),
  )

  // The agent would refuse this prompt while the stopped turn was still running.
  const next = { reqId: 'next', projectId: project?.id, prompt: 'hello' }
  await page.evaluate(asked => vedovudBridge.nativeAgent.start(asked), next)
  await hear("event.reqId === 'next' && event.reason === 'completed'")
})

test('a conversation is listed at once, and unread from its end until the user has looked at it', async () => {
  const { page, hear } = shown
  const findRecent = async () => {
    const list = page.evaluate(() => vedovudBridge.nativeAgent.recentsListCache({ offset: 0, limit: 9 }))
    // The prompt has two spaces between its words, but the name in the list has one.
    return (await dataOf(list)).items.find(({ name }) => name === 'hello again')
  }
  await page.evaluate(() => vedovudBridge.nativeAgent.start({ reqId: 'listed', prompt: 'hello  again' }))
  await hear("event.reqId === 'listed' && event.reason === 'completed'")
  const projectId = (await waitFor('the unread conversation', async () => {
    const recent = await findRecent()
    return recent?.unread && recent.id
  })) as string
  // The conversation is also in the server's list.
  await dataOf(page.evaluate(() => vedovudBridge.nativeAgent.recentsSyncHead()))
  expect(await findRecent()).toMatchObject({ id: projectId, unread: true })
  await dataOf(page.evaluate(id => vedovudBridge.nativeAgent.stampViewed({ projectId: id }), projectId))
  expect(await findRecent()).toMatchObject({ id: projectId, unread: false })
  const history = page.evaluate(
    id => vedovudBridge.nativeAgent.homeProjectMessages({ projectId: id }),
    projectId,
  )
  expect((await dataOf(history)).messages[0]).toMatchObject({ role: 'user' })
})

test('a very long answer and a very large message reach the window whole and in order', async () => {
  const { page, hear } = shown
  await page.evaluate(() => vedovudBridge.nativeAgent.start({ reqId: 'flood', prompt: 'flood' }))
  await hear("event.reqId === 'flood' && event.reason === 'completed'")
  // Compares inside the page and returns only three small values, so that the 20 MiB text does not
  // have to cross over again.
  const lengths = await page.evaluate(() => {
    const payloads = heard.flatMap(event =>
      event.reqId === 'flood' && 'payload' in event ? [event.payload] : [],
    )
    const deltas = payloads.flatMap(({ delta }) => (typeof delta === 'string' ? [delta] : []))
    const answers = payloads.flatMap(({ message }) => (message as { content?: unknown } | undefined)?.content)
    const field = payloads.find(({ field_name: name }) => name === 'notes')?.field_value
    return {
      pieces: deltas.length,
      isWhole: answers.includes(deltas.join('')),
      field: String(field).length,
    }
  })
  // At least one delta is expected for each word. `isWhole` compares the joined deltas with the
  // contents of the messages, so a lost or doubled piece would make it false.
  expect(lengths.pieces).toBeGreaterThanOrEqual(LONG_ANSWER_WORDS)
  expect(lengths).toMatchObject({ isWhole: true, field: LARGE_FIELD_LENGTH })
})

test('five of the conversations that no window shows go on, and a second view takes one over', async () => {
  const { agent, page, hear, generating } = shown
  const ids = ['1', '2', '3', '4', '5', '6', '7'].map(name => {
    const { id } = agent.projects.create({ type: 'vedovud_agent', name, sessionState: {} })
    return id
  })
  for (const id of ids) {
    const asked = { reqId: `first ${id}`, projectId: id, prompt: 'endless' }
    await page.evaluate(request => vedovudBridge.nativeAgent.start(request), asked)
    await hear(`event.reqId === 'first ${id}' && event.accepted`)
  }
  expect(await generating()).toEqual(ids.toSorted())
  for (const id of ids) await page.evaluate(reqId => vedovudBridge.nativeAgent.detach(reqId), `first ${id}`)
  // All seven were detached in turn, but only the last five, "3" to "7", go on; the first two have
  // ended.
  expect(await generating()).toEqual(ids.slice(2).sort())

  const [projectId = ''] = ids
  // Both ask for the conversation "1", which had ended above. The later view takes it over, so
  // "second" gets a `done` event and "third" does not.
  for (const reqId of ['second', 'third'])
    await page.evaluate(asked => vedovudBridge.nativeAgent.resume(asked), { reqId, projectId })
  await hear("event.reqId === 'third' && event.kind === 'ack'")
  const ended = await page.evaluate(() =>
    heard.filter(({ kind }) => kind === 'done').map(({ reqId }) => reqId),
  )
  expect(ended).toEqual(['second'])
  expect(await generating()).toContain(projectId)
})

test('a sign-out ends what the agent does', async () => {
  const { page, generating } = shown
  // Without this check, the empty list below could also mean that nothing had been running.
  expect(await generating()).not.toEqual([])
  await page.evaluate(() => vedovudBridge.auth.logout())
  expect(await generating()).toEqual([])
})
