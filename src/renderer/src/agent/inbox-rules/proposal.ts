// The rules for the user's own mailbox that the agent proposes: a block of JSON in one of its messages.

import { INBOX_RULES_FENCE, MAX_SAMPLES } from '#shared/agent/rule-formats.ts'
import { digestOf } from '#shared/digest.ts'
import { isRecord, parseJson } from '#shared/outside-values.ts'
import {
  finiteNumber,
  omitUndefined,
  recordOf,
  stringsIn,
  trimmedText,
  wireList,
  wordOf,
} from '#shared/read-fields.ts'
import { cutText } from '#shared/text/cut.ts'
import { deriveOnce } from '../blocks/derive-once.ts'
import { CLOSING_FENCE, hideBlocks } from '../blocks/hidden-blocks.ts'
import type { ProseBlock, TranscriptBlock } from '../session/types.ts'
import { type InboxRule, inboxRuleKey, type Mailbox } from './rule-key.ts'

/** Mail that the rule matches today. */
export type RuleSample = Readonly<{
  from: string
  subject: string
  /** The message's. Without it the sample cannot be opened. */
  id?: string
  /** As it is shown. */
  date?: string
}>

export type InboxRuleRow = InboxRule &
  Readonly<{
    /** Within this proposal. */
    id: string
    samples: readonly RuleSample[]
    /** How much mail of the window matches, and how much of that is still in the inbox. */
    matchCount?: number
    inboxCount?: number
    warning?: string
    /** The user has to choose it. */
    needsAck?: true
    /** Short, for a rule with many senders. */
    name?: string
  }>

export type InboxRulesProposal = Mailbox &
  Readonly<{
    /** Over how many days the mail was counted. */
    windowDays: number
    rules: readonly InboxRuleRow[]
  }>

export type FoundProposal = Readonly<{
  draft: InboxRulesProposal
  /** The agent is writing a newer one. */
  stale: boolean
  /** The keys of the rules that the proposal before did not have. */
  changes: readonly string[]
}>

type SpokenMessage = Readonly<{ role: string; content: string }>

export const PROVIDERS = ['gmail', 'outlook'] as const

const DEFAULT_WINDOW_DAYS = 30
const MAX_NAME_LENGTH = 60

// --- The block in a message

export const carriesProposal = (content: string): boolean => content.includes(INBOX_RULES_FENCE)

/** The last block counts, also when it cannot be read: the agent has replaced the ones before. */
export const parseInboxRulesDraft = (content: string): InboxRulesProposal | null => {
  const start = content.lastIndexOf(INBOX_RULES_FENCE)
  if (start < 0) return null
  const block = content.slice(start + INBOX_RULES_FENCE.length)
  const end = block.search(CLOSING_FENCE)
  return end < 0 ? null : parseBlock(block.slice(0, end))
}

/** The text without these blocks. */
export const hideInboxRulesBlocks = (content: string): string => hideBlocks(content, INBOX_RULES_FENCE)

/** Ties what the user decides to the messages that show this proposal. It is stored. */
export const inboxRulesDraftKey = (draft: InboxRulesProposal | null | undefined): string | null =>
  draft ? digestDraft(draft) : null

const digestDraft = deriveOnce((draft: InboxRulesProposal) =>
  digestOf(JSON.stringify(draft)).toBase64({ alphabet: 'base64url' }),
)

export const inboxRulesAnchor = (content: string): string | null =>
  inboxRulesDraftKey(parseInboxRulesDraft(content))

// --- In a conversation

/** Undefined for a message that proposes nothing, null for a proposal that cannot be read. */
const proposalOf = deriveOnce(({ role, content }: SpokenMessage) =>
  role === 'assistant' && carriesProposal(content) ? parseInboxRulesDraft(content) : undefined,
)

export const latestInboxRulesProposal = (
  messages: readonly SpokenMessage[],
  isStreaming = false,
): FoundProposal | null => {
  let draft: InboxRulesProposal | undefined
  let stale = false
  for (const message of messages.toReversed()) {
    const proposal = proposalOf(message)
    if (proposal === undefined) continue
    if (draft) {
      if (proposal) return { draft, stale, changes: addedRules(draft, proposal) }
    } else if (proposal) draft = proposal
    else if (isStreaming && message === messages.at(-1)) stale = true
    else return null
  }
  return draft ? { draft, stale, changes: [] } : null
}

