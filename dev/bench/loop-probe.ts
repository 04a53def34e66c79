// Loaded into the application before its own code. At each SIGUSR2 it prints the longest pause of the main
// loop since the previous one.

import { monitorEventLoopDelay } from 'node:perf_hooks'
import { isMainThread } from 'node:worker_threads'

if (isMainThread) {
  const loopDelay = monitorEventLoopDelay({ resolution: 1 })
  loopDelay.enable()
  process.on('SIGUSR2', () => {
    process.stdout.write(`longest_stop_ms:${Math.round(loopDelay.max / 1e6)}\n`)
    loopDelay.reset()
  })
}
