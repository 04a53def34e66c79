// The tables of a user's file. The text runs at every open and creates only what is missing: a new table or
// index needs nothing more. A new column, key or constraint also needs a step in the migrations and a higher
// version.

import { OP_TYPES } from '../core/op-types-sql.ts'

/**
 * `IF NOT EXISTS` compares names only. A table or index that is already in the file keeps its old
 * definition, however much the text below has changed, and no error tells of it. This also holds
 * for an index whose columns or condition change under the same name, and for the lists inside a
 * CHECK: when `OP_TYPES.all` gains an entry, an existing `op_queue` still refuses the new type
 * until a migration rebuilds the table.
 */
export const SCHEMA_VERSION = 53

/** Tables that earlier versions had. */
export const REMOVED_TABLES = ['folder_state', 'sync_queue', 'sync_state', 'kv_store'] as const

/**
 * Weights of the columns in search results. Written only when they differ: the schema text runs at every
 * opening, also on a full disk.
 */
const RANKING = 'bm25(0, 5, 1, 4, 1, 2)'

/** The text index. Its row ids are those of `emails`; only the writers of that table keep the two in step. */
export const EMAIL_FTS_DDL = `
CREATE VIRTUAL TABLE IF NOT EXISTS email_fts USING fts5(
  email_id UNINDEXED, subject, snippet, from_addr, body, recipients,
  tokenize = 'unicode61 remove_diacritics 2'
);
INSERT INTO email_fts (email_fts, rank) SELECT 'rank', '${RANKING}'
WHERE NOT EXISTS (SELECT 1 FROM email_fts_config WHERE k = 'rank' AND v = '${RANKING}');
`

/**
 * Condition: the message contains an invitation. SQLite uses the index only for queries that contain exactly
 * this text.
 */
export const HAS_INVITATION = `instr(extras_json, '"calendarInvitation":{') > 0`

/**
 * Deleting a row of `emails` takes its bodies and folder entries along, and a changed id carries
 * over to them, as long as foreign keys are enforced. `email_fts` has no such link, so its row
 * must be deleted separately, by rowid. That rowid is implicit because the key is text, and a
 * VACUUM may renumber it. `draft_pending` has no reference on purpose of its use: a waiting draft
 * outlives its message when the cache is cleared. `idx_ef_email` finds the rows for a cascade,
 * since the primary key starts with the account.
 */
