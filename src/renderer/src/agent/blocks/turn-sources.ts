// Gathers the results of the agent's mail commands in one card for each turn. The card lists every e-mail once, with all that
// is known about it.

import { omitUndefined } from '#shared/read-fields.ts'
import type {
  AgentEmailReference,
  EmailReferenceResultBlock,
  TranscriptBlock,
  TurnEmailSourcesBlock,
} from '../session/types.ts'
import { deriveOnce } from './derive-once.ts'
import { accountOf } from './email-references.ts'
import { getVedovudEmailCommand } from './mail-commands.ts'
import { changeSegments } from './segments.ts'

/** Replaces the blocks of mail commands by that card. A turn that is still running shows none. */
export const attachVedovudSourcesToTurns = (
  blocks: readonly TranscriptBlock[],
  isAnswering = false,
): readonly TranscriptBlock[] =>
  changeSegments(
    blocks,
    () => true,
    (segment, isLast) => {
      const [first, ...others] = segment.filter(isMarker)
      if (!first) return segment
      const drawn = segment.filter(block => !isMarker(block))
      const { sources, place } = gatherSources(first, ...others)
      if (!sources || (isLast && isAnswering)) return drawn
      const afterAnswer = drawn.findLastIndex(({ type }) => type === 'prose') + 1
      const atCommand = segment.slice(0, segment.indexOf(place)).filter(block => !isMarker(block)).length
      return drawn.toSpliced(afterAnswer || atCommand, 0, sources)
    },
  )

const isMarker = (block: TranscriptBlock): block is EmailReferenceResultBlock =>
  block.type === 'email-reference-result'

type Sources = Readonly<{
  sources: TurnEmailSourcesBlock | null
  /** The command at whose place the card shows when the turn has no answer. */
  place: EmailReferenceResultBlock
}>

const gatherSources = deriveOnce(
  (first: EmailReferenceResultBlock, ...others: readonly EmailReferenceResultBlock[]): Sources => {
    const markers = [first, ...others]
    const reads = markers.filter(
      ({ toolCall, references }) =>
        references.length > 0 && getVedovudEmailCommand(toolCall)?.action === 'read',
    )
    // E-mails that the agent has read matter more than the lists in which it has looked for them.
    const chosen = reads.length > 0 ? reads : markers
    const known = markers.flatMap(({ references }) => references)
    const found = withProviderIds(
      chosen.flatMap(({ references }) => references),
      known,
    )
    const references = dedupeVedovudEmailReferences(
      withTurnEnvelopes(dedupeVedovudEmailReferences(found), dedupeVedovudEmailReferences(known)),
    )
    const refusalReason = markers.find(marker => marker.refusalReason)?.refusalReason
    const scanTotals = markers.flatMap(({ scanTotal }) => scanTotal ?? [])
    const [place = first] = chosen
    if (references.length === 0 && !refusalReason) return { sources: null, place }
    const sources = omitUndefined<TurnEmailSourcesBlock>({
      type: 'turn-email-sources',
      key: `turn-email-sources-${place.key}`,
      references: reads.length > 0 ? references.map(removeRelevance) : references,
      unavailableReason: references.length > 0 ? undefined : refusalReason,
      scanTotal: scanTotals.length > 0 ? Math.max(...scanTotals) : undefined,
    })
    return { sources, place }
  },
)

const removeRelevance = (reference: AgentEmailReference): AgentEmailReference =>
  omitUndefined({ ...reference, relevance: undefined })

/** The agent reads an e-mail by the short name from a list. Opening it in the mailbox needs the provider's id. */
const withProviderIds = (
  references: readonly AgentEmailReference[],
  known: readonly AgentEmailReference[],
): readonly AgentEmailReference[] => {
  const byHandle = new Map(
    known.flatMap(reference =>
      reference.agent_handle && reference.message_id ? [[reference.agent_handle, reference] as const] : [],
    ),
  )
  return references.map(reference => {
    const listed = byHandle.get(reference.message_id)
    if (!listed) return reference
    return {
      ...reference,
      message_id: listed.message_id,
      agent_handle: reference.message_id,
      platform: reference.platform || listed.platform,
      account_email: reference.account_email || listed.account_email,
    }
  })
}

/** Fills gaps in each reference from other references of the same turn. */
const withTurnEnvelopes = (
  references: readonly AgentEmailReference[],
  envelopes: readonly AgentEmailReference[],
): readonly AgentEmailReference[] => {
  const nameOf = ({ platform, message_id: id }: AgentEmailReference): string =>
    `${platform.toLowerCase()}|${id}`
  const byName = new Map<string, AgentEmailReference>()
  for (const envelope of envelopes) {
    const known = byName.get(nameOf(envelope))
    byName.set(nameOf(envelope), known ? mergeReference(known, envelope) : envelope)
  }
  /** Maps each account to one of its e-mails. */
  const accountsOf = (platform: string): ReadonlyMap<string, AgentEmailReference> =>
    new Map(
      envelopes
        .filter(envelope => accountOf(envelope) && envelope.platform.toLowerCase() === platform.toLowerCase())
        .map(envelope => [accountOf(envelope), envelope]),
    )
  return references.map(reference => {
    if (!reference.message_id) return reference
    const envelope = byName.get(nameOf(reference))
    const whole = envelope ? mergeReference(reference, envelope) : reference
    const [known, ...others] = accountOf(whole) ? [] : accountsOf(whole.platform).values()
    if (!known || others.length > 0) return whole
    return { ...whole, account_id: known.account_id, account_email: known.account_email }
  })
}

/** Keeps the order of first appearance. */
const dedupeVedovudEmailReferences = (
  references: readonly AgentEmailReference[],
): readonly AgentEmailReference[] => {
  const merged = new Map<unknown, AgentEmailReference>()
  for (const reference of references) {
    const { platform, group_id: groupId, message_id: id } = reference
    const account = accountOf(reference).toLowerCase()
    const identity = id ? [platform.toLowerCase(), account, groupId, id].join('|') : reference
    const known = merged.get(identity)
    merged.set(identity, known ? mergeReference(known, reference) : reference)
  }
  return [...merged.values()]
}

/** `first` wins where both have a value. */
const mergeReference = (first: AgentEmailReference, second: AgentEmailReference): AgentEmailReference => ({
  ...second,
  ...(Object.fromEntries(
    Object.entries(first).filter(([, value]) => value !== ''),
  ) as Partial<AgentEmailReference>),
})
