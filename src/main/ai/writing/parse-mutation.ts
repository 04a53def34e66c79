// Checks the form of a proposal, so that later steps can rely on it. Only the window knows the draft and can tell
// whether the proposal fits it.

import { isRecord } from '#shared/outside-values.ts'
import { isTextList, type WireRecord, wireList, wireText } from '#shared/read-fields.ts'
import type { DraftMutation, DraftOperation, MutationRejection } from '#shared/types/ai-write.ts'

/**
 * Has exactly one of the two keys, so callers tell the cases apart with `in`.
 */
type Parsed = Readonly<{ mutation: DraftMutation } | { rejection: MutationRejection }>

/** `raw` is JSON, parsed or as a text. */
export const parseMutation = (raw: unknown): Parsed => {
  // The functions below throw at the first misfit, so a rejection names one problem even if there
  // are several.
  try {
    return { mutation: readMutation(typeof raw === 'string' ? decode(raw) : raw) }
  } catch (error) {
    // Only a misfit in the data becomes a rejection. Any other error is passed on instead of being
    // blamed on the server.
    if (!(error instanceof Malformed)) throw error
    return { rejection: { code: 'malformed_proposal', detail: error.message } }
  }
}

class Malformed extends Error {}

const decode = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    // Replaces the SyntaxError, which `parseMutation` would otherwise throw on to its caller.
    throw new Malformed('mutation was not valid JSON')
  }
}

const readMutation = (sent: unknown): DraftMutation => {
  if (!isRecord(sent)) throw new Malformed('mutation was not an object')
  const { base_revision, operations, suggested_actions: actions } = sent
  if (!isFilledText(base_revision)) throw new Malformed('base_revision missing')
  // A missing list and an empty one are refused alike.
  if (wireList(operations).length === 0) throw new Malformed('operations missing')
  // Null counts as absent. Spreading `false` below adds no key, so the result then has no
  // `suggested_actions` at all.
  const hasActions = actions !== undefined && actions !== null
  if (hasActions && !isSuggestedActions(actions))
    throw new Malformed('suggested_actions must contain rewrite and agent booleans')
  // Built field by field, which drops unknown fields at this level. A single bad operation refuses
  // the whole proposal.
  return {
    // A missing version is not replaced: the window refuses it.
    contract_version: wireText(sent.contract_version),
    request_id: wireText(sent.request_id),
    base_revision,
    ...(hasActions && { suggested_actions: actions }),
    summary: wireText(sent.summary),
    operations: wireList(operations).map(readOperation),
  }
}

const isFilledText = (value: unknown): value is string => typeof value === 'string' && value !== ''

const isSuggestedActions = (value: unknown): value is NonNullable<DraftMutation['suggested_actions']> =>
  isRecord(value) && typeof value.rewrite === 'boolean' && typeof value.agent === 'boolean'

const readOperation = (operation: unknown): DraftOperation => {
  // An array passes this check. It has no `type`, so `[]` is refused below as 'unknown operation
  // type undefined'.
  if (typeof operation !== 'object' || operation === null) throw new Malformed('operation was not an object')
  const fields = operation as WireRecord
  const { type } = fields
  // Must come before the field check, which calls the entry of `CHECKS` for this type.
  if (!isKnownType(type)) throw new Malformed(`unknown operation type ${nameOf(type)}`)
  const misfit = operationFieldError(type, fields)
  if (misfit) throw new Malformed(misfit)
  // The operation itself is returned, not a copy, so fields that no check knows are kept.
  return operation as DraftOperation
}

/** Some records cannot be converted to text. */
const nameOf = (value: unknown): string =>
  typeof value === 'object' && value !== null ? 'object' : String(value)

type Check = (fields: WireRecord) => string | undefined

/**
 * The undefined entry makes the field optional. Null is not in the list and is refused.
 */
const PREVIEW_MODES: readonly unknown[] = [undefined, 'word', 'paragraph']

/**
 * Takes the type first, so that three operations share one check and each message names its own.
 */
const checkTarget =
  (type: string): Check =>
  ({ target_id, html, preview_mode }) => {
    if (!isFilledText(target_id)) return `${type} is missing target_id`
    if (typeof html !== 'string') return `${type} is missing html`
    return PREVIEW_MODES.includes(preview_mode) ? undefined : `${type} has an invalid preview_mode`
  }

const checkRecipients: Check = fields => {
  const misfit = ['to', 'cc', 'bcc'].find(name => !isTextList(fields[name]))
  // When all three lists fit, `find` gives undefined, and `&&` passes that on as "no misfit".
  return misfit && `set_recipients ${misfit} is not a list of addresses`
}

const checkNoChange: Check = ({ suggest_agent_handoff, message }) => {
  // Null is refused here, since its `typeof` is 'object'.
  if (!['undefined', 'boolean'].includes(typeof suggest_agent_handoff))
    return 'no_change suggest_agent_handoff must be a boolean'
  return wireText(message).trim() ? undefined : 'no_change is missing message'
}

/**
 * The Record type demands a check for every operation type, and the same keys decide which types
 * `isKnownType` accepts.
 */
const CHECKS: Readonly<Record<DraftOperation['type'], Check>> = {
  replace_body: checkTarget('replace_body'),
  insert_at_anchor: checkTarget('insert_at_anchor'),
  replace_selection: checkTarget('replace_selection'),
  // An empty subject is allowed.
  set_subject: ({ subject }) => (typeof subject === 'string' ? undefined : 'set_subject is missing subject'),
  set_recipients: checkRecipients,
  ask_clarification: ({ question }) =>
    isFilledText(question) ? undefined : 'ask_clarification is missing question',
  no_change: checkNoChange,
}

/**
 * Looks at own keys only. With `in`, the inherited name 'constructor' would pass as a known type.
 */
const isKnownType = (type: unknown): type is DraftOperation['type'] =>
  typeof type === 'string' && Object.hasOwn(CHECKS, type)

/** Undefined when the fields fit the type. */
const operationFieldError = (type: DraftOperation['type'], fields: WireRecord): string | undefined =>
  CHECKS[type](fields)
