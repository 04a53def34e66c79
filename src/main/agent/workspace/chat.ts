// Sends and reads messages in the chat with an agent of a team. Each conversation has its own thread there.

import { isAgentIdentity } from '#shared/agent/dezarud-target.ts'
import {
  filledText,
  idText,
  recordOf,
  stringsIn,
  textOrNull,
  trimmedText,
  type WireRecord,
  wireList,
} from '#shared/read-fields.ts'
import type { DezarudTarget } from '#shared/types/dezarud.ts'
import { dezarudChannelPath } from './channel-path.ts'
import type { DezarudContext } from './dezarud-context.ts'

/** What the agent gets with a message that belongs to a conversation. */
export type DezarudWorkspaceContext = Readonly<{
  /**
   * Encoded into the thread path by openMailThread, and sent as project_id with a message.
   */
  projectId: string
  /**
   * Also picks the recipient whose inbox id sendChat returns, so it has to be the agent that the
   * channel belongs to.
   */
  agentId: string
  clientContext?: string | undefined
  /**
   * Sent as an empty object when it is missing, unlike the other optional fields, which stay
   * undefined.
   */
  sessionState?: WireRecord | undefined
  /** Pictures and files. */
  inputParts?: readonly WireRecord[] | undefined
}>

export type DezarudChatSend = Readonly<{
  ownerId: string
  channelId: string
  text: string
  /** The id that the sender has given the message. */
  muid: string
  /**
   * Its presence changes three things in sendChat: the body gets the workspace fields, the request
   * may take longer, and the answer is searched for an inbox id.
   */
  workspace?: DezarudWorkspaceContext | undefined
}>

export type DezarudSendReceipt = Readonly<{
  messageId: string
  /**
   * Holds 'failed' when the server's answer names no status, so a missing status is never taken
   * for success.
   */
  dispatchStatus: string
  /** The id of the work that the agent has started. */
  inboxId?: string | undefined
}>

export type DezarudChatMessage = Readonly<{
  id: string
  /**
   * Empty when the server gives none, so an empty value must not be used to match a message with a
   * sent one.
   */
  muid: string
  role: 'user' | 'assistant' | 'system'
  text: string
  hasAttachments: boolean
}>

export type DezarudChatPage = Readonly<{
  /** The messages in the server's order. */
  messages: readonly DezarudChatMessage[]
  hasOlder: boolean
  hasNewer: boolean
  /**
   * Empty when the server names no such message. An empty text is not a valid cursor, so check it
   * before passing it to readChat as `before`.
   */
  oldest: string
  newest: string
  deletedIds: readonly string[]
}>

/**
 * At most one of the two cursors may be set. With neither, the request names no position in the
 * history.
 */
type ChatRead = Readonly<{
  ownerId: string
  channelId: string
  before?: string | undefined
  after?: string | undefined
}>

/**
 * Counts UTF-16 units, as `length` does, so an emoji may count as two or more. A text of exactly
 * 24,000 is still accepted.
 */
export const MAXIMUM_TEXT_LENGTH = 24_000

const PAGE_SIZE = 100
/** Long, because an attached picture is part of the message. */
const WORKSPACE_SEND_TIMEOUT_MS = 120_000
/**
 * Cursors stay texts, since 128 digits are far more than a number can hold exactly.
 */
const CURSOR = /^\d{1,128}$/
const MESSAGE_UID = /^[\w-]{8,128}$/

/**
 * The two operations that open a channel record it in `chatChannels`; reading and sending look it
 * up there. A channel therefore has to be opened before it is used, and again after the map is
 * cleared.
 */
