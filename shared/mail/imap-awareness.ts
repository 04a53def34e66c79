// The nudge that tells users of an IMAP provider that they could connect their mail account.

import { emailDomain } from './addresses.ts'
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

/** Whether a sign-in address can lead to this profile. */
export const isImapAwarenessProfile = (value: unknown): value is ImapProfile =>
  IMAP_PROFILES.some(profile => profile === value) && !PROFILES_WITHOUT_NUDGE.includes(value as string)

const PROFILES_BY_DOMAIN: ReadonlyMap<string, ImapProfile> = new Map([
  ['icloud.com', 'icloud'],
  ['me.com', 'icloud'],
  ['mac.com', 'icloud'],
  ['naver.com', 'naver'],
  ['daum.net', 'daum'],
  ['hanmail.net', 'hanmail'],
  ['kakao.com', 'kakao'],
  ['yahoo.co.jp', 'yahoo_jp'],
  ['yahoo.com', 'yahoo_app_password'],
  ['ymail.com', 'yahoo_app_password'],
  ['rocketmail.com', 'yahoo_app_password'],
])

/** Guesses the IMAP provider of somebody who signs in with this address. */
export const imapAwarenessProfileOf = (address: string | null | undefined): ImapProfile | null =>
  PROFILES_BY_DOMAIN.get(emailDomain(address)) ?? null

/** Whether to show the nudge. A dismissal alone does not end it; the interval and the count do. */
export const isImapAwarenessToastDue = (entry: ImapAwarenessEntry | undefined, nowMs: number): boolean => {
  if (!entry) return true
  if (entry.verdict === 'connected' || entry.shownCount >= IMAP_AWARENESS_MAX_SHOWS) return false
  return entry.lastShownAt === null || nowMs - entry.lastShownAt >= IMAP_AWARENESS_MIN_INTERVAL_MS
}
