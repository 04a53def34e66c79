// Lines in the first message of a conversation about a rule that the conversation reads back later: which rule is changed,
// and which agent the user has chosen for a new one. Their values are encoded, so each stays on its line.

import { RULE_AGENT_MARKER, RULE_TARGET_MARKER } from '#shared/agent/rule-formats.ts'
import { isRecord, textOf } from '#shared/outside-values.ts'
import { isTextList, textOrNull, wordOf } from '#shared/read-fields.ts'

/** The rule that a conversation changes. */
export type EmailRuleTarget = Readonly<{
  slug: string
  /** "email": the server has a condition and revisions of it. "sandbox": a skill of the agent, and only a text. */
  source: (typeof SOURCES)[number]
  /** Of a skill of the agent. */
  ownerDorovId?: string | null
  /** The complete definition. */
  body: string
  name: string
  /** The condition, or empty. */
  when: string
  actions: readonly string[]
  /** "scheduled", "auto_run" or "on_demand". */
  mode: string
  /** Never newer than `body`. */
  revision?: string | null
}>

/** The agent of the team chat that handles the mail of a new rule. */
export type RuleAgentSelection = Readonly<{ id: string; displayName: string }>

const SOURCES = ['email', 'sandbox'] as const
const AGENT_ID = /^agent_\w{1,122}$/
const MAX_AGENT_NAME_LENGTH = 200

export const ruleTargetLine = (target: EmailRuleTarget): string => `${RULE_TARGET_MARKER}${encode(target)}\n`

export const ruleAgentLine = (agent: RuleAgentSelection): string => `${RULE_AGENT_MARKER}${encode(agent)}\n`

/** Of the first such line. The marker need not begin it. */
export const parseEmailRuleTarget = (seed: string): EmailRuleTarget | null => {
  const value = decode(findTargetText(seed))
  if (!isRecord(value)) return null
  const target = { ...value, when: value.when ?? '' }
  return isRuleTarget(target) ? target : null
}

/** What stands between the marker and the end of its line. A line that nothing ends was cut off. */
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

/** Undefined for what `encode` has not written. */
const decode = (text: string): unknown => {
  try {
    return JSON.parse(decodeURIComponent(text))
  } catch {
    return undefined
  }
}
