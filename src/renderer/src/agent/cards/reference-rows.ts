// Selects and sorts the e-mails that the card of a turn lists.

import { accountOf } from '../blocks/email-references.ts'
import type { AgentEmailReference, EmailEnvelopeRef } from '../session/types.ts'

export type ArrangedReferences = Readonly<{
  listed: readonly AgentEmailReference[]
  /** Null unless the agent has searched for relevant e-mails. Uncertain ones are counted but not listed. */
  counts: Readonly<{ matched: number; uncertain: number; scanned: number }> | null
}>

/** What the mail cache knows about an e-mail. */
export type CachedEnvelope = Readonly<Pick<AgentEmailReference, 'subject' | 'from' | 'date'>>

export const arrangeReferences = (
  references: readonly AgentEmailReference[],
  scanTotal: number | undefined,
): ArrangedReferences => {
  if (!references.some(({ relevance }) => relevance)) return { listed: references, counts: null }
  const filterByVerdict = (verdict: string | undefined) =>
    references.filter(({ relevance }) => relevance?.verdict === verdict)
  const matched = filterByVerdict('matched').toSorted((one, other) => scoreOf(other) - scoreOf(one))
  return {
    listed: [...matched, ...filterByVerdict(undefined)],
    counts: {
      matched: matched.length,
      uncertain: filterByVerdict('uncertain').length,
      scanned: Math.max(references.length, scanTotal ?? 0),
    },
  }
}

const scoreOf = ({ relevance }: AgentEmailReference): number =>
  relevance?.probability ?? relevance?.confidence ?? -1

/** Identifies an e-mail, and is the same for all of its rows. */
export const readKeyOf = (reference: AgentEmailReference): string =>
  [reference.platform, accountOf(reference), reference.message_id].join('|')

export const fillFromEnvelope = (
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
