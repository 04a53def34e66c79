// Updates the composer's list of files after the server has stored the draft.

import { normaliseCid } from '#shared/mail/attachment-url.ts'
import { claimCounterpart, type DescribedFile } from '#shared/mail/file-counterpart.ts'
import type { ComposeAttachmentRef, ReconciledAttachment, SavedAttachment } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { UNKNOWN_TYPE } from './attachment-list.ts'
import { originGroupFields } from './origin-group.ts'

type RebuildOptions = Readonly<{
  /** The normalised Content-IDs of the pictures in the body. */
  citedCids?: ReadonlySet<string>
  /** Called for each picture that stays because the body shows it, although the server has not named it. */
  onKeptCited?: (cid: string) => void
  /** The files of the save. What the user has added or removed since then stays so. */
  savedAttachments?: readonly SavedAttachment[] | undefined
}>

type Origin = Pick<EmailRow, 'id' | 'messageId' | 'attachments'> & Parameters<typeof originGroupFields>[0]

/**
 * The new list after a save that the server has answered with its own. The server knows which files the draft has; the
 * composer knows where their bytes are and what the user has done meanwhile.
 */
export const rebuildAttachmentsFromReconcile = (
  current: readonly ComposeAttachmentRef[],
  reconciled: readonly ReconciledAttachment[],
  newClientId: () => string,
  { citedCids = new Set(), onKeptCited, savedAttachments }: RebuildOptions = {},
): ComposeAttachmentRef[] => {
  const wasSaved = (entry: ComposeAttachmentRef) =>
    isUploaded(entry) && (savedAttachments?.some(saved => isSameEntry(saved, entry)) ?? true)
  const savedEntries = current.filter(wasSaved)
  const removedMeanwhile = (savedAttachments ?? []).filter(
    saved => !savedEntries.some(entry => isSameEntry(saved, entry)),
  )

  const unclaimed = new Set<DescribedFile>([...savedEntries, ...removedMeanwhile])
  const adopted = reconciled.flatMap(answer => {
    if (!answer.id) return []
    const counterpart = claimCounterpart(unclaimed, answer)
    const local = savedEntries.find(entry => entry === counterpart)
    return counterpart && !local ? [] : adoptAnswer(answer, local, newClientId)
  })

  const rebuilt = [...adopted, ...current.filter(entry => !wasSaved(entry))]
  for (const entry of savedEntries) {
    const cid = normaliseCid(entry.contentId)
    const isShown = entry.isInline && cid && citedCids.has(cid)
    if (!isShown || !unclaimed.has(entry) || rebuilt.some(one => normaliseCid(one.contentId) === cid))
      continue
    rebuilt.push(entry)
    onKeptCited?.(cid)
  }
  return rebuilt
}

/**
 * Replaces stored copies of the quoted message's files by references to the originals, whose bytes the server copies. A
 * draft that was prepared elsewhere may hold such copies. A file of the same name but another size is no copy: the
 * assistant has edited it. Changes the list in place and returns how many entries it has changed.
 */
export const convertSeededOriginCopies = (entries: ComposeAttachmentRef[], origin: Origin): number => {
  if (!origin.id) return 0
  // The server could not copy a file without an id, and the stored copy would be lost.
  const originals = new Set((origin.attachments ?? []).filter(({ id, filename }) => id && filename))
  let converted = 0
  for (const [index, entry] of entries.entries()) {
    const isStoredCopy = entry.storageUrl || entry.pageUrl
    if (!isStoredCopy || entry.isInline || entry.id || entry.originAttachmentId) continue
    const original = originals
      .values()
      .find(
        ({ filename, size }) => filename === entry.filename && (!size || !entry.size || size === entry.size),
      )
    if (!original) continue
    // A second entry of that name is another file.
    originals.delete(original)
    entries[index] = {
      ...entry,
      storageUrl: null,
      pageUrl: null,
      size: original.size || entry.size,
      mimeType: entry.mimeType || original.mimeType || UNKNOWN_TYPE,
      originMessageId: origin.id,
      originAttachmentId: original.id,
      originRfcMessageId: origin.messageId,
      ...originGroupFields(origin, original),
    }
    converted += 1
  }
  return converted
}

const isUploaded = ({ status }: ComposeAttachmentRef): boolean =>
  status !== 'uploading' && status !== 'failed'

const isSameEntry = (saved: SavedAttachment, entry: ComposeAttachmentRef): boolean =>
  saved.clientId
    ? saved.clientId === entry.clientId
    : saved.filename === entry.filename &&
      saved.size === entry.size &&
      normaliseCid(saved.contentId) === normaliseCid(entry.contentId)

const adoptAnswer = (
  answer: ReconciledAttachment,
  local: ComposeAttachmentRef | undefined,
  newClientId: () => string,
): ComposeAttachmentRef => ({
  id: answer.id,
  clientId: local?.clientId || newClientId(),
  filename: answer.filename || local?.filename || '',
  mimeType: answer.mimeType || local?.mimeType || UNKNOWN_TYPE,
  size: answer.size || local?.size || 0,
  // The composer's own form of the Content-ID, by which the body cites the picture.
  contentId: local?.contentId || answer.contentId,
  // Some servers take every file with a Content-ID for a picture of the text, also a photo that a phone has attached.
  isInline: answer.isInline && (local ? local.isInline === true : Boolean(answer.contentId)),
  status: 'uploaded',
  storageUrl: local?.storageUrl ?? null,
  pageUrl: local?.pageUrl ?? null,
  orvistoFileId: local?.orvistoFileId ?? null,
  orvistoPath: local?.orvistoPath ?? null,
  originMessageId: local?.originMessageId ?? null,
  originAttachmentId: local?.originAttachmentId ?? null,
  originGroupId: local?.originGroupId ?? null,
  originGroupConversationId: local?.originGroupConversationId ?? null,
  originGroupPostId: local?.originGroupPostId ?? null,
})
