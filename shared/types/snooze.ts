// Conversations that the user has put off until later. Times are ISO text in UTC.

import type { EmailRow } from './email.ts'
import type { ThreadMetadataById } from './mail-lists.ts'

export type SnoozeAccount = Readonly<{ accountId: string; platform: string }>

export type SnoozeTarget = SnoozeAccount & Readonly<{ threadId: string }>

export type UnsnoozeRequest = SnoozeTarget &
  Readonly<{
    /** The snooze was a mistake: what lay in the archive stays there. */
    isUndo?: boolean
  }>

/** What the server says of one conversation. Null where it says nothing. */
export type SnoozeTimes = Readonly<{
  threadId: string
  snoozedUntil: string | null
  /** Tells one snooze of a conversation from the next. */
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
    /** After a change of the user's: an earlier answer would lack it. */
    force?: boolean
  }>

export type SnoozedPage = Readonly<{
  /** Whose records these are. */
  platform: string
  accountEmail: string
  records: readonly SnoozeRecord[]
  nextCursor: string | null
}>

export type SnoozedEmails = Readonly<{
  /** The newest cached message of each conversation, without its body, in the order of their return. */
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
  /** The same as `snoozedUntil` when new mail has woken it early. */
  resurfacedAt: string | null
  /** The user has opened it since. */
  acknowledged: boolean
}>

export type SnoozeAcknowledgement = Readonly<{
  serverAcknowledged: boolean
  /** "ahead": this device had not heard of the return yet. */
  localMark: 'none' | 'ordinary' | 'ahead'
}>
