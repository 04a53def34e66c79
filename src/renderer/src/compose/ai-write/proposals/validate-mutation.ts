// Checks whether a proposal of the assistant fits the draft as it is now. Whatever it names must still be there, and no
// two of its changes may get in each other's way.

import type {
  DraftMutation,
  DraftOperation,
  EditorSnapshot,
  MutationRejection,
} from '#shared/types/ai-write.ts'
import { bareAddresses } from '../../typed-addresses.ts'
import {
  ALL_OPERATIONS,
  BODY_TARGET_ID,
  CONTRACT_VERSION,
  protectedSegmentIds,
  SINGLETON,
  targetIdsByKind,
} from './contract.ts'

type Operations = DraftMutation['operations']
type OperationType = DraftOperation['type']
type Placed = Readonly<{ type: OperationType; id: string; segmentId: string }>

/** Lists everything that is wrong with a proposal, so that all of it can be reported. Empty when it may be applied. */
export const validateMutation = (
  mutation: DraftMutation,
  snapshot: EditorSnapshot,
  supported: readonly OperationType[] = ALL_OPERATIONS,
): readonly MutationRejection[] => {
  const { operations } = mutation
  const placed = operations.flatMap(operation => placeOf(operation, snapshot))
  return [
    ...checkVersions(mutation, snapshot),
    ...checkEach(operations, snapshot, supported),
    ...checkSharedSegments(placed),
    ...checkExclusiveOperations(operations),
    ...checkDiscarded(operations, placed, snapshot),
    ...SINGLETON.filter(type => operations.filter(operation => operation.type === type).length > 1).map(
      type => conflict(`${type} appears twice`),
    ),
  ]
}

const conflict = (detail: string): MutationRejection => ({ code: 'conflicting_operations', detail })

/** The place within a segment that an operation names. Empty when it names none, or one that is not there. */
const placeOf = (operation: DraftOperation, { anchors, selections }: EditorSnapshot): readonly Placed[] => {
  const { type } = operation
  if (type !== 'insert_at_anchor' && type !== 'replace_selection') return []
  const { target_id: id } = operation
  const places = type === 'insert_at_anchor' ? anchors : selections
  const segmentId = Object.hasOwn(places, id) ? places[id]?.segmentId : undefined
  return segmentId === undefined ? [] : [{ type, id, segmentId }]
}

function* checkVersions(
  { contract_version: version, base_revision: base }: DraftMutation,
  { revision }: EditorSnapshot,
): Generator<MutationRejection> {
  if (version !== CONTRACT_VERSION)
    yield { code: 'contract_version_mismatch', detail: `got ${version}, expected ${CONTRACT_VERSION}` }
  if (base !== revision)
    yield { code: 'stale_revision', detail: `proposal is for ${base}, editor is at ${revision}` }
}

function* checkEach(
  operations: Operations,
  snapshot: EditorSnapshot,
  supported: readonly OperationType[],
): Generator<MutationRejection> {
  const targets = targetIdsByKind(snapshot)
  const known = new Set([
    ...Object.values(targets).flatMap(ids => [...ids]),
    ...protectedSegmentIds(snapshot),
  ])
  const seen = new Set<string>()
  for (const operation of operations) {
    const { type } = operation
    if (!supported.includes(type))
      yield { code: 'unsupported_capability', detail: `${type} not supported by this client` }
    if (operation.type === 'set_recipients') {
      const { to, cc, bcc } = operation
      const unusable = [...to, ...cc, ...bcc].filter(entry => bareAddresses(entry).length !== 1)
      yield* unusable.map(detail => ({ code: 'invalid_recipient', detail }))
    }
    if (!('target_id' in operation)) continue
    const { target_id: id } = operation
    if (!known.has(id))
      yield { code: 'unknown_target', detail: `${type} targets ${id}, which is not in the editor` }
    else if (!targets[operation.type].has(id))
      yield { code: 'target_kind_mismatch', detail: `${type} may not target ${id}` }
    const name = `${type}:${id}`
    if (seen.has(name)) yield conflict(`${name} appears twice`)
    seen.add(name)
  }
}

/** Refuses two changes of one segment: the offsets of the second would be wrong after the first. */
function* checkSharedSegments(placed: readonly Placed[]): Generator<MutationRejection> {
  const claims = new Map<string, string>()
  for (const { type, id, segmentId } of placed) {
    const claim = claims.get(segmentId)
    if (claim === undefined) claims.set(segmentId, id)
    else yield conflict(`${type} on ${id} and ${claim} both edit segment ${segmentId}`)
  }
}

function* checkExclusiveOperations(operations: Operations): Generator<MutationRejection> {
  const hasCompany = (type: OperationType): boolean =>
    operations.some(operation => operation.type === type) &&
    operations.some(operation => operation.type !== type)
  if (hasCompany('ask_clarification'))
    yield { code: 'clarification_not_exclusive', detail: 'ask_clarification must be the only operation' }
  if (hasCompany('no_change')) yield conflict('no_change must be the only operation')
}

/** Refuses changes of a part that a new text takes away. Quote and signatures outlive a new body. */
function* checkDiscarded(
  operations: Operations,
  placed: readonly Placed[],
  { segments }: EditorSnapshot,
): Generator<MutationRejection> {
  const replaced = new Set(
    operations.flatMap(operation => (operation.type === 'replace_body' ? operation.target_id : [])),
  )
  const replacesAll = replaced.delete(BODY_TARGET_ID)
  const retained = new Set(
    segments.filter(segment => segment.protected || segment.preserve_on_body_replace).map(({ id }) => id),
  )
  const discarded = replacesAll ? [...replaced.difference(retained)].sort() : []
  if (discarded.length > 0)
    yield conflict(
      `replace_body on ${BODY_TARGET_ID} discards segment(s) ${discarded.join(', ')} another replace_body edits`,
    )
  for (const { type, segmentId } of placed) {
    if (replaced.has(segmentId) || (replacesAll && !retained.has(segmentId)))
      yield conflict(`replace_body discards segment ${segmentId} that ${type} edits`)
  }
}
