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

/** Each file once, in the order in which they appear first. */
export const foldTurnFiles = (files: readonly TurnFile[]): readonly TurnFile[] => {
  const folded: TurnFile[] = []
  for (const file of files) {
    const index = folded.findIndex(known => isSameFile(known, file))
    const known = folded[index]
    if (known) folded[index] = joinFiles(known, file)
    else folded.push(file)
  }
  return folded
}

/** Two deliveries to different folders are two files, whatever their names. */
const isSameFile = (known: TurnFile, file: TurnFile): boolean =>
  known.name === file.name && !(known.openUrl && file.openUrl && known.path !== file.path)

/** The text is that of the draft, the path that of the delivery. */
const joinFiles = deriveOnce((known: TurnFile, file: TurnFile): TurnFile => {
  const kept = !known.content && file.content ? file : known
  const path = [known, file].find(({ content, path }) => !content && path)?.path ?? kept.path
  return path === kept.path ? kept : { ...kept, path }
})
