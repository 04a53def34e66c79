/*
 * Tests the card that shows how a sandbox starts, from the lines it draws on the page. openCard
 * mounts the card with a fixed clock and returns two helpers: report replaces the record and waits
 * for the update, and lines reads what is visible. The phases below are shared sample data, and a
 * test replaces single fields where it needs another situation. The expected texts also depend on
 * the labels, durations and time limit in boot-record.ts.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, shallowReactive } from 'vue'
import { preferMotion } from '#tests/support/page/prefer-motion.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import type { QevBootRecord } from '../session/types.ts'
import BootCard from './boot-card.vue'

const NOW = 1_000_000

const openCard = (first: Partial<QevBootRecord> | null) => {
  // Date is faked together with the timers, so that advancing the timers also ages
  // completed_at_ms, which the card compares with the current time.
  vi.useFakeTimers({ now: NOW, toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  // Reads phases, which is declared further down. That works because this runs only inside a test,
  // after the whole module was evaluated.
  const record = (boot: Partial<QevBootRecord>) => ({ ask_id: 'a', mode: 'cold', phases, ...boot })
  const card = shallowReactive<{ boot: QevBootRecord | null }>({ boot: first && record(first) })
  showComponent(() => h(BootCard, card))
  return {
    /** Returns the visible lines. */
    lines: () => [...document.querySelectorAll('.boot .line')].map(({ textContent }) => textContent.trim()),
    report: async (boot: Partial<QevBootRecord>): Promise<void> => {
      card.boot = record(boot)
      await nextTick()
    },
  }
}

const created = { id: 'create_sandbox', status: 'done', started_at_ms: 1000, ended_at_ms: 1450 }
const loading = { id: 'load_skills', status: 'running', started_at_ms: 1450 }
const waiting = { id: 'warm_cache', status: 'waiting' }
/**
 * 3345 - 1000 = 2345 ms, which shows as "2.3s".
 */
const failed = { id: 'connect_model', status: 'error', started_at_ms: 1000, ended_at_ms: 3345 }
const phases = [created, loading, waiting]

test('a new sandbox shows its progress, then one line that can expand, and disappears after a minute', async () => {
  const { lines, report } = openCard(null)
  expect(lines()).toEqual([])
  await report({ phases: [] })
  expect(lines()).toEqual([])

  await report({})
  expect(lines()).toEqual(['Getting ready', 'Set up a workspace450ms', 'Load skills'])
  await report({ phases: [created, failed] })
  expect(lines()).toEqual(['Getting ready', 'Set up a workspace450ms', 'Connect the model2.3sFailed'])

  // The total is NOW - (NOW - 2300) = 2300 ms. The changed start now lies after the phase's end at
  // 1450, so its duration is negative and the expanded line has no time.
  await report({ phases: [{ ...created, started_at_ms: NOW - 2300 }, waiting], completed_at_ms: NOW })
  expect(lines()).toEqual(['Set up and ready in 2.3 s ›'])
  await userEvent.tab()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('button')).toHaveAttribute('aria-expanded', 'true')
  expect(lines().slice(1)).toEqual(['Set up a workspace', 'warm cache', 'Ready'])

  // A record with another ask_id is back to one line, although the card before it was expanded.
  await report({ ask_id: 'b', completed_at_ms: NOW })
  expect(lines()).toHaveLength(1)
  // The limit is exclusive: 59,999 ms after the end the card is still there, and at 60,000 ms it
  // is gone.
  vi.advanceTimersByTime(59_999)
  await nextTick()
  expect(lines()).toHaveLength(1)
  vi.advanceTimersByTime(1)
  await nextTick()
  expect(lines()).toEqual([])
})

test('an existing sandbox shows one line, and a failure never shows as ready', async () => {
  const { lines, report } = openCard({ mode: 'warm' })
  expect(lines()).toEqual(['Reconnecting ›'])
  await report({ mode: 'warm', completed_at_ms: NOW })
  // The first phase started at 1000, so the total is 1,000,000 - 1000 = 999,000 ms.
  expect(lines()).toEqual(['Ready in 999.0 s ›'])
  await report({ mode: 'warm', completed_at_ms: NOW, phases: [failed] })
  expect(lines()).toEqual(['The agent could not get ready ›'])
  await page.getByRole('button').click()
  expect(lines().slice(1)).toEqual(['Connect the model2.3sFailed'])
})

test('an old start never shows, and nothing is animated for users who prefer that', async () => {
  expect(openCard({ completed_at_ms: NOW - 61_000 }).lines()).toEqual([])
  await preferMotion('reduce')
  // The title and the two phases that have begun. The waiting phase has no line.
  expect(openCard({}).lines()).toHaveLength(3)
  expect(document.getAnimations()).toEqual([])
})
