// Writes the frames for the sandbox, with their keys in the order of its protocol.

import { isRecord, parseJson } from '#shared/outside-values.ts'
import { recordOf, wireList } from '#shared/read-fields.ts'
import type { AgentPermissionReply, AgentQuestionAnswers } from '#shared/types/agent-prompt.ts'
import type { AgentAsk, AgentPrompt, AttachIntent } from '../agent-session.ts'

/** What the sandbox needs to create a project while it attaches. */
export type ProjectInit = Readonly<{
  project_type: string
  name: string
  session_state: Readonly<{ user_timezone: string | undefined }>
}>

type FilePart = Readonly<{
  type: 'private_file'
  private_file: Readonly<{ private_storage_url: string; name: string; ext: string; size: number }>
}>
export type PromptPart =
  | Readonly<{ type: 'text'; text: string }>
  | Readonly<{ type: 'image_url'; image_url: Readonly<{ url: string }> }>
  | FilePart

const PROTOCOL_VERSION = '1'

/** Writes a frame. Keys without a value are left out. */
const frame = (type: string, payload: object): string => JSON.stringify({ type, payload })

export const encodeAttach = (attach: {
  tabId: string
  intent?: AttachIntent | undefined
  prewarm?: boolean
  projectId?: string | undefined
  useModel?: string | undefined
  resumeCursor?: string | undefined
  init?: ProjectInit | undefined
}): string =>
  frame('sys.attach', {
    tab_id: attach.tabId,
    version: PROTOCOL_VERSION,
    intent: attach.intent ?? 'passive_resume',
    prewarm: attach.prewarm || undefined,
    project_id: attach.projectId || undefined,
    use_model: attach.useModel || undefined,
    resume_cursor: attach.resumeCursor || undefined,
    init: attach.init,
  })

export const buildParts = ({ prompt, images = [], files = [] }: AgentPrompt): readonly PromptPart[] => [
  { type: 'text', text: prompt },
  ...images.filter(Boolean).map(url => ({ type: 'image_url' as const, image_url: { url } })),
  ...files.flatMap(({ privateStorageUrl, name, ext, size }): FilePart[] =>
    privateStorageUrl
      ? [{ type: 'private_file', private_file: { private_storage_url: privateStorageUrl, name, ext, size } }]
      : [],
  ),
]

export const encodeAsk = (ask: {
  askId: string
  parts: readonly PromptPart[]
  clientMessageId?: string | undefined
  sessionState?: unknown
}): string =>
  frame('qev.ask', {
    ask_id: ask.askId,
    parts: ask.parts,
    client_message_id: ask.clientMessageId,
    message_session_state: omitEmptyEntries(ask.sessionState),
  })

/** Reads the prompt from a frame of `encodeAsk`. */
export const readAsk = (text: string): AgentAsk => {
  const { parts, message_session_state: sessionState } = recordOf(recordOf(parseJson(text)).payload)
  // Only `buildParts` creates this list.
  const known = wireList(parts) as readonly PromptPart[]
  return {
    prompt: known.flatMap(part => (part.type === 'text' ? part.text : [])).join('\n'),
    images: known.flatMap(part => (part.type === 'image_url' ? part.image_url.url : [])),
    files: known.flatMap(part => {
      if (part.type !== 'private_file') return []
      const { private_storage_url: privateStorageUrl, ...file } = part.private_file
      return [{ ...file, privateStorageUrl }]
    }),
    sessionState,
  }
}

/** Leaves out entries without content. Other texts are not trimmed. */
const omitEmptyEntries = (state: unknown): object | undefined => {
  if (!isRecord(state)) return undefined
  const stated = Object.entries(state).filter(
    ([, value]) => value !== undefined && value !== null && !(typeof value === 'string' && !value.trim()),
  )
  return stated.length > 0 ? Object.fromEntries(stated) : undefined
}

export const encodeInject = (injection: {
  injectId: string
  clientMessageId?: string | undefined
  parts: readonly PromptPart[]
}): string =>
  frame('qev.inject', {
    inject_id: injection.injectId,
    client_message_id: injection.clientMessageId,
    parts: injection.parts,
  })

export const encodeAbort = (askId: string): string => frame('qev.abort', { ask_id: askId })

export const encodeDeckWatch = (deck: string): string => frame('qev.deck_watch', { deck })

export const encodePong = (): string => frame('sys.pong', {})

export const encodeAnswerQuestion = (questionId: string, answers: AgentQuestionAnswers): string =>
  frame('qev.answer_question', { question_id: questionId, answers })

export const encodeAnswerPermission = (
  requestId: string,
  reply: AgentPermissionReply = 'reject',
  message?: string,
): string => frame('qev.answer_permission', { request_id: requestId, reply, message })
