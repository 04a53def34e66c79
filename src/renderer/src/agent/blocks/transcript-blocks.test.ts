/*
 * Compares the blocks that createTranscriptBlocks builds step by step with a full rebuild from the
 * same messages. The conversation grows by one message at a time, each seen during and after
 * answering. A single makeBlocks serves the whole test, since it carries its earlier turns and
 * drawn blocks from call to call.
 */
import { expect, test } from 'vitest'
import { answer, toolCall, toolResult, userMessage } from '#tests/support/agent/example-messages.ts'
import type { AgentMessage } from '../session/types.ts'
import { aggregateBlocks } from './aggregate.ts'
import { createTranscriptBlocks } from './transcript-blocks.ts'
import { attachVedovudSourcesToTurns } from './turn-sources.ts'

const LIST_MAIL = { command: 'zub gmail list --account mara@harbour.example' }
const FOUND = { emails: [{ message_id: 'm1', subject: 'The railing' }] }

const CONVERSATION: readonly AgentMessage[] = [
  userMessage('1'),
  answer('a', 'I look.', toolCall('c1', 'bash', LIST_MAIL)),
  toolResult('c1', FOUND),
  userMessage('2', { injected: true }),
  answer('b', 'Nothing there.', toolCall('c2', 'todowrite')),
  userMessage('3'),
  answer('c', '', toolCall('c3', 'bash', LIST_MAIL), toolCall('question', 'question')),
  toolResult('c3', FOUND),
  answer('d', 'One moment.'),
  // A late result for a call of the previous turn.
  toolResult('c2'),
  userMessage('4'),
  // This server sends calls without ids.
  answer('e', 'And you?', toolCall('question', 'question')),
]

test('blocks that are built turn by turn equal those of the whole conversation, and only changed ones are new objects', () => {
  const makeBlocks = createTranscriptBlocks()
  for (const [index, message] of CONVERSATION.entries())
    for (const isAnswering of [true, false]) {
      const messages = [...CONVERSATION.slice(0, index), message]
      const whole = attachVedovudSourcesToTurns(aggregateBlocks(messages), isAnswering)
      const blocks = makeBlocks(messages, isAnswering)
      expect(blocks, message.id).toEqual(whole)
      // A new array of the same messages must give back the very same list, not merely an equal
      // one.
      expect(makeBlocks([...messages], isAnswering), message.id).toBe(blocks)
    }

  const before = makeBlocks(CONVERSATION, true)
  const grown = makeBlocks([...CONVERSATION.slice(0, -1), answer('e', 'And you, too?')], true)
  // Only the text of the last answer has grown. Its question, though part of a newly made message,
  // must keep its drawn block, as must all earlier turns.
  expect(grown.filter(block => !before.includes(block)).map(({ key }) => key)).toEqual(['p-e', 'ta-e'])
})
