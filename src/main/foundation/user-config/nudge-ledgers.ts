// Stores what was decided and shown of two small nudges that a user gets only a few times in the life of an
// installation. The rules themselves are shared with the UI.

import { isDeepStrictEqual } from 'node:util'
import {
  type ImapAwarenessEntry,
  isImapAwarenessProfile,
  isImapAwarenessToastDue,
} from '#shared/mail/imap-awareness.ts'
import {
  MAILBOX_HINT_UNKNOWN_ATTEMPT_LIMIT,
  type MailboxHintEntry,
  type MailboxHintEvidence,
  type MailboxHintKind,
} from '#shared/mail/mailbox-hints.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import type { ConfigFile } from './config-file.ts'
import { ownValue, without } from './stored-values.ts'

/**
 * Both groups of methods close over the same config file and keep no state of their own, so their
 * names must not collide: the later spread would replace the earlier method.
 */
export const nudgeLedgers = (file: ConfigFile) => ({
  ...mailboxHintLedger(file),
  ...imapAwarenessLedger(file),
})

const mailboxHintLedger = (file: ConfigFile) => {
  // Reads file.current at each call instead of holding a reference, because a commit replaces the
  // record and a failed write brings the old one back.
  const entriesOf = (userId: string) => ownValue(file.current.mailboxHintLedger, userId) ?? {}
  const entryOf = (userId: string, accountId: string) => ownValue(entriesOf(userId), accountId)

  // Copies the ledger and the user's entries instead of changing them in place, so the earlier
  // record stays intact. The outcome of the commit is dropped, which means that callers of these
  // methods never learn of a failed write.
  const write = (userId: string, accountId: string, entry: MailboxHintEntry, line: string): void => {
    const entries = { ...entriesOf(userId), [accountId]: entry }
    void file.commit(
      { mailboxHintLedger: { ...file.current.mailboxHintLedger, [userId]: entries } },
      'mailboxHintLedger',
    )
    file.info(`mailboxHint ${line}`)
  }

  return {
    // A clone keeps callers from changing the stored entries without a commit.
    getMailboxHintLedger: (userId: string) => structuredClone(entriesOf(userId)),
    getMailboxHintEntry: (userId: string, accountId: string) => structuredClone(entryOf(userId, accountId)),

    recordMailboxHintVerdict(
      userId: string,
      accountId: string,
      verdict: 'clean' | 'warned',
      evidence?: MailboxHintEvidence,
      shownKind?: MailboxHintKind,
    ): void {
      if (!userId || !accountId) return
      const warnedKind = verdict === 'warned' ? shownKind : undefined
      const stored = entryOf(userId, accountId)
      // Compares verdict, evidence and kind, and the evidence by content, since callers may pass a
      // fresh object each time. Repeating a known verdict therefore causes neither a write nor a
      // log line.
      const isKnown =
        stored?.verdict === verdict &&
        isDeepStrictEqual(stored.evidence, evidence) &&
        stored.warnedKind === warnedKind
      if (isKnown) return
      // Takes out the old evidence and kind before merging, because the new entry omits these keys
      // when it has no value for them. Going from clean with evidence to warned without would
      // otherwise leave the clean evidence beside the warning. The attempt count and the
      // hosted-elsewhere flag carry over.
      const { evidence: _evidence, warnedKind: _kind, ...kept } = stored ?? {}
      const entry = {
        ...kept,
        verdict,
        ...(evidence ? { evidence } : {}),
        ...(warnedKind ? { warnedKind } : {}),
      }
      // The words go into the log line, so they name the basis and type but no ids; the account
      // appears only as a short hash.
      const basisWords = evidence
        ? ` basis:${evidence.basis} account_type:${evidence.accountType ?? 'absent'}`
        : ''
      const kindWords = warnedKind ? ` kind:${warnedKind}` : ''
      write(
        userId,
        accountId,
        entry,
        `verdict recorded account_id:${shortHash(accountId)} verdict:${verdict}${basisWords}${kindWords}`,
      )
    },

    markMailboxHintHostedElsewhereChecked(userId: string, accountId: string): void {
      const stored = entryOf(userId, accountId)
      // The flag needs a verdict beside it: the repair at the next start would drop a flag that
      // stands alone.
      if (!stored?.verdict || stored.hostedElsewhereChecked) return
      const entry = { ...stored, hostedElsewhereChecked: true }
      write(userId, accountId, entry, `hosted_elsewhere checked account_id:${shortHash(accountId)}`)
    },

    /** Returns whether the account has used all its attempts. */
    chargeMailboxHintUnknown(userId: string, accountId: string): boolean {
      if (!userId || !accountId) return false
      const stored = entryOf(userId, accountId)
      // A missing count starts at 0, so the first charge gives 1. With a limit of 3, the charges
      // give 1, 2, 3 and then 3 again, and the result is true from the third on. The verdict, if
      // there is one, stays in the entry.
      const attempts = Math.min((stored?.unknownAttempts ?? 0) + 1, MAILBOX_HINT_UNKNOWN_ATTEMPT_LIMIT)
      const entry = { ...stored, unknownAttempts: attempts }
      write(
        userId,
        accountId,
        entry,
        `unknown charged account_id:${shortHash(accountId)} attempts:${attempts}`,
      )
      return attempts >= MAILBOX_HINT_UNKNOWN_ATTEMPT_LIMIT
    },

    resetMailboxHintUnknownAttempts(userId: string, accountId: string): void {
      const stored = entryOf(userId, accountId)
      // Covers a missing entry, a missing count and a count of 0, none of which needs a write.
      if (!stored?.unknownAttempts) return
      write(
        userId,
        accountId,
        { ...stored, unknownAttempts: 0 },
        `budget reset account_id:${shortHash(accountId)}`,
      )
    },

    /** The user is an argument because another one may have signed in while the account was being removed. */
    clearMailboxHintForAccount(userId: string, accountId: string): void {
      if (!entryOf(userId, accountId)) return
      const ledger = file.current.mailboxHintLedger
      const entries = without(entriesOf(userId), accountId)
      // Removing the last account also removes the user's key, so no empty record stays behind.
      // This is the same form that the repair produces at the next start.
      const isLast = Object.keys(entries).length === 0
      void file.commit(
        { mailboxHintLedger: isLast ? without(ledger, userId) : { ...ledger, [userId]: entries } },
        'mailboxHintLedger',
      )
      file.info('mailboxHint cleared', { accountId: shortHash(accountId) })
    },
  }
}

