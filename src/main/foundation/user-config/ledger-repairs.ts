// Repairs the stored records of the nudges. Invalid values are left out.

import { type ImapAwarenessEntry, isImapAwarenessProfile } from '#shared/mail/imap-awareness.ts'
import {
  MAILBOX_HINT_CLEAN_BASES,
  MAILBOX_HINT_KINDS,
  MAILBOX_HINT_UNKNOWN_ATTEMPT_LIMIT,
  type MailboxHintEntry,
  type MailboxHintEvidence,
} from '#shared/mail/mailbox-hints.ts'
import type { UserConfig } from '#shared/types/user-config.ts'
import { recordFrom } from './stored-values.ts'

/**
 * Accepts zero and positive whole numbers up to 2^53 - 1. Negative, fractional, NaN and
 * non-numeric input gives undefined rather than 0, so each caller picks its own fallback: a hint
 * leaves the key out, an awareness entry uses 0 or null.
 */
const countOf = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isSafeInteger(value) && value >= 0 ? value : undefined

const repairEvidence = (stored: unknown): MailboxHintEvidence | undefined => {
  if (typeof stored !== 'object' || stored === null || Array.isArray(stored)) return undefined
  const { basis: storedBasis, accountType } = stored as Record<string, unknown>
  // Searching the known list yields a typed constant instead of the unknown stored value. An
  // unknown basis discards the evidence as a whole, while an unknown account type discards only
  // itself.
  const basis = MAILBOX_HINT_CLEAN_BASES.find(known => known === storedBasis)
  if (!basis) return undefined
  return accountType === 'personal' || accountType === 'enterprise' ? { basis, accountType } : { basis }
}

const repairHintEntry = (stored: unknown): MailboxHintEntry | undefined => {
  if (typeof stored !== 'object' || stored === null) return undefined
  const values = stored as Record<string, unknown>
  // Evidence, the warned kind and the hosted-elsewhere flag have meaning only beside a verdict, so
  // they go when the verdict is invalid. The attempt count stands on its own and survives.
  const verdict = values.verdict === 'clean' || values.verdict === 'warned' ? values.verdict : undefined
  const evidence = repairEvidence(values.evidence)
  const warnedKind = MAILBOX_HINT_KINDS.find(kind => verdict === 'warned' && kind === values.warnedKind)
  const unknownAttempts = countOf(values.unknownAttempts)
  const entry: MailboxHintEntry = {
    ...(verdict ? { verdict } : {}),
    ...(verdict && evidence ? { evidence } : {}),
    ...(warnedKind ? { warnedKind } : {}),
    ...(verdict && values.hostedElsewhereChecked === true ? { hostedElsewhereChecked: true } : {}),
    ...(unknownAttempts === undefined
      ? {}
      : { unknownAttempts: Math.min(unknownAttempts, MAILBOX_HINT_UNKNOWN_ATTEMPT_LIMIT) }),
  }
  // A count of 0 is still a key, so { unknownAttempts: 0 } is kept, while {} becomes undefined and
  // the account drops out of the ledger.
  return Object.keys(entry).length > 0 ? entry : undefined
}

const repairAwarenessEntry = (stored: unknown): ImapAwarenessEntry | undefined => {
  if (typeof stored !== 'object' || stored === null) return undefined
  const { verdict, shownCount, lastShownAt } = stored as Record<string, unknown>
  // An unknown verdict costs the counts too, because the entry type needs a verdict.
  if (verdict !== 'pending' && verdict !== 'dismissed' && verdict !== 'connected') return undefined
  return { verdict, shownCount: countOf(shownCount) ?? 0, lastShownAt: countOf(lastShownAt) ?? null }
}

/**
 * Reads a record that maps user ids, and below them account ids or profiles, to entries. Users without entries are left
 * out.
 */
const repairLedger = <Entry>(
  stored: unknown,
  repairEntry: (value: unknown, key: string) => Entry | undefined,
) =>
  recordFrom(stored, (entries, userId) => {
    // Both levels refuse an empty key, matching the setters, which refuse empty ids.
    const kept = recordFrom(entries, (value, key) => (key ? repairEntry(value, key) : undefined))
    return userId && Object.keys(kept).length > 0 ? kept : undefined
  })

export const repairMailboxHintLedger = (stored: unknown): UserConfig['mailboxHintLedger'] =>
  repairLedger(stored, repairHintEntry)

export const repairImapAwarenessLedger = (stored: unknown): UserConfig['imapAwarenessLedger'] =>
  repairLedger(stored, (value, profile) =>
    isImapAwarenessProfile(profile) ? repairAwarenessEntry(value) : undefined,
  )
