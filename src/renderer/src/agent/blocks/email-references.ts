// Finds the e-mails that the agent has looked at, in the output of its mail commands.

import { formatRecipient } from '#shared/mail/recipients.ts'
import { isRecord, parseJson, recordOf, textOf } from '#shared/outside-values.ts'
import {
  filledText,
  finiteNumber,
  firstOf,
  idText,
  omitUndefined,
  type WireRecord,
  wireBoolean,
  wireList,
  wordOf,
} from '#shared/read-fields.ts'
import { referencePlatform } from '../prompt-context.ts'
import type { AgentEmailReference, AgentMessage, RelevanceVerdict, WebToolCall } from '../session/types.ts'
import { isErrorMessage } from '../steps/tool-call.ts'
import { findJsonValue } from './embedded-json.ts'
import { getVedovudEmailCommand, getVedovudReadMessageIds, type MailToolCommand } from './mail-commands.ts'
import { TOOL_ERROR_MESSAGE_TYPE } from './render-kinds.ts'

export type MailFindings = Readonly<{
  references: readonly AgentEmailReference[]
  /** How many e-mails a search for relevant ones has looked at. */
  scanTotal?: number
  /** Why the command was refused. */
  refusalReason?: string
}>

/** Returns null when the call is no mail command, has no result yet, or has found nothing to show. */
export const readMailFindings = (toolCall: WebToolCall, result: AgentMessage | null): MailFindings | null => {
  const command = getVedovudEmailCommand(toolCall)
  if (!command || !result || result.messageType === TOOL_ERROR_MESSAGE_TYPE) return null
  const output = outputOf(result)
  const json = findJsonValue(output)
  const printed = parseVedovudEmailReferences(command, json)
  const references =
    printed.length > 0 ? printed : parseVedovudReadFallbackReferences(toolCall, command, output)
  const refusalReason = references.length > 0 ? undefined : parseVedovudEmailRefusalReason(output)
  if (references.length === 0 && !refusalReason) return null
  return omitUndefined({ references, scanTotal: parseVedovudRelevanceScanTotal(json), refusalReason })
}

/** Removes the first line if it reports how the command was executed. */
const outputOf = (result: AgentMessage): string =>
  result.content
    .trim()
    .replace(/^\[zub\].*/, '')
    .trim()

// --- Output in the form of records

const parseVedovudEmailReferences = (
  command: MailToolCommand,
  json: unknown,
): readonly AgentEmailReference[] => {
  const unique = new Map<string, AgentEmailReference>()
  for (const row of emailRowsIn(recordOf(json))) {
    const reference = normalizeReference(row, command)
    const { platform, message_id: messageId, thread_id: threadId } = reference
    const identity = JSON.stringify([platform, accountOf(reference), messageId, threadId])
    if (!unique.has(identity)) unique.set(identity, reference)
  }
  return [...unique.values()]
}

/** Commands print a list or a single e-mail, at the top level of the answer or inside it. */
const emailRowsIn = (answer: WireRecord): readonly WireRecord[] => {
  if (answer.status === 'error') return []
  const state = recordOf(answer.session_state)
  const list = [answer.emails, state.emails].map(wireList).find(({ length }) => length > 0)
  if (list) return list.filter(isRecord)
  const email = [state.email, answer.email].find(isRecord)
  if (email) return [email]
  // An answer that lists e-mails can have an id without being an e-mail itself.
  return !answer.emails && (answer.id || answer.message_id) ? [answer] : []
}

