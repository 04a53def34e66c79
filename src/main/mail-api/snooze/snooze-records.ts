/*
 * Turns untyped snooze records of the server into typed ones, where a field of the wrong type
 * becomes a neutral value instead of an error. Both parsers share the reading of the times and of
 * the state. They differ in what an unrecognized state becomes: `none` in one, null in the other.
 */
import { asAbsoluteIso } from '#main/foundation/absolute-time.ts'
import { filledText, finiteNumber, recordOf, type WireRecord, wordOf } from '#shared/read-fields.ts'
import type { SnoozeRecord, SnoozeTimes } from '#shared/types/snooze.ts'

export type SnoozeReconcileRecord = SnoozeTimes &
  Readonly<{
    /** Whether the user has opened the conversation after it came back. */
    resurfaceAcknowledged: boolean
    /** Null means unknown: the server uses the same word for "opened" and "never snoozed". */
    state: 'snoozed' | 'resurfaced' | null
  }>

const parseTimes = (record: WireRecord): SnoozeTimes => {
  // Text that is no absolute time, such as `soon`, ends as null, just like a missing field.
  const time = (key: string) => asAbsoluteIso(filledText(record[key]))
  return {
    threadId: filledText(record.thread_id) ?? '',
    snoozedUntil: time('snoozed_until'),
    snoozedAt: time('snoozed_at'),
    resurfacedAt: time('resurfaced_at'),
    version: finiteNumber(record.version) ?? null,
  }
}

/**
 * Gives undefined for other words, so that each parser can choose its own fallback.
 */
const stateOf = ({ snooze_state: state }: WireRecord) => wordOf(['snoozed', 'resurfaced'], state)

export const parseSnoozeRecord = (value: unknown): SnoozeRecord => {
  const record = recordOf(value)
  return {
    ...parseTimes(record),
    platform: filledText(record.platform) ?? '',
    accountEmail: filledText(record.account_email) ?? '',
    state: stateOf(record) ?? 'none',
  }
}

export const parseSnoozeReconcileRecord = (value: unknown): SnoozeReconcileRecord => {
  const record = recordOf(value)
  return {
    ...parseTimes(record),
    resurfaceAcknowledged: record.resurface_acknowledged === true,
    state: stateOf(record) ?? null,
  }
}
