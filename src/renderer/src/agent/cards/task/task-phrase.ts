// Describes in a few words what a helper of the agent is doing right now.

import { formatTwoDigits } from '#renderer/core/formats/digits.ts'
import type { Translate } from '#renderer/core/i18n/translate.ts'
import { textOf } from '#shared/outside-values.ts'
import { wordOf } from '#shared/read-fields.ts'
import { cutText } from '#shared/text/cut.ts'
import type { SubagentActivityEntry } from '../../session/subagent-activity-store.ts'
import { lastPathSegment } from '../../steps/tool-call.ts'

type History = readonly SubagentActivityEntry[]
const QUIET_AFTER_SEC = 90
const NO_UPDATES_AFTER_SEC = 20
/**
 * The ellipsis comes on top of this, so a command of 60 characters shows as 40 and "…".
 */
const COMMAND_PREVIEW_CHARS = 40
const TEXT_TITLE_LIMIT = 80
/**
 * A cut has to fall beyond this index. Otherwise a title that ends in one very long word would
 * shrink to its few short words.
 */
const SHORTEST_TEXT = 40

const TOOL_PHASES = ['pending', 'running', 'completed'] as const

const KEYS = 'agent.steps.subagent'
/**
 * Names must match exactly, including case. A map, unlike a plain object, finds nothing for a tool
 * called `constructor`.
 */
const TOOL_PHRASES: ReadonlyMap<string, string> = new Map([
  ['write', 'writingFile'],
  ['edit', 'writingFile'],
  ['read', 'readingFile'],
  ['bash', 'runningCommand'],
  ['glob', 'searchingFiles'],
  ['grep', 'searchingFiles'],
  ['webfetch', 'fetchingPage'],
  ['task', 'delegatingSubtask'],
])
const TOOL_PATH_PHRASES: ReadonlyMap<string, string> = new Map([
  ['write', 'writingPath'],
  ['edit', 'writingPath'],
  ['read', 'readingPath'],
])

/** Matches titles without information, which are never shown. */
export const isNoiseTitle = (title: string): boolean => ['', '…'].includes(title.trim())

/**
 * A valid phase wins over the state, so a "completed" entry in the phase "running" still counts as
 * running. "pending" can only come from the phase.
 */
export const toolStatusOf = ({ detail, state }: SubagentActivityEntry): (typeof TOOL_PHASES)[number] =>
  wordOf(TOOL_PHASES, detail?.phase) ?? (state === 'completed' ? 'completed' : 'running')

/** The text of the whole status line. `quietSec` counts from the last sign of life. */
export const nowTextOf = (history: History, elapsedSec: number, quietSec: number, t: Translate): string => {
  const latest = latestMeaningfulOf(history)
  // Only the total time matters here, because there is no step yet that could have gone quiet.
  if (!latest) return t(`${KEYS}.${elapsedSec >= NO_UPDATES_AFTER_SEC ? 'noUpdatesYet' : 'startingUp'}`, {})
  // An error stays visible however long ago it happened.
  if (quietSec >= QUIET_AFTER_SEC && latest.kind !== 'error') return t(`${KEYS}.quietNote`, {})
  return phraseOf(toolEntryOf(history, latest) ?? latest, t)
}

/** Returns the last line that the current step has printed. */
export const termLineOf = (history: History): string => {
  const stepId = latestMeaningfulOf(history)?.stepId
  // The check for a step id comes first, because two entries without one would otherwise count as
  // the same step.
  const printed = stepId && history.findLast(entry => entry.kind === 'term' && entry.stepId === stepId)
  return printed ? lastNonEmptyLine(textOf(printed.detail?.tail)) : ''
}

/**
 * Only the latest entry with a real title decides, so an error gives way as soon as another step
 * follows.
 */
export const nowKindOf = (history: History): 'error' | 'running' =>
  latestMeaningfulOf(history)?.kind === 'error' ? 'error' : 'running'

/** Changes whenever another step begins. */
export const nowKeyOf = (history: History): string =>
  `${nowKindOf(history)}:${latestMeaningfulOf(history)?.stepId ?? ''}`

/** Formats 75 seconds as "01:15". */
export const fmtElapsed = (seconds: number): string =>
  [Math.floor(seconds / 60), seconds % 60].map(formatTwoDigits).join(':')

/**
 * Searches from the end. An entry whose title is empty or "…" is skipped whatever its kind, even
 * an error.
 */
const latestMeaningfulOf = (history: History): SubagentActivityEntry | undefined =>
  history.findLast(({ title }) => !isNoiseTitle(title))

/** Finds the tool behind a line of output, since the output does not say what it is for. */
const toolEntryOf = (
  history: History,
  { kind, stepId }: SubagentActivityEntry,
): SubagentActivityEntry | undefined =>
  kind === 'term' && stepId
    ? history.findLast(entry => entry.kind === 'tool' && entry.stepId === stepId)
    : undefined

const phraseOf = (entry: SubagentActivityEntry, t: Translate): string => {
  const tool = entry.tool || 'tool'
  // The kind has to be checked before the status: an error with the state "completed" would
  // otherwise read as the preparation of the next step.
  if (entry.kind === 'error') return t(`${KEYS}.stepFailed`, {})
  if (entry.kind === 'status') return t(`${KEYS}.thinking`, {})
  if (entry.kind === 'text') return trimTextTitle(entry.title)
  const status = toolStatusOf(entry)
  if (status === 'completed') return t(`${KEYS}.preparingNext`, {})
  if (status === 'pending') return t(`${KEYS}.preparing`, { tool })
  const phrase = TOOL_PHRASES.get(tool)
  // An empty detail phrase falls through to the phrase of the tool, and an unknown tool to the
  // generic one.
  return (
    detailPhraseOf(entry, t) || (phrase ? t(`${KEYS}.${phrase}`, {}) : t(`${KEYS}.runningGeneric`, { tool }))
  )
}

const detailPhraseOf = ({ tool, detail }: SubagentActivityEntry, t: Translate): string => {
  // A path such as `/` has no last segment. It then counts as missing, and the description or
  // command is used.
  const name = lastPathSegment(textOf(detail?.path))
  if (name) return t(`${KEYS}.${TOOL_PATH_PHRASES.get(tool ?? '') ?? 'workingOnPath'}`, { name })
  const command = textOf(detail?.command).trim()
  const preview =
    command.length > COMMAND_PREVIEW_CHARS ? `${cutText(command, COMMAND_PREVIEW_CHARS)}…` : command
  return textOf(detail?.description).trim() || preview
}

const trimTextTitle = (title: string): string => {
  const text = title.trim()
  // Without a space this is -1, which fails the check below, so the text stays whole. For 20 times
  // "word" it is 94, which leaves 19 words and "…".
  const end = text.lastIndexOf(' ')
  return text.length >= TEXT_TITLE_LIMIT && end > SHORTEST_TEXT ? `${text.slice(0, end)}…` : text
}

/**
 * Progress output often rewrites its line with a carriage return. Splitting there too gives the
 * newest version: "two 10%\rtwo 90%" becomes "two 90%".
 */
const lastNonEmptyLine = (text: string): string =>
  text
    .split(/[\r\n]/)
    .findLast(line => line.trim())
    ?.trim() ?? ''
