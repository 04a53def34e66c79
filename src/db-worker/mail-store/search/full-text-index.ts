// The full-text index: one entry for each cached message, with the row id of the message.

import type { DatabaseSync } from 'node:sqlite'
import { segmentFtsText } from '#shared/mail/index-words.ts'
import { serializeError } from '../../serialize-error.ts'
import { inTransaction } from '../../transaction.ts'
import type { EmailTableRow, IncomingEmail } from '../core/email-record.ts'
import { columnText } from '../core/record-fields.ts'
import type { StoreContext } from '../core/store-context.ts'
import { hasTable } from '../core/tables.ts'
import { escapeFtsQuery, extractFtsBody, ftsRecipients } from './search-text.ts'

type IndexedRow = Readonly<{ rowid: number; extras_json: string }>

const indexedRow = (store: StoreContext, emailId: string): IndexedRow | undefined =>
  store.get<IndexedRow>('SELECT rowid, extras_json FROM emails WHERE id = ?', emailId)

const storedBody = (store: StoreContext, emailId: string): string => {
  const body = store.get<Readonly<{ html_body: string | null; text_body: string | null }>>(
    'SELECT html_body, text_body FROM email_bodies WHERE email_id = ?',
    emailId,
  )
  return extractFtsBody(body?.html_body, body?.text_body)
}

/** Writes an entry. The message itself must be stored already. */
export const _ftsReplaceRow = (
  store: StoreContext,
  emailId: string,
  subject: string | null,
  snippet: string | null,
  fromAddr: string | null,
  body: string,
): void => {
  const row = indexedRow(store, emailId)
  if (!row) {
    store.log.warn('[OfflineCache] _ftsReplaceRow no emails row', { id: emailId })
    return
  }
  const texts = [subject, snippet, fromAddr, body, ftsRecipients(row.extras_json)]
  store.run(
    `INSERT OR REPLACE INTO email_fts (rowid, email_id, subject, snippet, from_addr, body, recipients)
    VALUES (?, ?, ?, ?, ?, ?, ?)`,
    row.rowid,
    emailId,
    ...texts.map(text => segmentFtsText(text ?? '')),
  )
}

/** Rewrites the entry from everything that is stored. */
export const reindexEmail = (
  store: StoreContext,
  { id, subject, snippet, from_addr }: Pick<EmailTableRow, 'id' | 'subject' | 'snippet' | 'from_addr'>,
): void => _ftsReplaceRow(store, id, subject, snippet, from_addr, storedBody(store, id))

type WrittenBody = Readonly<{ html: string | null; text: string | null }>

/**
 * Updates the entry after a message's row was written. `body` is null when the write had none, and the
 * indexed one stays. `existingRow` is undefined for a new message, and when the caller has not read it.
 */
export const _refreshEmailFts = (
  store: StoreContext,
  email: IncomingEmail & Readonly<{ id: string; from: string | null }>,
  existingRow: EmailTableRow | undefined,
  body: WrittenBody | null,
): void => {
  const { id, from } = email
  const subject = columnText(email.subject) ?? ''
  const snippet = columnText(email.snippet) ?? existingRow?.snippet ?? ''
  const replace = () =>
    _ftsReplaceRow(
      store,
      id,
      subject,
      snippet,
      from,
      body ? extractFtsBody(body.html, body.text) : storedBody(store, id),
    )
  if (body || !existingRow) {
    replace()
    return
  }

  const row = indexedRow(store, id)
  if (!row) return
  const recipients = ftsRecipients(row.extras_json)
  const isUnchanged =
    subject === (existingRow.subject ?? '') &&
    snippet === (existingRow.snippet ?? '') &&
    (from ?? '') === (existingRow.from_addr ?? '') &&
    recipients === ftsRecipients(existingRow.extras_json)
  if (isUnchanged) return
  const changes = store.run(
    'UPDATE email_fts SET subject = ?, snippet = ?, from_addr = ?, recipients = ? WHERE rowid = ?',
    ...[subject, snippet, from ?? '', recipients].map(segmentFtsText),
    row.rowid,
  )
  if (changes === 0) replace()
}

/** Condition for a search in a list. Binds `search`, which `listSearchMatch` returns. */
export const LIST_SEARCH_COND = 'e.rowid IN (SELECT rowid FROM email_fts WHERE email_fts MATCH :search)'

/** Returns null when there is nothing to search for. */
export const listSearchMatch = (term: unknown): string | null =>
  typeof term === 'string' && term.trim() ? escapeFtsQuery(term.trim()) : null

/** Raise this number when `search-text.ts` or `index-words.ts` produces other texts for the same message. */
const TEXTS_VERSION = 7

/**
 * Starts a rebuild of entries whose texts were made by earlier rules. Does so once for each file and
 * version.
 */
export const renewOldEntries = (store: StoreContext): void => {
  const isNoted = hasTable(store.connection, 'email_fts_texts')
  if (isNoted && store.get(`SELECT 1 FROM email_fts_texts WHERE version = ${TEXTS_VERSION}`)) return
  inTransaction(store.connection, () => {
    store.connection.exec(`
      CREATE TABLE IF NOT EXISTS email_fts_texts (version INTEGER NOT NULL);
      DELETE FROM email_fts_texts;
      INSERT INTO email_fts_texts VALUES (${TEXTS_VERSION});`)
    if (store.get('SELECT 1 FROM emails')) beginRebuild(store.connection)
  })
}

