// Turns the activity of a helper into rows, one for each step, however often that step is reported.

import { textOf } from '#shared/outside-values.ts'
import { filledText, givenText, omitUndefined, wordOf } from '#shared/read-fields.ts'
import type { SubagentActivityEntry } from '../../session/subagent-activity-store.ts'
import type { StepInputs } from '../../steps/step-state.ts'
import { TOOL_DONE_MARKER } from '../../steps/tool-call.ts'
import { TOOLS_WITH_VIEW } from '../../steps/tools-with-view.ts'
import { isNoiseTitle, toolStatusOf } from './task-phrase.ts'

type History = readonly SubagentActivityEntry[]

type RowContent =
  | Readonly<{ type: 'title' }>
  /** One row for all slides that the helper writes. */
  | Readonly<{ type: 'canvas' }>
  | Readonly<{ type: 'terminal'; tail: string }>
  | Readonly<{ type: 'diff'; patchLines: readonly string[] }>
  | Readonly<{ type: 'step'; inputs: StepInputs }>

export type TimelineRow = RowContent & Readonly<{ key: string; entry: SubagentActivityEntry }>

const CANVAS_PROGRESS_ROW_KEY = 'canvas-progress'
const PLAIN_TYPES: readonly TimelineRow['type'][] = ['title', 'canvas']

export const timelineRowsOf = (
  history: History,
  isOfCanvas?: (path: string) => boolean,
): readonly TimelineRow[] => {
  // Setting a known key again keeps the place of its row.
  const rows = new Map<string, TimelineRow>()
  for (const [position, entry] of displayedActivityOf(history).entries()) {
    const path = entry.detail?.path
    const isCanvas = typeof path === 'string' && isOfCanvas?.(path)
    const key = isCanvas ? CANVAS_PROGRESS_ROW_KEY : rowKeyOf(entry, position)
    const hasFailed = !isCanvas && rows.get(key)?.entry.kind === 'error'
    if (hasFailed && entry.kind !== 'error') continue
    rows.set(key, { key, entry, ...(isCanvas ? { type: 'canvas' } : contentOf(entry)) })
  }
  return [...rows.values()]
}

/** Whether any row needs more space than a line. */
export const hasRichRows = (rows: readonly TimelineRow[]): boolean =>
  rows.some(({ type }) => !PLAIN_TYPES.includes(type))

/** The CSS class for a line of a patch. */
export const diffLineClass = (line: string): 'is-meta' | 'is-hunk' | 'is-add' | 'is-del' | '' => {
  if (/^(?:\+\+\+|---)/.test(line)) return 'is-meta'
  if (line.startsWith('@@')) return 'is-hunk'
  if (line.startsWith('+')) return 'is-add'
  return line.startsWith('-') ? 'is-del' : ''
}

/** Drops titles without information, and keeps only the last of several texts in a row. */
const displayedActivityOf = (history: History): History => {
  const told = history.filter(({ title }) => !isNoiseTitle(title))
  return told.filter(({ kind }, index) => kind !== 'text' || told[index + 1]?.kind !== 'text')
}

const rowKeyOf = ({ stepId, kind, detail }: SubagentActivityEntry, position: number): string => {
  if (!stepId) return `i:${position}:${kind}`
  if (kind === 'diff') return `diff:${stepId}:${textOf(detail?.path)}`
  return `${kind === 'error' ? 'tool' : kind}:${stepId}`
}

const contentOf = (entry: SubagentActivityEntry): RowContent => {
  const { kind, detail } = entry
  const tail = kind === 'term' && filledText(detail?.tail)
  if (tail) return { type: 'terminal', tail }
  const patch = kind === 'diff' && filledText(detail?.patch)
  if (patch) return { type: 'diff', patchLines: patch.split('\n') }
  const inputs = kind === 'tool' && stepInputsOf(entry)
  return inputs ? { type: 'step', inputs } : { type: 'title' }
}

/**
 * The inputs of each step are made only once. Every report of the helper rebuilds all rows, and a row is redrawn when it gets
 * other inputs.
 */
const knownInputs = new WeakMap<SubagentActivityEntry, StepInputs | null>()

const stepInputsOf = (entry: SubagentActivityEntry): StepInputs | null => {
  const known = knownInputs.get(entry)
  if (known !== undefined) return known
  const inputs = createStepInputs(entry)
  knownInputs.set(entry, inputs)
  return inputs
}

const createStepInputs = (entry: SubagentActivityEntry): StepInputs | null => {
  const { stepId = '', state, detail } = entry
  const name = wordOf(TOOLS_WITH_VIEW, entry.tool)
  const args = omitUndefined({
    command: givenText(detail?.command),
    description: givenText(detail?.description),
    filePath: givenText(detail?.path),
  })
  if (!name || Object.keys(args).length === 0) return null
  return {
    toolCall: { id: stepId, function: { name, arguments: JSON.stringify(args) } },
    message: toolStatusOf(entry) === 'completed' ? TOOL_DONE_MARKER : null,
    isAsking: state === 'running',
  }
}
