// Which of the e-mails that a turn has looked at are listed, and in which order.

import { accountOf } from '../blocks/email-references.ts'
import type { AgentEmailReference, EmailEnvelopeRef } from '../session/types.ts'

export type ArrangedReferences = Readonly<{
  listed: readonly AgentEmailReference[]
  /** Of a search for relevant e-mails. Those that may be relevant are counted, and not listed. */
  counts: Readonly<{ matched: number; uncertain: number; scanned: number }> | null
}>

/** What the mail cache tells of an e-mail. */
export type CachedEnvelope = Readonly<Pick<AgentEmailReference, 'subject' | 'from' | 'date'>>

export const arrangeReferences = (
  references: readonly AgentEmailReference[],
  scanTotal: number | undefined,
): ArrangedReferences => {
  if (!references.some(({ relevance }) => relevance)) return { listed: references, counts: null }
  const withVerdict = (verdict: string | undefined) =>
    references.filter(({ relevance }) => relevance?.verdict === verdict)
  const matched = withVerdict('matched').toSorted((one, other) => scoreOf(other) - scoreOf(one))
  return {
    listed: [...matched, ...withVerdict(undefined)],
    counts: {
      matched: matched.length,
      uncertain: withVerdict('uncertain').length,
      scanned: Math.max(references.length, scanTotal ?? 0),
    },
  }
}

const scoreOf = ({ relevance }: AgentEmailReference): number =>
  relevance?.probability ?? relevance?.confidence ?? -1

/** The same for every row of one e-mail. */
export const readKeyOf = (reference: AgentEmailReference): string =>
  [reference.platform, accountOf(reference), reference.message_id].join('|')

export const withEnvelope = (
  reference: AgentEmailReference,
  envelope: CachedEnvelope | undefined,
): AgentEmailReference =>
  envelope
    ? {
        ...reference,
        subject: reference.subject || envelope.subject,
        from: reference.from || envelope.from,
        date: reference.date || envelope.date,
      }
    : reference

export const envelopeRefOf = (reference: AgentEmailReference): EmailEnvelopeRef => {
  const { platform, account_id, account_email, message_id, thread_id, subject } = reference
  return { platform, account_id, account_email, message_id, thread_id, ...(subject && { subject }) }
}
