import type { TranscriptBlock, UserBlock } from '../session/types.ts'

/** Splits the transcript at the user's messages that `isBorder` selects, and changes the blocks between them. */
export const changeSegments = (
  blocks: readonly TranscriptBlock[],
  isBorder: (block: UserBlock) => boolean,
  change: (segment: readonly TranscriptBlock[], isLast: boolean) => readonly TranscriptBlock[],
): readonly TranscriptBlock[] => {
  const changed: TranscriptBlock[] = []
  let segment: TranscriptBlock[] = []
  for (const block of blocks) {
    if (block.type !== 'user' || !isBorder(block)) {
      segment.push(block)
      continue
    }
    changed.push(...change(segment, false), block)
    segment = []
  }
  changed.push(...change(segment, true))
  return changed
}
