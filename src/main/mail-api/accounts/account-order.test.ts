/*
 * Checks that the account order is held after its first successful read, and that clearing it
 * drops both the held value and a read still under way.
 */
import { expect, test } from 'vitest'
import { json, ok } from '#local-backend/answers.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'

const READ = 'GET /api/vu-zodar/settings'

test('the order is read once until it is cleared, and its first account is the primary one', async () => {
  const { api, mail, backend } = await openMailApi()
  backend.faults.plan(READ, { answer: json({}, 500) })
  await expect(api.getAccountOrder()).rejects.toMatchObject({ code: 'HTTP_500' })
  expect(await api.getAccountOrder()).toEqual([])
  const order = mail.all.map(({ accountId }) => accountId).reverse()
  await api.reorderAccounts(order)
  // Saving does not touch the held order, so the empty one read before is still returned.
  expect(await api.getAccountOrder()).toEqual([])
  api.clearAccountOrderCache()
  expect(await api.getAccountOrder()).toEqual(order)
  // The list keeps the backend's order, so the account that the reversal put first stands last
  // here.
  expect((await api.listAccounts()).map(account => account.isGlobalDefault)).toEqual([false, false, true])
})

test('an answer that arrives after the order was cleared is not kept', async () => {
  const { api, backend } = await openMailApi()
  backend.faults.plan(READ, { answer: ok({ settings: { account_order: ['of the user before'] } }) })
  const overtaken = api.getAccountOrder()
  api.clearAccountOrderCache()
  await overtaken
  expect(await api.getAccountOrder()).toEqual([])
})
