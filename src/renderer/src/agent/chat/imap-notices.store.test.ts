import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { afterUse } from '#tests/support/after-use.ts'
import { createMemoryStorage } from '#tests/support/memory-storage.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { loadConnectAgainTold } from '../cards/card-records.ts'
import { useImapNotices } from './imap-notices.ts'

test('the agent hears of mailboxes one after the other, and never while it works', async () => {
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

  notices?.tellConnected('c1', 'ann@firm.example')
  notices?.tellConnected('c1', 'ann@firm.example')
  notices?.tellHandedBack('c2', 'bo@firm.example', 'address: bo@firm.example\nerror: auth_failed')
  expect([conversation.messages.value.length, loadConnectAgainTold('c1')]).toEqual([1, false])
  ended.resolve()
  const prompts = () => conversation.messages.value.filter(({ role }) => role === 'user')
  await waitFor('both', () => prompts().length === 3 && !conversation.busy.value)
  expect(prompts().map(({ content }) => content)).toEqual([
    'work',
    'The mailbox is connected now.\n\naddress: ann@firm.example',
    'The mailbox could not be connected. Please help me with it.\n\naddress: bo@firm.example\nerror: auth_failed',
  ])
  expect(conversation.lines().map(line => line.split(':')[0])).toEqual([
    ...['user', 'user', 'assistant', 'user', 'assistant'],
  ])
  expect([loadConnectAgainTold('c1'), loadConnectAgainTold('c2')]).toEqual([true, false])
})