const addedRules = deriveOnce((draft: InboxRulesProposal, earlier: InboxRulesProposal): readonly string[] => {
  const known = new Set(earlier.rules.map(rule => inboxRuleKey(earlier, rule)))
  return draft.rules.map(rule => inboxRuleKey(draft, rule)).filter(key => !known.has(key))
})

/** The key of the block below which the card stands: the last one that shows the proposal. */
export const inboxRulesCardHostKey = (
  blocks: readonly TranscriptBlock[],
  draft: InboxRulesProposal | null | undefined,
): string | null => {
  const key = inboxRulesDraftKey(draft)
  if (key === null) return null
  return blocks.findLast(block => block.type === 'prose' && anchorOf(block) === key)?.key ?? null
}

const anchorOf = deriveOnce(({ content }: ProseBlock) =>
  carriesProposal(content) ? inboxRulesAnchor(content) : null,
)

// --- Reading it

const parseBlock = (json: string): InboxRulesProposal | null => {
  const { account: address, provider: word, window_days, rules: entries } = recordOf(parseJson(json))
  const account = trimmedText(address)
  const provider = wordOf(PROVIDERS, word)
  if (!account || !provider) return null
  const rules = new Map<string, InboxRuleRow>()
  for (const entry of wireList(entries)) {
    const rule = parseRow(entry)
    if (rule && !rules.has(rule.id)) rules.set(rule.id, rule)
  }
  if (rules.size === 0) return null
  const days = finiteNumber(window_days) ?? 0
  return {
    account,
    provider,
    windowDays: days > 0 ? days : DEFAULT_WINDOW_DAYS,
    rules: [...rules.values()],
  }
}

const parseRow = (entry: unknown): InboxRuleRow | null => {
  const row = recordOf(entry)
  const id = trimmedText(row.id)
  const rule = parseRule(row)
  if (!id || !rule) return null
  return omitUndefined({
    id,
    ...rule,
    samples: wireList(row.samples).flatMap(parseSample).slice(0, MAX_SAMPLES),
    matchCount: countIn(row.match_count),
    inboxCount: countIn(row.inbox_count),
    warning: trimmedText(row.warning),
    needsAck: row.needs_ack === true || undefined,
    name: cutText(trimmedText(row.name) ?? '', MAX_NAME_LENGTH) || undefined,
  })
}

/** Null for a rule that would match nothing, or do nothing. */
export const parseRule = ({ conditions, actions }: Readonly<Record<string, unknown>>): InboxRule | null => {
  if (!isRecord(conditions) || !isRecord(actions)) return null
  const rule: InboxRule = {
    conditions: omitUndefined({
      from: filledTexts(conditions.from),
      subject_contains_any: filledTexts(conditions.subject_contains_any),
    }),
    actions: omitUndefined({
      move_to: trimmedText(actions.move_to),
      add_label: trimmedText(actions.add_label),
      archive: actions.archive === true || undefined,
      mark_read: actions.mark_read === true || undefined,
    }),
  }
  return Object.keys(rule.conditions).length > 0 && Object.keys(rule.actions).length > 0 ? rule : null
}

/** Undefined when none is left. */
const filledTexts = (list: unknown): readonly string[] | undefined => {
  const texts = stringsIn(list).flatMap(text => text.trim() || [])
  return texts.length > 0 ? texts : undefined
}

const parseSample = (entry: unknown): readonly RuleSample[] => {
  const { from, subject, id, date } = recordOf(entry)
  if (typeof from !== 'string' || typeof subject !== 'string') return []
  return [omitUndefined({ from, subject, id: trimmedText(id), date: trimmedText(date) })]
}

export const countIn = (value: unknown): number | undefined => {
  const count = finiteNumber(value)
  return count === undefined || count < 0 ? undefined : Math.floor(count)
}
