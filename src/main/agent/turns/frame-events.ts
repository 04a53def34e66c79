/*
 * Translates one frame from the agent's connection into the event that a window receives, marked
 * with the reqId of its turn. The switch on the frame type copies the fields that the view needs,
 * and acks go through two helpers because prompts and injections are answered differently. Nothing
 * is stored here, so the caller decides whether an event is passed on.
 */
import type { AgentEvent } from '#shared/types/agent-event.ts'
import type { QevAck, QevFrame, QevInjectAck } from '../sandbox/frame.ts'
import { errorKeyOfCode } from './error-keys.ts'

/** Converts a frame into an event for the window. Undefined for most frames about the connection itself. */
export const eventOfFrame = (reqId: string, frame: QevFrame): AgentEvent | undefined => {
  switch (frame.type) {
    case 'sys.project_minted':
      return { reqId, kind: 'project', projectId: frame.projectId }
    case 'sys.error': {
      // The default covers a frame without a message. A missing code stays undefined in the event,
      // and errorKeyOfCode then gives the general key.
      const { message = 'agent error', code } = frame
      return { reqId, kind: 'error', message, code, errorKey: errorKeyOfCode(code) }
    }
    case 'qev.ack':
      // An injectId marks the answer to an injection. Without one, the ack belongs to a prompt.
      return frame.injectId === undefined ? eventOfAck(reqId, frame) : eventOfInjectAck(reqId, frame)
    case 'qev.ask.ended':
      return { reqId, kind: 'ask-ended', askId: frame.askId, reason: frame.reason }
    case 'message': {
      const { messageType, payload, replay } = frame
      return { reqId, kind: 'message', messageType, payload, replay }
    }
    case 'project': {
      const { eventType, payload, replay } = frame
      return { reqId, kind: 'project-event', eventType, payload, replay }
    }
    case 'subagent-activity': {
      const { payload, replay, cursor } = frame
      return { reqId, kind: 'subagent-activity', payload, replay, cursor }
    }
    case 'sys.cursor':
      return { reqId, kind: 'cursor', cursor: frame.cursor }
    case 'sys.ready':
    case 'sys.ping':
    case 'sys.recovering':
    case 'sys.recovered':
    case 'sys.drain':
    case 'sys.bye':
    case 'oc.event':
    case 'unknown':
      return undefined
  }
}

/**
 * The reasons are added for a refusal only. If it has both a questionId and a requestId, the
 * questionId is reported as requestId.
 */
const eventOfAck = (reqId: string, ack: QevAck): AgentEvent => ({
  reqId,
  kind: 'ack',
  accepted: ack.accepted,
  askId: ack.askId,
  ...(!ack.accepted && {
    requestId: ack.questionId ?? ack.requestId,
    code: ack.rejectedCode,
    message: ack.rejectedMessage,
  }),
})

const eventOfInjectAck = (reqId: string, ack: QevInjectAck): AgentEvent => ({
  reqId,
  kind: 'inject-ack',
  injectId: ack.injectId,
  accepted: ack.accepted,
  ...(ack.accepted
    ? { messageId: ack.messageId, code: ack.code }
    : { code: ack.rejectedCode, message: ack.rejectedMessage }),
})
