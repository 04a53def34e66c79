import { classifyTelemetryError } from '#shared/telemetry/error-class.ts'
import type { IpcError } from '#shared/types/ipc-result.ts'
import { i18n } from './i18n/i18n.ts'
import { getLogger } from './logger.ts'

const log = getLogger('Failure')

/**
 * Returns what to tell the user about a failed call. Only a missing connection, which the user can mend, has a text of
 * its own; everything else gets the caller's `fallback`. Messages of services are never shown.
 */
export const localizedFailure = (
  failure: Error | IpcError | string,
  fallback: string,
  tag: string,
  reason: string,
): string => {
  const message = typeof failure === 'string' ? failure : failure.message
  const errorClass = [failure, message].map(classifyTelemetryError).find(found => found !== 'unknown')
  log.warn(`${tag} failed reason:${reason} error_class:${errorClass ?? 'unknown'}`)
  return errorClass === 'offline' || errorClass === 'network'
    ? i18n.global.t('common.notConnected')
    : fallback
}
