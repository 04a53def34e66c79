import type { WireWriteMode } from '#shared/mail/write-mode.ts'

/** A draft of the assistant beside what the user made of it, both without signatures. */
export type AiDraftEdit = Readonly<{
  aiOriginalHtml: string
  finalHtml: string
  mode: WireWriteMode
  subject: string
  toCount: number
  ccCount: number
  bccCount: number
  firstRecipientName: string | null
}>