/** Starts a rebuild from the first message, even when an earlier one is unfinished. */
export const beginRebuild = (connection: DatabaseSync): void =>
  connection.exec(`
    CREATE TABLE IF NOT EXISTS email_fts_rebuild (last_rowid INTEGER NOT NULL);
    DELETE FROM email_fts_rebuild;
    INSERT INTO email_fts_rebuild VALUES (0);`)

type Rebuild = { isRunning?: boolean; hasOldIndex?: boolean }

const createRebuild = (): Rebuild => ({})

/**
 * Reads whether a rebuild is running, and whether there is an index of an early version. That lacks the
 * recipients, and serves searches until the new one is filled.
 */
const rebuildOf = (store: StoreContext): Rebuild => {
  const rebuild = store.memory(createRebuild)
  rebuild.isRunning ??= hasTable(store.connection, 'email_fts_rebuild')
  rebuild.hasOldIndex ??= hasTable(store.connection, 'email_fts_legacy')
  return rebuild
}

const NEW_MATCHES = 'SELECT rowid, email_id, rank FROM email_fts WHERE email_fts MATCH :match'

const OLD_MATCHES = `
  SELECT email_fts_legacy.rowid, e.id, email_fts_legacy.rank
  FROM email_fts_legacy CROSS JOIN emails e ON e.rowid = email_fts_legacy.rowid
  WHERE email_fts_legacy MATCH :match
    AND NOT EXISTS (SELECT 1 FROM email_fts renewed WHERE renewed.rowid = email_fts_legacy.rowid)`

/**
 * Returns a source of rows with `rowid`, `email_id` and `rank`, of which the best match has the lowest.
 * Binds `match`.
 */
export const _ftsMatchSource = (store: StoreContext): string =>
  rebuildOf(store).hasOldIndex ? `(${NEW_MATCHES} UNION ALL ${OLD_MATCHES})` : `(${NEW_MATCHES})`

const REBUILD_BATCH_ROWS = 100
const REBUILD_BATCH_MS = 10
const REBUILD_DELAY_MS = 10
const REBUILD_RETRY_DELAY_MS = 1_000

type RowToIndex = Parameters<typeof reindexEmail>[1] & IndexedRow

const INDEXED_TEXTS = 'SELECT subject, snippet, from_addr, body, recipients FROM email_fts WHERE rowid = ?'

const isUpToDate = (store: StoreContext, row: RowToIndex): boolean => {
  const { rowid, id, subject, snippet, from_addr, extras_json } = row
  const texts = [subject, snippet, from_addr, storedBody(store, id), ftsRecipients(extras_json)]
  const indexed = Object.values(store.get<Readonly<Record<string, string>>>(INDEXED_TEXTS, rowid) ?? {})
  return indexed.length > 0 && texts.every((text, index) => segmentFtsText(text ?? '') === indexed[index])
}

/**
 * Rebuilds some entries. Returns whether there may be more. Stops early, since calls of the user wait behind
 * it.
 */
const rebuildBatch = (store: StoreContext): boolean => {
  const deadline = performance.now() + REBUILD_BATCH_MS
  const last = store.get<{ last_rowid: number }>('SELECT last_rowid FROM email_fts_rebuild')?.last_rowid ?? 0
  const rows = store.all<RowToIndex>(
    `SELECT rowid, id, subject, snippet, from_addr, extras_json FROM emails
    WHERE rowid > ? ORDER BY rowid LIMIT ${REBUILD_BATCH_ROWS}`,
    last,
  )
  if (rows.length === 0) {
    store.connection.exec('DROP TABLE IF EXISTS email_fts_legacy; DROP TABLE email_fts_rebuild')
    return false
  }
  for (const row of rows) {
    // Compares first: reading is quick compared with writing, and most entries are up to date.
    if (!isUpToDate(store, row)) reindexEmail(store, row)
    store.run('UPDATE email_fts_rebuild SET last_rowid = ?', row.rowid)
    if (performance.now() >= deadline) break
  }
  return true
}

/** Continues a rebuild where the last session has stopped. Does nothing when the index is complete. */
export const _scheduleFtsRebuild = (store: StoreContext, delayMs = REBUILD_DELAY_MS): void => {
  if (!rebuildOf(store).isRunning) return
  store.later(delayMs, () => {
    try {
      const hasMore = inTransaction(store.connection, () => rebuildBatch(store))
      if (hasMore) return _scheduleFtsRebuild(store)
      Object.assign(rebuildOf(store), { isRunning: false, hasOldIndex: false })
      store.log.info('[OfflineCache] recipient FTS rebuild complete')
    } catch (error) {
      store.log.warn('[OfflineCache] recipient FTS rebuild retry', { reason: serializeError(error).message })
      _scheduleFtsRebuild(store, REBUILD_RETRY_DELAY_MS)
    }
  })
}
