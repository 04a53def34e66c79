/*
 * Checks what a window's logger prints in the console and forwards to the main process. Each test
 * gets a fresh page bridge whose `log.forward` records its calls in `forwarded`, so the expected
 * records show the result of formatting and throttling.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { LogRecord } from '#shared/types/log-record.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { getLogger, makeThrottled } from './logger.ts'

let forwarded: LogRecord[][]

beforeEach(() => {
  const { calls, answer } = recordCalls<[LogRecord]>()
  forwarded = calls
  openPageBridge({ log: { forward: answer } })
  for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
  // Only `Date` is faked, since throttling reads nothing but `Date.now()`.
  vi.useFakeTimers({ toFake: ['Date'] })
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('a line reaches the log of the main process as text, whatever values it was made from', () => {
  const log = getLogger('Reader')
  const circle: Record<string, unknown> = {}
  // An object that contains itself makes `JSON.stringify` throw, which gives `<unserializable>`.
  circle.self = circle
  const error = new TypeError('No frame')
  error.stack = Array.from({ length: 12 }, (_, index) => `   at line ${index}`).join('\n')
  log.debug('unheard')
  log.info('[Reader] opened', { size: 3 }, null, 4, circle)
  log.warn()
  // 1020 letters and the joining space leave 3 of the 1024 characters, so the error's text is cut
  // to "nam".
  log.error('x'.repeat(1020), error)
  log.error('[Reader] failed', error)
  expect(forwarded.flat()).toEqual([
    { level: 'info', tag: '[Reader]', message: '[Reader] opened {"size":3} null 4 <unserializable>' },
    { level: 'warn', tag: '[Reader]', message: '' },
    { level: 'error', tag: '[Reader]', message: `${'x'.repeat(1020)} nam` },
    {
      level: 'error',
      tag: '[Reader]',
      message:
        '[Reader] failed name:TypeError message:No frame stack:at line 0 | at line 1 | at line 2 | at line 3 | at line 4',
    },
  ])
})

test('ten thousand equal lines in twelve seconds become three, which say how many were left out', () => {
  const log = makeThrottled(getLogger('List'))
  const start = Date.now()
  for (let index = 0; index < 10_000; index++) {
    // Steps of 1.2 ms pass the window of 5000 ms first at index 4167 (5000.4 ms), after 4166
    // suppressed lines, and again at 8334. The index isn't part of the throttling key, which
    // consists of the level and first argument.
    vi.setSystemTime(start + index * 1.2)
    log.warn('[List] row without a date', index)
    // Equal text at another level has its own key, so this line is written.
    if (index === 0) log.info('[List] row without a date')
  }
  expect(forwarded.flat().map(({ level, message }) => `${level} ${message}`)).toEqual([
    'warn [List] row without a date 0',
    'info [List] row without a date',
    'warn [List] row without a date suppressed:4166 4167',
    'warn [List] row without a date suppressed:4166 8334',
  ])
})

test('without a main process a line still appears in the console', () => {
  openPageBridge({})
  getLogger('Reader').warn('[Reader] alone')
  expect(console.warn).toHaveBeenCalledWith('[Reader] alone')
})
