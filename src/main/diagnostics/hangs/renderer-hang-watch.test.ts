/*
 * Plays the page, the user and the machine around a watched window, and checks which silences,
 * browser notices and long frames become events, report files and upload requests. `openWatch`
 * hands a few changeable objects to the evidence and the watch; a test alters them, lets seconds
 * pass and then reads what was collected. Simulated seconds follow one another without a pause, so
 * the asynchronous part of a report finishes only once the test awaits something.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { appFacts } from '#platform/process/app-facts.ts'
import type { LongFrameSymptom } from '#shared/types/page-performance.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { ActiveClock } from '../active-clock.ts'
import { createLongFrameHandler } from './long-frames.ts'
import { PageHangEvidence } from './page-hang-evidence.ts'
import { installRendererAnrWatch } from './renderer-hang-watch.ts'

const STACK = '\n    at sortMail (https://ui.test/sort.js:3:9)\n    at render (https://ui.test/app.js:1:1)'

/** Opens a watched window. The test plays its page, its user and the machine. */
const openWatch = () => {
  // `setTimeout` stays real, because the tests wait on it while the simulated clock stands still.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
  const userDataFolder = temporaryFolder()
  appFacts.moveFolders({ userDataFolder, logsFolder: userDataFolder })
  const clock = new ActiveClock(Date.now(), 1000)
  const machine = { isWaking: false, hasStalled: false }
  const visibility = { screenLocked: false, winShown: true, pageVisible: true, winFocused: true }
  const events: Record<string, unknown>[] = []
  let uploads = 0
  const evidence = new PageHangEvidence({
    perfWatch: {
      isSuspendedOrInResumeGrace: () => machine.isWaking,
      sinceResumeS: () => -1,
      recentStallOverlaps: () => machine.hasStalled,
      activeRead: () => clock.read(Date.now()),
    },
    track: (name, properties) => void events.push({ name, ...properties }),
    requestAnrAutoUpload: () => {
      uploads += 1
    },
  })
  const { window, emit } = createTestWindow()
  let pageAnswers = true
  // `push` answers a ping within the same call, so the watch has noted the answer before it judges
  // that tick. It refers to `watch`, which is assigned further down; this works because the first
  // ping comes from a timer and not from the installation.
  Object.assign(window, {
    readCallStack: async () => STACK,
    push: (channel: string) => void (channel === 'perfPing' && pageAnswers && watch.handlePong(window)),
  })
  const watch = installRendererAnrWatch(window, { evidence, readVisibility: () => visibility })
  afterUse(async () => {
    await window.close()
    vi.useRealTimers()
  })
  const readReports = () => {
    const folder = join(userDataFolder, 'diagnostics')
    // The folder does not exist until a first report is written, and listing a missing folder
    // would throw.
    const names = readdirSync(userDataFolder).includes('diagnostics') ? readdirSync(folder) : []
    return names.map(name => JSON.parse(readFileSync(join(folder, name), 'utf8')))
  }
  return {
    machine,
    visibility,
    window,
    emit,
    watch,
    events,
    uploads: () => uploads,
    readReports,
    handleLongFrame: createLongFrameHandler(evidence),
    pass(seconds: number, { answers = true } = {}) {
      pageAnswers = answers
      for (let second = 0; second < seconds; second++) {
        // The ping of each second fires first and reads the active clock before that second is
        // confirmed by `tick`. Advancing in single seconds keeps the clock from seeing a long gap,
        // which it would not count as active time.
        vi.advanceTimersByTime(1000)
        clock.tick(Date.now())
      }
    },
  }
}

test('a page that stops answering is reported once, with the function to blame, while it still hangs', async () => {
  const { pass, events, uploads, readReports, emit } = openWatch()
  pass(3)
  // Four silent seconds are still too few for a hang; the next twenty bring one report, not one
  // for each tick.
  pass(4, { answers: false })
  expect(events).toEqual([])
  pass(20, { answers: false })
  // The browser notices the same hang. The watch already has one open, so this must add neither an
  // event nor an upload.
  emit('unresponsive')
  await waitFor('the report', () => uploads() === 1)
  // With a precision of -4, `closeTo` accepts a difference below 5,000, so any wait between 0 and
  // 10,000 ms passes.
  expect(events).toEqual([
    expect.objectContaining({
      name: 'perf_symptom',
      kind: 'anr',
      ctx: 'renderer',
      detect: 'ping',
      duration_ms: -1,
      waited_active_ms: expect.closeTo(5000, -4),
      top_frames: 'at sortMail (https://ui.test/sort.js:3:9)',
    }),
  ])
  expect(readReports()).toMatchObject([
    { anr: { ctx: 'renderer', ongoing: true, stackText: STACK }, power: { winVisible: true } },
  ])

  // An answer closes the first hang. Without it, the silence that follows would still belong to
  // that hang and would not be reported.
  pass(3)
  pass(8, { answers: false })
  await waitFor('the report of the next hang', () => uploads() === 2)
})

