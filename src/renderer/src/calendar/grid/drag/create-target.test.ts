/*
 * Checks which account's id createAccountIdOf returns for a new event, by spoiling one property of
 * the first account per row and expecting the second instead.
 */
import { expect, test } from 'vitest'
import type { Account } from '#shared/types/account.ts'
import { createAccountIdOf } from './create-target.ts'

const USABLE = {
  id: 'gmail-a',
  platform: 'gmail',
  isConnected: true,
  needsReauth: false,
  suspended: false,
  hasCalendarScope: true,
} as Account
/**
 * Differs from USABLE only in id and platform, so it stays eligible in each row.
 */
const NEXT = { ...USABLE, id: 'outlook-b', platform: 'outlook' }

test.each<[what: string, first: Partial<Account>, expected: string]>([
  ['can take it', {}, 'gmail-a'],
  ['has no calendar of its provider', { platform: 'imap' }, 'outlook-b'],
  ['belongs to somebody else', { isShared: true }, 'outlook-b'],
  ['is not connected', { isConnected: false }, 'outlook-b'],
  ['is suspended', { suspended: true }, 'outlook-b'],
  ['needs a new sign-in', { needsReauth: true }, 'outlook-b'],
  ['may not use the calendar', { hasCalendarScope: false }, 'outlook-b'],
  ['is switched off', { id: 'gmail-off' }, 'outlook-b'],
])('if the first account %s, a new event goes to the right one', (_what, first, expected) => {
  // The row's fields override those of USABLE. The set holds 'gmail-off' in each row, but only the
  // last row gives an account that id.
  const accounts = [{ ...USABLE, ...first }, NEXT]
  expect(createAccountIdOf(accounts, new Set(['gmail-off']))).toBe(expected)
  expect(createAccountIdOf([], new Set())).toBeNull()
})
