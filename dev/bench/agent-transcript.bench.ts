// Measures how long a conversation of 2,000 messages takes to show one more word, compared with showing all
// of it for the first time.

import { aggregateBlocks } from '#renderer/agent/blocks/aggregate.ts'
import { stabilizeBlocks } from '#renderer/agent/blocks/stabilize.ts'
import { attachVedovudSourcesToTurns } from '#renderer/agent/blocks/turn-sources.ts'
import type { AgentMessage, TranscriptBlock } from '#renderer/agent/session/types.ts'
import { answer, toolCall, toolResult, userMessage } from '#tests/support/agent/example-messages.ts'
import { compare } from './compare.ts'

const TURNS = 250
const LISTED = 20
const ANSWER = 'The railing is loose, and the harbour office waits for your answer. '.repeat(15)

/** Creates the eight messages of one turn: two lists of mail and three answers. */
const createTurn = (turn: number): readonly AgentMessage[] => {
  const listMail = (list: string): readonly AgentMessage[] => {
    // The text has 1,020 characters, so the snippet of each mail has its full 600.
    const emails = Array.from({ length: LISTED }, (_, index) => ({
      message_id: `m${index}`,
      provider_id: `${list}-${index}`,
      subject: 'Harbour footbridge: the railing',
      snippet: ANSWER.slice(0, 600),
    }))
    const command = 'zub gmail list --account mara@harbour.example'
    // The list's name is the id of the call and of its result, which ties the two together. It
    // holds turn and number, such as 3-1, so it stays unique in the conversation.
    return [answer(`a${list}`, '', toolCall(list, 'bash', { command })), toolResult(list, { emails })]
  }
  return [
    userMessage(`u${turn}`),
    ...listMail(`${turn}-1`),
    ...listMail(`${turn}-2`),
    ...['x', 'y', 'z'].map(part => answer(`${part}${turn}`, ANSWER)),
  ]
}

let messages: readonly AgentMessage[] = []
let shown: readonly TranscriptBlock[] = []

/**
 * The clock covers the whole way from messages to blocks. The blocks shown before go in as well,
 * so that stabilizeBlocks can compare with them; each call replaces them for the next one.
 */
const show = async (next: readonly AgentMessage[]): Promise<number> => {
  messages = next
  const start = performance.now()
  shown = stabilizeBlocks(shown, attachVedovudSourcesToTurns(aggregateBlocks(messages), true))
  return performance.now() - start
}

/**
 * The messages are created while the argument is evaluated, before show() starts its clock.
 */
const showFirst = (): Promise<number> =>
  show(Array.from({ length: TURNS }, (_, turn) => createTurn(turn)).flat())

const addWord = (): Promise<number> => {
  // Reuses the id of the last answer, z249, because turns count from 0, so the message grows
  // instead of a new one being added. The 1,999 others remain the same objects.
  const last = answer(`z${TURNS - 1}`, `${messages.at(-1)?.content} word`)
  return show([...messages.slice(0, -1), last])
}

await showFirst()
await compare('A word in 2,000 messages with 500 lists of mail', addWord, 'showing all of them', showFirst)
/**
 * The comparison ends with showFirst, so these are the blocks of the unchanged conversation. One
 * more word then shows how many blocks become new objects; the count compares identity, not
 * content.
 */
const before = shown
await addWord()
console.log(
  `It changes ${shown.filter((block, index) => block !== before[index]).length} of ${shown.length} blocks`,
)
