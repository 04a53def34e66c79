// Converts frames of the sandbox into records. Never throws: the sandbox is updated more often than this application,
// and an unknown frame must not end a conversation.

import { isRecord, parseRecord } from '#shared/outside-values.ts'
import { filledText, givenText, wordOf } from '#shared/read-fields.ts'
import type { AgentMessageEventType, AgentPayload, AgentProjectEventType } from '#shared/types/agent-event.ts'
import type { QevAck, QevFrame, QevInjectAck } from './frame.ts'

const MESSAGE_EVENT_TYPES: readonly AgentMessageEventType[] = [
  'message_start',
  'message_field',
  'message_field_delta',
  'message_field_append_item',
  'message_tool_call',
  'message_result',
]
const PROJECT_EVENT_TYPES: readonly AgentProjectEventType[] = [
  'project_field',
  'project_field_delta',
  'project_field_append_item',
]
const SUBAGENT_ACTIVITY_EVENT = 'subagent_activity'
const MESSAGE_PREFIX = 'message.'
/** The fields that an envelope adds to its message event. */
const ENVELOPE_FIELDS = ['replay', 'cursor', 'ask_id', 'client_message_id']

/** Reads the fields of a frame. Older sandboxes put them beside the payload, or send no payload. */
class FrameFields {
  readonly whole: AgentPayload
  readonly payload: AgentPayload

  constructor(whole: AgentPayload) {
    this.whole = whole
    this.payload = isRecord(whole.payload) ? whole.payload : whole
  }

  value(key: string): unknown {
    return this.payload[key] ?? this.whole[key]
  }
  text(key: string): string | undefined {
    return givenText(this.value(key))
  }
  has(key: string): boolean {
    return Object.hasOwn(this.payload, key) || Object.hasOwn(this.whole, key)
  }
}

export const decodeFrame = (text: string): QevFrame => {
  const whole = parseRecord(text)
  if (!whole) return { type: 'unknown', rawType: 'parse_error' }
  const { type } = whole
  if (typeof type !== 'string') return { type: 'unknown', rawType: 'missing_type' }
  const fields = new FrameFields(whole)
  const { payload } = fields
  const event = decodeEvent(type, payload)
  if (event) return event
  if (type === SUBAGENT_ACTIVITY_EVENT)
    return subagentActivity(isRecord(payload.event) ? payload.event : payload, payload)
  if (type.startsWith(MESSAGE_PREFIX)) return decodeMessageDotEvent(type, payload)

  switch (type) {
    case 'sys.ready':
    case 'sys.ping':
    case 'sys.recovering':
    case 'sys.recovered':
    case 'sys.drain':
      return { type }
    case 'sys.cursor':
      return { type, cursor: fields.text('cursor') ?? '' }
    case 'sys.project_minted':
      return { type, projectId: fields.text('project_id') ?? '' }
    case 'sys.bye':
      return { type, reason: fields.text('reason') }
    case 'sys.error':
      return decodeError(fields)
    case 'qev.ack':
      return decodeAck(fields)
    case 'qev.ask.ended':
      return { type, askId: fields.text('ask_id'), reason: fields.text('reason') }
    case 'oc.event':
      return decodeOcEvent(fields)
    default:
      return { type: 'unknown', rawType: type }
  }
}

const decodeError = (fields: FrameFields): QevFrame => {
  const fatal = fields.value('fatal')
  const retryAfterMs = fields.value('retry_after_ms')
  return {
    type: 'sys.error',
    message: fields.text('message'),
    code: fields.text('code'),
    fatal: typeof fatal === 'boolean' ? fatal : undefined,
    retryAfterMs: typeof retryAfterMs === 'number' ? retryAfterMs : undefined,
  }
}

