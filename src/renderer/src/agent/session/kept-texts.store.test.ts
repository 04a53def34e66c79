/*
 * Checks where the user's text ends up when a conversation is cut short: in its bubble, in the
 * offer to retry, or back in the composer. The table of `ways` drives one shared test, in which
 * each entry brings a fresh conversation into some state and breaks it off, and the outcome is
 * then compared with the entry's `kept`. The tests after the table cover pictures, files, the
 * channel of a team prompt and the closing of the view. Steps within a scenario depend on their
 * order, since freezing the relay a line later would let a message through.
 */
import { expect, test } from 'vitest'
import type { Scene } from '#local-backend/agent/scene.ts'
import { json } from '#local-backend/answers.ts'
import { type OpenConversation, openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { trackDraftSave } from '../drafts/save-gate.ts'
import { ensureAgentPromptAnchors } from '../prompt-context.ts'
import type { UnsentPrompt } from './types.ts'

type World = Awaited<ReturnType<typeof openConversations>>
/**
 * A missing `bubbles` stands for no user bubbles, a missing `returned` for no returned text, and a
 * missing `retry` for no offer to try again. Of `retry`, only its presence is compared.
 */
type Places = Readonly<{ bubbles?: readonly string[]; retry?: string; returned?: string }>

const CREATE = 'POST /api/project/create'

/**
 * Converts the result, so that a condition can simply return a project id or a message that may be
 * undefined.
 */
const until = (what: string, condition: () => unknown) => waitFor(what, () => Boolean(condition()))

/** The agent has accepted the message and has not answered yet. */
const openTurn = async ({ agent }: World, conversation: OpenConversation): Promise<void> => {
  const scene: Scene = { name: 'at work', play: turn => turn.waitForAddition(0) }
  agent.scenes.push(scene)
  // With injections refused, text queued during the turn stays undelivered, which is why the
  // entries that queue more expect it back.
  agent.conduct.refusesInjections = true
  conversation.startNew('at work')
  await until('the turn', () => conversation.canQueueInject.value)
  const [stored] = agent.projects.messagesOf(conversation.projectId.value ?? '')
  // Once the first bubble has the id of the stored message, the server's copy is known here.
  // Breaking off earlier would test an undelivered message instead. `stored` is read only once, so
  // the turn has to be under way before.
  await until('the echo', () => stored && conversation.messages.value[0]?.id === stored.id)
}

/** Each entry ends a conversation in a way that would lose unsaved text. `lose` returns the result of `cancel`. */
const ways: readonly (readonly [
  name: string,
  lose: (world: World, conversation: OpenConversation) => Promise<unknown>,
  kept: Places,
])[] = [
  [
    'stopped before the agent has got it',
    async ({ relay }, conversation) => {
      // A frozen relay still lets the project be created, so the next lines can wait for its id
      // while the message itself does not get through.
      relay.freeze()
      conversation.startNew('hello')
      await until('the project', () => conversation.projectId.value)
      return conversation.cancel()
    },
    { returned: 'hello' },
  ],
  [
    'stopped before the agent has got it with instructions of the application',
    async ({ relay }, conversation) => {
      relay.freeze()
      // `userTextsOf` prefers `displayText` to the prompt unless `returnsWhole` is set, so the
      // composer gets “File bills” and not the instructions around it.
      conversation.startNew('Work out a rule:\n“File bills”', [], [], { displayText: 'File bills' })
      await until('the project', () => conversation.projectId.value)
      return conversation.cancel()
    },
    { returned: 'File bills' },
  ],
  [
    'stopped before the agent has got what a button has written after it',
    async ({ relay }, conversation) => {
      conversation.startNew('hello')
      await conversation.untilIdle()
      relay.freeze()
      // Recovery leaves out messages marked `byButton`, as the user has not typed them. Its bubble
      // goes too, so only “one” returns.
      conversation.send('Keep fewer e-mails.', [], [], { byButton: true })
      conversation.send('one')
      return conversation.cancel()
    },
    { bubbles: ['hello'], returned: 'one' },
  ],
  [
    'stopped before the first word of the answer',
    async (world, conversation) => {
      await openTurn(world, conversation)
      return conversation.cancel()
    },
    { bubbles: ['at work'] },
  ],
  [
    'stopped with more typed during the turn',
    async (world, conversation) => {
      await openTurn(world, conversation)
      conversation.queueInject('one')
      conversation.queueInject('two')
      return conversation.cancel()
    },
    { bubbles: ['at work'], returned: 'one\n\ntwo' },
  ],
  [
    'the connection is given up before the agent has got it',
    async ({ relay }, conversation) => {
      // Nothing is returned by this function, so the shared test reads the returned text from
      // `conversation.returned`.
      relay.takeDown()
      conversation.startNew('hello')
    },
    { bubbles: ['hello'], retry: 'hello' },
  ],
  [
    'the connection is given up during the turn',
    async (world, conversation) => {
      await openTurn(world, conversation)
      conversation.queueInject('one')
      world.relay.takeDown()
    },
    { bubbles: ['at work'], returned: 'one' },
  ],
  [
    'the conversation cannot be created, and more waits for it',
    async ({ backend }, conversation) => {
      // The fault applies without limit, so no later attempt can create the project.
      // `endConnection` then offers the first open message for a retry and returns the other two,
      // joined by an empty line.
      backend.faults.plan(CREATE, { answer: json({}, 500) }, Infinity)
      conversation.startNew('hello')
      conversation.send('one')
      conversation.send('two')
    },
    { bubbles: ['hello'], retry: 'hello', returned: 'one\n\ntwo' },
  ],
  [
    'the agent refuses it',
    async (_, conversation) => conversation.startNew('refusal'),
    { bubbles: ['refusal'], retry: 'refusal' },
  ],
  [
    'the agent refuses one after the other',
    async (_, conversation) => {
      conversation.startNew('refusal')
      // The refusal must have been dealt with before the next message goes out. Only one message
      // can be offered for a retry, so the second refusal pushes the first one back into the
      // composer.
      await until('the refusal', () => conversation.canRetry.value)
      conversation.send('refusal, again')
    },
    { bubbles: ['refusal, again'], retry: 'refusal, again', returned: 'refusal' },
  ],
  [
    'the agent refuses it, and breaks off the answer to another one',
    async (_, conversation) => {
      conversation.startNew('refusal')
      await until('the refusal', () => conversation.canRetry.value)
      conversation.send('failure')
    },
    { bubbles: ['refusal', 'failure'] },
  ],
  [
    'the sandbox says goodbye',
    async (_, conversation) => conversation.startNew('goodbye'),
    { bubbles: ['goodbye'] },
  ],
  [
    'stopped while a draft is saved that it has to wait for',
    async (_, conversation) => {
      conversation.startNew('hello')
      await until('the project', () => conversation.projectId.value)
      await conversation.untilIdle()
      // This save never finishes, so the next message stays among the held ones. Those have no
      // bubble yet, and stopping must find the text there.
      trackDraftSave(conversation.projectId.value ?? '', 'mail.vedovud', new Promise(() => undefined))
      conversation.send('and the draft?')
      return conversation.cancel()
    },
    { bubbles: ['hello'], returned: 'and the draft?' },
  ],
]

test.each(ways)("the user's text is kept exactly once: %s", async (_, lose, kept) => {
  const world = await openConversations()
  const conversation = world.open()
  const stopped = await lose(world, conversation)
  // Failures arrive asynchronously, so the places are read only when the conversation has come to
  // rest.
  await conversation.untilIdle()
  const bubbles = conversation.messages.value.flatMap(({ role, content }) =>
    role === 'user' ? [content] : [],
  )
  // Text returned in several goes would show up as “a|b”, so a duplicate cannot pass for a single
  // return.
  const returned = stopped || conversation.returned.join('|')
  expect({ bubbles, returned, canRetry: conversation.canRetry.value }).toEqual({
    bubbles: kept.bubbles ?? [],
    returned: kept.returned ?? '',
    canRetry: kept.retry !== undefined,
  })
})

test('pictures and files return together with their text', async () => {
  const { open, relay } = await openConversations()
  const unsent: UnsentPrompt[] = []
  const file = { privateStorageUrl: 'https://files/1', name: 'plan.pdf', ext: 'pdf', size: 9 }
  const begin = async () => {
    const conversation = open({ onUnsent: one => void unsent.push(one) })
    conversation.startNew('hello', ['first'])
    conversation.send('', ['second'], [file])
    // The anchors are meant for the agent. Both ways of returning strip them and give back just
    // “about a mail”.
    conversation.send(ensureAgentPromptAnchors('about a mail', { messageId: 'm1' }))
    await until('the project', () => conversation.projectId.value)
    return conversation
  }
  relay.freeze()
  // `cancel` hands over the text itself, while the pictures and files come through `onUnsent` with
  // an empty text, so the words do not appear twice.
  expect((await begin()).cancel()).toBe('hello\n\nabout a mail')
  expect(unsent).toEqual([{ text: '', images: ['first', 'second'], files: [file] }])

  const failing = await begin()
  relay.takeDown()
  await until('the failure', () => failing.canRetry.value)
  // The first message is held for the retry, so only the second and third are joined here. “hello”
  // and its picture follow when the view closes.
  expect(unsent[1]).toEqual({ text: 'about a mail', images: ['second'], files: [file] })
  // After the view has closed, the message cannot be sent again.
  failing.dispose()
  expect(unsent[2]).toEqual({ text: 'hello', images: ['first'], files: [] })
})

test('a prompt for the team chat returns with its channel, and never affects another prompt', async () => {
  const { open, relay } = await openConversations()
  relay.freeze()
  const unsent: UnsentPrompt[] = []
  const dezarudDestination = {
    workspace: { id: 'w', slug: 'w', name: 'W' },
    kind: 'channel',
    channelId: 'c',
  } as const
  const begin = async () => {
    const conversation = open({ onUnsent: one => void unsent.push(one) })
    conversation.startNew('for the team', [], [], { dezarudDestination })
    await until('the project', () => conversation.projectId.value)
    return conversation
  }
  // A prompt with a destination returns whole through `onUnsent`, so `cancel` has no text left to
  // give.
  expect((await begin()).cancel()).toBe('')
  expect(unsent).toEqual([{ text: 'for the team', images: [], files: [], destination: dezarudDestination }])

  const mixed = await begin()
  mixed.send('for the agent')
  // `joinUnsent` keeps a destination only if all messages share it. Mixed with a prompt for the
  // agent, both texts come back as plain text and `onUnsent` is not called again.
  expect(mixed.cancel()).toBe('for the team\n\nfor the agent')
  expect(unsent.length).toBe(1)
})

test('a message returns to the composer if the view closes before the conversation exists', async () => {
  const { main, open } = await openConversations()
  // The start never answers, so there is no project id. Even a message already handed over then
  // counts as lost when the view closes.
  main.intercept('start', () => new Promise(() => undefined))
  const conversation = open()
  conversation.startNew('hello')
  await until('the start', () => main.callsOf('start').length === 1)
  conversation.dispose()
  expect(conversation.returned).toEqual(['hello'])
})

test('waiting messages return to the composer when the view closes, while delivered ones do not', async () => {
  const { open, relay } = await openConversations()
  const conversation = open()
  relay.freeze()
  conversation.startNew('hello')
  conversation.send('one')
  await until('the project', () => conversation.projectId.value)
  // “hello” was handed over and its project exists, so the main process carries on with it. “one”
  // was still waiting in this view and would vanish with it.
  conversation.dispose()
  expect(conversation.returned).toEqual(['one'])
})
