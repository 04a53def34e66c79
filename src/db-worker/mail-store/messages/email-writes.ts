// Writes whole messages: pages and changes of the synchronisation, and mail that this device has sent
// itself.

import { isRecord, listOf } from '#shared/outside-values.ts'
import { folderForLog, shortHash } from '#shared/telemetry/values.ts'
import {
  type EmailBodyRow,
  type EmailTableRow,
  type IncomingEmail,
  normaliseEmail,
  rowToEmail,
} from '../core/email-record.ts'
import { _isOutsideBins } from '../core/folder-kinds.ts'
import {
  calculateExpiryIso,
  columnText,
  isEmailItem,
  parseDateMs,
  resolveFoldersForWrite,
} from '../core/record-fields.ts'
import type { StoreContext } from '../core/store-context.ts'
import { inCountedTransaction, writeAndUpdateCounts } from '../folders/folder-counters.ts'
import { _isLastFolder } from '../folders/folder-membership.ts'
import { addContactsFromRecord, type ContactMention } from '../records/contact-extraction.ts'
import { _evictContactsIfOverCap, _upsertContactsInTx } from '../records/contacts.ts'
import { type DraftGuard, isSkippedDraft } from './draft-states.ts'
import {
  _adoptImapSentCopy,
  _commitOrphanPulls,
  _pullEarlierAnswers,
  _pullOrphanRepliesOntoImapSend,
  _relinkImapReplyThread,
} from './imap-sent-copies.ts'
import { isFormerId, removeEmailRow } from './key-renames.ts'
import { _hasPendingDraft, _hasQueuedDraftUpsert } from './pending-drafts.ts'
import { _canSkipEmailWrite, _putEmail, storedEmailRow, type WriteOptions } from './row-write.ts'

type ExtrasMode = Pick<WriteOptions, 'extrasMode'>

export type SetEmailOptions = ExtrasMode &
  DraftGuard &
  Readonly<{
    /** Set when writing exactly the text that still waits to be saved. */
    bypassPendingGuard?: boolean
  }>

type WithFolders = Readonly<{ email: IncomingEmail; folders: readonly string[] }>

