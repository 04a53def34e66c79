/*
 * Reopens a conversation whose agent can't be looked up yet, and checks which name stands in for
 * it until the directory answers. The selection first shows the id, then asks again when the
 * network is back.
 */
import { expect, test } from 'vitest'
import { effectScope, nextTick } from 'vue'
import { afterUse } from '#tests/support/after-use.ts'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { useAgentConversationSelection } from './conversation-agent.ts'

test('the agent of a conversation gets its name once the servers answer', async () => {
  const { agent, push } = openStores(await openQuietMailbox(0))
  const target = { ownerId: 'ada', agentId: 'agent_1', serverId: 'srv_1', serverSlug: 'studio' }
  const stopFailing = agent.intercept('dezarudChatAgents', () => ({
    success: false,
    error: { message: 'offline' },
  }))
  const scope = effectScope()
  afterUse(() => scope.stop())
  const selection = scope.run(() =>
    useAgentConversationSelection({
      conversationKey: () => 1,
      projectId: () => 'p1',
      isFresh: () => false,
      onAgentChanged() {},
    }),
  )
  const nameShown = () => selection?.selectedChatAgent.value?.displayName
  push('onOpsNetworkStateChanged', { state: 'offline' })
  // The failed lookup leaves a placeholder whose display name equals its id, and that equality
  // marks it for another lookup.
  await selection?.restoreExecutionTarget(target)
  await nextTick()
  expect(nameShown()).toBe('agent_1')

  // The new answer must be in place before "online" is pushed, since that push sets off the next
  // request.
  stopFailing()
  const agents = [{ id: 'agent_1', serverId: 'srv_1', displayName: 'Drawing desk' }]
  agent.intercept('dezarudChatAgents', () => ({ success: true, data: { ownerId: 'ada', agents } }))
  push('onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(nameShown).toBe('Drawing desk')
})
