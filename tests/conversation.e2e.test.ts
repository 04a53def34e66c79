// Conversations with the agent on its own screen.

import { beforeAll, expect, test } from 'vitest'
import type { Scene } from '#local-backend/agent/scene.ts'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { seededRandom } from './support/seeded-random.ts'

const HISTORY_ROUTE = 'GET /api/project'

/** Leaves out scenes in which the agent refuses the prompt, because nothing of them is stored. */
const isPlayed = ({ refusal }: Scene) => !refusal

const openScreen = async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 3 })
  const { store, faults } = screen.app.backend
  // The state of the scripted agent on the backend. Tests change its scenes and conduct directly,
  // and those changes last into the following tests because the app is shared.
  const agent = store.of(scriptedAgent)
  agent.conduct.isLifelike = false
  const shown = agentScreen(screen)
  await shown.open()
  return { ...shown, agent, faults }
}

let world: Awaited<ReturnType<typeof openScreen>>

beforeAll(async () => {
  world = await openScreen()
}, 180_000)

test('no text of the user is lost while a conversation loads, or when the agent refuses it', async () => {
  const { agent, faults, page, box, transcript, ask, newChat, openPast, untilAnswered } = world
  const asked: unknown[] = []
  // Records each prompt that reaches the agent, so the test can tell a text that was sent from one
  // that merely shows.
  agent.conduct.onFrame = ({ type, payload }) => {
    if (type === 'qev.ask') asked.push(payload)
  }
  const refusing = { name: 'moody', refusal: { code: 'ask_refused', message: 'Not now' } }
  agent.scenes.push(refusing)
  await ask('moody')
  await transcript().getByRole('alert').waitFor()
  // Puts a scene that answers in the place of the refusing one, under the same name, so that "Try
  // again" can succeed with the same prompt. The scene stays and is also played in the next test.
  agent.scenes.splice(agent.scenes.indexOf(refusing), 1, {
    name: 'moody',
    play: turn => turn.say('All right.'),
  })
  await transcript().getByRole('button', { name: 'Try again' }).click()
  await untilAnswered()
  // The refused attempt and its repetition make two prompts, yet the user's text may appear just
  // once in the transcript.
  expect(asked).toHaveLength(2)
  expect(await transcript().getByText('moody', { exact: true }).count()).toBe(1)

  await newChat()
  const held = Promise.withResolvers<void>()
  // Keeps the history from loading until held is resolved, so that "goodbye" is certain to be
  // entered during the load.
  faults.plan(HISTORY_ROUTE, { heldUntil: held.promise })
  await openPast('moody')
  await ask('goodbye')
  expect(await box().inputValue()).toBe('goodbye')
  held.resolve()
  await transcript().getByText('moody', { exact: true }).waitFor()
  // Enter may come too early to have an effect, so it is pressed until the field is empty. The
  // count of three prompts then shows that the repeated presses sent the text once.
  await expect
    .poll(async () => {
      await page().keyboard.press('Enter')
      return box().inputValue()
    })
    .toBe('')
  await untilAnswered(2)
  expect(asked).toHaveLength(3)
})

test('every conversation looks the same when it is opened again, although the connection has broken repeatedly', async () => {
  const { agent, transcript, ask, newChat, openPast, untilAnswered } = world
  // The fixed seed gives the same sequence of random numbers in each run. A connection breaks with
  // a chance of 1 in 100 whenever the agent asks.
  const random = seededRandom(101)
  agent.conduct.breaksWith = () => random.chance(0.01)
  const names = agent.scenes.filter(isPlayed).map(({ name }) => name)
  await newChat()
  for (const [index, name] of names.entries()) {
    await ask(name)
    // This text is added while the answer is still being written. It does not count as a turn of
    // its own, so the number of answers stays index + 1.
    if (name === 'slow') {
      await transcript().getByText('Add something while I write').waitFor()
      await ask('a thought')
    }
    await untilAnswered(index + 1)
  }
  /** Returns the whole transcript. Its beginning is drawn only when the user scrolls there. */
  const readWhole = async (): Promise<string> => {
    // Scrolls up again and again until the text begins with the first prompt, because a single
    // jump may end at a part that is not the beginning yet.
    await expect
      .poll(async () => {
        await transcript().evaluate(element => element.scrollTo({ top: 0 }))
        return transcript().innerText()
      })
      .toMatch(new RegExp(`^${names[0]}\n`))
    // Leaves out frames, because pages and widgets load only when the user scrolls to them.
    return (await transcript().ariaSnapshot()).replaceAll(/^ *- iframe\n/gm, '')
  }
  const live = await readWhole()
  await newChat()
  await openPast(names[0] ?? '')
  await transcript()
    .getByText(names.at(-1) ?? '', { exact: true })
    .waitFor()
  await expect.poll(readWhole).toBe(live)
})

test('a turn goes on when its view closes, and its answer is unread until the user sees it', async () => {
  const { agent, transcript, ask, newChat, openPast, pastConversation } = world
  // Two gates fix the order: the scene reports its first sentence through isBegun, then holds back
  // the second until the test has left the conversation and resolves isClosed.
  const [isBegun, isClosed] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  agent.scenes.push({
    name: 'unseen',
    async play(turn) {
      await turn.say('One sentence.')
      isBegun.resolve()
      await isClosed.promise
      await turn.say('And another one.')
    },
  })
  await newChat()
  await ask('unseen')
  await isBegun.promise
  await transcript().getByText('One sentence.').waitFor()
  await newChat()
  isClosed.resolve()
  const mark = pastConversation('unseen').getByTitle('New answer')
  await mark.waitFor()
  await openPast('unseen')
  await transcript().getByText('And another one.').waitFor()
  // The same locator is looked up anew here, so it shows that opening the conversation has removed
  // the mark.
  await mark.waitFor({ state: 'detached' })
})
