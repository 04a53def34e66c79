// A message that is posted into the team chat.

import type { WireRecord } from '#shared/read-fields.ts'

export type DezarudForward = Readonly<{
  accountId: string
  messageId: string
  channelId: string
  caption?: string | undefined
  /** The same for every attempt of the user, so that the message is posted once. */
  idempotencyKey: string
  /** Both ids are set for a post of an Outlook group, or neither. */
  groupId?: string | undefined
  conversationId?: string | undefined
}>

export type ForwardedMessage = Readonly<{
  messageId: string
  accountId: string
  accountEmail: string
  platform: 'gmail' | 'outlook' | 'imap'
}>

export type ForwardedAttachment = Readonly<{
  attachmentRef: string
  /** The chat message that carries the attachment. */
  cometMessageId: string
  index: number
  source: string
  fileName: string
  contentType: string
  sizeBytes: number
  mediaCategory: string
  sha256: string
  width?: number | undefined
  height?: number | undefined
  durationSeconds?: number | undefined
}>

export type ForwardToDezarudResult = Readonly<{
  source: ForwardedMessage
  channelId: string
  /** The chat message that was posted. */
  cometMessageId: string
  attachments: readonly ForwardedAttachment[]
  delivery: Readonly<{ status: 'processed' | 'already_processed'; recipients: readonly WireRecord[] }>
}>
