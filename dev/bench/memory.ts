// Prints how much memory is used after a measurement.

import { spawnSync } from 'node:child_process'
import { subscribe } from 'node:diagnostics_channel'
import type { Worker } from 'node:worker_threads'
import type { RunningApp } from '#tests/support/app/running-app.ts'

const threads = new Set<Worker>()
subscribe('worker_threads', message => {
  const { worker } = message as { worker: Worker }
  threads.add(worker)
  worker.once('exit', () => threads.delete(worker))
})

const megabytes = (bytes: number): string => `${Math.round(bytes / 2 ** 20)} MB`

const residentBytes = (processId: number): number => {
  const { stdout } = spawnSync('ps', ['-o', 'rss=', '-p', String(processId)], { encoding: 'utf8' })
  return Number(stdout) * 1024
}

/** Prints the memory of this process, which acts as the main process, and of its database thread. */
export const printThreadMemory = async (): Promise<void> => {
  for (const thread of threads) {
    const { total_heap_size: heap } = await thread.getHeapStatistics()
    console.log(
      `  Memory: process ${megabytes(process.memoryUsage.rss())}, the database thread's heap in it ${megabytes(heap)}`,
    )
  }
}

/** Prints the memory of a running application. */
export const printAppMemory = async (app: RunningApp): Promise<void> => {
  const browser = await app.windows()[0]?.context().browser()?.newBrowserCDPSession()
  const processes = (await browser?.send('SystemInfo.getProcessInfo'))?.processInfo ?? []
  const renderers = processes.filter(({ type }) => type === 'renderer').map(({ id }) => residentBytes(id))
  // The browser's own pages are smaller than the application's window.
  const window = Math.max(...renderers)
  console.log(
    `  Memory: main process ${megabytes(residentBytes(app.processId))}, window ${megabytes(window)}`,
  )
}
