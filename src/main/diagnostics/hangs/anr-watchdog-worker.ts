// The thread that watches the main thread, and goes on while that one hangs.

import { parentPort } from 'node:worker_threads'
import { msSinceMainCheckIn, readThreadStacks } from '#platform/thread-stacks.ts'
import { CHECK_INTERVAL_MS, SilenceWatch } from './silence-watch.ts'

const port = parentPort
if (!port) throw new Error('anr-watchdog-worker must run as a worker thread')

const watch = new SilenceWatch(Date.now(), {
  msSinceMainCheckIn,
  readThreadStacks,
  report: report => port.postMessage(report),
})
setInterval(() => watch.tick(Date.now()), CHECK_INTERVAL_MS)
