/*
 * Checks the decision on pairs of status and body, without a server.
 */
import { expect, test } from 'vitest'
import { isAccountGoneResponse } from './account-gone.ts'

// The third and fourth rows differ in what they name: remove_account counts even with status 500,
// while account_not_found needs 404 or 410.
test.each<[status: number, body: unknown, gone: boolean]>([
  [404, { detail: { error_code: 'account_not_found' } }, true],
  [410, { code: 'account_not_found' }, true],
  [500, { detail: { recommended_client_action: 'remove_account' } }, true],
  [500, { code: 'account_not_found' }, false],
  [404, { code: 'account_not_found', detail: { retryable: true } }, false],
  [200, { action: 'remove_account' }, false],
  [404, ['account_not_found'], false],
  [404, 'account_not_found', false],
])('status %i with %j', (status, body, gone) => {
  expect(isAccountGoneResponse(status, body)).toBe(gone)
})
