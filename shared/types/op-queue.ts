/** Every change of mail that can wait in the queue. */
export type OpType =
  | 'mark-read'
  | 'star'
  | 'draft-upsert'
  | 'archive'
  | 'delete-soft'
  | 'delete-permanent'
  | 'move'
  | 'mark-spam'
  | 'not-spam'
  | 'report-phishing'
  | 'thread-move'
  | 'thread-archive'
  | 'thread-trash'
  | 'send'
  | 'delete-server-draft'
  | 'mark-folder-read'

/** The changes that move unread counts: their success is held against the counts that the server still reports. */
export const UNREAD_DEBT_OP_TYPES: ReadonlySet<OpType> = new Set([
  'mark-read',
  'archive',
  'delete-soft',
  'delete-permanent',
  'move',
  'mark-spam',
  'not-spam',
  'report-phishing',
  'thread-move',
  'thread-archive',
  'thread-trash',
])
