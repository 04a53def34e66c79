// Stores the people with whom the user has exchanged mail. They are learned from the cached messages and
// kept longer than those.

import { segmentFtsText } from '#shared/mail/index-words.ts'
import { cutText } from '#shared/text/cut.ts'
import { simplifyLetters, stripAccents } from '#shared/text/plain-letters.ts'
import { inTransaction } from '../../transaction.ts'
import { escapeLikePattern, senderIs } from '../core/address-matching.ts'
import { IS_OUTSIDE_BINS } from '../core/folder-kinds.ts'
import { queriesOn } from '../core/queries.ts'
import { clamp, parseDateMs } from '../core/record-fields.ts'
import type { StoreContext } from '../core/store-context.ts'
import { _ftsMatchSource } from '../search/full-text-index.ts'
import { addContactsFromEmail, type ContactMention } from './contact-extraction.ts'

const CONTACTS_EVICT_HIGH = 6_000
const CONTACTS_EVICT_LOW = 5_000
const CONTACT_PHOTO_PROBE = 20
const DISPLAY_NAME_LENGTH = 256
const DEFAULT_LIMIT = 8

export type ContactHit = Readonly<{
  /** In lower case. */
  email: string
  displayName: string
  photoUrl: string | null
  frequency: number
  /** ISO text. Null when no message had a date. */
  lastSeen: string | null
}>

type ContactRow = Readonly<{
  email_lower: string
  display_name: string | null
  frequency: number
  last_seen_ms: number
}>

const CONTACT_UPSERT_SQL = `
  INSERT INTO contacts (email_lower, display_name, frequency, last_seen_ms, first_seen_ms, source_mask)
  VALUES (:email, :name, :times, :latest, :first, :source)
  ON CONFLICT (email_lower) DO UPDATE SET
    frequency = frequency + excluded.frequency,
    last_seen_ms = max(last_seen_ms, excluded.last_seen_ms),
    source_mask = source_mask | excluded.source_mask,
    display_name = CASE WHEN display_name = email_lower THEN excluded.display_name ELSE display_name END`

const RANKED = 'ORDER BY frequency DESC, last_seen_ms DESC LIMIT :limit'

const TOP_CONTACTS_SQL = `SELECT * FROM contacts ${RANKED}`

const SEARCH_CONTACTS_SQL = `
  SELECT * FROM contacts
  WHERE lower_case(display_name) LIKE :pattern ESCAPE '!'
    OR plain_letters(display_name) LIKE :plain ESCAPE '!'
    OR email_lower LIKE :pattern ESCAPE '!' ${RANKED}`

export const contacts = (store: StoreContext) => ({
  /** Finds contacts, the best match first. Photos take a look-up for each contact. */
  searchContacts(
    text: string,
    limit = DEFAULT_LIMIT,
    options: Readonly<{ withPhotos?: boolean }> = {},
  ): readonly ContactHit[] {
    const typed = text.trim().toLowerCase()
    if (!typed) return []
    const most = clamp(limit, 0, CONTACTS_EVICT_HIGH)
    const containing = findContaining(store, typed, most)
    const found = [...containing, ...findByWords(store, typed)].map(row => [row.email_lower, row] as const)
    const rows = [...new Map(found).values()].slice(0, most)
    return rows.map(row =>
      hitOf(row, options.withPhotos ? _senderPhotoForContact(store, row.email_lower) : null),
    )
  },

  /** Returns contacts to offer before anything is typed. */
  topContacts(limit = DEFAULT_LIMIT): readonly ContactHit[] {
    const rows = store.all<ContactRow>(TOP_CONTACTS_SQL, { limit: clamp(limit, 0, CONTACTS_EVICT_HIGH) })
    return rows.map(row => hitOf(row, null))
  },
})

const findContaining = (store: StoreContext, typed: string, limit: number): readonly ContactRow[] =>
  store.all<ContactRow>(SEARCH_CONTACTS_SQL, {
    pattern: `%${escapeLikePattern(typed)}%`,
    plain: `%${escapeLikePattern(simplifyLetters(typed))}%`,
    limit,
  })

const LETTER = '[\\p{L}\\p{M}\\p{N}]'

/**
 * Finds contacts by several words in any order: "ada lov" finds "Lovelace, Ada" and
 * ada.lovelace@example.com, and "lovelace, ada" finds "Ada Lovelace".
 */
const findByWords = (store: StoreContext, typed: string): readonly ContactRow[] => {
  const words = typed.split(/[\s,]+/).filter(Boolean)
  const [first = '', ...others] = words
  if (others.length === 0) return []
  // Only the last word may be incomplete: "ann lee" is not Annabel Leeds, to whom the assistant would
  // address the mail.
  const patterns = words.map((word, index) => {
    const end = index < others.length ? `(?!${LETTER})` : ''
    const spellings = `(?:${RegExp.escape(word)}|${RegExp.escape(simplifyLetters(word))})`
    return new RegExp(`(?<!${LETTER})${spellings}${end}`, 'u')
  })
  return findContaining(store, first, CONTACTS_EVICT_HIGH).filter(({ display_name, email_lower }) => {
    const name = display_name ?? ''
    const names = `${name.toLowerCase()} ${stripAccents(name)} ${email_lower}`.replace(/@\S*/g, '')
    return patterns.every(pattern => pattern.test(names))
  })
}

const hitOf = (row: ContactRow, photoUrl: string | null): ContactHit => ({
  email: row.email_lower,
  displayName: row.display_name || row.email_lower,
  photoUrl,
  frequency: row.frequency,
  lastSeen: row.last_seen_ms ? new Date(row.last_seen_ms).toISOString() : null,
})

