// Parses the steps that a rule carries out without the agent. If any part is invalid, all of them are dropped: a rule must
// never do only a part of what the user has seen.

import {
  FAST_VERBS,
  LOCATION_VERBS,
  MAX_FORWARD_RECIPIENTS,
  MAX_STEPS,
  type NAMED_VERBS,
} from '#shared/agent/rule-formats.ts'
import { isRecord, textOf } from '#shared/outside-values.ts'
import { firstOf, type WireRecord, wordOf } from '#shared/read-fields.ts'

type FastVerb = (typeof FAST_VERBS)[number]
type NamedVerb = (typeof NAMED_VERBS)[number]

export type RuleQuickAction =
  | Readonly<{ action: 'forward'; to: readonly string[] }>
  | Readonly<{ action: 'delete'; permanent?: true }>
  | Readonly<{ action: Exclude<FastVerb, 'forward' | 'delete'> }>

export type RuleStep =
  | RuleQuickAction
  | Readonly<{ action: 'move_to_folder'; folder: string }>
  | Readonly<{ action: 'add_label' | 'remove_label'; label: string }>

const VERB_SYNONYMS: ReadonlyMap<string, FastVerb> = new Map([
  ['trash', 'delete'],
  ['move_to_trash', 'delete'],
  ['read', 'mark_read'],
  ['mark_as_read', 'mark_read'],
  ['unread', 'mark_unread'],
  ['mark_as_unread', 'mark_unread'],
  ['flag', 'star'],
  ['spam', 'mark_spam'],
  ['junk', 'mark_spam'],
  ['mark_as_spam', 'mark_spam'],
])

const NAMED_SYNONYMS: ReadonlyMap<string, NamedVerb> = new Map([
  ['move', 'move_to_folder'],
  ['move_to', 'move_to_folder'],
  ['move to folder', 'move_to_folder'],
  ['label', 'add_label'],
  ['add label', 'add_label'],
  ['apply_label', 'add_label'],
  ['add_category', 'add_label'],
  ['remove label', 'remove_label'],
  ['remove_category', 'remove_label'],
])

const EMAIL_ADDRESS = /^[^\s@<>"(),:;[\]\\]+@(?:[\p{L}\p{M}\p{N}-]+\.)+[\p{L}\p{M}\p{N}-]+$/u

/** Parses a single action without a folder or label. */
export const parseRuleQuickAction = (raw: unknown): RuleQuickAction | undefined => {
  if (!isRecord(raw)) return undefined
  const action = canonicalVerb(raw.action)
  if (action === 'forward') {
    const to = recipients(parameterOf(raw, 'to'))
    return to && { action, to }
  }
  if (action === 'delete')
    return parameterOf(raw, 'permanent') === true ? { action, permanent: true } : { action }
  return action && { action }
}

/** Parses several actions in order, or a single one that needs the name of a folder or label. */
export const parseRuleQuickSteps = (raw: unknown): readonly RuleStep[] | undefined => {
  const entries: readonly unknown[] = Array.isArray(raw) ? raw : [raw]
  if (entries.length > MAX_STEPS) return undefined
  const steps = entries.flatMap(entry => parseRuleStep(entry) ?? [])
  const places = steps.filter(({ action }) => wordOf(LOCATION_VERBS, action))
  const forwards = steps.filter(({ action }) => action === 'forward')
  const isWhole = steps.length === entries.length && places.length <= 1 && forwards.length <= 1
  return isWhole && needsStepList(steps) ? steps : undefined
}

const needsStepList = (steps: readonly RuleStep[]): boolean =>
  steps.length > 1 || steps.some(step => 'folder' in step || 'label' in step)

/** Parses one step of a list. */
export const parseRuleStep = (raw: unknown): RuleStep | undefined => {
  if (!isRecord(raw)) return undefined
  const name = textOf(raw.action).trim().toLowerCase()
  const action = NAMED_SYNONYMS.get(name) ?? name
  if (action === 'move_to_folder') {
    const folder = targetName(parameterOf(raw, 'folder', 'folder_name'))
    return folder ? { action, folder } : undefined
  }
  if (action === 'add_label' || action === 'remove_label') {
    const label = targetName(parameterOf(raw, 'label', 'label_name', 'category'))
    return label ? { action, label } : undefined
  }
  return parseRuleQuickAction(raw)
}

/** Some agents write the parameters beside the action, others into a separate record. */
const parameterOf = (raw: WireRecord, ...names: readonly string[]): unknown =>
  firstOf(raw, ...names) ?? (isRecord(raw.params) ? firstOf(raw.params, ...names) : undefined)

const canonicalVerb = (action: unknown): FastVerb | undefined => {
  const verb = textOf(action).trim().toLowerCase().replace(/[\s-]/g, '_')
  return wordOf(FAST_VERBS, verb) ?? VERB_SYNONYMS.get(verb)
}

const recipients = (raw: unknown): readonly string[] | undefined => {
  const entries: readonly unknown[] = typeof raw === 'string' ? raw.split(',') : Array.isArray(raw) ? raw : []
  // Anything but a text becomes an invalid address, which makes the whole list invalid.
  const addresses = entries.map(entry => (typeof entry === 'string' ? entry.trim() : '?')).filter(Boolean)
  const isUsable = addresses.length > 0 && addresses.length <= MAX_FORWARD_RECIPIENTS
  return isUsable && addresses.every(address => EMAIL_ADDRESS.test(address)) ? addresses : undefined
}

/** Returns the name of a folder or label, or an empty text if no provider would accept it. */
const targetName = (raw: unknown): string => {
  const name = textOf(raw).trim()
  return /[\p{Cc}\u2028\u2029]/u.test(name) ? '' : name
}
