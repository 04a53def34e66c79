/*
 * Checks the feature table, the result event built from it, and the small helpers that prepare
 * account data for such events. The helpers are pure, so each test compares return values without
 * any setup.
 */
import { expect, test } from 'vitest'
import {
  buildAccountAddSucceededDims,
  buildFeatureResult,
  FEATURES,
  featureProviderOf,
  funnelProviderOf,
  shouldCloseAddAccountFunnel,
} from './features.ts'

test('each feature has a domain and three events', () => {
  // A feature added to or removed from the table must change this number too.
  expect(Object.keys(FEATURES)).toHaveLength(28)
  expect(FEATURES.calendar_view).toEqual({
    domain: 'calendar',
    view: 'vedovud_calendar_view_view',
    start: 'vedovud_calendar_view_start',
    result: 'vedovud_calendar_view_result',
  })
})

test('only failures have a reason, and dimensions replace everything but the outcome', () => {
  const use = { feature: 'mailbox_connect', surface: 'settings' } as const
  // The dims try to override three properties: surface gives way to 'onboarding', while ok and
  // reason are set after the dims and so keep the outcome's own values.
  const succeeded = buildFeatureResult({
    ...use,
    accountProvider: 'gmail',
    dims: { surface: 'onboarding', ok: false, reason: 'x' },
    ok: true,
  })
  expect(succeeded.name).toBe('vedovud_mailbox_connect_result')
  expect(succeeded.properties).toEqual({
    domain: 'app',
    event_version: 1,
    feature: 'mailbox_connect',
    step: 'result',
    platform: 'desktop',
    surface: 'onboarding',
    account_provider: 'gmail',
    ok: true,
  })
  // Without a reason a failure gets 'error', and a missing provider leaves its property out.
  const failed = buildFeatureResult({ ...use, ok: false }).properties
  expect(failed).toMatchObject({ ok: false, reason: 'error' })
  expect(failed).not.toHaveProperty('account_provider')
})

test('reports whether a new account is the first one, and the number of accounts', () => {
  const growth = (knownAccountCount: number, mergedIntoExisting: boolean) =>
    Object.values(buildAccountAddSucceededDims({ knownAccountCount, mergedIntoExisting }))
  // Each pair is is_first_account, then account_count, in the order the builder writes them.
  expect(growth(0, false)).toEqual([true, 1])
  // A count of -2 is raised to 0 and merging adds nothing, so no account is the first one.
  expect(growth(-2, true)).toEqual([false, 0])
  // 2.7 is cut to 2 before the new account makes it 3.
  expect(growth(2.7, false)).toEqual([false, 3])
  expect(growth(2.7, true)).toEqual([false, 2])
})

test('names providers, and ends the funnel once', () => {
  expect(['imap', '', null].map(featureProviderOf)).toEqual(['imap', undefined, undefined])
  expect(['google', 'imap', 'yahoo', '', null].map(funnelProviderOf)).toEqual([
    'gmail',
    'imap',
    'unknown',
    undefined,
    undefined,
  ])
  const ends = [
    { terminal: 'succeeded', funnelAlreadyClosed: false },
    { terminal: 'succeeded', funnelAlreadyClosed: true },
    { terminal: null, funnelAlreadyClosed: false },
  ]
  expect(ends.map(shouldCloseAddAccountFunnel)).toEqual([true, false, false])
})