/**
 * Must run inside the transaction that stores the messages. The first proper name stays. Writes each person
 * once, since a page names the user in every message.
 */
export const _upsertContactsInTx = (store: StoreContext, mentions: readonly ContactMention[]): void => {
  for (const [address, ofPerson] of Map.groupBy(mentions, ({ email }) => email.toLowerCase())) {
    const named = ofPerson.find(({ displayName }) => displayName.toLowerCase() !== address)
    store.run(CONTACT_UPSERT_SQL, {
      email: address,
      name: named ? cutText(named.displayName, DISPLAY_NAME_LENGTH) : address,
      times: ofPerson.length,
      first: ofPerson[0]?.dateMs ?? 0,
      latest: ofPerson.reduce((latest, { dateMs }) => Math.max(latest, dateMs), -Infinity),
      source: ofPerson.reduce((sources, { sourceMask }) => sources | sourceMask, 0),
    })
  }
}

/**
 * Adds the people of a stored message to the contacts, unless it is a draft. Must run inside the transaction
 * that moves it.
 */
export const _addContactsOfEmail = (store: StoreContext, emailId: string): void => {
  const row = store.get<{ from_addr: string | null; date: string | null; extras_json: string }>(
    'SELECT from_addr, date, extras_json FROM emails WHERE id = ? AND is_draft = 0',
    emailId,
  )
  if (!row) return
  const mentions: ContactMention[] = []
  addContactsFromEmail(mentions, row.from_addr, row.extras_json, parseDateMs(row.date))
  _upsertContactsInTx(store, mentions)
}

/**
 * Deletes the least important contacts when there are too many, since every search reads all of them. Must
 * run after the transaction.
 */
export const _evictContactsIfOverCap = (store: StoreContext): void => {
  const count = store.count('SELECT count(*) AS count FROM contacts')
  if (count <= CONTACTS_EVICT_HIGH) return
  const changes = store.run(
    `DELETE FROM contacts WHERE email_lower IN (
      SELECT email_lower FROM contacts ORDER BY frequency, last_seen_ms LIMIT ?)`,
    count - CONTACTS_EVICT_LOW,
  )
  store.log.info('[OfflineCache] contacts evicted', { count: changes, kept: CONTACTS_EVICT_LOW })
}

/** Adds the people of mail that was there before contacts were stored. Runs once for each file. */
export const backfillContactsIfNeeded = (store: StoreContext): void => {
  const state = store.connection
    .prepare('SELECT contacts_backfilled_at FROM global_sync_state WHERE id = 1')
    .get()
  if (state?.contacts_backfilled_at) return
  const start = performance.now()
  const mentions: ContactMention[] = []
  let emails = 0
  const rows = queriesOn(store.connection).iterate<{
    from_addr: string | null
    date: string | null
    extras_json: string
  }>(`
    SELECT from_addr, date, extras_json FROM emails
    WHERE (from_addr IS NOT NULL OR extras_json <> '{}') AND is_draft = 0 AND ${IS_OUTSIDE_BINS}`)

  for (const { from_addr, date, extras_json } of rows) {
    addContactsFromEmail(mentions, from_addr, extras_json, parseDateMs(date))
    emails++
  }
  inTransaction(store.connection, () => {
    _upsertContactsInTx(store, mentions)
    store.connection
      .prepare(`
        INSERT INTO global_sync_state (id, phase, contacts_backfilled_at) VALUES (1, 'idle', ?)
        ON CONFLICT (id) DO UPDATE SET contacts_backfilled_at = excluded.contacts_backfilled_at`)
      .run(new Date(store.now()).toISOString())
  })
  _evictContactsIfOverCap(store)
  const duration = Math.round(performance.now() - start)
  store.log.info('[OfflineCache] contacts backfill done', { emails, upserts: mentions.length, ms: duration })
}

/** Selects the address of the sender's photo, or null if it is no text. */
export const SENDER_PHOTO_URL_SQL = `CASE WHEN json_valid(e.extras_json) THEN
  CASE json_type(e.extras_json, '$.senderPhotoUrl') WHEN 'text' THEN json_extract(e.extras_json, '$.senderPhotoUrl') END
  END`

/**
 * Selects the latest photo of an address. The text index narrows the messages down, because senders have no
 * index of their own.
 */
const contactPhotoSql = (matches: string): string => `
  SELECT photo FROM (
    SELECT e.date, ${SENDER_PHOTO_URL_SQL} AS photo
    FROM ${matches} hit CROSS JOIN emails e ON e.rowid = hit.rowid
    WHERE ${senderIs(':address')}
    ORDER BY e.date DESC LIMIT ${CONTACT_PHOTO_PROBE})
  WHERE photo IS NOT NULL ORDER BY date DESC LIMIT 1`

/** Returns the photo that came with the latest mail from this address, or null. Never throws. */
export const _senderPhotoForContact = (store: StoreContext, emailLower: string): string | null => {
  const address = emailLower.trim()
  if (!address || address.includes('"')) return null
  const match = `from_addr : "${segmentFtsText(address)}"`
  try {
    return asPhotoUrl(
      store.get<{ photo: unknown }>(contactPhotoSql(_ftsMatchSource(store)), { match, address })?.photo,
    )
  } catch {
    // A contact without a photo shows its initials.
    return null
  }
}

export const asPhotoUrl = (value: unknown): string | null =>
  typeof value === 'string' && value.trim() ? value : null

/** Selects the user's own addresses. */
export const LIST_USER_EMAILS_SQL = `
  SELECT email, display_email, send_as_json, platform FROM accounts WHERE suspended IS NULL OR suspended = 0`
