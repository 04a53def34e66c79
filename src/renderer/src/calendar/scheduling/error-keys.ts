// Translates refused requests about booking links into messages for the user.

import type { IpcError } from '#shared/types/ipc-result.ts'

const EXPLAINED_CODES: ReadonlySet<string> = new Set([
  'scheduling_invite_ineligible',
  'scheduling_invite_not_pending',
  'scheduling_owner_immutable',
  'scheduling_not_found',
  'scheduling_conflict',
  'scheduling_projection_failed',
  'scheduling_storage_unavailable',
  'scheduling_configuration_incomplete',
  'scheduling_consent_not_ready',
  'scheduling_hosts_present',
  'scheduling_api_unavailable',
  'scheduling_invalid_response',
])

const REQUEST_FAILED_KEY = 'calendar.scheduling.hostErrors.scheduling_request_failed'

export const schedulingErrorKey = <Fallback extends string | null>(
  code: string | null | undefined,
  fallback: Fallback,
): string | Fallback =>
  code && EXPLAINED_CODES.has(code) ? `calendar.scheduling.hostErrors.${code}` : fallback

/** The message for a code, with a general one for codes that have none of their own. */
export const hostErrorKey = (code: string | null | undefined): string =>
  schedulingErrorKey(code, REQUEST_FAILED_KEY)

/** The code of a refusal. Failures on the way to the server have no code about booking links. */
export const schedulingCodeOf = ({ code = '' }: IpcError): string =>
  code.startsWith('scheduling_') ? code : 'scheduling_request_failed'