const decodeAck = (fields: FrameFields): QevAck | QevInjectAck => {
  if (fields.has('inject_id')) return decodeInjectAck(fields)
  const ids = {
    type: 'qev.ack',
    askId: fields.text('ask_id'),
    questionId: fields.text('question_id'),
    requestId: fields.text('request_id'),
  } as const
  const rejected = fields.value('rejected')
  if (isRecord(rejected)) {
    const rejectedMessage = givenText(rejected.message) ?? givenText(fields.payload.message)
    return { ...ids, accepted: false, rejectedCode: givenText(rejected.code), rejectedMessage }
  }
  if (fields.payload.status === 'rejected')
    return {
      ...ids,
      accepted: false,
      rejectedCode: fields.text('code'),
      rejectedMessage: fields.text('message'),
    }
  return { ...ids, accepted: true }
}

const decodeInjectAck = (fields: FrameFields): QevInjectAck => {
  const ids = { type: 'qev.ack', injectId: fields.text('inject_id') ?? '' } as const
  const status = fields.text('status')
  const code = fields.text('code')
  if (status === 'queued')
    return { ...ids, accepted: true, messageId: filledText(fields.value('message_id')), code }
  return {
    ...ids,
    accepted: false,
    rejectedCode: code ?? status ?? 'unknown',
    rejectedMessage: fields.text('message'),
  }
}

/** Reads an event inside an envelope. Returns the whole frame if this version does not know the event. */
const decodeOcEvent = ({ whole, payload }: FrameFields): QevFrame => {
  const { event } = payload
  const unread: QevFrame = { type: 'oc.event', payload: whole }
  if (isRecord(event)) {
    if (event.type === SUBAGENT_ACTIVITY_EVENT) return subagentActivity(event, payload)
    return decodeEnclosedEvent(event.type, event, payload) ?? unread
  }
  const type = typeof event === 'string' ? event : payload.type
  return (
    decodeEvent(type, { ...payload, type }) ??
    // The oldest form has the type of the event outside the payload.
    (wordOf(MESSAGE_EVENT_TYPES, whole.event_type) && decodeEvent(whole.event_type, payload)) ??
    unread
  )
}

const decodeMessageDotEvent = (rawType: string, payload: AgentPayload): QevFrame => {
  const suffix = rawType.slice(MESSAGE_PREFIX.length)
  const event = isRecord(payload.event) ? payload.event : undefined
  const type = wordOf(MESSAGE_EVENT_TYPES, suffix) ?? givenText(event?.type) ?? suffix
  const base = event ?? payload
  if (type === SUBAGENT_ACTIVITY_EVENT) return subagentActivity(base, payload)
  return decodeEnclosedEvent(type, { ...base, type }, payload) ?? { type: 'unknown', rawType }
}

/** The envelope's values replace those of the event, because they are newer. */
const decodeEnclosedEvent = (
  type: unknown,
  event: AgentPayload,
  envelope: AgentPayload,
): QevFrame | undefined => {
  if (!wordOf(MESSAGE_EVENT_TYPES, type)) return decodeEvent(type, event, envelope.replay === true)
  const known = ENVELOPE_FIELDS.filter(key => envelope[key] !== undefined && envelope[key] !== null)
  return decodeEvent(type, { ...event, ...Object.fromEntries(known.map(key => [key, envelope[key]])) })
}

/** Undefined for a type that is neither a message nor a project event. */
const decodeEvent = (
  type: unknown,
  payload: AgentPayload,
  isReplayedEnvelope = false,
): QevFrame | undefined => {
  const replay = isReplayedEnvelope || payload.replay === true
  const messageType = wordOf(MESSAGE_EVENT_TYPES, type)
  if (messageType) return { type: 'message', messageType, payload, replay }
  const eventType = wordOf(PROJECT_EVENT_TYPES, type)
  return eventType && { type: 'project', eventType, payload, replay }
}

const subagentActivity = (activity: AgentPayload, envelope: AgentPayload): QevFrame => ({
  type: 'subagent-activity',
  payload: { ...activity },
  replay: envelope.replay === true,
  cursor: givenText(envelope.cursor),
  askId: givenText(envelope.ask_id),
})
