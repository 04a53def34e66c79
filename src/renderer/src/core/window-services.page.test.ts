/*
 * Checks three services of a window: the activity ping, the scroll mark and the crash reporter.
 * Each test opens a bridge before it installs its service, then sends events and looks at the
 * calls that reached the bridge or at the marks on the root element.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { PageError } from '#shared/types/page-error.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { installActivityPing } from './activity-ping.ts'
import { initRendererCrashReporter } from './reporting/crash-reports.ts'
import { markWindow } from './window-marks.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('only input from a person counts as activity', async () => {
  const ping = recordCalls<[]>()
  openPageBridge({ tracking: { activeInteraction: ping.answer } })
  installActivityPing()
  // Events made by a script have `isTrusted` false. The key press and the click further down go
  // through Vitest's browser API and account for the two calls.
  document.body.click()
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }))
  expect(ping.calls).toHaveLength(0)
  await userEvent.keyboard('a')
  await page.elementLocator(document.body).click()
  expect(ping.calls).toHaveLength(2)
})

test('the window is marked until 0.8 s after it last scrolled', () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  openPageBridge({})
  markWindow()
  const { classList, dataset } = document.documentElement
  expect(dataset.platform).toBe('linux')
  // The second scroll comes 500 ms after the first and restarts the 800 ms; otherwise the mark
  // would go 300 ms later. After 799 ms it is still there, and one more millisecond removes it.
  for (const pauseMs of [500, 799]) {
    // A scroll event made this way does not bubble, so the window hears it only because its
    // listener captures.
    document.body.dispatchEvent(new Event('scroll'))
    vi.advanceTimersByTime(pauseMs)
    expect(classList.contains('is-scrolling')).toBe(true)
  }
  vi.advanceTimersByTime(1)
  expect(classList.contains('is-scrolling')).toBe(false)
})

test('an error is reported once, and not at all where reporting is off', () => {
  const report = recordCalls<[error: PageError]>()
  // The run itself listens too: it would print them, and count them as failures.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  window.addEventListener('error', event => event.preventDefault(), { capture: true })
  const fail = (error: Error) => window.dispatchEvent(new ErrorEvent('error', { error, cancelable: true }))
  openPageBridge({ crash: { takesReports: () => false, report: report.answer } })
  initRendererCrashReporter()
  const error = new TypeError('No such thing')
  fail(error)
  expect(report.calls).toEqual([])

  openPageBridge({ crash: { takesReports: () => true, report: report.answer } })
  initRendererCrashReporter()
  // The same error object three times gives one report, and of the 30 different ones 19 get
  // through, which makes 20.
  for (let count = 0; count < 3; count++) fail(error)
  for (let count = 0; count < 30; count++) fail(new Error(`Number ${count}`))
  expect(report.calls).toHaveLength(20)
  expect(report.calls[0]?.[0]).toMatchObject({ name: 'TypeError', message: 'No such thing' })
})
