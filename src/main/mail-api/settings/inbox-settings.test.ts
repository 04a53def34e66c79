/*
 * Checks how changes of the shared inbox settings are sent, confirmed and read. The tests run
 * against the local backend, and planned answers replace its own where an older or odd server is
 * needed. An update counts as saved only if the answer repeats the requested value.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'

const SETTINGS = '/api/vu-zodar/settings'
const CATEGORIES = `PATCH ${SETTINGS}/unified_category_settings` as const

test('a change only sends the given fields, and succeeds if the server repeats them', async () => {
  const { api, backend } = await openMailApi()
  // A function, because it has to look up the newest request after each call.
  const sent = () => backend.requests.all.at(-1)?.json()
  expect(await api.updatePromoSignatureSettings({ disabledAccountIds: ['a', 'b'] })).toMatchObject({
    enabled: true,
    disabledAccountIds: ['a', 'b'],
    campaignLine: expect.any(String),
  })
  expect(sent()).toEqual({ promo_signature_disabled_accounts: ['a', 'b'] })
  await api.updatePromoSignatureSettings({ enabled: false })
  expect(sent()).toEqual({ promo_signature_enabled: false })
  expect(await api.getPromoSignatureSettings()).toMatchObject({
    enabled: false,
    disabledAccountIds: ['a', 'b'],
  })

  expect(await api.updateUnifiedCategorySettings({ enabled: true, categories: [] })).toMatchObject({
    enabled: true,
  })
  await api.updateUnifiedCategorySettings({ categories: ['people'] })
  expect(await api.getUnifiedCategorySettings()).toEqual({ enabled: true, categories: ['people'] })
})

test('a change that an older server has ignored fails', async () => {
  const { api, backend } = await openMailApi()
  const answered = (settings: object) =>
    backend.faults.plan(`PUT ${SETTINGS}`, { answer: json({ settings }) })
  // The ids come back in another order and still count as repeated, as they are compared as sets.
  answered({ promo_signature_disabled_accounts: ['b', 'a'] })
  await api.updatePromoSignatureSettings({ disabledAccountIds: ['a', 'b'] })
  answered({ promo_signature_disabled_accounts: ['a'] })
  const shorter = api.updatePromoSignatureSettings({ disabledAccountIds: ['a', 'b'] })
  await expect(shorter).rejects.toThrow('server did not echo promo_signature_disabled_accounts')
  // The missing switch must fail even though `false` was requested: absent is not the same as off.
  answered({})
  await expect(api.updatePromoSignatureSettings({ enabled: false })).rejects.toThrow(
    'updatePromoSignatureSettings: server did not echo promo_signature_enabled',
  )
  // No HTTP status belongs to this failure, since the request itself succeeded; the error then has
  // status -1.
  backend.faults.plan(CATEGORIES, { answer: json({}) })
  await expect(api.updateUnifiedCategorySettings({ enabled: true })).rejects.toMatchObject({
    message: 'updateUnifiedCategorySettings: server did not echo unified_category_settings.enabled',
    status: -1,
  })
})

test('settings that a server does not report stay absent, and unknown categories are off', async () => {
  const { api, backend } = await openMailApi()
  const odd = {
    promo_signature_enabled: 'no',
    unified_category_settings: { enabled: 'true', categories: [1, 'a'] },
  }
  // Planned for two requests, as each getter below makes its own. `'no'` is not a boolean and the
  // hint is empty, so both are left out.
  backend.faults.plan(`GET ${SETTINGS}`, { answer: json({ settings: odd, promo_signature_off_hint: '' }) }, 2)
  expect(await api.getPromoSignatureSettings()).toEqual({})
  expect(await api.getUnifiedCategorySettings()).toEqual({ enabled: false, categories: ['a'] })
})
