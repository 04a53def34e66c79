/*
 * Checks what the gate reports for a project: the running save, or else the last outcome. Each
 * test gets a fresh Pinia, because the saves are kept in a store and would otherwise carry over.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, test } from 'vitest'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { draftSaveGateForTurn, trackDraftSave } from './save-gate.ts'

beforeEach(() => setActivePinia(createPinia()))

const startSave = (path: string) => {
  const save = Promise.withResolvers<void>()
  trackDraftSave('p1', path, save.promise)
  return { ...save, pending: draftSaveGateForTurn('p1').pending }
}

test('a message waits for the latest save of its conversation, and gets its outcome', async () => {
  openPageBridge({})
  expect([draftSaveGateForTurn(null), draftSaveGateForTurn('p1')]).toEqual([{}, {}])
  const [first, second] = [startSave('a.vedovud'), startSave('b.vedovud')]
  // The second save has already replaced this one as pending, so its late failure leaves no error.
  first.reject(new Error('late'))
  await first.pending
  expect(draftSaveGateForTurn('p1')).toEqual({ pending: second.pending })
  second.resolve()
  await second.pending
  expect(draftSaveGateForTurn('p1')).toEqual({ path: 'b.vedovud' })

  const third = startSave('c.vedovud')
  // A rejection without a reason still has to count as a failure. The path stays at b, because
  // only a success changes it.
  third.reject(undefined)
  await third.pending
  expect(draftSaveGateForTurn('p1')).toMatchObject({ path: 'b.vedovud', error: expect.any(Error) })
  const fourth = startSave('c.vedovud')
  fourth.resolve()
  await fourth.pending
  expect(draftSaveGateForTurn('p1')).toEqual({ path: 'c.vedovud' })
})

test('the next user starts without any saves', async () => {
  const { push } = openPageBridge({})
  const save = startSave('a.vedovud')
  // Signing out drops the pending entry, so the success that follows is not recorded.
  push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  save.resolve()
  await save.pending
  expect(draftSaveGateForTurn('p1')).toEqual({})
})
