// The nudge that tells users of an IMAP provider that their mailbox could be connected.

import { IMAP_PROFILES, type ImapProfile } from './imap-profiles.ts'

export const IMAP_AWARENESS_MAX_SHOWS = 3
export const IMAP_AWARENESS_MIN_INTERVAL_MS = 7 * 24 * 60 * 60 * 1000

export type ImapAwarenessVerdict = 'pending' | 'dismissed' | 'connected'

export type ImapAwarenessEntry = Readonly<{
  verdict: ImapAwarenessVerdict
  shownCount: number
  lastShownAt: number | null
}>

const PROFILES_WITHOUT_NUDGE: readonly string[] = ['custom', 'yahoo', 'aol']

/** Profiles that a sign-in address can lead to. */
export const isImapAwarenessProfile = (value: unknown): value is ImapProfile =>
  IMAP_PROFILES.some(profile => profile === value) && !PROFILES_WITHOUT_NUDGE.includes(value as string)

/** A dismissal alone does not end the nudge; the interval and the count do. */
export const isImapAwarenessToastDue = (entry: ImapAwarenessEntry | undefined, nowMs: number): boolean => {
  if (!entry) return true
  if (entry.verdict === 'connected' || entry.shownCount >= IMAP_AWARENESS_MAX_SHOWS) return false
  return entry.lastShownAt === null || nowMs - entry.lastShownAt >= IMAP_AWARENESS_MIN_INTERVAL_MS
}
