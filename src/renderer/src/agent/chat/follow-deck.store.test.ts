/*
 * Runs useLiveDeck against a real conversation and shell store while a scripted agent writes
 * slides. openTurn starts a turn that stays open until endTurn is called, and hands out two decks:
 * "Plan" from the agent and "Care" from its helper. The tests write slides, wait until the
 * conversation or the pane has caught up, and then check which deck the pane shows.
 */
import { expect, test } from 'vitest'
import { effectScope } from 'vue'
import type { SceneDeck } from '#local-backend/agent/scene.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import { useLiveDeck } from './follow-deck.ts'

/** The agent writes the given scenes. One of its helpers writes the deck "Care". */
const openTurn = async () => {
  const { agent, open } = await openConversations()
  const decks = Promise.withResolvers<Readonly<{ plan: SceneDeck; care: SceneDeck }>>()
  // Keeps the helper, and with it the turn, at work. The pane follows a deck only while the
  // conversation is busy.
  const ended = Promise.withResolvers<void>()
  agent.scenes.push({
    name: 'two decks',
    async play({ openDeck, delegate }) {
      await delegate({ description: 'Slides', prompt: '', helper: 'writer' }, async helper => {
        decks.resolve({ plan: openDeck('Plan'), care: helper.openDeck('Care') })
        await ended.promise
        return 'Done.'
      })
    },
  })
  const conversation = open()
  const shell = useNativeAgentShellStore()
  // Collects the watcher that useLiveDeck creates, so that it stops after the test.
  const scope = effectScope()
  afterUse(() => scope.stop())
  const { projectId } = conversation
  const { watchLive } = scope.run(() =>
    useLiveDeck({ inputs: {}, conversation, projectId }, shell.openFile),
  ) ?? { watchLive() {} }
  conversation.startNew('two decks')
  const pane = () => shell.paneFile?._qevDeck
  return {
    ...(await decks.promise),
    conversation,
    shell,
    watchLive,
    pane,
    showsSlides: (name: string, count: number) =>
      waitFor(`${count} slides of ${name}`, () => pane()?.name === name && pane()?.slides?.length === count),
    endTurn: ended.resolve,
  }
}

test('the side pane follows the deck that the agent is writing, until the user closes it', async () => {
  const { plan, conversation, shell, pane, showsSlides, endTurn } = await openTurn()
  // The second slide is written first, as `02.html`. The first one must then be placed before it
  // in the open pane, not appended.
  await plan.writeSlide(1, '<h1>Two</h1>')
  await waitFor('the deck', pane)
  await plan.writeSlide(0, '<h1>One</h1>')
  await showsSlides('Plan', 2)
  expect(pane()).toMatchObject({
    slides: ['Plan.slides/slides/01.html', 'Plan.slides/slides/02.html'],
    width: 1280,
    height: 720,
  })

  // The deck still counts as opened in this turn, so the third slide must not bring the pane back.
  shell.closePane()
  await plan.writeSlide(2, '<h1>Three</h1>')
  await waitFor('the third slide', () => conversation.liveDeck.value?.fileContents.length === 3)
  endTurn()
  await conversation.untilIdle()
  expect(shell.paneOpen).toBe(false)
})

test('the deck of a helper shows when the user asks for it, and the other deck does not replace it', async () => {
  const { plan, care, conversation, watchLive, pane, showsSlides, endTurn } = await openTurn()
  await plan.writeSlide(0, '<h1>One</h1>')
  await showsSlides('Plan', 1)
  // The pane changes before watchLive first awaits anything, so the next line can check it without
  // waiting.
  void watchLive({ agent: 'writer', deck: 'Care', slides: [] })
  expect(pane()).toMatchObject({ name: 'Care', slides: [] })
  await plan.writeSlide(1, '<h1>Two</h1>')
  // Waiting for the conversation to receive the slide gives "Plan" a real chance to take over the
  // pane before the check.
  await waitFor('the second slide', () => conversation.liveDeck.value?.fileContents.length === 2)
  expect(pane()).toMatchObject({ name: 'Care' })
  // This makes "Care" the live deck, so its slide is added to the empty list in the pane.
  await care.writeSlide(0, '<h1>Oak</h1>')
  await waitFor('the slide', () => conversation.liveDeck.value?.deck === 'Care')
  await waitFor('its path', () => pane()?.slides?.includes('Care.slides/slides/01.html'))
  endTurn()
  await conversation.untilIdle()
  expect(pane()).toMatchObject({ name: 'Care' })
})
