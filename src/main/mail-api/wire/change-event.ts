import { filledText, firstOf, idText, recordOf, wireText } from '#shared/read-fields.ts'

/** Tells where something has changed, but not what. For that, read the account's change feed. */
export type ChangeEvent = Readonly<{
  streamId: string
  /** Empty when the server does not say. */
  provider: string
  /** The account's id, or empty. */
  account: string
  threadId?: string | undefined
  messageId?: string | undefined
  /** "unknown" when the server does not say. */
  changeType: string
  receivedAt?: string | undefined
  webhookRequestId?: string | undefined
  folderId?: string | undefined
  folderWellKnownName?: string | undefined
}>

/** Returns undefined for an event without its position in the stream. */
export const parseChangeEvent = (value: unknown): ChangeEvent | undefined => {
  const event = recordOf(value)
  const text = (...keys: readonly string[]): string | undefined =>
    keys.map(key => event[key]).find(field => typeof field === 'string')
  const streamId = idText(firstOf(event, 'stream_id', 'streamId'))
  if (!streamId) return undefined
  return {
    streamId,
    provider: wireText(event.provider),
    account: wireText(event.account),
    threadId: text('thread_id', 'threadId'),
    messageId: text('message_id', 'messageId'),
    changeType: text('change_type', 'changeType') ?? 'unknown',
    receivedAt: text('received_at', 'receivedAt'),
    webhookRequestId: text('webhook_request_id', 'webhookRequestId'),
    folderId: filledText(event.folder_id) ?? filledText(event.folderId),
    folderWellKnownName: filledText(event.folder_well_known_name) ?? filledText(event.folderWellKnownName),
  }
}