export const chatOperations = ({ requests, chatChannels }: DezarudContext) => {
  // Looks up the server of an opened channel and throws for an unknown one. The result of the
  // owner call is not used, so that call can stop an operation only by throwing.
  const serverOf = (ownerId: string, channelId: string): string => {
    requests.chatOwner(ownerId)
    const serverId = chatChannels.get(channelId)
    if (!serverId) throw new Error('Reopen the Dezarud conversation before continuing')
    return serverId
  }

  const openChat = async ({ ownerId, agentId, serverId, serverSlug }: DezarudTarget) => {
    const { post } = requests.ofUser(ownerId)
    // Both ids are checked before the request, because `serverId` goes into the path without
    // encoding.
    if (!isAgentIdentity({ agentId, serverId })) throw new Error('Invalid Dezarud agent identity')
    const path = `/api/digital-employee/servers/${serverId}/dms`
    const { channel } = await post(path, { actor_type: 'agent', actor_id: agentId })
    const channelId = trimmedText(recordOf(channel).id)
    if (!channelId) throw new Error('Dezarud DM response is incomplete')
    // Recorded only once the id is known to be present. Without this entry, serverOf would refuse
    // the channel that is returned here.
    chatChannels.set(channelId, serverId)
    return { channelId, url: requests.addressOf(dezarudChannelPath(serverSlug, channelId)) }
  }

  return {
    /** Opens the channel for direct messages to the agent, and returns its page. */
    openChat,

    /**
     * Opens the thread of one conversation. Older servers have no threads: there it is the channel for direct messages,
     * and `threaded` is false.
     */
    async openMailThread(target: DezarudTarget, projectId: string) {
      const { ownerId, agentId, serverId, serverSlug } = target
      // The direct channel comes first because its id is the parent of the thread. It stays
      // recorded too, so both channels can be used afterwards.
      const direct = await openChat(target)
      const path = `/api/digital-employee/vedovud/projects/${encodeURIComponent(projectId)}/agents/${agentId}/thread`
      const answer = await requests
        .ofUser(ownerId)
        .postOptional(path, { parent_channel_id: direct.channelId })
      if (!answer) return { ...direct, threaded: false }
      const channelId = trimmedText(answer.channel_id)
      if (!channelId) throw new Error('Vedovud thread response is incomplete')
      chatChannels.set(channelId, serverId)
      const page = dezarudChannelPath(serverSlug, direct.channelId, channelId)
      // Only a literal false counts: an answer that lacks `legacy` gives `threaded: false`,
      // although its channel id is used.
      return { channelId, threaded: answer.legacy === false, url: requests.addressOf(page) }
    },

    /** Reads one page of a channel's messages. */
    async readChat({ ownerId, channelId, before, after }: ChatRead): Promise<DezarudChatPage> {
      serverOf(ownerId, channelId)
      // An empty text is refused as well, because only undefined means that there is no cursor.
      if ([before, after].some(cursor => cursor !== undefined && !CURSOR.test(cursor)))
        throw new Error('Invalid Dezarud history cursor')
      if (before !== undefined && after !== undefined) throw new Error('Conflicting Dezarud history cursors')
      const path = `/api/digital-employee/channels/${encodeURIComponent(channelId)}/messages`
      const query = { limit: PAGE_SIZE, before_message_id: before, after_message_id: after }
      const page = await requests.ofUser(ownerId).get(path, query)
      if (page.source !== 'cometchat' || !Array.isArray(page.items))
        throw new Error('Dezarud message history is unavailable')
      // One message without an id makes parseMessage throw, and then the whole page fails instead
      // of losing a message unnoticed.
      return {
        messages: page.items.map(item => parseMessage(recordOf(recordOf(item).data))),
        hasOlder: page.has_more === true,
        hasNewer: page.has_more_newer === true,
        oldest: messageIdOf(page.oldest_comet_message_id) ?? '',
        newest: messageIdOf(page.newest_comet_message_id) ?? '',
        deletedIds: stringsIn(recordOf(page.delete_state).ids),
      }
    },

    async sendChat(send: DezarudChatSend): Promise<DezarudSendReceipt> {
      const { ownerId, channelId, text, muid, workspace } = send
      const serverId = serverOf(ownerId, channelId)
      // Trimming serves only the test for blank text. The text itself is sent with its outer
      // spaces, and they count towards the length.
      if (text.trim() === '' || text.length > MAXIMUM_TEXT_LENGTH || !MESSAGE_UID.test(muid))
        throw new Error('Invalid Dezarud message')
      const message = { server_id: serverId, channel_id: channelId, text, muid }
      // Without a workspace the timeout argument is undefined, so no special limit is asked for.
      const answer = await requests
        .ofUser(ownerId)
        .post(
          '/api/digital-employee/messages/send',
          workspace ? { ...message, vedovud_workspace: workspaceFields(workspace) } : message,
          workspace && WORKSPACE_SEND_TIMEOUT_MS,
        )
      const messageId = messageIdOf(answer.comet_message_id)
      // The server has already answered here, so this error does not prove that the message was
      // not sent.
      if (!messageId) throw new Error('Dezarud send acknowledgement is missing')
      return {
        messageId,
        dispatchStatus: trimmedText(answer.intercept_status) ?? 'failed',
        inboxId: workspace && inboxIdIn(answer, workspace.agentId),
      }
    },
  }
}

const workspaceFields = (workspace: DezarudWorkspaceContext): WireRecord => ({
  project_id: workspace.projectId,
  agent_id: workspace.agentId,
  client_context: workspace.clientContext,
  message_session_state: workspace.sessionState ?? {},
  input_parts: workspace.inputParts,
})

/**
 * Takes the first recipient with the agent's id. For agent 'a' and the recipients b with inbox
 * 'x1' and a with inbox 'x2', the result is 'x2'; without a match it is undefined.
 */
const inboxIdIn = ({ intercept }: WireRecord, agentId: string): string | undefined =>
  trimmedText(
    wireList(recordOf(intercept).recipients)
      .map(recordOf)
      .find(recipient => trimmedText(recipient.agent_id) === agentId)?.inbox_id,
  )

/** Reads a numeric id, which the chat sends as a number or as a text. */
const messageIdOf = (value: unknown): string | undefined => trimmedText(idText(value))

/**
 * The display text wins over the content, and a message with neither gets an empty text. Only a
 * missing id is an error.
 */
const parseMessage = (data: WireRecord): DezarudChatMessage => {
  const id = messageIdOf(data.comet_message_id)
  if (!id) throw new Error('Dezarud message response is incomplete')
  return {
    id,
    muid: trimmedText(data.muid) ?? '',
    role: roleOf(data.sender_actor_type),
    text: textOrNull(data.display_text) ?? filledText(data.content) ?? '',
    hasAttachments: wireList(data.attachments).length > 0,
  }
}

/**
 * Every sender type other than 'human' and 'agent', a missing one included, becomes 'system'.
 */
const roleOf = (actorType: unknown): DezarudChatMessage['role'] => {
  if (actorType === 'human') return 'user'
  return actorType === 'agent' ? 'assistant' : 'system'
}
