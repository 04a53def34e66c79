/*
 * Drives `SilenceWatch` by hand through hangs and sleeps and checks what it reports, for how long,
 * and when it reads the stacks. `watchCourse` plays a course in half-second steps and ticks the
 * watch once a second; the last test feeds it the silences directly.
 */
import { setImmediate } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { type AnrReport, SilenceWatch } from './silence-watch.ts'

type Course = Readonly<{
  /** The main thread checks in twice a second, except during this time. */
  hangs: readonly [fromMs: number, untilMs: number]
  /** During this time, nothing runs at all. */
  sleeps?: readonly [fromMs: number, untilMs: number]
}>

/** Runs the first 100 seconds of a watch. Returns the reports and the times at which the stacks were read. */
const watchCourse = async ({ hangs, sleeps = [0, 0] }: Course) => {
  const reports: AnrReport[] = []
  const readAtMs: number[] = []
  // Both ends are excluded: the main thread still checks in at the start of a hang and again at
  // its end. The default sleep of [0, 0] therefore contains no moment.
  const isWithin = ([from, until]: readonly [number, number], time: number) => time > from && time < until
  let nowMs = 0
  // A hang that starts at -60,000 was already under way when the watch began.
  let seenAtMs = hangs[0]
  const watch = new SilenceWatch(0, {
    msSinceMainCheckIn: () => nowMs - seenAtMs,
    async readThreadStacks() {
      readAtMs.push(nowMs)
      return { main: [{ function: 'sortMail', lineno: 1 }] }
    },
    report: report => reports.push(report),
  })
  // Uses the outer `nowMs`, which the callbacks above read too.
  for (nowMs = 0; nowMs <= 100_000; nowMs += 500) {
    if (isWithin(sleeps, nowMs)) continue
    if (!isWithin(hangs, nowMs)) seenAtMs = nowMs
    if (nowMs > 0 && nowMs % 1000 === 0) watch.tick(nowMs)
  }
  // A report passes through the promise of the stacks, so it arrives after the loop has ended.
  await setImmediate()
  return { durations: reports.map(({ durationMs }) => durationMs), readAtMs, reports }
}

test('a hang is reported once after its end, and only with the time that was watched', async () => {
  // In the second case the last check-in is at 10,000, the tick at 12,000 finds 2,000 ms of
  // silence and reads the stacks, and the tick at 15,000 ends the hang after 5,000 ms.
  const cases = [
    { course: { hangs: [10_000, 11_500] }, durations: [], readAtMs: [] },
    { course: { hangs: [10_000, 15_000] }, durations: [5_000], readAtMs: [12_000] },
    { course: { hangs: [-60_000, 1_500] }, durations: [], readAtMs: [] },
    { course: { hangs: [-60_000, 4_000] }, durations: [4_000], readAtMs: [2_000] },
    // The whole process stood still, alone or in the middle of a hang.
    { course: { hangs: [0, 0], sleeps: [10_000, 80_000] }, durations: [], readAtMs: [] },
    { course: { hangs: [10_000, 81_000], sleeps: [13_000, 80_000] }, durations: [], readAtMs: [12_000] },
  ] as const
  for (const { course, ...outcome } of cases)
    expect(await watchCourse(course), JSON.stringify(course)).toMatchObject(outcome)

  const { reports } = await watchCourse({ hangs: [10_000, 15_000] })
  expect(reports).toMatchObject([{ frames: [{ function: 'sortMail' }], workerDriftMaxMs: 0 }])
})

test('a hang whose stack cannot be read is reported without it', async () => {
  let silentMs: number | undefined
  const reports: AnrReport[] = []
  const watch = new SilenceWatch(0, {
    msSinceMainCheckIn: () => silentMs,
    readThreadStacks: () => Promise.reject(new Error('no debugger')),
    report: report => reports.push(report),
  })
  // The third tick sees 2,000 ms of silence and starts the hang; the 0 at the fifth ends it.
  for (const [second, silence] of [undefined, 1_000, 2_000, 3_000, 0].entries()) {
    silentMs = silence
    watch.tick((second + 1) * 1000)
  }
  await expect.poll(() => reports).toMatchObject([{ frames: [], threads: {} }])
})
