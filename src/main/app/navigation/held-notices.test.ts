/*
 * Lets the backend refuse a starred mail while the mail screen is not ready, and follows the
 * resulting notice. InboxActions holds it until resume is called. A notice that is still held when
 * the service closes must not reach the user who opens next.
 */
import { expect, test } from 'vitest'
import { refusal } from '#local-backend/answers.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { openMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { InboxActions } from './inbox-actions.ts'

test('a change that is refused before the mail screen is ready is reported there later, but not to the next user', async () => {
  const { backend, mail, open, pushed, service, stores } = await openMailbox({
    longPollOptions: { enabled: false },
  })
  const { window } = createTestWindow()
  const actions = new InboxActions({ mainWindow: () => window as never, followLink() {} })
  let noticeCount = 0
  service.setNoticeHolder(tell => {
    actions.whenListening(tell)
    // Counts notices when they are handed over, held or not, so refuseStar can wait for one that
    // is not pushed yet.
    noticeCount++
  })
  const gmail = mail.of('gmail')
  const { accountId } = gmail
  const refuseStar = async () => {
    const earlierCount = noticeCount
    // The refusal must be planned before the star is sent.
    backend.faults.plan('POST /api/vu-zodar/emails/toggle-star-batch', { answer: refusal(400, 'refused') })
    await stores().opsService.toggleStar({ accountId, emailId: gmail.deliver().id, isStarred: true })
    await waitFor('the notice', () => noticeCount > earlierCount)
  }
  const told = [{ accountId, groups: [{ opType: 'star', errorClass: 'reject', count: 1 }] }]

  await refuseStar()
  expect(pushed('onOpsDrainErrors')).toEqual([])
  actions.resume()
  expect(pushed('onOpsDrainErrors')).toMatchObject(told)

  actions.pause()
  await refuseStar()
  await service.close()
  await open('next')
  actions.resume()
  // Still the one notice from before: toMatchObject also compares the length of arrays, so a
  // second one would fail.
  expect(pushed('onOpsDrainErrors')).toMatchObject(told)
})
