// Reads the mailbox rules that the agent proposes, from a block of JSON in one of its messages.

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

/** An existing e-mail that the rule matches. */
export type RuleSample = Readonly<{
  from: string
  subject: string
  /** The id of the message. Without it, the sample cannot be opened. */
  id?: string
  /** Formatted for the user. */
  date?: string
}>

export type InboxRuleRow = InboxRule &
  Readonly<{
    /** Unique within this proposal. */
    id: string
    samples: readonly RuleSample[]
    /** The number of matching messages in the counted days, and how many of them are still in the inbox. */
    matchCount?: number
    inboxCount?: number
    warning?: string
    /** The rule is not selected by default, so that the user has to confirm it. */
    needsAck?: true
    /** A short name for a rule with many senders. */
    name?: string
  }>

export type InboxRulesProposal = Mailbox &
  Readonly<{
    /** The number of days for which matching mail was counted. */
    windowDays: number
    rules: readonly InboxRuleRow[]
  }>

export type FoundProposal = Readonly<{
  draft: InboxRulesProposal
  /** The agent is writing a newer proposal. */
  stale: boolean
  /** The keys of rules that the previous proposal did not contain. */
  changes: readonly string[]
}>

type SpokenMessage = Readonly<{ role: string; content: string }>

export const PROVIDERS = ['gmail', 'outlook'] as const

const DEFAULT_WINDOW_DAYS = 30
const MAX_NAME_LENGTH = 60

// --- Finding the block in a message

export const carriesProposal = (content: string): boolean => content.includes(INBOX_RULES_FENCE)

/** Only the last block counts, even if it cannot be read, because it replaces the earlier ones. */
export const parseInboxRulesDraft = (content: string): InboxRulesProposal | null => {
  const start = content.lastIndexOf(INBOX_RULES_FENCE)
  if (start < 0) return null
  const block = content.slice(start + INBOX_RULES_FENCE.length)
  const end = block.search(CLOSING_FENCE)
  return end < 0 ? null : parseBlock(block.slice(0, end))
}

/** Returns the text without these blocks. */
export const hideInboxRulesBlocks = (content: string): string => hideBlocks(content, INBOX_RULES_FENCE)

/**
 * Identifies a proposal, so that the user's decisions can be assigned to its messages. The value is stored, so it must not
 * change.
 */
export const inboxRulesDraftKey = (draft: InboxRulesProposal | null | undefined): string | null =>
  draft ? digestDraft(draft) : null

const digestDraft = deriveOnce((draft: InboxRulesProposal) =>
  digestOf(JSON.stringify(draft)).toBase64({ alphabet: 'base64url' }),
)

export const inboxRulesAnchor = (content: string): string | null =>
  inboxRulesDraftKey(parseInboxRulesDraft(content))

// --- Finding the proposal in a conversation

/** Returns undefined for a message without a proposal, and null for a proposal that cannot be read. */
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

/** Returns the key of the last block with this proposal. The card shows below it. */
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

// --- Parsing the block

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

/** Returns null for a rule without conditions or without actions. */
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

/** Returns undefined for an empty list. */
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
