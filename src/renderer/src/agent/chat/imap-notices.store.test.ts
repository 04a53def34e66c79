/*
 * Checks when useImapNotices passes its messages to a conversation whose agent is still working.
 * openAtWork starts a turn that lasts until endWork is called, so each test can report results in
 * the middle of it. News of a connected account is held back by the notices themselves, while a
 * request for help goes to the conversation at once and waits there.
 */
import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { afterUse } from '#tests/support/after-use.ts'
import { createMemoryStorage } from '#tests/support/memory-storage.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { loadConnectAgainTold } from '../cards/card-records.ts'
import { useImapNotices } from './imap-notices.ts'

const openAtWork = async () => {
  const { agent, open } = await openConversations()
  vi.stubGlobal('sessionStorage', createMemoryStorage())
  const ended = Promise.withResolvers<void>()
  agent.scenes.push({ name: 'work', play: () => ended.promise })
  const conversation = open()
  const scope = effectScope()
  afterUse(() => scope.stop())
  const notices = scope.run(() => useImapNotices({ conversation, scrollToEnd() {} }))
  conversation.startNew('work')
  await waitFor('the turn', () => conversation.canInteract.value)
  // Gathers what the user's side has sent, including messages that still wait for the agent.
  const prompts = () =>
    conversation.messages.value.flatMap(({ role, content }) => (role === 'user' ? content : []))
  return { conversation, notices, prompts, endWork: ended.resolve }
}

const FACTS = 'address: bo@firm.example\nerror: auth_failed'
const HELP = `The mailbox could not be connected. Please help me with it.\n\n${FACTS}`

test('the agent is told about connected accounts one after the other, and never while it is working', async () => {
  const { conversation, notices, prompts, endWork } = await openAtWork()
  // The repeated call id is ignored while the first notice waits, so only one message about it
  // follows.
  notices?.reportConnected('c1', 'ann@firm.example')
  notices?.reportConnected('c1', 'ann@firm.example')
  notices?.reportHandedBack('bo@firm.example', FACTS)
  // The request for help is already visible although it was reported last. The connected account
  // is not yet recorded as told, because that happens on sending.
  expect([prompts(), loadConnectAgainTold('c1')]).toEqual([['work', HELP], false])
  expect(conversation.waitingMessageIds.value).toHaveLength(1)
  endWork()
  await waitFor('both', () => prompts().length === 3 && !conversation.busy.value)
  expect(prompts()).toEqual(['work', HELP, 'The mailbox is connected now.\n\naddress: ann@firm.example'])
  expect(conversation.lines().map(line => line.split(':')[0])).toEqual([
    ...['user', 'user', 'assistant', 'user', 'assistant'],
  ])
  expect(loadConnectAgainTold('c1')).toBe(true)
})

test('a request for help that is still waiting when the view closes returns to the composer with all details', async () => {
  const { conversation, notices } = await openAtWork()
  notices?.reportConnected('c1', 'ann@firm.example')
  notices?.reportHandedBack('bo@firm.example', FACTS)
  conversation.dispose()
  // Only the request for help had reached the conversation. The notice for `c1` was still held
  // back, so it is not returned.
  expect(conversation.returned).toEqual([HELP])
})
