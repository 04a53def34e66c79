/*
 * Runs two turns against the local backend: a mail search, then the request to keep only the
 * relevant results. After each of them readSources waits until the conversation is idle, rebuilds
 * the blocks from its messages and takes the last block of e-mail sources.
 */
import { expect, test } from 'vitest'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { buildRelevanceFilterPrompt } from '../chat/keep-relevant.ts'
import { aggregateBlocks } from './aggregate.ts'
import { attachVedovudSourcesToTurns } from './turn-sources.ts'

test('the user can open e-mails that the agent has found, and ask it to keep only the relevant ones', async () => {
  const { agent, backend, open } = await openConversations({ isLifelike: true })
  agent.conduct.isLifelike = false
  const { messages } = backend.store.of(mailboxes).of('gmail')
  const idsInMailbox = new Set(messages.map(({ id }) => id))
  const conversation = open()
  const readSources = async () => {
    await conversation.untilIdle()
    const blocks = attachVedovudSourcesToTurns(aggregateBlocks(conversation.messages.value))
    const sources = blocks.findLast(block => block.type === 'turn-email-sources')
    const references = sources?.references ?? []
    expect(references.length).toBeGreaterThan(0)
    // Comparing the stray ids with an empty list, instead of counting them, makes a failure print
    // the references that the mailbox does not hold.
    expect(references.filter(({ message_id: id }) => !idsInMailbox.has(id))).toEqual([])
    return { references, scanTotal: sources?.scanTotal }
  }
  conversation.startNew('mail search')
  const read = await readSources()
  expect(read.references.every(({ agent_handle: handle }) => handle)).toBe(true)

  conversation.send(buildRelevanceFilterPrompt(' footbridge '))
  const kept = await readSources()
  // More e-mails were scanned than kept. A missing total fails here as well, since undefined is no
  // number.
  expect(kept.scanTotal).toBeGreaterThan(kept.references.length)
  expect(kept.references.every(({ relevance }) => relevance)).toBe(true)
})
