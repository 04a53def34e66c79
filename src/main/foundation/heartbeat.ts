// Logs one line at regular intervals, which shows that the application was running, and how well.

import type { Log } from '#shared/types/log.ts'
import { getLogger } from './logger.ts'

export type HeartbeatOptions = Readonly<{
  intervalMs?: number
  /** Returns the words of the line, in this order. */
  snapshot: () => Readonly<Record<string, unknown>>
  tag?: string
  log?: Log
}>

const DEFAULT_INTERVAL_MS = 300_000

let timer: NodeJS.Timeout | undefined

export const startHeartbeat = ({
  intervalMs = DEFAULT_INTERVAL_MS,
  snapshot,
  tag = '[Heartbeat]',
  log = getLogger('main'),
}: HeartbeatOptions): void => {
  stopHeartbeat()
  const startedAt = performance.now()
  const tick = () => {
    try {
      const uptimeS = Math.round((performance.now() - startedAt) / 1000)
      const words = Object.entries({ uptime_s: uptimeS, ...snapshot() })
      log.info(`${tag} tick ${words.map(([name, value]) => `${name}:${toLogWord(value)}`).join(' ')}`)
    } catch (error) {
      log.warn(`${tag} snapshot_failed`, { reason: error })
    }
  }
  tick()
  timer = setInterval(tick, intervalMs).unref()
}

export const stopHeartbeat = (): void => {
  clearInterval(timer)
  timer = undefined
}

const toLogWord = (value: unknown): string => String(value).replace(/\s+/g, '_')
