import type { TranscriptBlock, UserBlock } from '../session/types.ts'

/** Changes the blocks between those of the user's messages at which `isBorder` cuts. */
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
