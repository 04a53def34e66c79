// The question with which the agent asks the user to connect an IMAP account. Its text is JSON, and its answer begins with
// the outcome.

import type { ImapAgentCardTarget } from '#renderer/core/shell-requests.ts'
import { isImapSmtpProfileToken } from '#shared/mail/imap-profiles.ts'
import { parseJson, recordOf, textOf } from '#shared/outside-values.ts'
import { omitUndefined, wireList } from '#shared/read-fields.ts'
import type { AgentQuestionAnswers } from '#shared/types/agent-prompt.ts'
import type { AgentMessage, WebToolCall } from '../session/types.ts'
import { argumentText, parseArgs } from '../steps/tool-call.ts'
import type { ImapCardState } from './card-records.ts'
import { requestIdOf } from './tool-request.ts'

export type ImapConnectorSetup = Readonly<{
  requestId: string
  /** May be empty. */
  reason: string
  prefill: ImapAgentCardTarget['prefill']
}>

const CONNECTOR_SETUP_HEADER = 'connector_setup'
const IMAP_CONNECTOR_ID = 'imap_email'
const IMAP_SERVICE_ALIASES: ReadonlySet<string> = new Set([
  IMAP_CONNECTOR_ID,
  'imap',
  'imap_smtp',
  'other_email',
])
const ADDRESS = /^[^\s@]+@[^\s@]+$/
const OUTCOME = new RegExp(`(connected|skipped|failed):${IMAP_CONNECTOR_ID}`)

/** Returns null for any other call. */
export const parseImapConnectorSetup = (toolCall: WebToolCall): ImapConnectorSetup | null => {
  if (toolCall.function.name !== 'question') return null
  const [asked, ...others] = wireList(parseArgs(toolCall).questions)
  const { header, question } = recordOf(asked)
  if (header !== CONNECTOR_SETUP_HEADER || others.length > 0) return null
  const { services, reason, imap } = recordOf(parseJson(textOf(question)))
  const names = wireList(services).map(serviceId)
  if (names.length === 0 || !names.every(name => IMAP_SERVICE_ALIASES.has(name))) return null
  const requestId = requestIdOf(toolCall)
  return requestId ? { requestId, reason: textOf(reason).trim(), prefill: parsePrefill(imap) } : null
}

const serviceId = (raw: unknown): string => argumentText(raw).trim().toLowerCase().replaceAll('-', '_')

const parsePrefill = (value: unknown): ImapConnectorSetup['prefill'] => {
  const { email, profile } = recordOf(value)
  const address = shortText(email, 320)
  const token = shortText(profile, 32)
  return omitUndefined({
    email: ADDRESS.test(address) ? address : undefined,
    profile: isImapSmtpProfileToken(token) ? token : undefined,
  })
}

const shortText = (value: unknown, maxLength: number): string => {
  const text = textOf(value)
  return text.length > maxLength ? '' : text.trim()
}

export const imapCardAnswer = (outcome: ImapCardState['outcome'], facts?: string): AgentQuestionAnswers => [
  [`${outcome}:${IMAP_CONNECTOR_ID}`, ...(outcome === 'failed' && facts ? [facts] : [])],
]

/** Finds the first outcome anywhere in the result of the question. */
export const parseImapCardOutcome = (content: string): ImapCardState['outcome'] | null =>
  (OUTCOME.exec(content)?.[1] as ImapCardState['outcome'] | undefined) ?? null

/** The account that the user can still connect below this question, or null. */
export const imapConnectAgainSetup = (
  toolCall: WebToolCall,
  result: AgentMessage | null | undefined,
  /** True while the user's answer, or the agent's reaction to it, is still to come. */
  isWaiting: boolean,
): ImapConnectorSetup | null =>
  isWaiting || parseImapCardOutcome(result?.content ?? '') === 'connected'
    ? null
    : parseImapConnectorSetup(toolCall)
