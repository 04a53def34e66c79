// The frames that an application sends to the agent. Each is JSON with "type" and "payload".

import { z } from 'zod'

/**
 * The literal in "type" picks the schema, so a part of an unknown type fails instead of passing
 * through. An image or a private file needs a non-empty address, whereas a text may be empty.
 */
export const PromptPart = z.discriminatedUnion('type', [
  z.object({ type: z.literal('text'), text: z.string() }),
  z.object({ type: z.literal('image_url'), image_url: z.object({ url: z.string().min(1) }) }),
  z.object({
    type: z.literal('private_file'),
    private_file: z.object({
      private_storage_url: z.string().min(1),
      name: z.string(),
      ext: z.string(),
      size: z.number(),
    }),
  }),
])
/** The parts of a prompt. Its text comes first, even when it is empty. */
const Parts = z.array(PromptPart).refine(parts => parts[0]?.type === 'text', 'A prompt begins with its text')

/**
 * resume_cursor must be one or more digits, so a conversation can turn it into a number without
 * checking for NaN; an empty string fails. It stays optional because a first attach has no cursor
 * yet.
 */
const Attach = z.object({
  tab_id: z.uuid(),
  version: z.literal('1'),
  intent: z.enum(['user_action', 'passive_resume']),
  prewarm: z.literal(true).optional(),
  project_id: z.string().min(1).optional(),
  use_model: z.string().optional(),
  resume_cursor: z.string().regex(/^\d+$/).optional(),
  init: z
    .object({
      project_type: z.string().min(1),
      name: z.string(),
      session_state: z.record(z.string(), z.unknown()),
    })
    .optional(),
})
const Ask = z.object({
  ask_id: z.string().min(1),
  parts: Parts,
  client_message_id: z.string().optional(),
  message_session_state: z.record(z.string(), z.unknown()).optional(),
})
const Injection = z.object({
  inject_id: z.string().min(1),
  client_message_id: z.string().optional(),
  parts: Parts,
})

/**
 * Type is a parameter so that the literal survives inference. If it widened to string, the Extract
 * below that looks up one frame's payload would find nothing.
 */
const frame = <Type extends string, Payload extends z.ZodType>(type: Type, payload: Payload) =>
  z.object({ type: z.literal(type), payload })

export const ClientFrame = z.discriminatedUnion('type', [
  frame('sys.attach', Attach),
  frame('sys.pong', z.object({})),
  frame('qev.ask', Ask),
  frame('qev.inject', Injection),
  frame('qev.abort', z.object({ ask_id: z.string() })),
  frame('qev.answer_question', z.object({ question_id: z.string(), answers: z.array(z.array(z.string())) })),
  frame(
    'qev.answer_permission',
    z.object({
      request_id: z.string(),
      reply: z.enum(['once', 'always', 'reject']),
      message: z.string().optional(),
    }),
  ),
  frame('qev.deck_watch', z.object({ deck: z.string().min(1) })),
])

export type ClientFrame = z.infer<typeof ClientFrame>
export type PromptParts = z.infer<typeof Parts>
export type AttachPayload = z.infer<typeof Attach>
export type AskPayload = z.infer<typeof Ask>
export type InjectionPayload = z.infer<typeof Injection>
/**
 * Derived from the schema without request_id, which only serves to find the waiting request, so
 * the two cannot drift apart.
 */
export type PermissionReply = Omit<
  Extract<ClientFrame, { type: 'qev.answer_permission' }>['payload'],
  'request_id'
>

/**
 * Images and files add nothing, not even an empty line: the texts "a" and "b" with an image
 * between them give "a\nb".
 */
export const textOf = (parts: PromptParts): string =>
  parts.flatMap(part => (part.type === 'text' ? [part.text] : [])).join('\n')
