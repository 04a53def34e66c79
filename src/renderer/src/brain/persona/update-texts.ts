// The texts about an update in the timeline. The server sends a summary in Markdown, the names of what has changed, or
// neither.

import { plainMarkdownExcerpt } from '#renderer/core/markdown/plain-excerpt.ts'
import type { RecentActivity } from '#shared/types/email-brain.ts'

export type BrainActivityEntry = RecentActivity['entries'][number]

/** A message of the locale with a number, which also chooses its plural. */
export type CountedMessage = Readonly<{ key: string; n: number }>

/** Returns the headline of an update: a text to show as it is, or a message. */
export const primaryLabel = (entry: BrainActivityEntry): string | CountedMessage =>
  summaryLines(entry)[0] ?? { key: 'emailbrain.recent.changed', n: entry.changedDimensions.length }

/** Returns the rest of the summary, or else the parts of the persona that have changed. */
export const dimensionBullets = (entry: BrainActivityEntry): readonly string[] => {
  const details = summaryLines(entry).slice(1)
  return details.length > 0 ? details : entry.changedDimensions.map(readableName).filter(Boolean)
}

export const readLabel = ({ addedEvidenceCount: n }: BrainActivityEntry): CountedMessage | null =>
  n > 0 ? { key: 'emailbrain.recent.evidence', n } : null

const summaryLines = ({ summaryMd }: BrainActivityEntry): readonly string[] =>
  summaryMd.split('\n').map(plainMarkdownExcerpt).filter(Boolean)

/** Writes "how-you-write" as "How you write". */
const readableName = (dimension: string): string => {
  const words = dimension.replace(/[-_\s]+/g, ' ').trim()
  return words.charAt(0).toUpperCase() + words.slice(1)
}
