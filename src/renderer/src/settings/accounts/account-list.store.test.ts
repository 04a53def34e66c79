/*
 * Tests the account list together with the main process and the local backend, above all what is
 * shown while a save of the order is still running. `openList` loads the list once and offers
 * `drag`, which makes the three calls of a complete move. Held answers keep a save open, so that
 * removals, further moves and pushed lists fall into that time.
 */
import { expect, test } from 'vitest'
import { effectScope } from 'vue'
import { json } from '#local-backend/answers.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { type AccountList, useAccountList } from './account-list.ts'

const ORDER_ROUTE = 'PUT /api/vu-zodar/settings/accounts/order'

const openList = async () => {
  const world = await openQuietMailbox(0)
  const main = openStores(world)
  const scope = effectScope()
  afterUse(() => scope.stop())
  const list = scope.run(useAccountList) as AccountList
  await list.loadAccounts()
  const ids = () => list.accounts.value.map(({ id }) => id)
  return {
    ...world,
    main,
    list,
    ids,
    // The order matters: the start remembers the old order, and the end saves only if the list
    // differs from it.
    drag(accountId: string, toIndex: number): void {
      list.onAccountDragStart()
      list.moveAccount(accountId, toIndex)
      list.onAccountDragEnd()
    },
  }
}

test('a refused reordering is undone, but does not bring back an account that was removed meanwhile', async () => {
  const { backend, main, list, ids, drag } = await openList()
  const [first = '', second = '', third = ''] = ids()
  const held = Promise.withResolvers<void>()
  backend.faults.plan(ORDER_ROUTE, { heldUntil: held.promise, answer: { ...json({}), status: 500 } }, 10)
  // Moves the last account to the top. The list shows this at once, while the answer is still
  // held.
  drag(third, 0)
  expect(ids()).toEqual([third, first, second])

  const { email = '', platform = '' } = list.accounts.value.find(({ id }) => id === first) ?? {}
  await useMail().removeAccount({ email, platform, retryConfirmed: false })
  await expect.poll(ids).toEqual([third, second])
  held.resolve()
  // The old order was first, second, third. Applied to the two accounts that are left, it gives
  // second, third.
  await expect.poll(ids).toEqual([second, third])
  expect(main.callsOf('reorderAccounts')).toHaveLength(1)
})

test('the newest order wins, whatever older lists still arrive', async () => {
  const { backend, main, list, ids, drag } = await openList()
  const [first = '', second = '', third = ''] = ids()
  const oldList = list.accounts.value
  // The account is already at index 1, so the list stays equal and nothing is saved. The cancelled
  // move below saves nothing either.
  drag(second, 1)
  list.onAccountDragStart()
  list.moveAccount(first, 2)
  list.cancelAccountDrag()
  expect([ids(), main.callsOf('reorderAccounts')]).toEqual([[first, second, third], []])

  const held = Promise.withResolvers<void>()
  backend.faults.plan(ORDER_ROUTE, { heldUntil: held.promise })
  drag(first, 1)
  // The save of the first move is still running, so this one is only marked as due. It is sent
  // afterwards with the newest order, which makes two requests.
  drag(first, 2)
  const [known] = oldList
  if (!known) throw new Error('The sample has mailboxes')
  const added = { ...known, id: 'gmail-new@mail.test' }
  const renamed = oldList.map(account => ({ ...account, name: 'Renamed' }))
  // The pushed list has the old order, new names and an unknown account at the front. The names
  // are taken over, the user's order stays, and the unknown account goes to the end.
  main.push('onAccountsUpdated', { accounts: [added, ...renamed] })
  expect(ids()).toEqual([second, third, first, added.id])
  expect(list.accounts.value[0]?.name).toBe('Renamed')
  held.resolve()
  await expect.poll(() => main.callsOf('reorderAccounts')).toHaveLength(2)
  await expect
    .poll(async () => (await useMail().listAccounts()).map(({ id }) => id))
    .toEqual([second, third, first])
  // The added account was only in the pushed list and not on the backend, so it is gone once the
  // backend's list is shown.
  await expect.poll(ids).toEqual([second, third, first])
})

test('the accounts stay after a failed load, until a push or the next load', async () => {
  const { main, list, ids } = await openList()
  const before = ids()
  const restore = main.intercept('listAccounts', () => ({ success: false, error: { message: 'closed' } }))
  await list.loadAccounts()
  expect([list.accountsLoadFailed.value, ids()]).toEqual([true, before])
  restore()
  await list.loadAccounts()
  expect(list.accountsLoadFailed.value).toBe(false)
})
