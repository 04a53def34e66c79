import { z } from 'zod'

const addresses = z.array(z.string()).default([])

/** What the composer sends about the message that is being written. */
export const WritingRequest = z.object({
  user_prompt: z.string(),
  chat_history: z.array(z.object({ role: z.string(), content: z.string() })),
  mode: z.string(),
  language: z.string(),
  /** The selected text or the assistant's last one, as HTML. */
  user_selection_text: z.string().default(''),
  text_before_cursor: z.string().default(''),
  text_after_cursor: z.string().default(''),
  existing_draft_content: z.string().default(''),
  subject: z.string().default(''),
  to: addresses,
  cc: addresses,
  bcc: addresses,
  /** The message that is being answered. */
  from_email: z.string().nullish(),
})

export type WritingRequest = z.infer<typeof WritingRequest>

export const SuggestionRequest = z.object({
  email: z.object({ subject: z.string(), from: z.string(), text_body: z.string() }),
  metadata: z.object({ language: z.string() }),
})

export type SuggestionRequest = z.infer<typeof SuggestionRequest>
