// Decides which fields of an error a window gets besides its message: one line for each class. Everything else stays in
// the main process.

import { DaziruzadUvuRuzuz } from '#main/ai/card-home/service.ts'
import { CalendarApiError } from '#main/calendar/api/errors.ts'
import { MeetingNotesApiError } from '#main/calendar/api/meeting-notes.ts'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { CloudFilesReauthError } from '#main/mail-api/cloud-files/google-drive.ts'
import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import { SkillsApiError } from '#shared/agent/skill-errors.ts'

type ErrorClass<Kind extends Error> = abstract new (...args: never[]) => Kind
type ReadFields = (error: unknown) => Readonly<Record<string, unknown>> | undefined

const pickFields =
  <Kind extends Error>(kind: ErrorClass<Kind>, ...names: readonly (keyof Kind & string)[]): ReadFields =>
  error =>
    error instanceof kind
      ? Object.fromEntries(names.map(name => [name, error[name]]).filter(([, value]) => value !== undefined))
      : undefined

const ERROR_FIELDS: readonly ReadFields[] = [
  pickFields(
    MailApiError,
    'code',
    'status',
    'recommendedClientAction',
    'fromIdentitySource',
    'groupKind',
    'attemptedFromAddress',
    'reason',
    'server',
    'providerMessage',
    'loginAttempted',
    'retryAfterMs',
  ),
  pickFields(SkillsApiError, 'code', 'status'),
  // Must come before its parent class, because only the message of these errors is sent.
  pickFields(MeetingNotesApiError),
  pickFields(CalendarApiError, 'code', 'status'),
  pickFields(DaziruzadUvuRuzuz, 'code', 'status'),
  pickFields(VURaziError, 'code', 'status'),
  pickFields(CloudFilesReauthError, 'code'),
]

export const fieldsOf = (error: unknown): Readonly<Record<string, unknown>> => {
  for (const read of ERROR_FIELDS) {
    const fields = read(error)
    if (fields) return fields
  }
  return {}
}
