// Decodes what an answer of the assistant holds beside the text: remarks about its tools, a question, and changes of
// the subject and the recipients.

import { recordOf, textOf } from '#shared/outside-values.ts'
import { omitUndefined, stringsIn } from '#shared/read-fields.ts'
import type { AiWriteChatTurn, AiWriteMetadata } from '../panel-state.ts'

export type AiWriteToolStatus = Readonly<{ phase: string; tools: readonly string[] }>

export type ClarifyExtraction = Readonly<{
  question: string
  /** False while the question is still being written. */
  complete: boolean
}>

export type AiWriteEnvelope = Readonly<
  Partial<Record<'to' | 'cc' | 'bcc' | 'subject', string>> & {
    recipientsUpdated?: boolean
    subjectUpdated?: boolean
  }
>

const STATUS_START = '<!--AI_WRITE_TOOL_STATUS'
const STATUS_END = '-->'

const TOOL_KEYS = new Map([
  ['search_contacts', 'aiWrite.tool.searchContacts'],
  ['calendar_availability', 'aiWrite.tool.calendarAvailability'],
  ['brain_lookup', 'aiWrite.tool.brainLookup'],
])
const OTHER_TOOL_KEY = 'aiWrite.tool.lookup'

export const ENVELOPE_MARKERS = /<!--\s*(RECIPIENTS|SUBJECT)_UPDATED\s*-->/gi

const CONTROL_KINDS = ['clarify', 'envelope', 'v2_envelope', 'no_change']

/**
 * Takes the remarks about tools out of the text of one answer, however it is cut into pieces. `push` returns the text
 * to show, `finish` what is left at the end.
 */
export const createAiWriteToolStatusDecoder = (onStatus: (status: AiWriteToolStatus) => void) => {
  let pending = ''
  /** The line break after a remark belongs to the remark, and may come with the next piece. */
  let dropsLineBreak = false

  const drain = (piece: string, isLast: boolean): string => {
    pending += dropsLineBreak && piece.startsWith('\n') ? piece.slice(1) : piece
    if (piece) dropsLineBreak = false
    let output = ''
    while (pending) {
      const start = pending.indexOf(STATUS_START)
      if (start < 0) {
        const held = isLast ? 0 : countHeldBack(pending)
        output += pending.slice(0, pending.length - held)
        pending = pending.slice(pending.length - held)
        break
      }
      output += pending.slice(0, start)
      pending = pending.slice(start)
      const end = pending.indexOf(STATUS_END)
      if (end < 0) {
        if (isLast) pending = ''
        break
      }
      report(pending.slice(STATUS_START.length, end), onStatus)
      pending = pending.slice(end + STATUS_END.length)
      dropsLineBreak = pending === ''
      if (pending.startsWith('\n')) pending = pending.slice(1)
    }
    return output
  }

  return {
    push: (piece: string): string => drain(piece, false),
    finish: (): string => drain('', true),
  }
}

const toolStatusI18nKey = (tool: string): string => TOOL_KEYS.get(tool) ?? OTHER_TOOL_KEY

/** The keys of the messages that name the running tools. Empty when none runs. */
export const toolStatusKeys = (status: AiWriteToolStatus | null): readonly string[] => {
  if (status?.phase !== 'running') return []
  return status.tools.length > 0 ? [...new Set(status.tools.map(toolStatusI18nKey))] : [OTHER_TOOL_KEY]
}

export const extractClarifyQuestion = (text: string): ClarifyExtraction | null => {
  const [, written, end] = /<clarify>(.*?)(<\/clarify>|$)/is.exec(text) ?? []
  return written === undefined ? null : { question: decodeReferences(written).trim(), complete: Boolean(end) }
}

/** Whether this turn carries no text for the draft. */
export const isControlTurn = ({ content, metadata }: AiWriteChatTurn): boolean => {
  if (metadata?.kind && CONTROL_KINDS.includes(metadata.kind)) return true
  if (metadata?.recipients_updated !== 'true' && metadata?.subject_updated !== 'true') return false
  return content.replace(ENVELOPE_MARKERS, '').trim() === ''
}

/** Turns the envelope into metadata. With its flag, a field that the answer leaves out is cleared. */
export const envelopeToMetadata = (envelope: AiWriteEnvelope | null): AiWriteMetadata | null => {
  const { to, cc, bcc, subject, recipientsUpdated, subjectUpdated } = envelope ?? {}
  const fields = {
    ...(recipientsUpdated && { to: '', cc: '', bcc: '', recipients_updated: 'true' }),
    ...(subjectUpdated && { subject: '', subject_updated: 'true' }),
    ...omitUndefined({ to, cc, bcc, subject }),
  }
  return Object.keys(fields).length > 0 ? fields : null
}

/** Decodes character references. The browser knows all their names, and a tag in a text area stays text. */
export const decodeReferences = (text: string): string => {
  if (!text.includes('&')) return text
  const area = document.createElement('textarea')
  area.innerHTML = text
  return area.value
}

/** Counts how many of the last characters can be the start of a remark. */
const countHeldBack = (text: string): number => {
  let length = Math.min(text.length, STATUS_START.length - 1)
  while (!STATUS_START.startsWith(text.slice(text.length - length))) length--
  return length
}

const report = (json: string, onStatus: (status: AiWriteToolStatus) => void): void => {
  try {
    const frame: unknown = JSON.parse(json)
    if (typeof frame !== 'object' || frame === null) return
    const { phase, tools } = recordOf(frame)
    onStatus({ phase: textOf(phase), tools: stringsIn(tools) })
  } catch {
    // Without a readable remark the text just goes on.
  }
}
