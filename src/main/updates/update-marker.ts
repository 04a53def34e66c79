// Carries reports about updates across a restart. The process that starts an installation ends before it can know
// whether it worked, and some events happen when nothing can be sent yet. The next start reports both.

import { getLogger } from '#main/foundation/logger.ts'
import { isRecord, messageOf, parseJson } from '#shared/outside-values.ts'
import { ageInDays, DAY_MS, restartFile } from './restart-files.ts'
import type { InstallSource } from './update-types.ts'

type Properties = Readonly<Record<string, unknown>>

/** Written when an installation is confirmed. */
type InstallMarker = Readonly<{ targetVersion: string; ts: number; source: InstallSource }>

type PendingUpdateEvent = Readonly<{ name: string; props: Properties; ts: number }>

type Verdict = 'succeeded' | 'expired' | 'not_applied' | 'superseded'

export type SettleOptions = Readonly<{
  runningVersion: string
  isVersionNewer(candidate: string, than: string): boolean
  emit(name: string, properties: Properties): void
  nowMs?: number
}>

const MAX_PENDING_EVENTS = 50
const MARKER_EXPIRY_MS = 7 * DAY_MS

const log = getLogger('main')
const markerFile = restartFile('update-install.json')
const eventsFile = restartFile('update-events.json')

/** Returns whether the next start will report this installation. The installation goes on either way. */
export const recordInstallMarkerSync = (
  targetVersion: string,
  ts = Date.now(),
  source: InstallSource = 'user',
): boolean => {
  if (targetVersion === '' || targetVersion === 'unknown') return false
  try {
    markerFile.write({ targetVersion, ts, source } satisfies InstallMarker)
    return true
  } catch (error) {
    log.warn('[InstallMarker] Marker write failed', { targetVersion, reason: error })
    return false
  }
}

export const clearInstallMarkerSync = (): void => markerFile.remove()

/** Stores an event of a start that ends before the log and the usage events are available. */
export const persistPendingUpdateEventSync = (name: string, props: Properties, ts = Date.now()): void => {
  try {
    const events = [...readPendingEvents(), { name, props, ts }]
    eventsFile.write(events.slice(-MAX_PENDING_EVENTS))
  } catch (error) {
    process.stderr.write(
      `[InstallMarker] Pending-event persist failed event:${name} reason:${messageOf(error)}\n`,
    )
  }
}

/** Reports the last installation and the stored events. Called once per start. */
export const settlePersistedUpdateTelemetry = (options: SettleOptions): void => {
  const nowMs = options.nowMs ?? Date.now()
  try {
    settleMarker(options, nowMs)
  } catch (error) {
    log.warn('[InstallMarker] Marker settle failed', { reason: error })
  }
  try {
    replayEvents(options.emit, nowMs)
  } catch (error) {
    log.warn('[InstallMarker] Pending-event replay failed', { reason: error })
  }
}

const settleMarker = (options: SettleOptions, nowMs: number): void => {
  try {
    const text = markerFile.read()
    if (text === undefined) return
    const marker = parseMarker(text)
    if (marker) reportInstallation(marker, options, nowMs)
    else log.warn('[InstallMarker] Install marker unreadable — clearing')
  } finally {
    // Removed even if the report fails, so that no installation is reported twice.
    clearInstallMarkerSync()
  }
}

const parseMarker = (text: string): InstallMarker | undefined => {
  const marker = parseJson(text)
  if (!isRecord(marker)) return undefined
  const { targetVersion, ts, source } = marker
  if (typeof targetVersion !== 'string' || typeof ts !== 'number') return undefined
  return { targetVersion, ts, source: source === 'forced' ? 'forced' : 'user' }
}

const reportInstallation = (marker: InstallMarker, options: SettleOptions, nowMs: number): void => {
  const { runningVersion, emit } = options
  const { targetVersion, source } = marker
  const days = ageInDays(marker.ts, nowMs)
  const verdict = judgeInstallation(marker, options, nowMs)
  if (verdict === 'succeeded') {
    log.info('[InstallMarker] Install marker settled verdict:succeeded', { targetVersion, ageDays: days })
    emit('update_install_succeeded', { target_version: targetVersion, age_days: days, source })
    return
  }
  log.warn('[InstallMarker] Install marker settled verdict:failed', {
    reason: verdict,
    targetVersion,
    runningVersion,
    ageDays: days,
  })
  emit('update_install_failed', {
    target_version: targetVersion,
    running_version: runningVersion,
    reason: verdict,
    age_days: days,
    source,
  })
}

const judgeInstallation = (
  { targetVersion, ts }: InstallMarker,
  { runningVersion, isVersionNewer }: SettleOptions,
  nowMs: number,
): Verdict => {
  if (targetVersion === runningVersion) return 'succeeded'
  if (!isVersionNewer(targetVersion, runningVersion)) return 'superseded'
  return nowMs - ts > MARKER_EXPIRY_MS ? 'expired' : 'not_applied'
}

const replayEvents = (emit: SettleOptions['emit'], nowMs: number): void => {
  const events = readPendingEvents()
  if (events.length === 0) return
  for (const { name, props, ts } of events) {
    const deferredMs = nowMs - ts
    log.info('[InstallMarker] Replaying deferred update event', { name, deferredMs })
    emit(name, { ...props, deferred_ms: deferredMs })
  }
  eventsFile.remove()
}

/** Returns the oldest first, without damaged entries. */
const readPendingEvents = (): readonly PendingUpdateEvent[] => {
  const events = parseJson(eventsFile.read() ?? '')
  return Array.isArray(events) ? events.filter(isPendingEvent) : []
}

const isPendingEvent = (value: unknown): value is PendingUpdateEvent =>
  isRecord(value) && typeof value.name === 'string' && isRecord(value.props) && typeof value.ts === 'number'
