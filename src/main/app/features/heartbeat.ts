/*
 * Merges the figures of the processes and of the subsystems into one flat record for a periodic
 * log line. `start` opens the process meter and hands over a snapshot function, which runs all
 * readers each time it is called; `stopHeartbeat` ends this at quit.
 */
import { type HeartbeatOptions, startHeartbeat, stopHeartbeat } from '#main/foundation/heartbeat.ts'
import { toMib } from '#main/foundation/to-mib.ts'
import { openProcessMeter, type ProcessUse } from '#platform/browser/child-processes.ts'

/**
 * One line a minute.
 */
const INTERVAL_MS = 60_000

/**
 * Starts the log line that shows how the application runs. Each of `gauges` adds the values of a subsystem after those
 * of the processes.
 */
export const createHeartbeat = (gauges: readonly HeartbeatOptions['snapshot'][]) => {
  const start = (): void => {
    const readers = [createHeartbeatSnapshot(), ...gauges]
    // Later readers win: a gauge that returns `main_rss_mb` would replace the value of the
    // processes, so gauge names must be unique.
    const snapshot = () => Object.fromEntries(readers.flatMap(read => Object.entries(read())))
    startHeartbeat({ intervalMs: INTERVAL_MS, snapshot })
  }
  return { start: [{ name: 'heartbeat', run: start }], quit: [{ name: 'heartbeat', run: stopHeartbeat }] }
}

/** Returns what the application uses: memory in megabytes, and processors in percent of one core. */
const createHeartbeatSnapshot =
  (readUse = openProcessMeter()) =>
  (): Readonly<Record<string, number>> => {
    const { rss, heapUsed, heapTotal, external, arrayBuffers } = process.memoryUsage()
    // Read once per snapshot, so that memory, count and processor use describe the same moment.
    const processes = readUse()
    const ofType = (type: ProcessUse['type']) => processes.filter(use => use.type === type)
    const memoryOf = (type: ProcessUse['type']) =>
      ofType(type).reduce((sum, { memoryBytes }) => sum + toMib(memoryBytes), 0)
    // Rounds after adding, so small shares are not lost: two renderers at 10.4 percent give 20.8
    // and so 21, not 20. Without a process of the type the sum is 0.
    const processorOf = (type: ProcessUse['type']) =>
      Math.round(ofType(type).reduce((sum, { processorPercent }) => sum + processorPercent, 0))
    // Computed once, for the single values and for the total. Processes of another type are not
    // part of `total_rss_mb`, and the main process enters it through `rss`.
    const [renderer, gpu, utility] = [memoryOf('renderer'), memoryOf('gpu'), memoryOf('utility')]
    return {
      main_rss_mb: toMib(rss),
      main_heap_used_mb: toMib(heapUsed),
      main_heap_total_mb: toMib(heapTotal),
      main_external_mb: toMib(external),
      main_array_buffers_mb: toMib(arrayBuffers),
      renderer_rss_mb: renderer,
      renderer_count: ofType('renderer').length,
      gpu_rss_mb: gpu,
      utility_rss_mb: utility,
      total_rss_mb: toMib(rss) + renderer + gpu + utility,
      cpu_main_pct: processorOf('main'),
      cpu_renderer_pct: processorOf('renderer'),
    }
  }