const imapAwarenessLedger = (file: ConfigFile) => {
  const entriesOf = (userId: string) => ownValue(file.current.imapAwarenessLedger, userId) ?? {}

  const write = (userId: string, profile: string, entry: ImapAwarenessEntry): void => {
    const entries = { ...entriesOf(userId), [profile]: entry }
    void file.commit(
      { imapAwarenessLedger: { ...file.current.imapAwarenessLedger, [userId]: entries } },
      'imapAwarenessLedger',
    )
  }

  return {
    getImapAwarenessEntry: (userId: string, profile: string) =>
      structuredClone(ownValue(entriesOf(userId), profile)),

    /** Counts a toast only once, even if it is reported twice. */
    recordImapAwarenessShown(userId: string, profile: string, nowMs: number): ImapAwarenessEntry | undefined {
      if (!userId || !isImapAwarenessProfile(profile)) return undefined
      const stored = ownValue(entriesOf(userId), profile)
      // The shared rule decides from the stored entry and the given time. When the toast is not
      // due, the caller gets a copy of the entry as it stands, and nothing is written.
      if (!isImapAwarenessToastDue(stored, nowMs)) return structuredClone(stored)
      // A due toast sets the verdict back to pending, even after a dismissal. The count goes on
      // from the stored one: 2 shows become 3.
      const entry = {
        verdict: 'pending',
        shownCount: (stored?.shownCount ?? 0) + 1,
        lastShownAt: nowMs,
      } as const
      write(userId, profile, entry)
      file.info('imapAwareness shown', { profile, shownCount: entry.shownCount })
      // Returns a copy, because the entry itself is now part of the ledger.
      return { ...entry }
    },

    /** Returns false only when the ledger refuses the verdict. "connected" is never replaced. */
    recordImapAwarenessVerdict(userId: string, profile: string, verdict: 'dismissed' | 'connected'): boolean {
      if (!userId || !isImapAwarenessProfile(profile)) return false
      // The type already promises this, but values that arrive unchecked at run time must not
      // reach the ledger.
      if (verdict !== 'dismissed' && verdict !== 'connected') return false
      const stored = ownValue(entriesOf(userId), profile)
      // A repeated verdict, or a dismissal after "connected", counts as accepted although nothing
      // is written. The opposite order does write: "connected" replaces "dismissed".
      if (stored?.verdict === verdict || stored?.verdict === 'connected') return true
      // Keeps what was counted before. An account type dismissed after 2 shows still has 2, and
      // one that was never shown gets 0 and null.
      write(userId, profile, {
        verdict,
        shownCount: stored?.shownCount ?? 0,
        lastShownAt: stored?.lastShownAt ?? null,
      })
      file.info('imapAwareness verdict recorded', { profile, verdict })
      return true
    },
  }
}
