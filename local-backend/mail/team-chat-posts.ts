import type { SampleMessage } from '../sample/records.ts'

export type TeamChatPost = Readonly<{
  id: string
  channelId: string
  caption: string
  accountId: string
  message: SampleMessage
}>

/** The mail that the user has forwarded to the team chat, by idempotency key. */
export const teamChatPosts = (): Map<string, TeamChatPost> => new Map()
