import { asAbsoluteIso } from '#main/foundation/absolute-time.ts'
import { filledText, finiteNumber, type WireRecord, wordOf } from '#shared/read-fields.ts'

/** A conversation left the inbox until later, came back, or was opened after that. */
export const SNOOZE_CHANGE_REMOVED_FROM_INBOX = 'snooze_removed_from_inbox'
export const SNOOZE_CHANGE_RESURFACED = 'snooze_resurfaced'
export const SNOOZE_CHANGE_RESURFACE_ACKNOWLEDGED = 'snooze_resurface_acknowledged'

const SNOOZE_CHANGES = [
  SNOOZE_CHANGE_REMOVED_FROM_INBOX,
  SNOOZE_CHANGE_RESURFACED,
  SNOOZE_CHANGE_RESURFACE_ACKNOWLEDGED,
] as const

/** Null means that the server does not say. Times are ISO text in UTC. */
export type SnoozeChange = Readonly<{
  type: (typeof SNOOZE_CHANGES)[number]
  threadId: string
  snoozedUntil: string | null
  snoozedAt: string | null
  version: number | null
  platform: string | null
  accountEmail: string | null
  effectiveSortAt: string | null
  resurfacedAt: string | null
}>

/** Returns undefined for a change of another kind, or without a conversation. */
export const parseSnoozeChange = (change: WireRecord): SnoozeChange | undefined => {
  const text = (...keys: readonly string[]): string | null =>
    keys.map(key => filledText(change[key])).find(Boolean) ?? null
  const type = wordOf(SNOOZE_CHANGES, change.type)
  const threadId = text('thread_id', 'threadId')
  if (!type || !threadId) return undefined
  return {
    type,
    threadId,
    snoozedUntil: asAbsoluteIso(text('snoozed_until', 'snoozedUntil')),
    snoozedAt: asAbsoluteIso(text('snoozed_at', 'snoozedAt')),
    version: finiteNumber(change.version) ?? null,
    platform: text('platform'),
    accountEmail: text('account_email', 'accountEmail'),
    effectiveSortAt: asAbsoluteIso(text('effective_sort_at', 'effectiveSortAt')),
    resurfacedAt: asAbsoluteIso(text('resurfaced_at', 'resurfacedAt')),
  }
}
