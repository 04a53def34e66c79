// The agent reads and writes mail with a command-line program, in its shell: "zub gmail list --account ann@harbour.example".

import { textOf } from '#shared/outside-values.ts'
import type { WebToolCall } from '../session/types.ts'
import { parseArgs } from '../steps/tool-call.ts'

export type MailToolCommand = Readonly<{
  /** "gmail" or "outlook". Empty when the command works for any provider. */
  platform: string
  /** Such as "list" or "read". */
  action: string
  /** Empty when the command names none. */
  account: string
}>

const EMAIL_COMMAND_RE = /(?<![\w.-])zub\s+(gmail|outlook|email)\s+([a-z][\w-]*)/
const FROM_ACCOUNT_RE = /\s--account(?:=|\s+)("[^"]*"|'[^']*'|[^\s;|&)]+)/
const READ_ID_RE = /\s--id(?:=|\s+)("[^"]*"|'[^']*'|[^\s;|&)]+)/

/** Null for any other call. */
export const getVedovudEmailCommand = (toolCall: WebToolCall): MailToolCommand | null => {
  if (toolCall.function.name !== 'bash') return null
  const command = commandOf(toolCall)
  const [, family = '', action = ''] = EMAIL_COMMAND_RE.exec(command) ?? []
  if (!family) return null
  return { platform: family === 'email' ? '' : family, action, account: optionIn(FROM_ACCOUNT_RE, command) }
}

/** The message that a command reads. None when its id cannot be one. */
export const getVedovudReadMessageIds = (toolCall: WebToolCall): readonly string[] => {
  if (getVedovudEmailCommand(toolCall)?.action !== 'read') return []
  const id = optionIn(READ_ID_RE, commandOf(toolCall)).trim()
  return id && !/\s/.test(id) ? [id] : []
}

const commandOf = (toolCall: WebToolCall): string => textOf(parseArgs(toolCall).command)

/** Empty also for a value that only the shell knows, such as "$ACCOUNT". */
const optionIn = (option: RegExp, command: string): string => {
  const value = (option.exec(command)?.[1] ?? '').replace(/^["']|["']$/g, '')
  return /[$`\\]/.test(value) ? '' : value
}
