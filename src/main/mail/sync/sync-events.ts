// Passes on what the sync engine tells others: its events and its log.

import { getLogger } from '#main/foundation/logger.ts'
import { recordOf } from '#shared/outside-values.ts'
import type { Log } from '#shared/types/log.ts'
import type { ReconcileReason, SyncContext, SyncEvents, SyncLogEntry } from './sync-types.ts'

const MAX_LOGS = 200

const logger = getLogger('main')

/** Calls the listeners at once, in the order of their subscription. One that fails never breaks the run. */
export const _emit = <Name extends keyof SyncEvents>(
  sync: SyncContext,
  name: Name,
  payload: SyncEvents[Name],
): void => {
  // `_log` would call a failing listener of "log" again.
  const report = (error: unknown) =>
    logger.warn('[SyncManager] listener failed', { event: name, reason: error })
  for (const listener of sync.listeners[name] ?? []) {
    try {
      const outcome = listener(payload)
      if (outcome instanceof Promise) outcome.catch(report)
    } catch (error) {
      report(error)
    }
  }
}

export const _log = (
  sync: SyncContext,
  level: SyncLogEntry['level'],
  message: string,
  data: SyncLogEntry['data'] = null,
): void => {
  const entry = { timestamp: new Date(sync.now()).toISOString(), level, message, data }
  if (sync.syncLogs.push(entry) > MAX_LOGS) sync.syncLogs.shift()
  _emit(sync, 'log', entry)
  if (level === 'success') return
  logger[level](`[SyncManager] ${message}`, data ?? {})
}

/** Returns the engine's log, for code that also runs outside the sync engine. */
export const logOf = (sync: SyncContext): Pick<Log, 'info' | 'warn'> => ({
  info: (line, facts) => _log(sync, 'info', line, recordOf(facts)),
  warn: (line, facts) => _log(sync, 'warn', line, recordOf(facts)),
})

/** Asks for a comparison with the server: changes between an expired cursor and its replacement are in no feed. */
export const requestReconcile = (sync: SyncContext, accountId: string, reason: ReconcileReason): void =>
  _emit(sync, 'reconcileRequested', { accountId, reason })
