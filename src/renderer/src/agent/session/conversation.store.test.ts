/*
 * Drives whole conversations against a scripted agent and checks what their views show when
 * connections are lost, views change, drafts are unsaved or calls are refused. A test usually
 * pushes a scene, starts it by sending the scene's name as the message, waits for a certain state,
 * disturbs it, and then resolves the promise on which the scene waits. Where the exact order of
 * events matters, the test answers the main process calls itself and pushes the events by hand,
 * with the reqId of the recorded start. Views find the same conversation through its project id.
 */
import { expect, test } from 'vitest'
import type { Scene } from '#local-backend/agent/scene.ts'
import type { ScriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { useOpenDrafts } from '../drafts/open-drafts.ts'
import { trackDraftSave } from '../drafts/save-gate.ts'
import { imapAgentHelpFacts } from '../imap-failure-facts.ts'

/**
 * Splitting the complete answer at "word after word" gives 201 parts, one more than the 200
 * repetitions. The tests below count the parts, so a lost piece and a doubled piece both show as a
 * different number.
 */
const LONG_ANSWER = 'word after word '.repeat(200)

/** Adds a long answer that pauses in the middle until the test continues it. */
const holdLongAnswer = ({ scenes }: ScriptedAgent) => {
  // The two promises work in opposite directions: the scene resolves isHalfway and the test awaits
  // it, while the test resolves halfway and the scene awaits it. If a test does not resolve
  // halfway, the answer stays unfinished and the turn does not end.
  const [isHalfway, halfway] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const pause = async () => {
    isHalfway.resolve()
    await halfway.promise
  }
  scenes.push({ name: 'long', play: turn => turn.say(LONG_ANSWER, { halfway: pause }) })
  return { isHalfway, halfway }
}

test('an answer is complete after the connection was lost, and after the conversation was opened again', async () => {
  const { open } = await openConversations()
  const live = open()
  live.startNew('lost connection')
  await live.untilIdle()
  const said = live.lines()
  expect(said).toEqual([
    'user: lost connection',
    expect.stringContaining('nothing of it is lost.'),
    expect.stringContaining('This was written while nobody was connected'),
  ])
  const projectId = live.projectId.value ?? ''
  const ids = live.messages.value.map(({ id }) => id)
  live.dispose()

  const stored = open()
  await stored.resumeProject(projectId)
  await waitFor('the agent', () => stored.status.value === 'ready')
  expect(stored.lines()).toEqual(said)
  // The same texts could also come from copies. Equal ids show that the stored messages are the
  // ones that the live view had.
  expect(stored.messages.value.map(({ id }) => id)).toEqual(ids)
})

test('a turn continues when its view closes, and the next view shows all of it', async () => {
  const { agent, open } = await openConversations()
  const halfway = Promise.withResolvers<void>()
  const [isHalfway, isWritten] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const scene: Scene = {
    name: 'long',
    async play(turn) {
      await turn.say(LONG_ANSWER, {
        halfway: async () => {
          isHalfway.resolve()
          await halfway.promise
        },
      })
      // Keeps the turn open after the last word. The second view therefore has to show the whole
      // answer while the turn is still running, and cannot owe it to a history that was loaded
      // after the end.
      await isWritten.promise
    },
  }
  agent.scenes.push(scene)
  const first = open()
  first.startNew('long')
  await isHalfway.promise
  const projectId = await waitFor('the project', () => first.projectId.value)
  // Index 1 is the answer, after the user's message. Waiting for its content makes sure that the
  // first view closes in the middle of the answer and not before it.
  await waitFor('half of the answer', () => first.messages.value[1]?.content)
  first.dispose()

  const second = open()
  await second.resumeProject(projectId, { knownGenerating: true })
  await waitFor('the running turn', () => second.canInteract.value)
  halfway.resolve()
  const isWhole = () => second.messages.value.at(-1)?.content.split('word after word').length === 201
  await waitFor('the whole answer', isWhole)
  isWritten.resolve()
  await second.untilIdle()
  expect(second.messages.value.map(({ role }) => role)).toEqual(['user', 'assistant'])
  expect(isWhole()).toBe(true)
})

test.for([true, false])(
  'a view whose turn was taken over by another one shows all of it when the user is back; the turn is still running: %s',
  async isRunning => {
    const { agent, open } = await openConversations()
    const { isHalfway, halfway } = holdLongAnswer(agent)
    const [first, second] = [open(), open()]
    first.startNew('long')
    await isHalfway.promise
    await waitFor('half of the answer', () => first.messages.value[1]?.content)
    await second.resumeProject(first.projectId.value ?? '', { knownGenerating: true })
    await waitFor('the running turn', () => second.canInteract.value)
    // In the finished case the turn ends under the second view, before the first one catches up.
    // The first view still has only half of the answer at that moment.
    if (!isRunning) {
      halfway.resolve()
      await second.untilIdle()
    }
    await first.catchUp(() => isRunning)
    if (isRunning) await waitFor('the running turn', () => first.canInteract.value)
    // In the finished case the promise is already resolved, and resolving it again does nothing,
    // so both cases can share this line.
    halfway.resolve()
    await first.untilIdle()
    const [, answer, ...more] = first.messages.value
    // The rest has to be empty, because an answer that was added a second time, and not completed
    // in place, would be found there.
    expect([answer?.content.split('word after word').length, more]).toEqual([201, []])
  },
)

test('a view that closes while it reconnects to a running turn does not stop the agent', async () => {
  const { agent, open } = await openConversations()
  const { isHalfway, halfway } = holdLongAnswer(agent)
  const [first, second, third] = [open(), open(), open()]
  first.startNew('long')
  await isHalfway.promise
  const projectId = await waitFor('the project', () => first.projectId.value)
  await second.resumeProject(projectId, { knownGenerating: true })
  await waitFor('the running turn', () => second.canInteract.value)
  // Nothing waits for canInteract after this, unlike in the test above, so the view closes while
  // it is still connecting to the turn. If closing it stopped the agent, the third view would not
  // get the second half of the answer.
  await first.catchUp(() => true)
  first.dispose()

  await third.resumeProject(projectId, { knownGenerating: true })
  await waitFor('the running turn', () => third.canInteract.value)
  halfway.resolve()
  await third.untilIdle()
  expect(third.messages.value.at(-1)?.content.split('word after word')).toHaveLength(201)
})

test.for([true, false])(
  'a message that the agent has not received yet moves to another view, and never appears twice; it is the first: %s',
  async isFirst => {
    const { open, relay } = await openConversations()
    const [left, next] = [open(), open()]
    if (!isFirst) {
      left.startNew('hello')
      await left.untilIdle()
    }
    // From here on the agent receives nothing, so "hello again" is on its way and "and this" waits
    // behind it when the other view opens the conversation.
    const thaw = relay.freeze()
    if (isFirst) left.startNew('hello again')
    else left.send('hello again')
    left.send('and this')
    const projectId = await waitFor('the project', () => left.projectId.value)
    await next.resumeProject(projectId)
    await waitFor('the loss of the connection', () => !left.busy.value)
    thaw()
    // Two lines are "hello again" and its answer. If it was not the first message, the earlier
    // "hello" and its answer make four. "and this" is in neither number, because it does not move
    // to the other view.
    await waitFor('the answer', () => next.lines().length === (isFirst ? 2 : 4) && !next.busy.value)

    await left.catchUp()
    expect(left.lines()).toEqual(next.lines())
    left.dispose()
    // The message that was still waiting is not lost with its view: closing the view gives its
    // text back.
    expect(left.returned).toEqual(['and this'])
  },
)

test('a conversation that has permanently lost its connection continues when the user connects again', async () => {
  const { agent, open, relay } = await openConversations()
  const { isHalfway, halfway } = holdLongAnswer(agent)
  const conversation = open()
  conversation.startNew('long')
  await isHalfway.promise
  await waitFor('half of the answer', () => conversation.messages.value[1]?.content)
  // The scene still waits for halfway, so the agent's turn outlasts the whole loss and can be
  // joined again afterwards.
  const bringBack = relay.takeDown()
  await waitFor('the loss', () => conversation.showConnLost.value)
  // No message has failed here, so canRetry stays false. The offer to connect again is
  // showConnLost, and the conversation does not count as busy although the agent's turn goes on.
  expect([conversation.busy.value, conversation.canRetry.value]).toEqual([false, false])
  // There is still no network.
  await conversation.retryConnection()
  await waitFor('the next loss', () => conversation.error.value)
  await waitFor('another offer', () => conversation.showConnLost.value)
  bringBack()
  await conversation.retryConnection()
  await waitFor('the running turn', () => conversation.canInteract.value)
  halfway.resolve()
  await conversation.untilIdle()
  const [, answer, ...more] = conversation.messages.value
  expect([answer?.content.split('word after word').length, more]).toEqual([201, []])
  expect([conversation.showConnLost.value, conversation.error.value]).toEqual([false, ''])
  conversation.send('hello')
  await conversation.untilIdle()
  // Two messages and two answers: after the repair the same conversation accepts a new message and
  // answers it.
  expect(conversation.lines()).toHaveLength(4)
})

test('after a stop, the agent no longer shows as starting', async () => {
  const { agent, open } = await openConversations()
  const end = Promise.withResolvers<void>()
  agent.scenes.push({
    name: 'cold start',
    play({ askId, setField }) {
      const phases = [{ id: 'create_sandbox', status: 'running', started_at_ms: 1 }]
      setField('session_state.qev_boot', { ask_id: askId, mode: 'cold', phases })
      // The turn stays open until the test ends it, so the boot state cannot disappear merely
      // because the turn is over.
      return end.promise
    },
  })
  const conversation = open()
  conversation.startNew('cold start')
  await waitFor('the start of the agent', () => conversation.boot.value)
  conversation.cancel()
  // Checked directly after cancel, without waiting, so the stop itself has to clear the state and
  // not a later event from the agent. The scene is released only after this.
  expect(conversation.boot.value).toBeNull()
  end.resolve()
})

test('the agent no longer shows as starting if the connection was lost when it was ready', async () => {
  const { agent, open } = await openConversations()
  const isSeen = Promise.withResolvers<void>()
  agent.scenes.push({
    name: 'cold start',
    async play({ askId, setField, cutConnection, say }) {
      const boot = { ask_id: askId, mode: 'cold', phases: [{ id: 'create_sandbox', status: 'running' }] }
      setField('session_state.qev_boot', boot)
      // The view must have seen the unfinished start before the connection is cut. Otherwise the
      // later record could be the first one it gets, and the test would show nothing about a
      // missed change.
      await isSeen.promise
      cutConnection()
      setField('session_state.qev_boot', { ...boot, completed_at_ms: Date.now() })
      await say('Ready')
    },
  })
  const conversation = open()
  conversation.startNew('cold start')
  await waitFor('the start of the agent', () => conversation.boot.value)
  isSeen.resolve()
  await conversation.untilIdle()
  // The record itself remains after the start. What tells that the agent is ready is
  // completed_at_ms, which was written while the connection was cut.
  expect(conversation.boot.value?.completed_at_ms).toBeGreaterThan(0)
})

test('messages that are sent while the agent is starting are delivered in order, each after the previous answer', async () => {
  const { main, open } = await openConversations()
  const conversation = open()
  conversation.startNew('hello')
  conversation.send('hello again')
  conversation.send('hello for the last time')
  // Six lines are three messages and three answers. All three messages were given without waiting
  // in between, so the last two had to queue behind the first.
  await waitFor('three answers', () => conversation.lines().length === 6 && !conversation.busy.value)
  expect(conversation.lines().filter(line => line.startsWith('user'))).toEqual([
    'user: hello',
    'user: hello again',
    'user: hello for the last time',
  ])
  // Only two sends, because the first message of a new conversation goes out with the start call.
  expect([conversation.error.value, main.callsOf('send').length]).toEqual(['', 2])
})

test('a conversation stays busy while a message waits for a draft, even if the previous turn ends', async () => {
  const { agent, open, usageEvents } = await openConversations()
  const [end, saved] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  agent.scenes.push({ name: 'short', play: () => end.promise })
  const conversation = open()
  conversation.startNew('short')
  await waitFor('the turn', () => conversation.canInteract.value)
  // Registers a save that is not finished yet for a draft of this project. The next message waits
  // for it, which lets the test end the turn in between.
  trackDraftSave(conversation.projectId.value ?? '', 'mail.vedovud', saved.promise)
  conversation.send('and the draft?')
  end.resolve()
  // The usage event marks the end of the turn, because busy cannot: it has to stay true for the
  // waiting message. That message does not show among the lines until the draft is saved.
  await waitFor('the end', () => usageEvents().some(([name]) => name === 'agent_turn_completed'))
  expect([conversation.busy.value, conversation.lines()]).toEqual([true, ['user: short']])
  saved.resolve()
  await waitFor('the answer', () => conversation.lines().length === 3 && !conversation.busy.value)
  expect(conversation.lines()[1]).toContain('and the draft?')
})

test('a message that an unsaved draft has held back is sent with the first attempt that saves the draft', async () => {
  const { open } = await openConversations()
  const conversation = open()
  conversation.startNew('hello')
  const projectId = await waitFor('the project', () => conversation.projectId.value)
  await conversation.untilIdle()
  let [isOnline, isSaved] = [false, false]
  // While offline, a call registers a failed save and leaves isSaved false, so the next attempt
  // saves again. The first message therefore meets a rejected save and is refused. After isOnline
  // is set, the retry registers a successful save and sets isSaved, and further calls do nothing.
  const saveUnsaved = (): void => {
    if (isSaved) return
    isSaved = isOnline
    const saving = isOnline ? Promise.resolve() : Promise.reject(new Error('offline'))
    trackDraftSave(projectId, 'mail.vedovud', saving)
  }
  useOpenDrafts().registerCard({ projectId, path: 'mail.vedovud' }, saveUnsaved)
  conversation.send('and the draft?')
  await waitFor('the refusal', () => conversation.canRetry.value)
  isOnline = true
  conversation.retryFailedSend()
  await waitFor('the answer', () => conversation.lines().at(-1)?.startsWith('assistant:'))
  expect(conversation.canRetry.value).toBe(false)
})

test('the error of a message that was held back disappears when the agent gets the next one', async () => {
  const { agent, open } = await openConversations()
  const end = Promise.withResolvers<void>()
  agent.scenes.push({ name: 'short', play: () => end.promise })
  const conversation = open()
  conversation.startNew('hello')
  const projectId = await waitFor('the project', () => conversation.projectId.value)
  await conversation.untilIdle()
  trackDraftSave(projectId, 'mail.vedovud', Promise.reject(new Error('offline')))
  conversation.send('and the draft?')
  await waitFor('the refusal', () => conversation.canRetry.value)
  // Replaces the failed save with a successful one, so that the next message is not held back by
  // the same draft.
  trackDraftSave(projectId, 'mail.vedovud', Promise.resolve())
  conversation.send('short')
  await waitFor('the turn', () => conversation.canInteract.value)
  expect([conversation.error.value, conversation.canRetry.value]).toEqual(['', false])
  // Only the error and the offer to retry go away. The message that was held back is still marked
  // as undelivered, because sending another one does not deliver it.
  expect(conversation.undeliveredMessageId.value).not.toBeNull()
  end.resolve()
  await conversation.untilIdle()
})

test('messages that are written during a turn, but not accepted before its end, become one message', async () => {
  const { agent, open } = await openConversations()
  const end = Promise.withResolvers<void>()
  agent.scenes.push({ name: 'short', play: () => end.promise })
  agent.conduct.refusesInjections = true
  const conversation = open()
  conversation.startNew('short')
  await waitFor('the turn', () => conversation.canQueueInject.value)
  // All three are queued while the turn runs, but the agent refuses additions. After the end they
  // go out as a single message, in the order of writing and with an empty line between them.
  for (const text of ['hello', 'and', 'more']) conversation.queueInject(text)
  end.resolve()
  await waitFor('the answer', () => conversation.lines().length === 3 && !conversation.busy.value)
  expect(conversation.lines().slice(0, 2)).toEqual(['user: short', 'user: hello\n\nand\n\nmore'])
  expect(conversation.injectPills.value).toEqual([])
})

test('older messages load page by page, and a page that has failed can be loaded again', async () => {
  const { agent, main, open } = await openConversations({ isLifelike: true })
  const projectId = 'sample-boathouse'
  const { earlierSessions = [] } = agent.projects.get(projectId) ?? {}
  // The project comes first in this list and its earlier sessions follow. Reversed, the list gives
  // the order in which the view shows the messages, from top to bottom, once everything has
  // loaded.
  const sessions = [projectId, ...earlierSessions].reverse()
  const everything = sessions.flatMap(id => agent.projects.messagesOf(id).map(message => message.id))
  const conversation = open()
  await conversation.resumeProject(projectId)
  const stopFailing = main.intercept('homeChatSession', () => Promise.reject(new Error('offline')))
  await conversation.loadOlderMessages()
  // After the failure there are still older messages and nothing is loading, so the same page can
  // be asked for again. If loadingOlder stayed true, the view would seem to load without end.
  expect([conversation.hasOlderMessages.value, conversation.loadingOlder.value]).toEqual([true, false])
  stopFailing()
  while (conversation.hasOlderMessages.value) await conversation.loadOlderMessages()
  // One call for each earlier session, and one more for the page that failed at first.
  expect(main.callsOf('homeChatSession')).toHaveLength(earlierSessions.length + 1)
  expect(conversation.messages.value.map(({ id }) => id)).toEqual(everything)
})

test('nothing can be sent in a conversation until its history has loaded', async () => {
  const { main, open } = await openConversations({ isLifelike: true })
  const conversation = open()
  const stopFailing = main.intercept('homeProjectMessages', () => Promise.reject(new Error('offline')))
  await conversation.resumeProject('sample-boathouse')
  conversation.send('hello')
  // The text comes back to the user and is not queued, so the same message has to be sent again
  // after the history has loaded.
  expect([conversation.historyLoadFailed.value, conversation.returned]).toEqual([true, ['hello']])
  stopFailing()
  await conversation.retryConnection()
  await waitFor('the agent', () => conversation.status.value === 'ready')
  conversation.send('hello')
  await conversation.untilIdle()
  expect(conversation.messages.value.at(-2)?.content).toBe('hello')
  // The conversation exists already, so the message goes out with send and not with start. The
  // single call also shows that the attempt before the history had loaded did not reach the main
  // process.
  expect([main.callsOf('start').length, main.callsOf('send').length]).toEqual([0, 1])
})

test('a message that was dismissed while it was being sent shows once, as part of the turn', async () => {
  const { agent, main, open } = await openConversations()
  agent.scenes.push({ name: 'waiting', play: turn => turn.waitForAddition(0) })
  const conversation = open()
  conversation.startNew('waiting')
  await waitFor('the turn', () => conversation.canQueueInject.value)
  // Dismisses the message between the call and its answer, when it can no longer be taken back.
  main.intercept('inject', answer => {
    for (const { key } of conversation.injectPills.value) conversation.dismissInject(key)
    return answer()
  })
  conversation.queueInject('hello')
  await waitFor('the end', () => conversation.lines().length === 3 && !conversation.busy.value)
  expect(conversation.lines().slice(0, 2)).toEqual(['user: waiting', 'user: hello'])
  // The flag tells that the message joined the running turn. Without it, the same three lines
  // could also come from a message that began a turn of its own.
  expect(conversation.messages.value[1]?.injected).toBe(true)
})

test('a refused answer keeps the turn running, and the next one completes the turn and removes the error', async () => {
  const { agent, open } = await openConversations()
  const conversation = open()
  conversation.startNew('question')
  // Undefined until the question has arrived, which keeps waitFor waiting. The arguments of the
  // call are JSON text, and the request_id in them connects the answer with its question.
  const findCall = () => conversation.messages.value.flatMap(({ toolCalls }) => toolCalls)[0]
  const { args } = await waitFor('the question', findCall)
  const answer = () => conversation.answerQuestion(JSON.parse(args).request_id, [['Short']])
  agent.conduct.refusesAnswers = true
  answer()
  await waitFor('the refusal', () => conversation.error.value !== '')
  expect(conversation.canInteract.value).toBe(true)
  agent.conduct.refusesAnswers = false
  answer()
  // Checked before the agent can react, so giving a new answer already removes the old error.
  expect(conversation.error.value).toBe('')
  await conversation.untilIdle()
  expect(conversation.lines().at(-1)).toContain('You answered: Short.')
})

test('no reconnecting message shows after another view has taken over the conversation', async () => {
  const { main, open } = await openConversations()
  // Reports success without passing the call on, so the scripted agent stays silent and all events
  // come from the test, in exactly this order.
  main.intercept('start', () => ({ success: true, data: undefined }))
  const conversation = open()
  conversation.startNew('hello')
  await waitFor('the start', () => main.callsOf('start').length === 1)
  const [{ reqId, clientMessageId }] = main.callsOf('start') as [{ reqId: string; clientMessageId: string }]
  // Repeats the id that the view gave its own message, so that the event belongs to that message
  // and not to a new one.
  const payload = { message_id: 's1', role: 'user', client_message_id: clientMessageId }
  main.push('onEvent', { reqId, kind: 'ack', accepted: true, askId: 'a1' })
  main.push('onEvent', { reqId, kind: 'message', messageType: 'message_start', payload })
  main.push('onEvent', { reqId, kind: 'status', state: 'recovering' })
  expect(conversation.showReconnecting.value).toBe(true)
  // Closed and then done, with no error between them: the reconnecting message has to go without a
  // lost connection taking its place.
  main.push('onEvent', { reqId, kind: 'status', state: 'closed' })
  main.push('onEvent', { reqId, kind: 'done' })
  expect([conversation.showReconnecting.value, conversation.showConnLost.value]).toEqual([false, false])
})

test('an unfinished turn shows an error, even if only the reason of its end reveals it', async () => {
  const { main, open } = await openConversations()
  main.intercept('start', () => ({ success: true, data: undefined }))
  const endTurn = async (reason: string): Promise<string> => {
    const conversation = open()
    // The calls of earlier rounds stay recorded. Their number, taken before the start, is
    // therefore the index of this round's own call: 0 for the first reason, 1 for the second.
    const known = main.callsOf('start').length
    conversation.startNew('hello')
    const { reqId } = (await waitFor('the start', () => main.callsOf('start')[known])) as { reqId: string }
    main.push('onEvent', { reqId, kind: 'ack', accepted: true, askId: 'a' })
    // No error event comes before this one, so the message for the user can only be derived from
    // the reason. A stop by the user and a normal end leave the error empty.
    main.push('onEvent', { reqId, kind: 'ask-ended', askId: 'a', reason })
    expect(conversation.busy.value).toBe(false)
    return conversation.error.value
  }
  expect(await endTurn('timed_out')).toContain('took too long')
  expect(await endTurn('agent_error')).toContain('could not finish')
  expect(await endTurn('user_cancelled')).toBe('')
  expect(await endTurn('completed')).toBe('')
})

test('each turn is reported once in usage events, with its result', async () => {
  const { open, usageEvents } = await openConversations()
  const conversation = open()
  conversation.startNew('hello')
  await conversation.untilIdle()
  conversation.send('refusal')
  await waitFor('the refusal', () => conversation.canRetry.value)
  expect(conversation.error.value).toContain('always refused')
  const completed = usageEvents().filter(([name]) => name === 'agent_turn_completed')
  // The list has to match in length too, so a turn that was reported twice would fail here. The
  // refused message counts as turn 2 although it has no duration.
  expect(completed.map(([, properties]) => properties)).toMatchObject([
    { result: 'success', turn_index: 1 },
    { result: 'error', error_type: 'client', duration_ms: 0, turn_index: 2 },
  ])
})

test("a team's agent runs the whole conversation, and is watched again after a stop", async () => {
  const { main, open } = await openConversations()
  const target = { ownerId: 'o', agentId: 'a', serverId: 's', serverSlug: 'team' }
  const done = { success: true, data: true } as const
  for (const operation of ['start', 'send', 'cancel', 'detach'] as const)
    main.intercept(operation, () => done)
  const attached = Promise.withResolvers<typeof done>()
  // Stays unanswered until the end of the test, which holds the conversation in the state between
  // the stop and the new connection.
  main.intercept('resume', () => attached.promise)
  let chosen: typeof target | null = target
  const fixed: unknown[] = []
  const conversation = open({ dezarudTarget: () => chosen, onExecutionTarget: one => void fixed.push(one) })
  conversation.startNew('one')
  await waitFor('the start', () => main.callsOf('start').length === 1)
  const [started] = main.callsOf('start') as [{ reqId: string; clientMessageId: string }]
  expect(started).toMatchObject({ prompt: 'one', dezarudTarget: target })
  const { reqId } = started
  main.push('onEvent', { reqId, kind: 'project', projectId: 'p' })
  main.push('onEvent', { reqId, kind: 'status', state: 'ready' })
  // The choice is gone from now on, but the conversation has to keep the agent it started with:
  // the resume call below still carries the target.
  chosen = null
  // A team's agent accepts further messages while it is working.
  conversation.send('two')
  expect([main.callsOf('send').length, fixed]).toEqual([1, [target]])
  // Confirms only "one", through the id from the start call. "two" was sent but is not confirmed,
  // which decides what the stop does with it.
  const named = { message_id: 's1', role: 'user', client_message_id: started.clientMessageId }
  main.push('onEvent', { reqId, kind: 'message', messageType: 'message_start', payload: named })

  // The stop returns the text of the unconfirmed message and removes its line, while "one" stays.
  expect(conversation.cancel()).toBe('two')
  expect(conversation.lines()).toEqual(['user: one'])
  await waitFor('the agent to be watched', () => main.callsOf('resume').length === 1)
  expect(main.callsOf('resume')[0]).toMatchObject({ projectId: 'p', dezarudTarget: target })
  // The agent is not being watched again yet, so the message is refused and its text comes back.
  // After the resume call succeeds, the block ends.
  conversation.send('three')
  expect([conversation.executionBlocked.value, conversation.returned]).toEqual([true, ['three']])
  attached.resolve(done)
  await waitFor('the connection', () => !conversation.executionBlocked.value)
})

test('help with an account begins once, when its conversation is opened', async () => {
  const { open } = await openConversations()
  const facts = imapAgentHelpFacts({
    ...{ email: 'ada@firm.example', profile: 'custom', username: '', code: 'auth_failed' },
    ...{ reason: '', server: '', providerMessage: '', shown: '' },
  })
  const prompt = `Please help me.\n\n${facts}`
  const { projectId } = await useMail().startImapAgentHandoff({ email: 'ada@firm.example', prompt })
  const answers = ['user: Please help me.', 'assistant: Scripted sample', 'assistant: [question]']
  // The views are used one after the other on the same project. If the second one began the help
  // again, there would be more than three lines, and answers has no entry for a fourth.
  for (const conversation of [open(), open()]) {
    await conversation.resumeProject(projectId)
    await waitFor('the question', () => conversation.lines()[2]?.includes('[question]'))
    for (const [index, line] of conversation.lines().entries()) expect(line).toContain(answers[index])
    conversation.dispose()
  }
})
