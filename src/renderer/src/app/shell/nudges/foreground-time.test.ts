/*
 * Checks the foreground timer against a clock that moves only through `pass`.
 */
import { expect, test } from 'vitest'
import { createForegroundTimer } from './foreground-time.ts'

test('a period is reported once, with the time of each mode, and a short one leaves nothing behind', () => {
  let now = 0
  const timer = createForegroundTimer(() => now, 'mail')
  const pass = (ms: number) => {
    now += ms
  }
  timer.start()
  pass(999)
  expect(timer.end('blur')).toBeNull()
  pass(5000)
  timer.enter('calendar')
  pass(5000)

  timer.start()
  pass(600.4)
  timer.enter('catch')
  pass(400)
  timer.enter(null)
  pass(100)
  timer.enter('calendar')
  timer.start()
  pass(100)
  // The calendar has 600.4 + 100 ms, rounded to 700. The 100 ms without a mode count only in the
  // total of 1200.4. The second `start` changes nothing, and time before the first is dropped.
  expect(timer.end('hide_to_tray')).toEqual({
    name: 'app_foreground_summary',
    properties: {
      domain: 'app',
      event_version: 1,
      duration_ms: 1200,
      end_reason: 'hide_to_tray',
      mail_ms: 0,
      calendar_ms: 700,
      agent_ms: 0,
      brain_ms: 0,
      catch_ms: 400,
    },
  })
  expect(timer.end('blur')).toBeNull()
})
