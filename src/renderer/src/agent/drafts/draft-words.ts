// Digests of a draft's text, with which a card recognises its own saves in the Drafts folder. Only the characters of the text
// count, because a server can rewrite the HTML.

import { htmlToPlain } from '#renderer/core/html/html-to-plain.ts'
import { isShownInDraft } from '#renderer/mail/thread-files.ts'
import { bareAddressOf } from '#shared/mail/addresses.ts'
import type { ReconciledAttachment } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { AgentDraftParams } from './card-context.ts'
import { digestText } from './draft-binding.ts'

type Recipients = readonly string[] | null | undefined

/** `held` lists the files as the server reports them. */
export const digestSaved = (
  { to, cc, bcc, subject, body, attachments = [] }: AgentDraftParams,
  held?: readonly ReconciledAttachment[],
): string => {
  const files = (held ?? attachments).filter(({ isInline }) => !isInline).map(({ filename }) => filename)
  return digest([to, cc, bcc], subject, body, files)
}

export const digestStored = ({ to, cc, bcc, subject, htmlBody, textBody, attachments }: EmailRow): string => {
  const files = (attachments ?? [])
    .filter(file => !isShownInDraft(file, htmlBody))
    .map(({ filename }) => filename)
  return digest([to, cc, bcc], subject, htmlBody || textBody || '', files)
}

const digest = (
  people: readonly Recipients[],
  subject: string | null | undefined,
  body: string,
  files: readonly (string | null)[],
): string =>
  digestText(
    JSON.stringify([
      people.map(list => (list ?? []).map(bareAddressOf).toSorted()),
      (subject ?? '').trim(),
      htmlToPlain(body).replace(/\s+/g, ''),
      files.toSorted(),
    ]),
  )
