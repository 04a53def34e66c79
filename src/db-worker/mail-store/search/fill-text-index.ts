/*
 * Copies the stored messages into `email_fts`, batch by batch in the order of their row ids. Each
 * entry takes the row id of its message, and the last one written tells where the next batch
 * starts.
 */
import type { DatabaseSync } from 'node:sqlite'
import { segmentFtsText } from '#shared/mail/index-words.ts'
import { textOf } from '#shared/outside-values.ts'
import { queriesOn } from '../core/queries.ts'
import { extractFtsBody, ftsRecipients } from './search-text.ts'

const BATCH_ROWS = 500

type IndexedRow = Readonly<{
  rowid: number
  id: string
  subject: unknown
  snippet: unknown
  from_addr: unknown
  extras_json: unknown
  html_body: unknown
  text_body: unknown
}>

/** Fills an empty index with an entry for every message. Returns how many. */
export const fillTextIndex = (connection: DatabaseSync, onBatch?: (rows: number) => void): number => {
  // The left join keeps a message that has no stored body; its body columns are then null.
  const batchSql = `
    SELECT emails.rowid, id, subject, snippet, from_addr, extras_json, html_body, text_body
    FROM emails LEFT JOIN email_bodies ON email_id = id
    WHERE emails.rowid > ? ORDER BY emails.rowid LIMIT ${BATCH_ROWS}`
  const insert = connection.prepare(`
    INSERT INTO email_fts (rowid, email_id, subject, snippet, from_addr, body, recipients)
    VALUES (?, ?, ?, ?, ?, ?, ?)`)
  let filled = 0
  // SQLite row ids can be zero or negative, so starting at 0 could skip messages.
  let last = Number.MIN_SAFE_INTEGER
  for (;;) {
    const rows = queriesOn(connection).all<IndexedRow>(batchSql, last)
    for (const row of rows) {
      const texts = [
        textOf(row.subject),
        textOf(row.snippet),
        textOf(row.from_addr),
        extractFtsBody(textOf(row.html_body), textOf(row.text_body)),
        ftsRecipients(textOf(row.extras_json)),
      ]
      insert.run(row.rowid, row.id, ...texts.map(segmentFtsText))
      last = row.rowid
    }
    // With 1,200 messages `onBatch` receives the running totals 500, 1,000 and 1,200; the empty
    // fourth batch ends the loop.
    if (rows.length === 0) return filled
    filled += rows.length
    onBatch?.(filled)
  }
}
