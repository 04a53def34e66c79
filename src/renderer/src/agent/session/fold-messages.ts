// Builds the list of messages from the server's data: the events of a turn, whether live or repeated, and the stored history.
// Both sources must lead to the same messages.

import { recordOf, textOf } from '#shared/outside-values.ts'
import { filledText, omitUndefined, type WireRecord, wireList } from '#shared/read-fields.ts'
import type { AgentEvent, AgentPayload } from '#shared/types/agent-event.ts'
import type { createDeliveredFiles } from './delivered-files.ts'
import { cursorIsNewer } from './event-cursor.ts'
import {
  commandNameOf,
  isInjected,
  parseCalendarAttachment,
  parseDezarudMentionRef,
  parseEmailAttachment,
  parseSkillRef,
} from './session-state.ts'
import type { Conversation, OpenSend } from './state.ts'
import { toolCallFrom } from './tool-calls.ts'
import type { AgentMessage, AgentToolCall, InjectQueue } from './types.ts'
import { parseUserParts } from './user-parts.ts'

type MessageEvent = Extract<AgentEvent, { kind: 'message' }>

type Neighbours = Readonly<{
  conversation: Conversation
  deliveredFiles: ReturnType<typeof createDeliveredFiles>
  injectQueue: Pick<InjectQueue, 'claimEcho' | 'hasInFlight'>
}>

export const createMessageFolding = ({ conversation, deliveredFiles, injectQueue }: Neighbours) => {
  const { state, hasMessage, ensureMessage, patchMessage } = conversation
  /** Messages from the history. The server repeats them as events when the conversation is opened. */
  const seededIds = new Set<string>()
  /** The cursor of the last piece of each message, by message id. */
  const lastCursors = new Map<string, string>()

  const addToolCall = (messageId: string, call: AgentToolCall): void => {
    ensureMessage(messageId, 'assistant')
    patchMessage(messageId, message =>
      message.toolCalls.some(({ id }) => id === call.id)
        ? message
        : { ...message, toolCalls: [...message.toolCalls, call] },
    )
    deliveredFiles.indexToolCall(messageId, call)
  }

  /** Finds the bubble of a message that the server has received and now repeats. */
  const findBubble = (messageId: string, clientId: string): string | undefined => {
    // If this view has no such bubble, another view or device has sent the message.
    if (clientId) return hasMessage(clientId) ? clientId : undefined
    // Some servers repeat a message without the id that we gave it.
    if (hasMessage(messageId) || injectQueue.hasInFlight()) return undefined
    return state.openSends.find(({ id, isHandedOver }) => isHandedOver && hasMessage(id))?.id
  }

  const assignMessageId = (bubbleId: string, messageId: string): void => {
    if (bubbleId !== messageId && hasMessage(messageId)) conversation.removeMessages([bubbleId])
    else patchMessage(bubbleId, message => ({ ...message, id: messageId }))
    state.openSends = state.openSends.filter(({ id }) => id !== bubbleId)
    // The message had arrived after all.
    if (state.failedSend?.bubbleId === bubbleId) state.failedSend = null
  }

  /** Finds the bubble by its text, because several messages were on their way. */
  const assignIdByText = (messageId: string, words: string): void => {
    const contentOf = (id: string) => state.messages.find(message => message.id === id)?.content
    if (contentOf(messageId)) return
    const isIt = ({ id, isHandedOver }: OpenSend) => isHandedOver && contentOf(id) === words
    const bubbleId = [...state.stoppedSends, ...state.openSends].find(isIt)?.id
    if (bubbleId !== undefined) assignMessageId(bubbleId, messageId)
  }

  const startMessage = (id: string, payload: AgentPayload): void => {
    const role = filledText(payload.role) ?? 'assistant'
    if (role === 'user') {
      const clientId = textOf(payload.client_message_id)
      if (injectQueue.claimEcho(id, clientId)) return
      const bubbleId = findBubble(id, clientId)
      if (bubbleId !== undefined) return void assignMessageId(bubbleId, id)
    }
    ensureMessage(id, role)
    const toolCallId = filledText(payload.tool_call_id)
    if (toolCallId) patchMessage(id, message => ({ ...message, toolCallId }))
  }

  const finishMessage = (record: WireRecord): void => {
    const id = textOf(record.id)
    if (!id) return
    const received = readMessage(id, record)
    if (received.role === 'user' && !injectQueue.claimEcho(id, '')) assignIdByText(id, received.content)
    ensureMessage(id, received.role)
    patchMessage(id, message => ({
      ...message,
      // If the repeated message lacks an attachment, the bubble keeps its own.
      ...omitUndefined({ ...received, messageType: filledText(record.message_type) }),
      role: filledText(record.role) ?? message.role,
      content: received.content || message.content,
      toolCalls: withKnownCalls(received.toolCalls, message.toolCalls),
    }))
    indexMessage(received)
  }

  const indexMessage = ({ id, role, content, toolCallId = '', toolCalls }: AgentMessage): void => {
    for (const call of toolCalls) deliveredFiles.indexToolCall(id, call)
    if (role === 'tool' && content) deliveredFiles.indexDeliverResult(id, content, toolCallId)
  }

  const ingestHistory = (records: readonly WireRecord[]): readonly AgentMessage[] => {
    const messages = records.flatMap(record => {
      const id = storedIdOf(record)
      return id && !seededIds.has(id) ? [readMessage(id, record)] : []
    })
    for (const { id } of messages) seededIds.add(id)
    return messages
  }

  /** After a connection was lost, the sandbox continues from an earlier position, and repeats some text. */
  const isRepeatedPiece = (id: string, cursor: string, isReplay: boolean): boolean => {
    if (!cursor) return false
    if (isReplay && !cursorIsNewer(cursor, lastCursors.get(id) ?? '')) return true
    lastCursors.set(id, cursor)
    return false
  }

  return {
    applyMessage({ messageType, payload, replay }: MessageEvent): void {
      const id = textOf(payload.message_id)
      const isReplay = replay || payload.replay === true
      if (isReplay && seededIds.has(id)) return
      const field = textOf(payload.field_name)
      const writeText = (write: (content: string) => string): void => {
        if (!id || field !== 'content') return
        ensureMessage(id, 'assistant')
        patchMessage(id, message => ({ ...message, content: write(message.content) }))
      }
      const addCall = (value: unknown): void => {
        const call = toolCallFrom(value)
        if (id && call) addToolCall(id, call)
      }
      switch (messageType) {
        case 'message_start':
          if (id) startMessage(id, payload)
          return
        case 'message_field':
          writeText(() => toText(payload.field_value))
          // The text starts again from the beginning, so the pieces that follow are needed again.
          if (field === 'content') lastCursors.set(id, textOf(payload.cursor))
          return
        case 'message_field_delta':
          if (!isRepeatedPiece(id, textOf(payload.cursor), isReplay))
            writeText(content => content + toText(payload.delta))
          return
        case 'message_field_append_item':
          if (field.startsWith('tool_calls')) addCall(payload.field_value)
          return
        case 'message_tool_call':
          addCall(payload.tool_call)
          return
        case 'message_result':
          finishMessage(recordOf(payload.message))
          return
      }
    },

    /** Replaces the messages on screen with the stored ones. */
    seedFromHistory(records: readonly WireRecord[]): void {
      const messages = ingestHistory(records)
      if (messages.length === 0) return
      state.messages = messages
      messages.forEach(indexMessage)
    },

    /** Adds the history to messages that are already on screen. The last of them may be incomplete. */
    appendHistory(records: readonly WireRecord[]): void {
      for (const record of records) {
        const id = storedIdOf(record)
        if (!seededIds.has(id)) finishMessage({ ...record, id, message_type: undefined })
        if (id) seededIds.add(id)
      }
    },

    prependHistory(records: readonly WireRecord[]): void {
      const messages = ingestHistory(records)
      if (messages.length === 0) return
      state.messages = [...messages, ...state.messages]
      // Reads all messages again: an older text must not replace a newer one, and a file that was delivered later may have
      // been written here.
      state.messages.forEach(indexMessage)
    },
  }
}