const MAIL_TABLES = `
CREATE TABLE IF NOT EXISTS emails (
  id TEXT PRIMARY KEY NOT NULL,
  account_id TEXT NOT NULL,
  thread_id TEXT,
  conversation_id TEXT,
  subject TEXT,
  snippet TEXT,
  from_addr TEXT,
  date TEXT,
  unread INTEGER NOT NULL DEFAULT 0,
  is_starred INTEGER NOT NULL DEFAULT 0,
  is_draft INTEGER NOT NULL DEFAULT 0,
  has_attachments INTEGER,
  platform TEXT,
  draft_id TEXT,
  message_id TEXT,
  reply_to_message_id TEXT,
  has_full_body INTEGER NOT NULL DEFAULT 0,
  cached_at TEXT,
  expires_at TEXT,
  provider_category TEXT,
  unified_category TEXT,
  draft_state TEXT CHECK (draft_state IN ('editing', 'sending', 'send_failed', 'discarded')),
  sending_since TEXT,
  extras_json TEXT NOT NULL DEFAULT '{}'
);
CREATE INDEX IF NOT EXISTS idx_emails_thread ON emails (account_id, thread_id);
CREATE INDEX IF NOT EXISTS idx_emails_thread_id ON emails (thread_id);
CREATE INDEX IF NOT EXISTS idx_emails_account_date ON emails (account_id, date);
CREATE INDEX IF NOT EXISTS idx_emails_msgid ON emails (message_id);
CREATE INDEX IF NOT EXISTS idx_emails_expires ON emails (expires_at);
CREATE INDEX IF NOT EXISTS idx_emails_unread ON emails (account_id) WHERE unread = 1;
CREATE INDEX IF NOT EXISTS idx_emails_draft ON emails (account_id) WHERE is_draft = 1;
CREATE INDEX IF NOT EXISTS idx_emails_starred ON emails (account_id) WHERE is_starred = 1;
CREATE INDEX IF NOT EXISTS idx_emails_needs_body ON emails (date) WHERE has_full_body = 0;
CREATE INDEX IF NOT EXISTS idx_emails_sending ON emails (account_id, message_id) WHERE draft_state = 'sending';
CREATE INDEX IF NOT EXISTS idx_emails_invitation ON emails (account_id) WHERE ${HAS_INVITATION};

CREATE TABLE IF NOT EXISTS email_bodies (
  email_id TEXT PRIMARY KEY NOT NULL REFERENCES emails (id) ON DELETE CASCADE ON UPDATE CASCADE,
  html_body TEXT,
  text_body TEXT,
  fetched_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS email_folders (
  email_id TEXT NOT NULL REFERENCES emails (id) ON DELETE CASCADE ON UPDATE CASCADE,
  account_id TEXT NOT NULL,
  folder_id TEXT NOT NULL,
  date_ts INTEGER NOT NULL,
  PRIMARY KEY (account_id, email_id, folder_id)
);
CREATE INDEX IF NOT EXISTS idx_ef_list ON email_folders (account_id, folder_id, date_ts DESC, email_id);
CREATE INDEX IF NOT EXISTS idx_ef_email ON email_folders (email_id);

CREATE TABLE IF NOT EXISTS draft_pending (
  email_id TEXT PRIMARY KEY NOT NULL,
  account_id TEXT NOT NULL,
  payload_json TEXT NOT NULL,
  failed_at TEXT,
  created_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_draft_pending_failed ON draft_pending (account_id) WHERE failed_at IS NOT NULL;

CREATE TABLE IF NOT EXISTS thread_snooze (
  account_id TEXT NOT NULL,
  thread_id TEXT NOT NULL,
  snoozed_until TEXT,
  state TEXT NOT NULL,
  effective_sort_at TEXT,
  acknowledged INTEGER NOT NULL DEFAULT 0,
  snoozed_at TEXT,
  version INTEGER,
  resurfaced_at TEXT,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (account_id, thread_id)
);

CREATE TABLE IF NOT EXISTS contacts (
  email_lower TEXT PRIMARY KEY NOT NULL,
  display_name TEXT,
  frequency INTEGER NOT NULL DEFAULT 1,
  last_seen_ms INTEGER NOT NULL DEFAULT 0,
  first_seen_ms INTEGER NOT NULL DEFAULT 0,
  source_mask INTEGER NOT NULL DEFAULT 0
);
`

/**
 * No mail table refers to `accounts`, so mail can be written before its account, and deleting an
 * account removes no mail through a foreign key. `folder_kinds` needs the account in its key
 * because a folder id such as INBOX can occur in several accounts. Flags without NOT NULL, such as
 * `has_email_scope` or `is_shared`, are NULL until something is written, so readers must expect
 * three values, not two. The `_json` columns accept any text; SQLite does not check that it
 * parses.
 */
const ACCOUNT_TABLES = `
CREATE TABLE IF NOT EXISTS accounts (
  id TEXT PRIMARY KEY NOT NULL,
  email TEXT,
  name TEXT,
  platform TEXT,
  avatar TEXT,
  connected_at TEXT,
  needs_reauth INTEGER NOT NULL DEFAULT 0,
  reauth_reason TEXT,
  is_default INTEGER NOT NULL DEFAULT 0,
  is_connected INTEGER NOT NULL DEFAULT 1,
  failure_count INTEGER NOT NULL DEFAULT 0,
  suspended INTEGER NOT NULL DEFAULT 0,
  unread_count INTEGER NOT NULL DEFAULT 0,
  total_count INTEGER NOT NULL DEFAULT 0,
  last_sync_time TEXT,
  scopes_json TEXT,
  folders_json TEXT,
  send_as_json TEXT,
  has_email_scope INTEGER,
  has_calendar_scope INTEGER,
  has_contacts_scope INTEGER,
  is_shared INTEGER,
  shared_owner_email TEXT,
  display_email TEXT,
  preferred_from_address TEXT,
  sender_name TEXT,
  is_global_default INTEGER,
  groups_json TEXT,
  promo_signature_enabled INTEGER
);

CREATE TABLE IF NOT EXISTS folder_kinds (
  account_id TEXT NOT NULL,
  folder_id TEXT NOT NULL,
  is_trash INTEGER NOT NULL DEFAULT 0,
  is_spam INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (account_id, folder_id)
);
`

