/*
 * Plays the scripted scenes one after another while the relay is cut at regular intervals, and
 * compares what the live view shows with what a new view loads from the stored conversation. Both
 * go through blocksOf, so the comparison is about the blocks that a user sees. At the end it
 * checks the numbering of a helper's history, which the scenes have filled in a shared store.
 */
import { expect, test } from 'vitest'
import { watch } from 'vue'
import type { Scene } from '#local-backend/agent/scene.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { aggregateBlocks } from '../blocks/aggregate.ts'
import { useSubagentActivityStore } from './subagent-activity-store.ts'
import type { AgentMessage } from './types.ts'

const CHANGES_UNTIL_CUT = 25
/** These scenes wait for the user. */
const INTERACTIVE = ['mailbox', 'mailbox help', 'permission', 'question', 'questions', 'slow']

/** Removes the message types, because stored messages do not say whether a call has failed. */
const blocksOf = (messages: readonly AgentMessage[]) =>
  aggregateBlocks(messages.map(({ messageType: _, ...message }) => message))

const isPlayedAlone = ({ name, refusal }: Scene) => !refusal && !INTERACTIVE.includes(name)

test('everything that the agent does shows completely and only once, although the connection is lost again and again', async () => {
  const { agent, open, relay } = await openConversations()
  for (const { name } of agent.scenes.filter(isPlayedAlone)) {
    const live = open()
    let changes = 0
    const growing = new Set<AgentMessage>()
    watch(
      live.messages,
      messages => {
        // Keeps the message objects themselves, so that one which was later replaced is still
        // checked below. The synchronous flush runs this at every change and not once for a batch.
        for (const message of messages) growing.add(message)
        changes += 1
        if (changes % CHANGES_UNTIL_CUT === 0) relay.cut()
      },
      { flush: 'sync' },
    )
    live.startNew(name)
    await live.untilIdle()
    const shown = blocksOf(live.messages.value)
    const whole = new Map(live.messages.value.map(({ id, content }) => [id, content]))
    // A text may only have grown: "Hel" is a part of "Hello", but "HelHel" is not. A message whose
    // id is gone at the end is not checked.
    const isPart = ({ id, content }: AgentMessage) => whole.get(id)?.startsWith(content) ?? true
    expect([...growing].filter(message => !isPart(message))).toEqual([])
    const projectId = live.projectId.value ?? ''
    live.dispose()

    const stored = open()
    await stored.resumeProject(projectId)
    await waitFor('the agent', () => stored.status.value === 'ready')
    expect(blocksOf(stored.messages.value), name).toEqual(shown)
    expect(shown.length, name).toBeGreaterThan(1)
    stored.dispose()
  }

  const [helper] = useSubagentActivityStore().byCallId.values()
  const numbers = helper?.history.map(({ seq = 0 }) => seq) ?? []
  expect(numbers.length).toBeGreaterThan(10)
  // Equal only if the numbers rise and none comes twice: 1, 2, 2 and 1, 3, 2 both fail.
  expect(numbers).toEqual([...new Set(numbers)].sort((one, other) => one - other))
})