const storedIdOf = (record: WireRecord): string => filledText(record.id) ?? textOf(record.message_id)

/** Reads a stored or finished message. Leaves out fields that it does not contain. */
const readMessage = (id: string, record: WireRecord): AgentMessage => {
  const role = filledText(record.role) ?? 'assistant'
  const toolCallId = filledText(record.tool_call_id)
  const message = {
    id,
    role,
    content: toText(record.content),
    toolCalls: wireList(record.tool_calls).flatMap(call => toolCallFrom(call) ?? []),
    ...(toolCallId && { toolCallId }),
  }
  return role === 'user' ? { ...message, ...readUserFields(record) } : message
}

const readUserFields = ({ content, session_state: sessionState }: WireRecord): Partial<AgentMessage> => {
  const parts = parseUserParts(content)
  const text = parts?.text ?? toText(content)
  return omitUndefined({
    content: text,
    displayText: commandNameOf(sessionState) || undefined,
    userImages: filledList(parts?.images),
    userFiles: filledList(parts?.files),
    emailAttachment: parseEmailAttachment(sessionState) ?? undefined,
    calendarAttachment: parseCalendarAttachment(text) ?? undefined,
    skill: parseSkillRef(sessionState) ?? undefined,
    dezarudMention: parseDezarudMentionRef(sessionState) ?? undefined,
    injected: isInjected(sessionState) || undefined,
  })
}

const filledList = <Item>(list: readonly Item[] | undefined): readonly Item[] | undefined =>
  list && list.length > 0 ? list : undefined

/** Keeps the objects of unchanged calls, so that their views are not redrawn. */
const withKnownCalls = (
  received: readonly AgentToolCall[],
  known: readonly AgentToolCall[],
): readonly AgentToolCall[] => {
  if (received.length === 0) return known
  const calls = received.map(
    call =>
      known.find(({ id, name, args }) => id === call.id && name === call.name && args === call.args) ?? call,
  )
  return calls.length === known.length && calls.every((call, index) => call === known[index]) ? known : calls
}

/** Some servers send a result as a JSON value instead of a text. */
const toText = (value: unknown): string => {
  if (typeof value === 'string') return value
  return value === undefined || value === null ? '' : JSON.stringify(value)
}
