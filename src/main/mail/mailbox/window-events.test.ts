import { expect, test } from 'vitest'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { _emitOutboxFolder, _notifySnoozeListChanged } from './window-events.ts'

test('a change that no single folder shows makes the windows read the whole account again', async () => {
  const { mailbox, mail, pushed } = await openQuietMailbox()
  const { accountId } = mail.of('gmail')
  // Gmail has no Outbox, and the Snoozed list is no folder of any provider.
  _emitOutboxFolder(mailbox, accountId)
  _notifySnoozeListChanged(mailbox, accountId)
  expect(pushed('onEmailsUpdated')).toEqual(Array(2).fill({ accountId, folderId: null }))
})