export const emailWrites = (store: StoreContext) => {
  /**
   * Stores a message. Without `folders` the record's own folder counts; null leaves the message where it is.
   */
  const setEmail = (
    email: IncomingEmail,
    folders?: readonly string[] | null,
    options: SetEmailOptions = {},
  ): void => {
    const id = columnText(email?.id)
    if (!id || (!options.bypassPendingGuard && isFormerId(store, id))) return
    if (
      isSkippedDraft(store, id, options) ||
      (!options.bypassPendingGuard && hasUnsavedText(store, id, email))
    ) {
      store.log.info('[OfflineCache] setEmail skip dirty_draft', { emailId: id })
      return
    }
    const places = resolveFoldersForWrite(email, folders)
    const stored = storedEmailRow(store, id)
    store.log.info(`[OfflineCache] setEmail ${descriptionOf(store, id, email, places, stored)}`)
    const { adoptedId } = inWriteTransaction(store, followUps => {
      const joined = joinConversation(store, email, places, followUps)
      writeEmail(store, id, joined, places, stored, options, followUps)
      return joined
    })
    if (adoptedId) {
      store.log.info('[OfflineCache] adopted IMAP sent copy', { oldId: adoptedId, newId: id })
    }
  }

  /**
   * Returns the number of deleted messages: 0 for a draft that has just taken over the id of its server.
   */
  const deleteEmail = (emailId: string, guard?: DraftGuard): number => {
    if (!emailId || isSkippedDraft(store, emailId, guard)) return 0
    return writeAndUpdateCounts(store, [emailId], () => _deleteEmailInCurrentTransaction(store, emailId))
  }

  return {
    setEmail,
    deleteEmail,

    /** Null for a message that another write has filed elsewhere since its last folder was seen to let go of it. */
    deleteEmailWithFolder(emailId: string, accountId: string, folderId: string): number | null {
      const isFiled = store.get('SELECT 1 FROM email_folders WHERE email_id = ?', emailId || null)
      return isFiled && !_isLastFolder(store, emailId, accountId, folderId) ? null : deleteEmail(emailId)
    },

    /** Stores all messages or none. Returns the ids that are new to this device. */
    setEmails(
      items: readonly (IncomingEmail | WithFolders)[],
      options: ExtrasMode & DraftGuard = {},
    ): readonly string[] {
      if (listOf(items).length === 0) return []
      const start = performance.now()
      const counts = { attempted: 0, written: 0, adopted: 0, dirty: 0, unchanged: 0 }
      const accounts = new Set<string>()
      const newIds: string[] = []
      inWriteTransaction(store, followUps => {
        for (const item of items) {
          const { email, folders } = isEmailItem(item) ? item : { email: item as IncomingEmail }
          const id = isRecord(email) ? columnText(email.id) : null
          if (!id || isFormerId(store, id)) continue
          counts.attempted++
          if (email.accountId) accounts.add(String(email.accountId))
          if (
            isSkippedDraft(store, id, options) ||
            hasUnsavedText(store, id, email) ||
            isOlderThanSave(store, id, email)
          ) {
            counts.dirty++
            store.log.debug('[OfflineCache] setEmails skip dirty_draft', { emailId: id })
            continue
          }
          const stored = storedEmailRow(store, id)
          const places = resolveFoldersForWrite(email, folders)
          const joined = joinConversation(store, email, places, followUps)
          if (joined.adoptedId) counts.adopted++
          else if (stored && _canSkipEmailWrite(store, joined.email, places, options, stored)) {
            counts.unchanged++
            refreshExpiry(store, id, email)
            continue
          }
          store.log.debug(`[OfflineCache] setEmails ${descriptionOf(store, id, email, places, stored)}`)
          if (writeEmail(store, id, joined, places, stored, options, followUps)) newIds.push(id)
          counts.written++
        }
      })
      const named = [...accounts].slice(0, 4).map(shortHash).join(',') || '-'
      store.log.info(
        `[OfflineCache] setEmails batch attempted:${counts.attempted} written:${counts.written} new:${newIds.length} adopted_imap_sent:${counts.adopted} skipped_dirty:${counts.dirty} skipped_unchanged:${counts.unchanged} accounts:[${named}${accounts.size > 4 ? ',...' : ''}]`,
        { durationMs: Math.round(performance.now() - start) },
      )
      return newIds
    },

    /** Updates the stored message. Waiting changes stay in the queue, since the server may refuse them. */
    updateEmail(emailId: string, updates: IncomingEmail): void {
      const row = emailId && updates ? storedEmailRow(store, emailId) : undefined
      if (!row || isOlderThanSave(store, emailId, updates)) return
      const isLeaving = row.draft_state !== null || row.is_draft === 0
      if (isLeaving && normaliseEmail(updates).isDraft) return
      const body = store.get<EmailBodyRow>(
        'SELECT html_body, text_body FROM email_bodies WHERE email_id = ?',
        emailId,
      )
      setEmail({ ...rowToEmail(row, body), ...updates }, null)
    },
  }
}

/**
 * Whether the user's unsaved text protects the message from the server's older draft. A Sent copy after an
 * uncertain send replaces the text, which is then deleted: call this only when nothing else protects the
 * message.
 */
const hasUnsavedText = (store: StoreContext, id: string, email: IncomingEmail): boolean => {
  const stored = _hasPendingDraft(store, id) && storedEmailRow(store, id)
  // The draft's account was removed and has come back. It must be stored again, or nobody could open the
  // unsaved text.
  if (!stored) return false
  if (normaliseEmail(email).isDraft || stored.draft_state !== 'send_failed') return true
  store.run('DELETE FROM draft_pending WHERE email_id = ?', id)
  return false
}

/**
 * Whether a page was read before the server had the user's last save. Its draft could bring back recipients
 * that the user has removed.
 */
const isOlderThanSave = (store: StoreContext, id: string, email: IncomingEmail): boolean => {
  // Tests the plain field first: most messages are no drafts, and need not be normalised to tell.
  if (!(email.isDraft ?? email.is_draft)) return false
  const { isDraft, cachedAt } = normaliseEmail(email)
  if (isDraft !== true) return false
  if (_hasQueuedDraftUpsert(store, id)) return true
  const savedMs = Date.parse(storedEmailRow(store, id)?.cached_at ?? '')
  // A save in the future does not count: the system's clock was set back after it.
  return Date.parse(String(cachedAt)) < savedMs && savedMs <= store.now()
}

