/*
 * Checks which questions the user can answer and which sign of progress a conversation shows. The
 * first test feeds blocks built from example messages to liveInteractiveCallIds; the second turns
 * a text of flags into the fields of resolveProgressIndicator.
 */
import { expect, test } from 'vitest'
import { answer, toolCall, toolResult, userMessage } from '#tests/support/agent/example-messages.ts'
import { aggregateBlocks } from './aggregate.ts'
import { liveInteractiveCallIds, resolveProgressIndicator } from './live-state.ts'

test('only open questions of the running turn can be answered', () => {
  const ask = (id: string) => answer(`a${id}`, '', toolCall(id, 'question'))
  const turn = [ask('old'), userMessage('1'), ask('answered'), toolResult('answered')]
  const blocks = aggregateBlocks([...turn, ask('open'), userMessage('2', { injected: true }), ask('newest')])
  // The injected message starts no new turn, so "open" still counts although it was asked before
  // that message.
  expect([...liveInteractiveCallIds(blocks, true)]).toEqual(['open', 'newest'])
  expect(liveInteractiveCallIds(blocks, false).size).toBe(0)
  expect(liveInteractiveCallIds(aggregateBlocks([ask('old')]), true).size).toBe(0)
})

// The rows with several flags fix the order of the checks: queued wins over boot, boot over
// thinking, and thinking over waiting for the user.
test.for([
  ['', 'none'],
  ['queued', 'none'],
  ['busy', 'dots'],
  ['busy awaitingUserInput', 'none'],
  ['busy awaitingUserInput assistantPlaceholder', 'thinking'],
  ['busy assistantPlaceholder bootMidFlight', 'boot'],
  ['busy bootMidFlight queued', 'queued'],
] as const)('a conversation that is "%s" shows %s', ([flags, indicator]) => {
  const is = (flag: string) => flags.split(' ').includes(flag)
  expect(
    resolveProgressIndicator({
      busy: is('busy'),
      queued: is('queued'),
      bootMidFlight: is('bootMidFlight'),
      assistantPlaceholder: is('assistantPlaceholder'),
      awaitingUserInput: is('awaitingUserInput'),
    }),
  ).toBe(indicator)
})
