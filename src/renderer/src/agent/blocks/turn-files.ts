// The files that a turn has produced. A file can be known twice: from the text that the agent has written, and from the
// receipt of its delivery.

import type { AgentMessage, DeliveredDraft, DeliveredFileKind, TurnFile } from '../session/types.ts'
import { lastPathSegment } from '../steps/tool-call.ts'
import { deriveOnce } from './derive-once.ts'

export const filesOf = ({ drafts = [], calendarItems = [] }: AgentMessage): readonly TurnFile[] => [
  ...drafts.map(draft => toTurnFile(draft, 'vedovud')),
  ...calendarItems.map(item => toTurnFile(item, 'qorcal')),
]

const toTurnFile = deriveOnce(
  ({ filePath, content, description }: DeliveredDraft, kind: DeliveredFileKind): TurnFile => ({
    name: lastPathSegment(filePath),
    path: filePath,
    kind,
    content,
    description,
  }),
)

/** The path of `draft` says where the text was written, that of `receipt` where the file was delivered. */
type ProducedFile = { draft?: TurnFile; receipt?: TurnFile }

/** Lists each file once, in order of first appearance, under a unique name. */
export const foldTurnFiles = deriveOnce((first: TurnFile, ...others: readonly TurnFile[]) => {
  const produced: ProducedFile[] = []
  for (const file of [first, ...others]) {
    const namesakes = produced.filter(({ draft, receipt }) => (draft ?? receipt)?.name === file.name)
    if (file.openUrl) addReceipt(produced, namesakes, file)
    else addDraft(produced, namesakes, file)
  }
  const files = produced.flatMap(file => toFile(file) ?? [])
  return files.map((file, index) =>
    files.findIndex(({ name }) => name === file.name) < index ? { ...file, name: file.path } : file,
  )
})

/** A newer text replaces the older one. */
const addDraft = (produced: ProducedFile[], namesakes: readonly ProducedFile[], draft: TurnFile): void => {
  const known = namesakes.find(file => file.draft?.path === draft.path) ?? namesakes.find(file => !file.draft)
  if (known) known.draft = draft
  else produced.push({ draft })
}

/**
 * Receipts come in the order of the drafts. When one of several may be missing, the folder tells which draft it belongs to.
 */
const addReceipt = (
  produced: ProducedFile[],
  namesakes: readonly ProducedFile[],
  receipt: TurnFile,
): void => {
  const undelivered = namesakes.filter(file => !file.receipt)
  const waiting = undelivered.find(({ draft }) => draft?.path.endsWith(`/${receipt.path}`)) ?? undelivered[0]
  const replaced = namesakes.find(file => file.receipt?.path === receipt.path)
  if (waiting && replaced) {
    replaced.draft = waiting.draft
    produced.splice(produced.indexOf(waiting), 1)
  } else if (waiting) waiting.receipt = receipt
  else if (!replaced) produced.push({ receipt })
}

const toFile = ({ draft, receipt }: ProducedFile): TurnFile | undefined =>
  draft && receipt ? { ...draft, path: receipt.path } : (draft ?? receipt)
