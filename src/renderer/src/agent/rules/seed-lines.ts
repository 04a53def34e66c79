// Encoded lines in the first message of a conversation about a rule. The conversation later reads them back to find the rule
// that is being changed, or the agent that was chosen for a new one.

import { RULE_AGENT_MARKER, RULE_TARGET_MARKER } from '#shared/agent/rule-formats.ts'
import { isRecord, textOf } from '#shared/outside-values.ts'
import { isTextList, textOrNull, wordOf } from '#shared/read-fields.ts'

/** The rule that a conversation changes. */
export type EmailRuleTarget = Readonly<{
  slug: string
  /** "email": a mail rule with a condition and revisions. "sandbox": a skill of the agent, which is only a text. */
  source: (typeof SOURCES)[number]
  /** Only for a skill of the agent. */
  ownerDorovId?: string | null
  /** The complete definition. */
  body: string
  name: string
  /** The condition. May be empty. */
  when: string
  actions: readonly string[]
  /** "scheduled", "auto_run" or "on_demand". */
  mode: string
  /** Never newer than `body`. */
  revision?: string | null
}>

/** The agent of the team chat that runs a new rule. */
export type RuleAgentSelection = Readonly<{ id: string; displayName: string }>

const SOURCES = ['email', 'sandbox'] as const
const AGENT_ID = /^agent_\w{1,122}$/
const MAX_AGENT_NAME_LENGTH = 200

export const ruleTargetLine = (target: EmailRuleTarget): string => `${RULE_TARGET_MARKER}${encode(target)}\n`

export const ruleAgentLine = (agent: RuleAgentSelection): string => `${RULE_AGENT_MARKER}${encode(agent)}\n`

/** Reads the first such line. The marker can be in the middle of a line. */
export const parseEmailRuleTarget = (seed: string): EmailRuleTarget | null => {
  const value = decode(findTargetText(seed))
  if (!isRecord(value)) return null
  const target = { ...value, when: value.when ?? '' }
  return isRuleTarget(target) ? target : null
}

/** Returns the text between the marker and the end of its line. Ignores a line without an end, because it was cut off. */
const findTargetText = (seed: string): string => {
  let at = seed.indexOf(RULE_TARGET_MARKER)
  while (at >= 0) {
    const start = at + RULE_TARGET_MARKER.length
    const end = seed.indexOf('\n', start)
    if (end < 0) return ''
    if (end > start) return seed.slice(start, end)
    at = seed.indexOf(RULE_TARGET_MARKER, end)
  }
  return ''
}

const isRuleTarget = (value: Readonly<Record<string, unknown>>): value is EmailRuleTarget => {
  const { slug, source, body, name, when, mode, actions, ownerDorovId = null, revision = null } = value
  return (
    textOf(slug) !== '' &&
    wordOf(SOURCES, source) !== undefined &&
    textOf(body).trim() !== '' &&
    [name, when, mode].every(text => typeof text === 'string') &&
    isTextList(actions) &&
    [ownerDorovId, revision].every(text => textOrNull(text) === text)
  )
}

export const parseEmailRuleAgent = (seed: string): RuleAgentSelection | null => {
  const line = seed.split('\n').find(text => text.startsWith(RULE_AGENT_MARKER))
  const value = decode(line?.slice(RULE_AGENT_MARKER.length) ?? '')
  if (!isRecord(value)) return null
  const id = textOf(value.id)
  const displayName = textOf(value.displayName)
  const isNamed = displayName.trim() !== '' && displayName.length <= MAX_AGENT_NAME_LENGTH
  return AGENT_ID.test(id) && isNamed ? { id, displayName } : null
}

const encode = (value: object): string => encodeURIComponent(JSON.stringify(value))

/** Returns undefined for text that `encode` has not written. */
const decode = (text: string): unknown => {
  try {
    return JSON.parse(decodeURIComponent(text))
  } catch {
    return undefined
  }
}
