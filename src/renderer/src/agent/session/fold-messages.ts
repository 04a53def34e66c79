// Makes the list of messages of what the server tells: the events of a turn, live or repeated, and the stored history.
// Both ways must end in the same messages.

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
  /** Of the history. The server repeats these messages when the conversation is opened. */
  const seededIds = new Set<string>()
  /** Of the last piece of each message, by the message's id. */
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

  /** The user's own bubble of a message that the server has now. */
  const findBubble = (messageId: string, clientId: string): string | undefined => {
    // Another view or device of the user may have said it.
    if (clientId) return hasMessage(clientId) ? clientId : undefined
    // Some servers repeat a message without the id that we gave it.
    if (hasMessage(messageId) || injectQueue.hasInFlight()) return undefined
    return state.openSends.find(({ id, isHandedOver }) => isHandedOver && hasMessage(id))?.id
  }

  const nameBubble = (bubbleId: string, messageId: string): void => {
    if (bubbleId !== messageId && hasMessage(messageId)) conversation.removeMessages([bubbleId])
    else patchMessage(bubbleId, message => ({ ...message, id: messageId }))
    state.openSends = state.openSends.filter(({ id }) => id !== bubbleId)
    // It had arrived after all.
    if (state.failedSend?.bubbleId === bubbleId) state.failedSend = null
  }

  /** While something else was on its way too, only the words tell whose message it is. */
  const nameByWords = (messageId: string, words: string): void => {
    const contentOf = (id: string) => state.messages.find(message => message.id === id)?.content
    if (contentOf(messageId)) return
    const isIt = ({ id, isHandedOver }: OpenSend) => isHandedOver && contentOf(id) === words
    const bubbleId = [...state.stoppedSends, ...state.openSends].find(isIt)?.id
    if (bubbleId !== undefined) nameBubble(bubbleId, messageId)
  }

  const startMessage = (id: string, payload: AgentPayload): void => {
    const role = filledText(payload.role) ?? 'assistant'
    if (role === 'user') {
      const clientId = textOf(payload.client_message_id)
      if (injectQueue.claimEcho(id, clientId)) return
      const bubbleId = findBubble(id, clientId)
      if (bubbleId !== undefined) return void nameBubble(bubbleId, id)
    }
    ensureMessage(id, role)
    const toolCallId = filledText(payload.tool_call_id)
    if (toolCallId) patchMessage(id, message => ({ ...message, toolCallId }))
  }

  const finishMessage = (record: WireRecord): void => {
    const id = textOf(record.id)
    if (!id) return
    const told = readMessage(id, record)
    if (told.role === 'user' && !injectQueue.claimEcho(id, '')) nameByWords(id, told.content)
    ensureMessage(id, told.role)
    patchMessage(id, message => ({
      ...message,
      // An echo that lacks an attachment leaves the one that the bubble shows.
      ...omitUndefined({ ...told, messageType: filledText(record.message_type) }),
      role: filledText(record.role) ?? message.role,
      content: told.content || message.content,
      toolCalls: withKnownCalls(told.toolCalls, message.toolCalls),
    }))
    indexMessage(told)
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

  /** After a broken connection the sandbox goes on from a place that it has named before, and some words come twice. */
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
          // The text begins anew, so what has followed before has to follow again.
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

    /** The messages that the server has stored take the place of those shown. */
    seedFromHistory(records: readonly WireRecord[]): void {
      const messages = ingestHistory(records)
      if (messages.length === 0) return
      state.messages = messages
      messages.forEach(indexMessage)
    },

    /** Of a conversation that is on screen already. Its last message may have been cut off there. */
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
      // All of them: an older text must not take the place of a newer one, and what was delivered may have been written here.
      state.messages.forEach(indexMessage)
    },
  }
}

const storedIdOf = (record: WireRecord): string => filledText(record.id) ?? textOf(record.message_id)

/** What a stored or finished message tells. Fields of which it tells nothing are absent. */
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

/** Calls that are the same stay the same objects, or their views would be drawn anew. */
const withKnownCalls = (
  told: readonly AgentToolCall[],
  known: readonly AgentToolCall[],
): readonly AgentToolCall[] => {
  if (told.length === 0) return known
  const calls = told.map(
    call =>
      known.find(({ id, name, args }) => id === call.id && name === call.name && args === call.args) ?? call,
  )
  return calls.length === known.length && calls.every((call, index) => call === known[index]) ? known : calls
}

/** Some servers send a result as the value that it is. */
const toText = (value: unknown): string => {
  if (typeof value === 'string') return value
  return value === undefined || value === null ? '' : JSON.stringify(value)
}
