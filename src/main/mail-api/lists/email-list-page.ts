import { isRecord } from '#shared/outside-values.ts'
import {
  cursorOrNull,
  firstOf,
  recordOf,
  textOrNull,
  wireList,
  wireNumber,
  wireText,
} from '#shared/read-fields.ts'
import type { ThreadMetadata } from '#shared/types/email.ts'
import { type ParsedEmail, parseEmail } from '../wire/message.ts'

/** One page of a folder, from either route. */
export type EmailListPage = Readonly<{
  emails: readonly ParsedEmail[]
  /** Number of messages in the whole folder, as counted by the server. */
  total: number
  /** For requesting the changes later. */
  syncToken: string | null
  /** For the next page. */
  pageToken: string | null
  hasMore: boolean
  /** The key is a thread id. Absent when the server does not report threads. */
  threads?: Readonly<Record<string, ThreadMetadata>>
  /**
   * Only for an account that this device reads itself: messages that the folder has lost since the sync
   * token.
   */
  deleted?: readonly string[]
  uidvalidity?: number
  /** Only for such an account: the page has gaps below this date. */
  floorMs?: number
}>

export const parseThreadMetadata = (value: unknown, threadId?: string): ThreadMetadata | null => {
  if (!isRecord(value)) return null
  const read = (...keys: readonly string[]): unknown => firstOf(value, ...keys)
  return {
    threadId: threadId ?? wireText(read('thread_id', 'threadId')),
    accountId: wireText(read('account_id', 'accountId')),
    messageCount: wireNumber(read('message_count', 'messageCount')),
    unreadCount: wireNumber(read('unread_count', 'unreadCount')),
    hasDraft: read('has_draft', 'hasDraft') === true,
    lastMessageDate: textOrNull(read('last_message_date', 'lastMessageDate')),
    participants: value.participants ?? null,
  }
}

export const parseEmailListResponse = (answer: unknown, accountId: string): EmailListPage => {
  const body = recordOf(answer)
  const read = (...keys: readonly string[]): unknown => firstOf(body, ...keys)
  const threads = isRecord(body.threads)
    ? Object.entries(body.threads).flatMap(([threadId, entry]) => {
        const metadata = parseThreadMetadata(entry, threadId)
        return metadata ? [[threadId, metadata] as const] : []
      })
    : undefined
  return {
    emails: wireList(body.emails).flatMap(email => parseEmail(email, accountId) ?? []),
    total: wireNumber(read('total', 'total_count')),
    syncToken: cursorOrNull(read('sync_token', 'syncToken')),
    pageToken: cursorOrNull(read('page_token', 'pageToken')),
    hasMore: read('has_more', 'hasMore') === true,
    ...(threads && { threads: Object.fromEntries(threads) }),
  }
}
