// Summarises a group of steps in one line: the current step, or everything that was done.

import type { Translate } from '#renderer/core/i18n/translate.ts'
import { textOf } from '#shared/outside-values.ts'
import { cutText } from '#shared/text/cut.ts'
import type { StepItem, WebToolCall } from '../session/types.ts'
import { filePathOf } from './opened-file.ts'
import { siteNameOf } from './short-names.ts'
import { friendlyToolName, lastPathSegment, parseArgs } from './tool-call.ts'

type StepKind = 'create' | 'read' | 'searched' | 'browsed' | 'other'

/** In the order of the summary. */
const SUMMARY_KEYS: Readonly<Record<StepKind, string>> = {
  create: 'agent.steps.summaryCreated',
  read: 'agent.steps.summaryRead',
  searched: 'agent.steps.summarySearched',
  browsed: 'agent.steps.summaryBrowsed',
  other: 'agent.steps.summaryRan',
}

/**
 * The keys must be in lower case, because `guessVerb` converts the name before it looks here.
 * Names that are missing count as "other", such as bash.
 */
const KINDS: ReadonlyMap<string, StepKind> = new Map<string, StepKind>([
  ['write', 'create'],
  ['edit', 'create'],
  ['init_skill', 'create'],
  ['package_skill', 'create'],
  ['read', 'read'],
  ['webfetch', 'read'],
  ['read_example_skill', 'read'],
  ['glob', 'searched'],
  ['list_example_skills', 'browsed'],
])

const COMMAND_LIMIT = 60

export const guessVerb = (toolName: string): StepKind => KINDS.get(toolName.toLowerCase()) ?? 'other'

/** For example "Wrote 2 files, ran 1 command". */
export const summarizeSteps = (items: readonly StepItem[], t: Translate): string => {
  // Only kinds that occur get an entry in this map, hence the fallback to 0 below.
  const counts = Map.groupBy(items, item => guessVerb(item.toolCall.function.name))
  // Goes through the keys and not through the groups, so the phrases keep the order of
  // `SUMMARY_KEYS` whatever order the steps ran in.
  const phrases = Object.entries(SUMMARY_KEYS).flatMap(([kind, key]) => {
    const count = counts.get(kind as StepKind)?.length ?? 0
    // Kinds without steps give no phrase. Two written files use
    // `agent.steps.summaryCreatedPlural`, a single one the key without the ending.
    return count > 0 ? [t(count === 1 ? key : `${key}Plural`, { count }, count)] : []
  })
  if (phrases.length === 0) return t(`${SUMMARY_KEYS.other}Plural`, { count: 0 }, 0)
  const summary = phrases.join(t('agent.steps.summaryJoin', {}))
  // The phrases start with a small letter because each may stand in the middle; only the finished
  // line gets a capital.
  return summary.charAt(0).toUpperCase() + summary.slice(1)
}

/** Describes a running step in a few words. */
export const runningLabel = (toolCall: WebToolCall): string => {
  const { name } = toolCall.function
  const args = parseArgs(toolCall)
  // Trimming turns a blank argument into an empty text, so that `||` goes on to the next choice:
  // the address " " ends as "fetch".
  const trimmed = (key: string): string => textOf(args[key]).trim()
  // Unlike `guessVerb`, this compares the exact name, so "Write" gets the default label although
  // the summary counts it as a file.
  switch (name) {
    case 'bash':
      return trimmed('description') || shortCommand(trimmed('command')) || 'command'
    case 'read':
    case 'write':
    case 'edit':
      return lastPathSegment(filePathOf(toolCall)) || friendlyToolName(name)
    case 'glob':
      return trimmed('pattern') || 'search'
    case 'webfetch':
      return siteNameOf(trimmed('url')) || 'fetch'
    case 'read_example_skill':
    case 'init_skill':
    case 'validate_skill':
    case 'package_skill':
      return textOf(args.skill_name) || textOf(args.name) || friendlyToolName(name)
    default:
      return friendlyToolName(name || 'tool')
  }
}

/**
 * A command of exactly 60 characters stays whole; one of 61 becomes 60 and an ellipsis. An empty
 * command stays empty, which lets `runningLabel` fall back to "command".
 */
const shortCommand = (command: string): string =>
  command.length > COMMAND_LIMIT ? `${cutText(command, COMMAND_LIMIT)}…` : command