/**
 * `synced_oldest_date_ts` is the floor down to which a list is complete, on the same scale as
 * `email_folders.date_ts`. If the newest expired message of a folder has 500, a floor of 300 rises
 * to 501 and `has_more` becomes 1, while a floor of 600 stays. A NULL floor also becomes 501 in
 * `folder_cursors`, but stays NULL in the unread and flagged cursors. `global_sync_state` holds at
 * most one row, because its CHECK admits only the id 1; this keeps its analysis for the planner
 * short.
 */
const SYNC_TABLES = `
CREATE TABLE IF NOT EXISTS folder_cursors (
  account_id TEXT NOT NULL,
  folder_id TEXT NOT NULL,
  has_more INTEGER DEFAULT 0,
  last_fetched_at TEXT,
  initial_sync_done INTEGER NOT NULL DEFAULT 0,
  synced_oldest_date_ts INTEGER,
  PRIMARY KEY (account_id, folder_id)
);
CREATE INDEX IF NOT EXISTS idx_folder_cursors_account ON folder_cursors (account_id);

CREATE TABLE IF NOT EXISTS unread_folder_cursors (
  account_id TEXT NOT NULL,
  folder_id TEXT NOT NULL,
  synced_oldest_date_ts INTEGER,
  has_more INTEGER NOT NULL DEFAULT 1,
  last_fetched_at TEXT,
  PRIMARY KEY (account_id, folder_id)
);

CREATE TABLE IF NOT EXISTS flagged_folder_cursors (
  account_id TEXT NOT NULL,
  folder_id TEXT NOT NULL,
  synced_oldest_date_ts INTEGER,
  has_more INTEGER NOT NULL DEFAULT 1,
  last_fetched_at TEXT,
  PRIMARY KEY (account_id, folder_id)
);

CREATE TABLE IF NOT EXISTS account_sync_state (
  account_id TEXT PRIMARY KEY NOT NULL,
  history_id TEXT,
  target_date TEXT,
  oldest_synced_date TEXT,
  backfill_complete INTEGER DEFAULT 0,
  last_outlook_poll TEXT,
  last_incremental_sync_at TEXT,
  total_incremental_syncs INTEGER DEFAULT 0,
  synced_count INTEGER DEFAULT 0,
  folder_delta_links_json TEXT,
  extras_json TEXT NOT NULL DEFAULT '{}'
);

CREATE TABLE IF NOT EXISTS global_sync_state (
  id INTEGER PRIMARY KEY CHECK (id = 1),
  phase TEXT,
  last_incremental_sync TEXT,
  initial_sync_complete INTEGER NOT NULL DEFAULT 0,
  initial_sync_started_at TEXT,
  initial_sync_completed_at TEXT,
  initial_sync_target_days INTEGER NOT NULL DEFAULT 30,
  stats_total_emails_synced INTEGER NOT NULL DEFAULT 0,
  stats_total_bodies_synced INTEGER NOT NULL DEFAULT 0,
  stats_storage_used INTEGER NOT NULL DEFAULT 0,
  contacts_backfilled_at TEXT
);

CREATE TABLE IF NOT EXISTS long_poll_cursors (
  scope TEXT PRIMARY KEY NOT NULL,
  cursor TEXT NOT NULL,
  updated_at INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS reconcile_segments (
  account_id TEXT NOT NULL,
  folder_id TEXT NOT NULL,
  segment_idx INTEGER NOT NULL,
  last_reconciled_at TEXT,
  PRIMARY KEY (account_id, folder_id, segment_idx)
);
`

