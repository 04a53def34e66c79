// Stores the user's conversations with the agent, newest first.

import type { AgentRecent, AgentRecentsPage } from '#shared/types/agent-home.ts'
import { inTransaction } from '../../transaction.ts'
import { clamp, parseDateMs } from '../core/record-fields.ts'
import type { StoreContext } from '../core/store-context.ts'

const MAXIMUM_PAGE_SIZE = 200

const IS_UNREAD = 'last_ended_at > last_viewed_at'

export const agentRecents = (store: StoreContext) => ({
  /** Keeps what the user has already seen. */
  upsertAgentRecents(rows: readonly Omit<AgentRecent, 'unread'>[], syncedAtMs: number): void {
    if (rows.length === 0) return
    const put = store.statement(`
      INSERT INTO agent_recents (id, name, update_time_iso, update_time_ts, synced_at) VALUES (?, ?, ?, ?, ?)
      ON CONFLICT (id) DO UPDATE SET name = excluded.name, update_time_iso = excluded.update_time_iso,
        update_time_ts = excluded.update_time_ts, synced_at = excluded.synced_at`)
    inTransaction(store.connection, () => {
      for (const { id, name, updateTime } of rows) {
        put.run(id, name, updateTime ?? null, parseDateMs(updateTime), syncedAtMs)
      }
    })
  },

  /** Renames a conversation, which keeps its place in the list. */
  renameAgentRecent(id: string, name: string): void {
    store.run('UPDATE agent_recents SET name = ? WHERE id = ?', name, id)
  },

  deleteAgentRecents(ids: readonly string[]): void {
    store.run('DELETE FROM agent_recents WHERE id IN (SELECT value FROM json_each(?))', JSON.stringify(ids))
  },

  /**
   * Marks a conversation as ended. The last mark counts, even when the user has set the clock back since the
   * one before.
   */
  stampAgentRecentEnded(id: string, atMs: number): void {
    store.run('UPDATE agent_recents SET last_ended_at = max(last_viewed_at + 1, ?) WHERE id = ?', atMs, id)
  },

  stampAgentRecentViewed(id: string, atMs: number): void {
    store.run('UPDATE agent_recents SET last_viewed_at = max(last_ended_at, ?) WHERE id = ?', atMs, id)
  },

  /** Returns a page of conversations. Those on screen never count as unread. */
  getAgentRecents(offset: number, limit: number, excludeUnreadIds: readonly string[] = []): AgentRecentsPage {
    const start = clamp(offset, 0, Number.MAX_SAFE_INTEGER)
    const items = store
      .all<Omit<AgentRecent, 'unread'> & { unread: number }>(
        `SELECT id, name, update_time_iso AS updateTime, ${IS_UNREAD} AS unread FROM agent_recents
        ORDER BY update_time_ts DESC, id DESC LIMIT ? OFFSET ?`,
        clamp(limit, 1, MAXIMUM_PAGE_SIZE),
        start,
      )
      .map(row => ({ ...row, unread: row.unread === 1 }))
    const counts = store.get<{ total: number; unread: number }>(
      `SELECT count(*) AS total,
        count(*) FILTER (WHERE ${IS_UNREAD} AND id NOT IN (SELECT value FROM json_each(?))) AS unread
      FROM agent_recents`,
      JSON.stringify(excludeUnreadIds.filter(Boolean)),
    )
    const total = counts?.total ?? 0
    return { items, total, unreadTotal: counts?.unread ?? 0, hasMore: start + items.length < total }
  },
})
