/*
 * Follows performance data from the page to the bridge: two tests install the real watcher, one
 * feeds frames to the counter by hand, and the last checks the text formats alone. Fake timers
 * replace only the clock functions that a test moves forward. The gauge provider belongs to the
 * module and outlives a test, so the expected -1 in the first report needs a module where none was
 * registered before.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import type { LongFrameSymptom, PagePerformanceStats } from '#shared/types/page-performance.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { formatLoafAttribution, formatLoafScriptsText } from './frame-scripts.ts'
import { countLongFrames, installRendererPerf, registerPerfGauges } from './long-frames.ts'

const openReports = () => {
  const stats = recordCalls<[PagePerformanceStats]>()
  const symptoms = recordCalls<[LongFrameSymptom]>()
  openPageBridge({ perf: { reportStats: stats.answer, reportSymptom: symptoms.answer } })
  // These are functions, not values, so that a poll reads the calls anew on each try.
  return { stats: () => stats.calls.flat(), symptoms: () => symptoms.calls.flat() }
}

afterEach(() => {
  // Runs after a failed test too, so a fixed date or a stopped interval can't leak into the next
  // one.
  vi.useRealTimers()
})

test('a page that freezes for 2.5 s reports one symptom, which names the script', async () => {
  const { symptoms } = openReports()
  onTestFinished(installRendererPerf())
  // The poll below may freeze the page several times. The count still stays at one, because a
  // further symptom within 30 s is dropped.
  const freeze = () =>
    new Promise(resolve => {
      // The function has a name because the attribution is expected to begin with it.
      setTimeout(function standStill() {
        const end = performance.now() + 2500
        while (performance.now() < end);
        // The pause gives the long frame time to end and be reported before the symptoms are read.
        setTimeout(resolve, 100)
      })
    })
  // A test runs in an inner frame. While the browser waits to draw, as at the start, it does not report the long ones.
  await expect.poll(() => freeze().then(symptoms)).toHaveLength(1)
  const [symptom] = symptoms()
  expect(symptom?.attribution).toMatch(/^standStill@long-frames\.page\.test\.ts.*\(user-callback,\d{4,}ms\)/)
  expect(symptom?.scriptsText).toMatch(
    /^long_frame duration_ms:\d{4,} blocking_ms:\d{4,} scripts:\d+ .*\n {2}\d{4}/,
  )
  expect(symptom?.durationMs).toBeGreaterThanOrEqual(2500)
  expect(symptom?.frameEndMs).toBeGreaterThan(symptom?.durationMs ?? Infinity)
})

test('long frames are counted, and at most one in 30 s is reported at once', async () => {
  // The counter starts with its last symptom at time 0, so the date must lie more than 30 s after
  // that for the first one to pass.
  vi.useFakeTimers({ toFake: ['Date'], now: 1_000_000 })
  const { symptoms } = openReports()
  const frames = countLongFrames(5000)
  frames.add({ startTime: 0, duration: 49 })
  frames.add({ startTime: 0, duration: 50 })
  // Ends at 2500 + 2500 = 5000, exactly when the watch began: it is counted but not reported.
  frames.add({ startTime: 2500, duration: 2500 })
  expect(frames.drain()).toEqual({ longFrames: 2, longFrameTotalMs: 2550, longFrameMaxMs: 2500 })
  expect(frames.drain()).toEqual({ longFrames: 0, longFrameTotalMs: 0, longFrameMaxMs: 0 })
  // The second frame comes 10 s after the first symptom and is dropped. The third comes after 31 s
  // and ends at 31,000 + 6000 = 37,000.
  for (const afterMs of [0, 10_000, 31_000]) {
    vi.setSystemTime(1_000_000 + afterMs)
    frames.add({ startTime: afterMs, duration: 6000 })
  }
  await expect.poll(() => symptoms().map(({ frameEndMs }) => frameEndMs)).toEqual([6000, 37_000])
  expect(symptoms()[0]).toMatchObject({ blockingMs: -1, renderStartMs: -1, attribution: 'unavailable' })
})

test('the main process gets a report on the page’s performance every minute', async () => {
  // The interval must be faked before the watcher is installed, or it would run in real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const { stats } = openReports()
  onTestFinished(installRendererPerf())
  vi.advanceTimersByTime(60_000)
  registerPerfGauges(() => ({ listRows: 40, threadCacheEntries: 3 }))
  vi.advanceTimersByTime(60_000)
  // A provider that throws costs only the gauges: the third report still goes out, with -1 for
  // both.
  registerPerfGauges(() => {
    throw new Error('The list is gone')
  })
  vi.advanceTimersByTime(60_000)
  await expect.poll(stats).toHaveLength(3)
  const gauges = stats().map(({ listRows, threadCacheEntries }) => [listRows, threadCacheEntries])
  expect(gauges).toEqual([
    [-1, -1],
    [40, 3],
    [-1, -1],
  ])
  expect(stats()[0]?.heapUsedMb).toBeGreaterThan(0)
})

test('scripts are listed by duration, each as one word', () => {
  // The address of the first script ends in a slash, which leaves no file name, so "?" is shown.
  // The fourth falls beyond the limit of three in the attribution, yet the summary still counts
  // it.
  const scripts = [
    { duration: 10.4, invoker: 'BUTTON | onclick', sourceURL: 'https://app/assets/' },
    { duration: 90, sourceFunctionName: 'draw', invokerType: 'event listener', sourceCharPosition: 7 },
    { duration: 20, sourceURL: 'https://app/assets/list.js', forcedStyleAndLayoutDuration: 3.6 },
    { duration: 1, sourceFunctionName: 'small' },
  ]
  expect(formatLoafAttribution(scripts)).toBe(
    'draw@?:7(event_listener,90ms)|anonymous@list.js:-1(?,20ms)|BUTTON_onclick@?:-1(?,10ms)',
  )
  // Drawing starts 190.2 - 100 = 90.2 ms into the frame, rounded to 90. A mark of 0 means there
  // was none and becomes -1.
  const frame = { startTime: 100, duration: 120, renderStart: 190.2, styleAndLayoutStart: 0 }
  expect(
    formatLoafScriptsText({ ...frame, scripts })
      .split('\n')
      .slice(0, 3),
  ).toEqual([
    'long_frame duration_ms:120 blocking_ms:-1 scripts:4 render_start_ms:90 style_layout_start_ms:-1',
    '  90ms event listener draw @ ?:7 forced_layout_ms:0',
    '  20ms ? anonymous @ https://app/assets/list.js:-1 forced_layout_ms:4',
  ])
  expect(formatLoafScriptsText(frame)).not.toContain('\n')
})
