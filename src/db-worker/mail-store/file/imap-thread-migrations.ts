// Gives the IMAP conversations of earlier versions their present ids. Both steps rewrite only ids of the old
// forms, so a second run finds nothing to do.

import type { DatabaseSync } from 'node:sqlite'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import {
  IMAP_RFC_THREAD_PREFIX,
  IMAP_RFC_THREAD_V1_PREFIX,
  IMAP_RFC_THREAD_V2_PREFIX,
  imapRfcThreadId,
  imapThreadScope,
  parseImapRfcThreadId,
} from '#shared/mail/imap-thread-ids.ts'
import { isPlaceholderMessageId } from '#shared/mail/message-ids.ts'
import type { Log } from '#shared/types/log.ts'
import { queriesOn } from '../core/queries.ts'
import { storedRecord } from '../core/stored-json.ts'
import { columnsOf } from '../core/tables.ts'

/**
 * Returns the range of all strings that begin with the prefix. A comparison can use an index where a pattern
 * cannot.
 */
const rangeOf = (prefix: string): readonly [from: string, below: string] => [
  prefix,
  `${prefix.slice(0, -1)};`,
]

/**
 * Takes the two values of `rangeOf` in their order. For a prefix `ab:` they are `ab:` and `ab;`.
 * Since `;` is the character right after `:`, every id that begins with `ab:` lies between them,
 * which holds only for prefixes that end in a colon.
 */
const IN_RANGE = 'thread_id >= ? AND thread_id < ?'
const isImapAccount = (accountId: unknown): accountId is string =>
  typeof accountId === 'string' && isImapAccountId(accountId)

/**
 * Adds the account to the ids. The old ones lacked it, so two accounts with the same mail shared a
 * conversation.
 */
export const _migrateImapThreadIdsToV2 = (connection: DatabaseSync, log: Log): void => {
  // Without the column there are no old ids to rewrite.
  if (!columnsOf(connection, 'emails').includes('thread_id')) return
  // In files below version 39 an earlier step has dropped the queue, so there may be nothing to
  // update in it.
  const hasQueue = columnsOf(connection, 'op_queue').includes('thread_id')
  const range = rangeOf(IMAP_RFC_THREAD_V1_PREFIX)
  const queries = queriesOn(connection)
  const accountsIn = (table: string) =>
    queries
      .all<{ account_id: string | null }>(
        `SELECT DISTINCT account_id FROM ${table} WHERE ${IN_RANGE}`,
        ...range,
      )
      .map(row => row.account_id)
  // The queue is asked too, since a waiting change can belong to an account none of whose messages
  // has an old id. Accounts that are null drop out in the filter of the loop.
  const accounts = new Set([...accountsIn('emails'), ...(hasQueue ? accountsIn('op_queue') : [])])

  // `substr` counts from 1, so the length of the prefix plus one is the first character after it.
  // With `imap-thread:v1:`, which has 15 characters, the rest starts at character 16 and is kept
  // as it is.
  const newId = `:head || substr(thread_id, ${IMAP_RFC_THREAD_V1_PREFIX.length + 1})`
  const ofAccount = 'WHERE account_id = :account AND thread_id >= :from AND thread_id < :below'
  const counts = { accounts: 0, emails: 0, ops: 0 }
  for (const account of [...accounts].filter(isImapAccount)) {
    const head = `${IMAP_RFC_THREAD_V2_PREFIX}${imapThreadScope(account)}:`
    const values = { head, account, from: range[0], below: range[1] }
    counts.accounts++
    counts.emails += queries.run(`UPDATE emails SET thread_id = ${newId} ${ofAccount}`, values)
    if (!hasQueue) continue
    // Each expression sees the row as it was before the update, so the comparison with `thread_id`
    // still meets the old id. The validity check has to come first, because `json_extract` fails
    // on malformed text and would stop the migration.
    counts.ops += queries.run(
      `UPDATE op_queue SET thread_id = ${newId}, payload_json = CASE
        WHEN NOT json_valid(payload_json) THEN payload_json
        WHEN json_extract(payload_json, '$.apply.threadId') = thread_id
          THEN json_set(payload_json, '$.apply.threadId', ${newId})
        ELSE payload_json END
      ${ofAccount}`,
      values,
    )
  }
  log.info('[OfflineCache] v46→v47 IMAP thread ids to v2', {
    accounts: counts.accounts,
    emails: counts.emails,
    ops: counts.ops,
  })
}

type Headers = Readonly<{ references: readonly string[]; inReplyTo: string | null }>

/**
 * Drops what has the wrong type: references of `["null", 3]` become `["null"]`, and a missing list
 * becomes an empty one.
 */
const headersIn = (extrasJson: unknown): Headers => {
  const { references, inReplyTo } = storedRecord(extrasJson)
  return {
    references: Array.isArray(references) ? references.filter(id => typeof id === 'string') : [],
    inReplyTo: typeof inReplyTo === 'string' ? inReplyTo : null,
  }
}

/**
 * Separates messages that were in one conversation only because their mailers write the same word in place
 * of an id.
 */
export const _splitPlaceholderImapThreads = (connection: DatabaseSync, log: Log): void => {
  const columns = new Set(columnsOf(connection, 'emails'))
  if (!['thread_id', 'message_id', 'extras_json'].every(column => columns.has(column))) return
  const queries = queriesOn(connection)
  const threads = queries.all<{ account_id: string; thread_id: string }>(
    `SELECT DISTINCT account_id, thread_id FROM emails WHERE ${IN_RANGE}`,
    ...rangeOf(IMAP_RFC_THREAD_PREFIX),
  )
  // Conversations with a real root, ids that cannot be parsed and accounts of other kinds stay as
  // they are.
  const merged = threads.filter(({ account_id, thread_id }) => {
    const thread = parseImapRfcThreadId(thread_id)
    return isImapAccount(account_id) && thread !== null && isPlaceholderMessageId(thread.root)
  })

  let moved = 0
  for (const { account_id, thread_id } of merged) {
    const members = queries.all<{ id: string; message_id: string | null; extras_json: string | null }>(
      'SELECT id, message_id, extras_json FROM emails WHERE account_id = ? AND thread_id = ?',
      account_id,
      thread_id,
    )
    for (const { id, message_id, extras_json } of members) {
      const { references, inReplyTo } = headersIn(extras_json)
      // Works out the id afresh from the message's own headers, so that real replies meet again
      // under their common root. A message that yields no id gets its row id and stands alone.
      const ownId = imapRfcThreadId(account_id, references, inReplyTo, message_id) ?? id
      if (ownId !== thread_id) moved += queries.run('UPDATE emails SET thread_id = ? WHERE id = ?', ownId, id)
    }
  }
  log.info('[OfflineCache] v52→v53 split placeholder-rooted IMAP threads', {
    threads: merged.length,
    rows: moved,
  })
}
