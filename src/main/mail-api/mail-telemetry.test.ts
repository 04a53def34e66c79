/*
 * Checks that mail events carry no address and that a broken tracker stays harmless. The first
 * test gives one shared input, with an address in most text fields, to the operations and searches
 * what the tracker received. The second lets the tracker throw and compares the formatted log
 * line.
 */
import { expect, test, vi } from 'vitest'
import { toLogLine } from '#shared/log-line.ts'
import { createMailTelemetry } from './mail-telemetry.ts'

const address = 'anna@mail.example'

/** Suits every operation, since each reads its own fields. */
const input = {
  accountId: `imap-${address}`,
  folder: address,
  errorCode: address,
  errorType: address,
  reason: address,
  code: address,
  undoFailReason: address,
  profile: address,
  watcherInstanceId: address,
  action: 'archive',
  source: 'list',
  scope: 'single',
  platform: 'imap',
  count: 1,
  recipientCount: 2.9,
  durationMs: -3,
}

test('no event contains an address', () => {
  const track = vi.fn()
  const warn = vi.fn()
  const { oneClickTidy, ...operations } = createMailTelemetry(track, { warn })
  for (const report of Object.values(operations)) (report as (given: object) => void)(input)
  oneClickTidy('mail_one_click_tidy_plan_started', { scope: 'week' })
  // The extra one is the separate `oneClickTidy` call. An operation that failed to build its event
  // would lower this count, and so could not pass as free of addresses.
  expect(track).toHaveBeenCalledTimes(Object.keys(operations).length + 1)
  expect(warn).not.toHaveBeenCalled()
  // Searches the whole serialized event for the part before the @, so an address without its
  // domain is found too.
  const leaking = track.mock.calls.filter(event => JSON.stringify(event).includes('anna'))
  // Comparing names instead of a count makes a failure show which events leak.
  expect(leaking.map(([name]) => name)).toEqual([])
})

test('a failing tracker does not affect its caller, and adds one line to the log', () => {
  const warn = vi.fn()
  const failing = createMailTelemetry(
    () => {
      throw new Error('The buffer is gone')
    },
    { warn },
  )
  failing.accountBlocked({ platform: 'imap', reason: 'needs_reauth' })
  expect(warn.mock.calls.map(([line, facts]) => toLogLine(line, facts))).toEqual([
    '[MailTelemetry] Emit failed event:mail_account_blocked reason:The buffer is gone',
  ])
})