/** Work that the writes of one transaction leave for its end. */
type FollowUps = Readonly<{ contacts: ContactMention[]; examinedSends: Set<string> }>

const inWriteTransaction = <Result>(store: StoreContext, work: (followUps: FollowUps) => Result): Result => {
  const followUps: FollowUps = { contacts: [], examinedSends: new Set() }
  const result = inCountedTransaction(store, () => {
    const written = work(followUps)
    _upsertContactsInTx(store, followUps.contacts)
    return written
  })
  _commitOrphanPulls(store, followUps.examinedSends)
  if (followUps.contacts.length > 0) _evictContactsIfOverCap(store)
  store.emailsWritten()
  return result
}

type Joined = ReturnType<typeof _adoptImapSentCopy>

/**
 * Puts a message into its conversation. Runs also for an unchanged message, since replies to it may have
 * arrived meanwhile.
 */
const joinConversation = (
  store: StoreContext,
  received: IncomingEmail,
  places: readonly string[] | null,
  { examinedSends }: FollowUps,
): Joined => {
  const { email, adoptedId } = _adoptImapSentCopy(store, received, places)
  const relinked = _relinkImapReplyThread(store, email)
  _pullEarlierAnswers(store, relinked)
  _pullOrphanRepliesOntoImapSend(store, relinked, examinedSends)
  return { email: relinked, adoptedId }
}

/** Returns whether the message is new to this device. */
const writeEmail = (
  store: StoreContext,
  id: string,
  { email, adoptedId }: Joined,
  places: readonly string[] | null,
  stored: EmailTableRow | undefined,
  { extrasMode }: ExtrasMode,
  { contacts }: FollowUps,
): boolean => {
  const existingRow = (adoptedId ? storedEmailRow(store, id) : stored) ?? null
  const record = _putEmail(store, email, places, { ...(extrasMode && { extrasMode }), existingRow })
  if (!record) return false
  // Adds the people of a message once it is no draft, which can contain half an address, or a mistyped one.
  // Outlook's Sent copy keeps the id of its draft.
  const hasNewPeople = !record.isDraft && (!existingRow || stored?.is_draft === 1)
  // Leaves out spam: somebody who types a name would be offered the stranger who has used it.
  if (hasNewPeople && _isOutsideBins(store, id))
    addContactsFromRecord(contacts, record, parseDateMs(record.date))
  return !existingRow
}

const refreshExpiry = (store: StoreContext, id: string, email: IncomingEmail): void => {
  const now = store.now()
  store.run(
    'UPDATE emails SET cached_at = ?, expires_at = ? WHERE id = ?',
    columnText(email.cachedAt) || new Date(now).toISOString(),
    columnText(email.expiresAt) || calculateExpiryIso(normaliseEmail(email), now),
    id,
  )
}

/** Deletes the message with everything that belongs to it, except for its waiting changes. */
export const _deleteEmailInCurrentTransaction = (store: StoreContext, emailId: string): number => {
  const isRemoved = removeEmailRow(store, emailId)
  store.run('DELETE FROM draft_pending WHERE email_id = ?', emailId)
  return isRemoved ? 1 : 0
}

const descriptionOf = (
  store: StoreContext,
  id: string,
  { accountId, unread, unreadUntrusted, isStarred }: IncomingEmail,
  places: readonly string[] | null,
  stored: EmailTableRow | undefined,
): string => {
  const account = columnText(accountId)
  const flag = (value: unknown) => (value ? 1 : 0)
  return `email_id:${id} account_id:${shortHash(account) ?? '-'} folders:[${_formatFoldersForLog(store, account, places)}] unread:${flag(unread)}${unreadUntrusted ? '?' : ''} is_starred:${flag(isStarred)} new:${flag(!stored)}`
}

/** Names each folder, with its well-known name if there is one. */
const _formatFoldersForLog = (
  store: StoreContext,
  accountId: string | null,
  folders: readonly string[] | null,
): string => {
  if (!folders?.length) return '-'
  return folders
    .map(folder => {
      const name = accountId ? store.folderName(accountId, folder) : undefined
      return name ? `${folderForLog(folder)}|${name}` : folderForLog(folder)
    })
    .join(',')
}
