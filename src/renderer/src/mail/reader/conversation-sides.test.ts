import { expect, test } from 'vitest'
import { splitConversation } from './conversation-sides.ts'

const message = (id: string, day: number, messageId: string | null = null) => ({
  id,
  messageId,
  accountId: 'imap-ada',
  threadId: 'lunch',
  date: `2026-05-0${day}T10:00:00Z`,
  isDraft: false,
})

test('the open message appears once in its conversation, also after it has got another id there', () => {
  const first = message('first', 1)
  const open = message('sent', 2, '<sent@example.com>')
  const copy = message('copy', 3, 'sent@example.com')
  const last = message('last', 4)
  expect(splitConversation(open, [last, copy, first])).toEqual({ earlier: [first], later: [last] })
  // Mail to oneself lies in two folders, as two separate messages.
  expect(splitConversation(open, [copy, open, first])).toEqual({ earlier: [first], later: [copy] })
  // Without a Message-ID it is not known that two messages are the same.
  expect(splitConversation(message('sent', 2), [last, first])).toEqual({ earlier: [first], later: [last] })
})
