// Reads the server's record of the persona. A value of the wrong type becomes its default, so no answer is refused.

import { wireTime } from '#main/foundation/absolute-time.ts'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { isRecord, messageOf, textOf } from '#shared/outside-values.ts'
import {
  filledText,
  finiteNumber,
  stringsIn,
  textOrNull,
  type WireRecord,
  wireList,
  wireNumber,
  wordOf,
} from '#shared/read-fields.ts'
import {
  type EmailBrainDraftEditLearn,
  PERSONA_STATUSES,
  type PersonaEnvelope,
  type RecentActivity,
  type StructuredProfile,
} from '#shared/types/email-brain.ts'

/**
 * Even an answer of `{}` gives a full envelope: status 'unknown', an empty `bodyMd` and null for
 * the rest, in which `hasContent` then finds nothing.
 */
export const readPersona = (answer: WireRecord): PersonaEnvelope => {
  // The fields stand either under `data` or at the top level. If `data` is a record, the outer
  // fields are ignored. An array does not count as one, so with `data: []` the answer itself is
  // read.
  const persona = isRecord(answer.data) ? answer.data : answer
  return {
    status: wordOf(PERSONA_STATUSES, persona.status) ?? 'unknown',
    bodyMd: textOf(persona.body_md),
    updatedAt: wireTime(persona.updated_at) ?? null,
    error: textOrNull(persona.error),
    profile: isProfile(persona.profile) ? persona.profile : null,
    recentActivity: readActivity(persona.recent_activity),
    draftEditLearn: readVerdict(persona.draft_edit_learn),
  }
}

/** False for an answer that only reports the end of a request, and for a user about whom nothing is known yet. */
export const hasContent = ({ profile, bodyMd }: PersonaEnvelope): boolean => profile !== null || bodyMd !== ''

/** The record that is shown when the persona could not be read. */
export const failedPersona = (error: unknown): PersonaEnvelope => {
  const httpStatus = error instanceof VURaziError ? error.status : undefined
  // A 401 or 403 has its own status and needs no message. Everything else becomes 'http_error' and
  // keeps its message, also an error that is no `VURaziError` and so has no HTTP status here.
  const status = httpStatus === 401 ? 'not_logged_in' : httpStatus === 403 ? 'forbidden' : 'http_error'
  return {
    status,
    bodyMd: '',
    updatedAt: null,
    error: status === 'http_error' ? messageOf(error) : null,
    profile: null,
    recentActivity: null,
    draftEditLearn: null,
  }
}

/**
 * The profile is passed on as it came, so one missing field, such as `meta.factsLearned`, turns
 * the whole profile into null. Of `sections` only the array itself is checked, not its elements.
 */
const isProfile = (value: unknown): value is StructuredProfile =>
  isRecord(value) &&
  isRecord(value.meta) &&
  typeof value.meta.ownerName === 'string' &&
  typeof value.meta.emailsAnalyzed === 'number' &&
  typeof value.meta.factsLearned === 'number' &&
  Array.isArray(value.sections)

const readActivity = (value: unknown): RecentActivity | null => {
  if (!isRecord(value)) return null
  return {
    entries: wireList(value.entries).flatMap(entry => (isRecord(entry) ? readEntry(entry) : [])),
    lastRefreshAt: wireTime(value.last_refresh_at) ?? null,
    errors: wireNumber(value.errors),
  }
}

/**
 * Returns one entry or none, so that `flatMap` in `readActivity` can drop an entry without a
 * usable time. Its other fields fall back to defaults instead.
 */
const readEntry = (entry: WireRecord): RecentActivity['entries'] => {
  const at = wireTime(entry.at)
  if (!at) return []
  return [
    {
      at,
      account: textOf(entry.account),
      summaryMd: textOf(entry.summary_md),
      changedDimensions: stringsIn(entry.changed_dimensions),
      addedEvidenceCount: wireNumber(entry.added_evidence_count),
      agentVersion: textOrNull(entry.agent_version),
    },
  ]
}

/**
 * `learned` decides whether a message is shown, so it must be a real boolean: with 'yes' the whole
 * verdict is null. The count of updates becomes a whole number from 0 up: 2.9 gives 2, and -1
 * gives 0.
 */
const readVerdict = (value: unknown): EmailBrainDraftEditLearn | null => {
  if (!isRecord(value) || typeof value.learned !== 'boolean') return null
  return {
    learned: value.learned,
    sectionUpdatesApplied: Math.trunc(Math.max(finiteNumber(value.section_updates_applied) ?? 0, 0)),
    summaryMd: filledText(value.summary_md) ?? null,
    whatChanged: stringsIn(value.what_changed).filter(change => change !== ''),
    skipReason: textOrNull(value.skip_reason),
  }
}
