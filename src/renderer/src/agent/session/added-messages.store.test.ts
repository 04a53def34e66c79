/*
 * Checks that a message which is added to a running turn, or sent while another view's message is
 * still on its way, shows once and in the right place. The tests force the rare order of events
 * themselves, by acting inside an intercepted call or by freezing the relay.
 */
import { expect, test } from 'vitest'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'

test.for([true, false])(
  'a message that was dismissed too late shows once, as part of the turn; its repetition has our id: %s',
  async echoesClientIds => {
    const { agent, main, open } = await openConversations()
    agent.conduct.echoesClientIds = echoesClientIds
    agent.scenes.push({ name: 'at work', play: turn => turn.waitForAddition(1) })
    const conversation = open()
    conversation.startNew('at work')
    await waitFor('the turn', () => conversation.canQueueInject.value)
    // The dismissal runs when the call has already been made but has no answer yet, so it comes
    // too late to hold the message back.
    main.intercept('inject', answer => {
      conversation.dismissInject(conversation.injectPills.value[0]?.key ?? '')
      return answer()
    })
    conversation.queueInject('never mind')
    await conversation.untilIdle()
    expect(conversation.messages.value.filter(({ role }) => role === 'user')).toMatchObject([
      { content: 'at work' },
      { content: 'never mind', injected: true },
    ])
    expect([conversation.injectPills.value, main.callsOf('inject').length]).toEqual([[], 1])
  },
)

test('a message waits for one from another view that the agent has not received yet, and then shows below its answer', async () => {
  const { open, relay } = await openConversations()
  const [first, second] = [open(), open()]
  const thaw = relay.freeze()
  first.startNew('hello')
  await waitFor('the conversation', () => first.projectId.value)
  await second.resumeProject(first.projectId.value ?? '')
  second.send('echo')
  // Until here the agent has received neither message, so the second view had to send "echo" while
  // "hello" was still on its way.
  thaw()
  await waitFor('both answers', () => !second.busy.value && second.lines().length === 4)
  expect(second.lines().map(line => line.slice(0, 16))).toEqual([
    'user: hello',
    expect.stringContaining('assistant'),
    'user: echo',
    expect.stringContaining('assistant'),
  ])
})