const normalizeReference = (row: WireRecord, command: MailToolCommand): AgentEmailReference => {
  const field = (...names: readonly string[]): string =>
    names.map(name => idText(row[name])).find(Boolean) ?? ''
  const providerId = filledText(row.provider_id)
  const shownId = field('message_id', 'messageId', 'id')
  const messageId = providerId ?? shownId
  const isRead = wireBoolean(firstOf(row, 'is_read', 'isRead'))
  return omitUndefined({
    message_id: messageId,
    thread_id: field('thread_id', 'threadId', 'conversation_id', 'conversationId'),
    conversation_id: field('conversation_id', 'conversationId'),
    group_id: field('group_id', 'groupId'),
    account_id: field('account_id', 'accountId'),
    account_email: field('account_email', 'accountEmail') || command.account,
    platform: referencePlatform(field('platform') || command.platform, messageId).toLowerCase(),
    subject: field('subject'),
    from: senderText(row.from) || senderText(row.sender),
    date: field('date', 'receivedDateTime', 'sentDateTime'),
    snippet: field('snippet', 'bodyPreview'),
    unread: wireBoolean(row.unread) ?? (isRead === undefined ? undefined : !isRead),
    agent_handle: providerId && shownId && shownId !== providerId ? shownId : undefined,
    relevance: command.action === 'read' ? undefined : normalizeRelevance(row.relevance),
  })
}

/** Providers send a sender as a text, or as a record that may lie inside another one. */
const senderText = (value: unknown): string => {
  if (typeof value === 'string') return value
  const sender = recordOf(value)
  const { name, email, address } = recordOf(sender.emailAddress ?? sender)
  return formatRecipient(textOf(name), textOf(email) || textOf(address))
}

const normalizeRelevance = (value: unknown): RelevanceVerdict | undefined => {
  const told = recordOf(value)
  const verdict = wordOf<RelevanceVerdict['verdict']>(['matched', 'uncertain'], told.verdict)
  return (
    verdict &&
    omitUndefined({
      verdict,
      probability: finiteNumber(told.probability),
      confidence: finiteNumber(told.confidence),
      reason: textOf(told.reason).trim() || undefined,
    })
  )
}

const parseVedovudRelevanceScanTotal = (json: unknown): number | undefined => {
  const summary = recordOf(firstOf(recordOf(json), 'relevance_summary', 'relevanceSummary'))
  const total = finiteNumber(summary.scanned)
  return total !== undefined && total >= 0 ? total : undefined
}

const parseVedovudEmailRefusalReason = (output: string): string | undefined => {
  const error = errorIn(output)
  return textOf(error?.message).trim() || textOf(error?.reason).trim() || undefined
}

const errorIn = (output: string): WireRecord | undefined => {
  const answer = output.startsWith('{') ? recordOf(parseJson(output)) : {}
  return [answer, recordOf(answer.data)].find(({ status }) => status === 'error')
}

// --- Output in a form that the agent has chosen

/** The output can have any form, but the agent has seen the e-mail that the command names. */
const parseVedovudReadFallbackReferences = (
  toolCall: WebToolCall,
  command: MailToolCommand,
  output: string,
): readonly AgentEmailReference[] => {
  // A stored result does not say whether its command failed, so this has to be read from the text.
  const hasFailed = errorIn(output) !== undefined || isErrorMessage(output)
  if (hasFailed || output === '(no output)' || isEmptyJqRender(output)) return []
  return getVedovudReadMessageIds(toolCall).map(id => normalizeReference({ id }, command))
}

/** The text comes from strangers: a pattern that could backtrack would freeze the window on a long line. */
const JQ_LABELED_LINE_RE = /^[^:]+:(.*)$/
const EMPTY_JQ_VALUES: ReadonlySet<string> = new Set([
  '',
  'null',
  'none',
  'undefined',
  'n/a',
  '[]',
  '{}',
  '[',
  ']',
  '{',
  '}',
])

/** Output with labels but no values, or only separating lines, means that the e-mail was not found. */
const isEmptyJqRender = (output: string): boolean =>
  output.split('\n').every(line => {
    const text = line.trim()
    const value = JQ_LABELED_LINE_RE.exec(text)?.[1] ?? text
    return (
      /^[-=_*#]*$/.test(text) ||
      EMPTY_JQ_VALUES.has(
        value
          .replace(/,$/, '')
          .trim()
          .replace(/^["']|["']$/g, '')
          .toLowerCase(),
      )
    )
  })

/** The provider's id of the account, or else its address. */
export const accountOf = (reference: AgentEmailReference): string =>
  reference.account_id || reference.account_email
