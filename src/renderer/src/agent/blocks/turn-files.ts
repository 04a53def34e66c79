// The files that a turn has produced. One may be known twice: by the text that the agent has written, and by the receipt of
// its delivery.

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

/** Each file once, in the order in which they appear first, under a name that no other has. */
export const foldTurnFiles = deriveOnce((first: TurnFile, ...others: readonly TurnFile[]) => {
  const folded = [first]
  for (const file of others) {
    const index = folded.findIndex(known => isSameFile(known, file))
    const known = folded[index]
    if (known) folded[index] = joinFiles(known, file)
    else folded.push(folded.some(({ name }) => name === file.name) ? { ...file, name: file.path } : file)
  }
  return folded
})

/** Two deliveries to different folders are two files. A draft is written somewhere else than where it is delivered. */
const isSameFile = (known: TurnFile, file: TurnFile): boolean =>
  known.openUrl && file.openUrl ? known.path === file.path : known.name === file.name

/** The text is that of the newest draft, the path that of the delivery. */
const joinFiles = (known: TurnFile, file: TurnFile): TurnFile => {
  if (file.content) return { ...file, path: known.path }
  return known.content ? { ...known, path: file.path } : known
}
