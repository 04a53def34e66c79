/*
 * Runs the watchdog against real hangs of the test process, then its judging and the report files
 * on their own. The first test needs real threads: it blocks the main thread and waits for the
 * watcher's message to become an event, a file and an upload request. The second hands reports
 * straight to `_onReport`, so it needs no thread and no waiting. The third calls only the report
 * writer. Fake needs collect events and uploads in arrays, and a mutable `state` lets a test
 * change the answers after the watchdog was built.
 */
import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { appFacts } from '#platform/process/app-facts.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { startDatabaseThread } from '#tests/support/database-thread.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import type { FocusTier } from './hang-judges.ts'
import { writeAnrReport } from './hang-report.ts'
import { AnrWatchdog } from './hang-watchdog.ts'

/**
 * Well above the 2000 ms that count as a hang, so that a late start of the watching still leaves
 * enough silence.
 */
const HANG_MS = 5_000

const useUserDataFolder = () => {
  const userDataFolder = temporaryFolder()
  appFacts.moveFolders({ userDataFolder, logsFolder: userDataFolder })
  const folder = join(userDataFolder, 'diagnostics')
  return { folder, read: (name: string) => JSON.parse(readFileSync(join(folder, name), 'utf8')) }
}

const openWatchdog = () => {
  const state = { isWaking: false, focusTier: 'focused' as FocusTier }
  const events: Record<string, unknown>[] = []
  const uploads: string[] = []
  const watchdog = new AnrWatchdog({
    perfWatch: {
      isSuspendedOrInResumeGrace: () => state.isWaking,
      sinceResumeS: () => -1,
      isScreenLocked: () => false,
    },
    track: (name, properties) => void events.push({ name, ...properties }),
    requestAnrAutoUpload: context => void uploads.push(context),
    mainFocusTier: () => state.focusTier,
    anyWindowVisible: () => true,
  })
  afterUse(() => watchdog.stop())
  return { watchdog, state, events, uploads }
}

const sortAllMail = () => {
  for (const end = performance.now() + HANG_MS; performance.now() < end; );
}
/**
 * Blocks the main thread while another program runs, so this process needs hardly any CPU time.
 * The hang must still be reported, because this function is a product frame in the stack.
 */
const convertPicture = () => String(spawnSync('sleep', [String(HANG_MS / 1000)]).stdout).trim()

test.each([
  ['a loop', sortAllMail],
  ['another program', convertPicture],
])('when the process waits for %s, one report names the function', async (_, hang) => {
  const { client } = startDatabaseThread()
  await client.init('user')
  const { folder, read } = useUserDataFolder()
  const { watchdog, events, uploads } = openWatchdog()
  // Listens only after the database thread is up and before the watchdog starts, so that the
  // thread caught here is the watchdog's.
  const created = once(process, 'worker')
  watchdog.start()
  // The second call must do nothing. Another watcher thread would report the same hang again.
  watchdog.start()
  const [thread] = await created
  await once(thread, 'online')
  // A thread is online before its script has finished loading. Idle time in its event loop shows
  // that it has got as far as waiting for work.
  await waitFor('its script to run', () => thread.performance.eventLoopUtilization().idle > 300)
  hang()
  // The upload is requested after the attempt to write the file has ended, so the folder can be
  // read from here on.
  await waitFor('the report', () => uploads.length > 0)

  expect(uploads).toEqual(['main'])
  expect(events).toMatchObject([{ kind: 'anr', top_frames: expect.stringContaining(hang.name) }])
  const [file = '', ...more] = readdirSync(folder)
  expect(more).toEqual([])
  const { durationMs, frames, threads } = read(file).anr
  // The frame may be anywhere in the stack: while another program runs, Node's own frames lie
  // further in.
  expect(frames).toContainEqual({
    function: hang.name,
    filename: import.meta.filename,
    lineno: expect.any(Number),
  })
  expect(Object.keys(threads)).toEqual(['main', 'db-worker'])
  expect(durationMs).toBeGreaterThan(HANG_MS - 1000)
  await client.closeDb()
})

test('no report is written for what the machine has caused or nobody has seen', async () => {
  const readLog = captureLog()
  const { watchdog, state, events, uploads } = openWatchdog()
  // `sortMail` is a product frame, so the verdict cannot become `not_scheduled`, whatever the load
  // of the machine running the test.
  const report = {
    kind: 'anr',
    durationMs: 2_500.4,
    frames: [{ function: 'sortMail', filename: '/app/sort.ts', lineno: 3 }],
    threads: {},
    workerDriftP95Ms: 4,
    workerDriftMaxMs: 9,
  } as const
  const hang = () => watchdog._onReport(report)

  state.isWaking = true
  hang()
  expect(events).toEqual([])
  state.isWaking = false
  state.focusTier = 'hidden'
  // Seven hangs give five events, because the hourly budget is then used up. The log lines are not
  // limited, so all seven are expected below.
  for (let count = 0; count < 7; count++) hang()
  expect(events).toHaveLength(5)
  expect(events[0]).toMatchObject({
    kind: 'anr',
    duration_ms: 2_500,
    focus_state: 'hidden',
    top_frames: 'sortMail',
  })
  expect(uploads).toEqual([])
  const text = await readLog()
  expect(text).toContain(
    'anr ctx:main dropped reason:drop_grace duration_ms:2500 cpu_duty_pct:-1 since_resume_s:-1',
  )
  expect(
    text.match(/anr ctx:main gated action:track_only focus_state:hidden .* stack:sortMail@sort.ts:3/g),
  ).toHaveLength(7)
})

test('the newest ten reports are kept, with 150 frames per thread', async () => {
  const { folder, read } = useUserDataFolder()
  const frames = Array.from({ length: 200 }, (_, lineno) => ({ function: 'visitFolder', lineno }))
  const written: string[] = []
  for (let count = 0; count < 11; count++) {
    written.push(
      await writeAnrReport({ ctx: 'main', durationMs: 2_000.6, frames, threads: { 'db-worker': frames } }),
    )
    // The file names carry the time in milliseconds. Two reports within the same one would share a
    // name, and the second would overwrite the first.
    await delay(2)
  }
  expect(readdirSync(folder).toSorted()).toEqual(written.slice(1))
  expect(read(written[10] ?? '').anr).toMatchObject({
    durationMs: 2001,
    ongoing: false,
    frames: { length: 150 },
    framesTruncated: 50,
    threads: { 'db-worker': { frames: { length: 150 }, truncated: 50 } },
    stackText: null,
  })
})
