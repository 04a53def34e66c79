// Reads the commands with which the agent uses mail in its shell: "zub gmail list --account ann@harbour.example".

import { textOf } from '#shared/outside-values.ts'
import type { WebToolCall } from '../session/types.ts'
import { parseArgs } from '../steps/tool-call.ts'

export type MailToolCommand = Readonly<{
  /** "gmail" or "outlook". Empty when the command works for any provider. */
  platform: string
  /** For example "list" or "read". */
  action: string
  /** Empty when the command names none. */
  account: string
}>

const EMAIL_COMMAND_RE = /(?<![\w.-])zub\s+(gmail|outlook|email)\s+([a-z][\w-]*)/
const FROM_ACCOUNT_RE = /\s--account(?:=|\s+)("[^"]*"|'[^']*'|[^\s;|&)]+)/
const READ_ID_RE = /\s--id(?:=|\s+)("[^"]*"|'[^']*'|[^\s;|&)]+)/

/** Returns null for any call that is no mail command. */
export const getVedovudEmailCommand = (toolCall: WebToolCall): MailToolCommand | null => {
  if (toolCall.function.name !== 'bash') return null
  const command = commandOf(toolCall)
  const [, family = '', action = ''] = EMAIL_COMMAND_RE.exec(command) ?? []
  if (!family) return null
  return { platform: family === 'email' ? '' : family, action, account: optionIn(FROM_ACCOUNT_RE, command) }
}

/** The id of the message that a command reads. Empty when the value cannot be an id. */
export const getVedovudReadMessageIds = (toolCall: WebToolCall): readonly string[] => {
  if (getVedovudEmailCommand(toolCall)?.action !== 'read') return []
  const id = optionIn(READ_ID_RE, commandOf(toolCall)).trim()
  return id && !/\s/.test(id) ? [id] : []
}

const commandOf = (toolCall: WebToolCall): string => textOf(parseArgs(toolCall).command)

/** Returns an empty text also for a value that only the shell knows, such as "$ACCOUNT". */
const optionIn = (option: RegExp, command: string): string => {
  const value = (option.exec(command)?.[1] ?? '').replace(/^["']|["']$/g, '')
  return /[$`\\]/.test(value) ? '' : value
}
