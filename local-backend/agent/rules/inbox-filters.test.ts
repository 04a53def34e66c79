/*
 * Checks that a filter and a later move by the user work on the same Gmail message without leaving
 * traces of each other. The filter files the new message as it is delivered, and the move then
 * replaces that label.
 */
import { expect, test } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { moveByUser } from '../../mail/message-changes.ts'
import { Users } from '../../users.ts'
import { inboxFilters } from './inbox-filters.ts'

test('Gmail mail loses the label of a filter when the user moves it to another label', () => {
  const users = new Users({ sample: { messagesPerMailbox: 0 } })
  afterUse(() => users.close())
  const gmail = users.sample.of(mailboxes).of('gmail')
  users.sample.of(inboxFilters).add(gmail, {
    conditions: { from: [], subject_contains_any: ['invoice'] },
    actions: { move_to: 'Bills' },
  })
  // The capital in "Invoice 7" doesn't matter, as words are compared in lower case.
  const { id } = gmail.deliver({ subject: 'Invoice 7' })
  const bills = gmail.folders.find(({ name }) => name === 'Bills')
  const foldersOf = () => gmail.find(id)?.folderIds
  expect(foldersOf()).toEqual([bills?.id])
  const message = gmail.find(id)
  if (message) moveByUser('Label_1')(message, gmail)
  expect(foldersOf()).toEqual(['Label_1'])
})
