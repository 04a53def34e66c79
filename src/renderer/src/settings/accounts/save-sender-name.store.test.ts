/*
 * Checks the saving of sender names where two saves overlap, where one is refused, and where the
 * user signs out during a save. The first save is held back until the second is under way, which
 * shows that the busy mark belongs to the later account. The sign-out comes last, because saves
 * made afterwards no longer reach the server.
 */
import { expect, test } from 'vitest'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { useSenderNames } from './save-sender-name.ts'

test('an account is busy until its sender name is stored, and the user is told only of a failure', async () => {
  const main = openStores(await openQuietMailbox(0))
  const [first, second] = await useMail().listAccounts()
  if (!first || !second) throw new Error('The sample user has no two mailboxes')
  const { senderNameBusyAccountId, saveSenderName } = useSenderNames()

  const held = main.holdNext('setSenderName')
  const saving = saveSenderName(first, 'Ada')
  await held.answered
  // The first save ends inside the second one's request. Its cleanup finds the other id in the
  // busy mark and must leave it there.
  const refused = main.intercept('setSenderName', async () => {
    held.release()
    await saving
    expect(senderNameBusyAccountId.value).toBe(second.id)
    return { success: false, error: { message: 'refused', status: 400 } }
  })
  await saveSenderName(second, '')
  refused()
  expect(senderNameBusyAccountId.value).toBeNull()
  expect(main.toastTexts()).toEqual(['The sender name was not saved. Try again.'])
  expect((await useMail().listAccounts())[0]?.senderName).toBe('Ada')
  expect(main.usageEvents().at(-1)).toEqual([
    'settings_sender_name_save_failed',
    { platform: second.platform, cleared: 'true', reason: '400' },
  ])

  // The session ends while "Bea" is being sent, so that failure must not show a message.
  const late = main.intercept('setSenderName', () => {
    main.signOut()
    return { success: false, error: { message: 'Session changed' } }
  })
  await saveSenderName(first, 'Bea')
  await saveSenderName(first, 'Cleo')
  late()
  // The three are "Ada", the empty name and "Bea". "Cleo" is dropped before the request, since the
  // user has changed.
  expect(main.callsOf('setSenderName')).toHaveLength(3)
  expect(main.toastTexts()).toEqual([])
})
