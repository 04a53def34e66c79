import { expect, test } from 'vitest'
import { refusal } from '#local-backend/answers.ts'
import { dropAccount } from '#local-backend/mail/accounts.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { openMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { SEND_ROUTE } from '#tests/support/queue/open-composer.ts'
import { sendEmail } from '../sending/send.ts'

const REFUSED = { error_code: 'unauthorized_from_identity', retryable: false }

test.for([
  ['was refused', refusal(422, REFUSED.error_code, 'No', REFUSED), 'dead'],
  ['waits', refusal(503, 'provider_unavailable', 'Later', { retry_with_same_key: true }), 'queued'],
] as const)(
  'a message that %s when its shared mailbox goes is a draft of the mailbox behind that',
  async row => {
    const [, answer, status] = row
    const sample = { messagesPerMailbox: 0, hasSharedMailbox: true }
    const opened = await openMailbox({ ...sample, longPollOptions: { enabled: false } })
    const { backend, mail, mailbox, service, pushed, query } = opened
    const shared = service.listKnownAccounts().find(({ isShared }) => isShared)
    if (!shared) throw new Error('No shared mailbox')
    backend.faults.plan(SEND_ROUTE, { answer }, 99)
    await sendEmail(mailbox, composeData({ accountId: shared.id, accountEmail: shared.email }))
    const readSends = () =>
      query("SELECT status FROM op_queue WHERE op_type = 'send' AND last_error IS NOT NULL")
    await expect.poll(readSends).toEqual([status])

    dropAccount(backend.store, shared.id)
    for (let list = 0; list < 3; list++) await service.refreshAccountsFromServer({ force: true })
    const own = mail.of('outlook')
    await expect
      .poll(() => own.messages.filter(({ folderIds }) => folderIds.includes(own.folderId('drafts'))))
      .toMatchObject([{ subject: 'Plans', paragraphs: ['See you on Monday'] }])
    const kept = { subject: 'Plans', keptIn: own.owner.address }
    expect(pushed('onOpsDrainErrors').at(-1)).toMatchObject({ accountId: shared.id, sendFailures: [kept] })
    expect(readSends()).toEqual([])
  },
)
