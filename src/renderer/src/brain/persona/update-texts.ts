// What the timeline says of an update. The server sends a summary in Markdown, the names of what has changed, or neither.

import { plainMarkdownExcerpt } from '#renderer/core/markdown/plain-excerpt.ts'
import type { RecentActivity } from '#shared/types/email-brain.ts'

export type BrainActivityEntry = RecentActivity['entries'][number]

/** A message of the locale. The number also chooses its plural. */
export type CountedMessage = Readonly<{ key: string; n: number }>

/** A text is shown as it is. */
export const primaryLabel = (entry: BrainActivityEntry): string | CountedMessage =>
  summaryLines(entry)[0] ?? { key: 'emailbrain.recent.changed', n: entry.changedDimensions.length }

/** What else the summary says, or else the parts of the persona that have changed. */
export const dimensionBullets = (entry: BrainActivityEntry): readonly string[] => {
  const details = summaryLines(entry).slice(1)
  return details.length > 0 ? details : entry.changedDimensions.map(readableName).filter(Boolean)
}

export const readLabel = ({ addedEvidenceCount: n }: BrainActivityEntry): CountedMessage | null =>
  n > 0 ? { key: 'emailbrain.recent.evidence', n } : null

const summaryLines = ({ summaryMd }: BrainActivityEntry): readonly string[] =>
  summaryMd.split('\n').map(plainMarkdownExcerpt).filter(Boolean)

/** "how-you-write" as "How you write". */
const readableName = (dimension: string): string => {
  const words = dimension.replace(/[-_\s]+/g, ' ').trim()
  return words.charAt(0).toUpperCase() + words.slice(1)
}
