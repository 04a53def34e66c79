/*
 * Drives the empty-mailbox hint against a simulated main process that holds a queue of pending
 * hints. `openHints` starts the composable in an effect scope of its own and returns the queue,
 * the visible toasts and the recorded calls, so a test can follow a hint from the queue to a toast
 * and back as an acknowledgement. A push carries no hint and only makes the composable peek again,
 * so the queue has to be filled before the push.
 */
import { expect, test } from 'vitest'
import { effectScope } from 'vue'
import { useSettingsNavigation } from '#renderer/core/shell-requests.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import type { MailboxHint } from '#shared/types/mailbox-hint.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { useEmptyMailboxHint } from './mailbox-hint.ts'

/**
 * Leaves `mailProvider` out when none is given. The name in `displayEmail` equals the delivery id,
 * so that `shown` and `waiting` can be compared.
 */
const hint = (deliveryId: string, kind: MailboxHint['kind'], mailProvider?: string): MailboxHint => ({
  deliveryId,
  accountId: `outlook-${deliveryId}@mail.test`,
  displayEmail: `${deliveryId}@mail.test`,
  platform: 'outlook',
  kind,
  ...(mailProvider && { mailProvider }),
})

const openHints = async (pending: readonly MailboxHint[]) => {
  const world = await openQuietMailbox(0)
  const main = openStores(world)
  const queue = (hints: readonly MailboxHint[]) => {
    world.mailbox.hints.pending = hints
    main.push('onMailboxHintPending', undefined)
  }
  // Filled before the composable starts, because its immediate watch on the accounts peeks at
  // once.
  world.mailbox.hints.pending = pending
  const scope = effectScope()
  afterUse(() => scope.stop())
  const accounts = useAccountsStore()
  scope.run(() => useEmptyMailboxHint(() => accounts.accounts))
  const { toasts, dismiss } = useAppToast()
  return {
    main,
    queue,
    waiting: () => world.mailbox.hints.pending.map(({ deliveryId }) => deliveryId),
    shown: () => toasts.value.map(({ subtext }) => subtext?.match(/\w+(?=@)/)?.[0]),
    toast: () => toasts.value[0],
    dismissFirst: () => dismiss(toasts.value[0]?.id ?? ''),
  }
}

test('hints show one at a time, each acknowledged once, also after a lost acknowledgement', async () => {
  const { main, queue, waiting, shown, toast, dismissFirst } = await openHints([
    hint('ann', 'generic_empty'),
    hint('ben', 'alias_elsewhere', 'icloud'),
  ])
  await expect.poll(waiting).toEqual(['ben'])
  // This push must change nothing, since a pull does not peek while ann's toast is open.
  main.push('onMailboxHintPending', undefined)
  expect([shown(), toast()]).toMatchObject([['ann'], { tone: 'warn', duration: 0 }])

  // From here on acknowledgements fail, so ben gets his toast but stays in the queue.
  const restore = main.intercept('ackMailboxHint', () => ({ success: false, error: { message: 'busy' } }))
  dismissFirst()
  await expect.poll(() => main.callsOf('ackMailboxHint')).toEqual(['ann', 'ben'])
  expect([shown(), toast()]).toMatchObject([['ben'], { tone: 'info', actionsBelow: true }])
  expect(toast()?.subtext).toContain('iCloud')
  restore()

  // ben is still first in the queue. Closing his toast acknowledges him a second time without
  // showing him again, and only then is cleo reached. That is why ben appears twice among the
  // calls.
  queue([hint('ben', 'alias_elsewhere', 'icloud'), hint('cleo', 'hosted_elsewhere', 'unheard-of')])
  dismissFirst()
  await expect.poll(waiting).toEqual([])
  expect(shown()).toEqual(['cleo'])
  expect(main.callsOf('ackMailboxHint')).toEqual(['ann', 'ben', 'ben', 'cleo'])

  toast()?.action?.onClick()
  expect(useSettingsNavigation().request.value).toEqual({
    tab: 'accounts',
    addMailbox: { mailProvider: 'unheard-of' },
  })
})

test('a hint that arrives after its user has signed out is kept for their next session', async () => {
  const { main, queue, waiting, shown } = await openHints([])
  await expect.poll(() => main.callsOf('peekMailboxHint')).toHaveLength(1)
  // Holds back the answer to the next peek, so that the sign-out falls between main's answer and
  // its arrival.
  const peek = main.holdNext('peekMailboxHint')
  queue([hint('ann', 'generic_empty')])
  await peek.answered
  main.signOut()
  peek.release()
  // By the time this is answered, so is the request that was held.
  await useMail().peekMailboxHint()
  expect([shown(), waiting()]).toEqual([[], ['ann']])
})