type World = ReturnType<typeof openWatch>

// Each case makes one change after three answered seconds, so that this change alone explains why
// twenty silent seconds go unreported.
test.each<[string, (world: World) => void]>([
  ['whose page has never answered', ({ watch }) => watch.forgetPage()],
  ['behind a locked screen', ({ visibility }) => Object.assign(visibility, { screenLocked: true })],
  ['that is minimised', ({ visibility }) => Object.assign(visibility, { winShown: false })],
  ['whose page is hidden', ({ visibility }) => Object.assign(visibility, { pageVisible: false })],
  ['on a machine that wakes up', ({ machine }) => Object.assign(machine, { isWaking: true })],
  ['whose page has crashed', ({ emit }) => emit('crashed', 'crashed', 5)],
])('the silence of a window %s is no hang', async (_case, change) => {
  const world = openWatch()
  world.pass(3)
  change(world)
  world.pass(20, { answers: false })
  // The hang would have been noticed by now, and its report takes only as long as reading a stack.
  await new Promise(resolve => setTimeout(resolve))
  expect([world.events, world.uploads()]).toEqual([[], 0])
})

test('a hang that the browser itself notices is reported, unless nobody sees the window', async () => {
  const { visibility, emit, events, uploads, readReports } = openWatch()
  // The handler checks visibility before it first waits, so the first notice is already dropped
  // when the page becomes visible again. No ping has been answered here: this path does not depend
  // on one.
  visibility.pageVisible = false
  emit('unresponsive')
  visibility.pageVisible = true
  emit('unresponsive')
  await waitFor('the report', () => uploads() === 1)
  expect(events).toMatchObject([
    { kind: 'anr', ctx: 'renderer', top_frames: expect.stringContaining('sortMail') },
  ])
  expect(readReports()).toHaveLength(1)
  emit('responsive')
})

/**
 * Passes every limit, so that each case below can fail one of them. `renderStartMs` lies beyond
 * the 2,500 ms of the frame and is expected as -1, while the 100 ms of `styleAndLayoutStartMs`
 * come through.
 */
const longFrame: LongFrameSymptom = {
  kind: 'long_frame',
  durationMs: 2500,
  blockingMs: 2400,
  attribution: 'sortMail@sort.js:3 (user-callback)',
  scriptsText: 'long_frame\n  2400ms sortMail',
  renderStartMs: 2600,
  styleAndLayoutStartMs: 100,
  frameEndMs: 100_000,
}

// The last two columns are the expected numbers of events and report files. A frame that is too
// short or that nobody saw leaves nothing; one with a doubtful cause leaves an event without a
// report.
test.each<[string, Partial<LongFrameSymptom>, (world: World) => void, events: number, reports: number]>([
  ['in front of its user', {}, () => undefined, 1, 1],
  ['of 1.9 s', { durationMs: 1999 }, () => undefined, 0, 0],
  ['without a duration', { durationMs: Number.NaN }, () => undefined, 0, 0],
  ['in a hidden window', {}, ({ visibility }) => Object.assign(visibility, { winShown: false }), 0, 0],
  ['after a sleep', {}, ({ machine }) => Object.assign(machine, { isWaking: true }), 0, 0],
  ['beside the work', {}, ({ visibility }) => Object.assign(visibility, { winFocused: false }), 1, 0],
  ['while the main loop stood too', {}, ({ machine }) => Object.assign(machine, { hasStalled: true }), 1, 0],
  ['that hardly computed', { blockingMs: 900 }, () => undefined, 1, 0],
  ['at the start of the page', { frameEndMs: 20_000 }, () => undefined, 1, 0],
])('a long frame %s', async (_case, change, prepare, eventCount, reportCount) => {
  const world = openWatch()
  prepare(world)
  await world.handleLongFrame({ ...longFrame, ...change }, world.visibility)
  expect(world.events).toHaveLength(eventCount)
  expect(world.readReports()).toHaveLength(reportCount)
  // An upload is requested exactly when a report was written.
  expect(world.uploads()).toBe(reportCount)
  if (eventCount > 0)
    expect(world.events[0]).toMatchObject({
      top_frames: 'sortMail@sort.js:3_(user-callback)',
      render_start_ms: -1,
      style_layout_start_ms: 100,
    })
})
