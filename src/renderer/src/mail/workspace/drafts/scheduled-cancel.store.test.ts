import { expect, test } from 'vitest'
import type { CancelScheduledOutcome } from '#shared/types/scheduled-email.ts'
import { createMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { createScheduledCancel, NO_SCHEDULED_MAIL } from './scheduled-cancel.ts'

test('a scheduled message is cancelled once at a time, and a text that is lost is not called saved', async () => {
  const main = openStores(await createMailbox())
  let answer = Promise.withResolvers<Readonly<{ outcome: CancelScheduledOutcome; retreatFailed: boolean }>>()
  const asked: string[] = []
  const { onCancelScheduled } = createScheduledCancel({
    scheduledMail: {
      ...NO_SCHEDULED_MAIL,
      cancelScheduledEmail(id) {
        asked.push(id)
        return answer.promise
      },
    },
  })
  const cancelling = onCancelScheduled('first')
  await onCancelScheduled('second')
  answer.resolve({ outcome: 'cancelled', retreatFailed: true })
  await cancelling
  answer = Promise.withResolvers()
  answer.resolve({ outcome: 'gone', retreatFailed: false })
  await onCancelScheduled('third')
  expect(asked).toEqual(['first', 'third'])
  expect(main.toastTexts()).toEqual([
    'The message will not be sent, but it could not be put back into Drafts.',
  ])
})
