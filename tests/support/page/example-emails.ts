/*
 * Creates messages and conversation summaries that belong to one account. A message is in the
 * conversation `thread-` plus its id, unless `fields` names another.
 */
import type { EmailRow, ThreadMetadata } from '#shared/types/email.ts'

export const EXAMPLE_ACCOUNT_ID = 'gmail-ada@mail.test'

/** Creates a read message from Ben, in its own conversation. */
export const exampleEmail = (
  id: string,
  date: string | number,
  fields: Partial<EmailRow> = {},
): EmailRow => ({
  id,
  accountId: EXAMPLE_ACCOUNT_ID,
  folderId: 'INBOX',
  threadId: `thread-${id}`,
  subject: `About ${id}`,
  snippet: '',
  from: 'Ben <ben@mail.test>',
  date: typeof date === 'number' ? new Date(date).toISOString() : date,
  unread: false,
  isStarred: false,
  isDraft: false,
  ...fields,
})

/**
 * The count is taken as given, so the caller must keep it in step with its messages.
 */
export const exampleThread = (threadId: string, messageCount: number): ThreadMetadata => ({
  threadId,
  accountId: EXAMPLE_ACCOUNT_ID,
  messageCount,
  unreadCount: 0,
  hasDraft: false,
})
