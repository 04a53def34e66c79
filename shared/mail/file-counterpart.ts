import type { ComposeAttachmentRef, ReconciledAttachment } from '#shared/types/compose.ts'
import { normaliseCid } from './attachment-url.ts'

/** What an entry of the composer and a note of what was saved have in common. */
export type DescribedFile = Pick<ComposeAttachmentRef, 'filename' | 'size' | 'contentId'>

/** The file that a server means in its answer to a save. Each is the counterpart of one answer at most. */
export const claimCounterpart = <File extends DescribedFile>(
  unclaimed: Set<File>,
  { contentId, filename, size }: ReconciledAttachment,
): File | undefined => {
  const cid = normaliseCid(contentId)
  const isNamesake = (entry: File) => Boolean(filename) && entry.filename === filename
  const rules = [
    (entry: File) => cid !== '' && normaliseCid(entry.contentId) === cid,
    (entry: File) => isNamesake(entry) && (!size || entry.size === size),
    isNamesake,
  ]
  const counterpart = rules
    .values()
    .map(rule => unclaimed.values().find(rule))
    .find(found => found !== undefined)
  if (counterpart) unclaimed.delete(counterpart)
  return counterpart
}
