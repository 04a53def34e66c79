import { randomUUID } from 'node:crypto'
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import type { Log } from '#shared/types/log.ts'
import { writeJsonTextSync } from '../deferred-json.ts'
import type { TrackingEvent } from './event-buffer.ts'

const MAX_SPOOLED = 1_000

const isEvent = (value: unknown): value is TrackingEvent => {
  if (typeof value !== 'object' || value === null) return false
  const { product, event_name, event_time, platform, properties } = value as Record<string, unknown>
  const hasStrings = [product, event_name, event_time, platform].every(part => typeof part === 'string')
  return hasStrings && typeof properties === 'object' && properties !== null && !Array.isArray(properties)
}

/**
 * Reads the events that an earlier run could not deliver. Each has an id, so that the server can recognise a repeated
 * one.
 */
export const readSpool = (path: string, log: Log): readonly TrackingEvent[] => {
  let text: string
  try {
    text = readFileSync(path, 'utf8')
  } catch {
    return []
  }
  try {
    const stored: unknown = JSON.parse(text)
    if (!Array.isArray(stored)) return []
    const events = stored.filter(isEvent).slice(-MAX_SPOOLED)
    for (const { properties } of events) {
      if (typeof properties.event_id !== 'string' || !properties.event_id) properties.event_id = randomUUID()
    }
    return events
  } catch (error) {
    log.warn('[TrackingSpool] Spool unreadable, discarding', { reason: error })
    return []
  }
}

/** Replaces the file and waits until it is on the disk: a damaged file would lose all waiting events. */
export const writeSpool = (path: string, events: readonly TrackingEvent[]): void => {
  if (events.length === 0) rmSync(path, { force: true })
  else writeJsonTextSync(path, JSON.stringify(events))
}

/** Replaces the file without waiting for the disk, because the whole application would wait with it. */
export const noteSpool = (path: string, events: readonly TrackingEvent[]): void => {
  if (events.length === 0) {
    rmSync(path, { force: true })
    return
  }
  writeFileSync(`${path}.tmp`, JSON.stringify(events))
  renameSync(`${path}.tmp`, path)
}
