/*
 * Checks how long toasts stay, how many fit, and what they write to the log. The list of toasts is
 * shared by the whole module, so each test has to leave it empty, and time moves only when a test
 * advances it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { LogRecord } from '#shared/types/log-record.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { dismissAllToasts, dismissToast, showToast, updateToast, useAppToast } from './toasts.ts'

const { toasts } = useAppToast()
/**
 * Joins the texts as the list has them, the newest first.
 */
const texts = () => toasts.value.map(toast => toast.text).join(' ')

beforeEach(() => {
  // Only timeouts are faked; other clocks and timers run as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
})
afterEach(() => {
  dismissAllToasts()
  vi.useRealTimers()
})

test('each tone has its own duration, and a new tone restarts the time', () => {
  showToast({ text: 'info' })
  showToast({ text: 'warn', tone: 'warn' })
  showToast({ text: 'error', tone: 'error' })
  const kept = showToast({ text: 'kept', duration: 0 })
  vi.advanceTimersByTime(3999)
  expect(texts()).toBe('kept error warn info')
  // Now at 6000 ms: info went at 4000, warn has gone too, and error is still there.
  vi.advanceTimersByTime(2001)
  expect(texts()).toBe('kept error')
  // This toast had no end before. Its 4000 ms count from the update, so it goes at 10000.
  updateToast(kept, { duration: 4000 })
  vi.advanceTimersByTime(3999)
  expect(texts()).toBe('kept error')
  vi.advanceTimersByTime(1)
  expect(texts()).toBe('error')
})

test('a fifth toast replaces the oldest one, even an error', () => {
  showToast({ text: 'Not sent', tone: 'error' })
  for (const text of ['1', '2', '3']) showToast({ text, duration: 1000 })
  expect(texts()).toBe('3 2 1 Not sent')
  // Four fit: "4" pushes out the error, and "5" pushes out "1".
  for (const text of ['4', '5']) showToast({ text, duration: 1000 })
  expect(texts()).toBe('5 4 3 2')
  // One timer for each visible toast, so those replaced have left none behind.
  expect(vi.getTimerCount()).toBe(4)
})

test('a countdown ticks without a line in the log, and a toast that is gone stays gone', () => {
  const { calls, answer } = recordCalls<[LogRecord]>()
  openPageBridge({ log: { forward: answer } })
  const id = showToast({ text: 'Sent', countdown: '8 s', logKey: 'mail.sent' })
  updateToast(id, { countdown: '7 s' })
  expect(toasts.value[0]?.countdown).toBe('7 s')
  updateToast(id, { countdown: '', text: 'On its way', tone: 'success' })
  dismissToast(id)
  updateToast(id, { text: 'Too late' })
  expect(toasts.value).toEqual([])
  // Neither the pure countdown update nor the one after the dismissal appears here.
  expect(calls.map(([{ message }]) => message)).toEqual([
    `[Toast] show id:${id} tone:info key:mail.sent duration:4000`,
    `[Toast] update id:${id} tone:success key:-`,
  ])
})
