/*
 * Sends three messages in one conversation and checks what is stored with them and what the chat
 * shows. A simulated mail view supplies the observations, and the conversation's own context
 * changes from message to message. Afterwards the project is opened a second time, to show that
 * the stored messages lead to the same result as the live ones.
 */
import { expect, test } from 'vitest'
import { effectScope } from 'vue'
import type { CalendarAttachPayload } from '#renderer/core/ports/calendar-attachment.ts'
import { stripAgentPromptMetadata } from '#shared/agent/prompt-metadata.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { buildCalendarContextBlock } from './calendar-block.ts'
import { type ObservedMailView, useAgentClientContext } from './ui-observations.ts'

const MAIL_VIEW: ObservedMailView = {
  accounts: [],
  activeAccountId: null,
  activeFolderKey: 'inbox',
  activeFolderId: null,
  selectedEmailId: 'm1',
  selectedThreadId: null,
  detail: null,
  search: null,
}

/**
 * The title contains a label and quotes, which must survive being written into the prompt and read
 * back.
 */
const EVENT = {
  event_id: 'e1',
  source: 'google',
  title: '"- Title:" and "quotes"',
  start_time: '2024-05-06T09:00:00Z',
} as CalendarAttachPayload

test('the agent is told what the user sees, while the user sees only their own text', async () => {
  const { agent, open } = await openConversations()
  const frame = effectScope()
  afterUse(() => frame.stop())
  frame.run(() =>
    useAgentClientContext(
      () => 'mail',
      () => MAIL_VIEW,
      key => key,
    ),
  )
  // One entry is taken per message: first an empty context, then one that is too long, then
  // undefined for the message with the event.
  const contexts = ['', 'x'.repeat(16_384)]
  const conversation = open({ conversationContext: () => contexts.shift() })
  const prompt = `hello\n\n${buildCalendarContextBlock(EVENT)}`
  conversation.startNew('hello')
  await conversation.untilIdle()
  conversation.send('hello again')
  await conversation.untilIdle()
  // The third message carries an event, so its state must not mention the mail that is selected
  // beside it.
  conversation.send(prompt)
  await conversation.untilIdle()

  const projectId = conversation.projectId.value ?? ''
  const states = agent.projects
    .messagesOf(projectId)
    .flatMap(({ role, session_state: state }) => (role === 'user' ? [state] : []))
  expect(states).toEqual([
    {
      user_timezone: expect.any(String),
      extension_prompt: expect.stringContaining('"selected_email_id":"m1"'),
      hidden_extension_prompt: true,
    },
    // The context was too long, so it is left out.
    { user_timezone: expect.any(String) },
    expect.objectContaining({ extension_prompt: expect.stringContaining('"last_mail_view":null') }),
  ])

  const reopened = open()
  await reopened.resumeProject(projectId)
  for (const { messages } of [conversation, reopened]) {
    // The last message of the user is the one with the event. Its block must be removable from the
    // text and still yield the attachment.
    const { content, calendarAttachment } = messages.value.findLast(({ role }) => role === 'user') ?? {}
    expect(stripAgentPromptMetadata(content ?? '')).toBe('hello')
    expect(calendarAttachment).toMatchObject({ title: EVENT.title, startTime: EVENT.start_time })
  }
})