/** The order of the keys decides how fast every list is while changes are waiting. */
const QUEUE_TABLES = `
CREATE TABLE IF NOT EXISTS op_queue (
  id TEXT PRIMARY KEY NOT NULL,
  email_id TEXT,
  account_id TEXT NOT NULL,
  op_type TEXT NOT NULL CHECK (op_type IN (${OP_TYPES.all})),
  payload_json TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'queued',
  attempt_count INTEGER NOT NULL DEFAULT 0,
  last_error TEXT,
  last_error_code TEXT,
  created_at INTEGER NOT NULL,
  next_retry_at INTEGER,
  confirmed_at INTEGER,
  source_folder TEXT,
  thread_id TEXT,
  dispatch_group_id TEXT
);
CREATE INDEX IF NOT EXISTS idx_opq_overlay ON op_queue (account_id, email_id, op_type, status);
CREATE INDEX IF NOT EXISTS idx_opq_thread_overlay ON op_queue (account_id, thread_id, source_folder, status);
CREATE INDEX IF NOT EXISTS idx_opq_drain ON op_queue (account_id, status, created_at);

CREATE TABLE IF NOT EXISTS moved_ids (
  old_id TEXT PRIMARY KEY NOT NULL,
  new_id TEXT NOT NULL
);
`

/**
 * The two partial indexes split events by `all_day`: those with 1 are found by their end, those
 * with 0 by their start, with the end at hand in the same index. An event whose `all_day` is NULL
 * is in neither, only in `idx_calendar_events_start`. Times are text and compare character by
 * character, so '2026-01-01' comes before '2026-01-01T09:00', and mixed time zones would not sort
 * by the actual moment. The key includes the platform, since two platforms may use the same id.
 */
const OTHER_TABLES = `
CREATE TABLE IF NOT EXISTS agent_recents (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT,
  update_time_iso TEXT,
  update_time_ts INTEGER NOT NULL DEFAULT 0,
  synced_at INTEGER NOT NULL DEFAULT 0,
  unread INTEGER NOT NULL DEFAULT 0,
  last_ended_at INTEGER NOT NULL DEFAULT 0,
  last_viewed_at INTEGER NOT NULL DEFAULT 0
);

CREATE TABLE IF NOT EXISTS calendar_events (
  platform TEXT NOT NULL,
  id TEXT NOT NULL,
  calendar_id TEXT,
  start_time TEXT,
  end_time TEXT,
  all_day INTEGER,
  title TEXT,
  payload TEXT,
  updated_at INTEGER,
  search_text TEXT,
  PRIMARY KEY (platform, id)
);
CREATE INDEX IF NOT EXISTS idx_calendar_events_start ON calendar_events (start_time);
CREATE INDEX IF NOT EXISTS idx_calendar_events_all_day ON calendar_events (end_time) WHERE all_day = 1;
CREATE INDEX IF NOT EXISTS idx_calendar_events_timed ON calendar_events (start_time, end_time) WHERE all_day = 0;
`

/**
 * The pieces are joined without a separator, so each must end its last statement with a semicolon.
 * The result has to go through `exec`, because a prepared statement covers only the first one.
 * Order matters within a piece: an index follows its table, and the ranking is written after the
 * text index exists. In an older file the CREATE TABLE is passed over but a missing index is still
 * created, so a column it names, as `idx_emails_sending` names `draft_state`, must have been added
 * before, or the statement fails.
 */
export const SCHEMA_SQL = [
  MAIL_TABLES,
  EMAIL_FTS_DDL,
  ACCOUNT_TABLES,
  SYNC_TABLES,
  QUEUE_TABLES,
  OTHER_TABLES,
].join('')
