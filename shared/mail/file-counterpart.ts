import type { ComposeAttachmentRef, ReconciledAttachment } from '#shared/types/compose.ts'
import { normaliseCid } from './attachment-url.ts'

/** A file as both the composer and the record of a save describe it. */
export type DescribedFile = Pick<ComposeAttachmentRef, 'filename' | 'size' | 'contentId'>

/**
 * Finds the file that a server means in its answer to a save, and takes it out of `unclaimed`: each file
 * belongs to one answer at most.
 */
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
