import { type HeartbeatOptions, startHeartbeat, stopHeartbeat } from '#main/foundation/heartbeat.ts'
import { createHeartbeatSnapshot } from '../telemetry/heartbeat-snapshot.ts'

const INTERVAL_MS = 60_000

/** Each of `gauges` adds a subsystem's keys to the line, after those of the processes. */
export const createHeartbeat = (gauges: readonly HeartbeatOptions['snapshot'][]) => {
  const start = (): void => {
    const readers = [createHeartbeatSnapshot(), ...gauges]
    const snapshot = () => Object.fromEntries(readers.flatMap(read => Object.entries(read())))
    startHeartbeat({ intervalMs: INTERVAL_MS, snapshot })
  }
  return { start: [{ name: 'heartbeat', run: start }], quit: [{ name: 'heartbeat', run: stopHeartbeat }] }
}
