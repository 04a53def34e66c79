// Conversations that the user has snoozed. Times are ISO text in UTC.

import type { EmailRow } from './email.ts'
import type { ThreadMetadataById } from './mail-lists.ts'

export type SnoozeAccount = Readonly<{ accountId: string; platform: string }>

export type SnoozeTarget = SnoozeAccount & Readonly<{ threadId: string }>

export type UnsnoozeRequest = SnoozeTarget &
  Readonly<{
    /** Set when the snooze was a mistake: mail that was in the archive stays there. */
    isUndo?: boolean
  }>

/** The server's times for one conversation. Null where it sends none. */
export type SnoozeTimes = Readonly<{
  threadId: string
  snoozedUntil: string | null
  /** Distinguishes one snooze of a conversation from the next. */
  snoozedAt: string | null
  resurfacedAt: string | null
  version: number | null
}>

export type SnoozeRecord = SnoozeTimes &
  Readonly<{ platform: string; accountEmail: string; state: 'snoozed' | 'resurfaced' | 'none' }>

export type SnoozedQuery = SnoozeAccount &
  Readonly<{
    cursor?: string
    limit?: number
    /** Set after a change by the user, which an earlier answer would lack. */
    force?: boolean
  }>

export type SnoozedPage = Readonly<{
  /** The account to which the records belong, with `accountEmail`. */
  platform: string
  accountEmail: string
  records: readonly SnoozeRecord[]
  nextCursor: string | null
}>

export type SnoozedEmails = Readonly<{
  /** The newest cached message of each conversation, without its body, in the order in which they return. */
  emails: readonly EmailRow[]
  snoozedUntilByThread: Readonly<Record<string, string>>
  /** Also counts conversations of which nothing is cached. */
  total: number
  threads: ThreadMetadataById
}>

/** A conversation that has come back. */
export type ResurfacedThread = Readonly<{
  threadId: string
  snoozedUntil: string | null
  /** Equal to `snoozedUntil` when new mail has woken the conversation early. */
  resurfacedAt: string | null
  /** Whether the user has opened the conversation since. */
  acknowledged: boolean
}>

export type SnoozeAcknowledgement = Readonly<{
  serverAcknowledged: boolean
  /** "ahead" when this device had not heard of the return yet. */
  localMark: 'none' | 'ordinary' | 'ahead'
}>
