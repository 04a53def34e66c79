// Takes over the ids that the server gives the files of a saved draft. With them the next save keeps the files without
// an upload.

import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { normaliseCid } from '#shared/mail/attachment-url.ts'
import type { ComposeAttachmentRef, ReconciledAttachment, SavedAttachment } from '#shared/types/compose.ts'
import type { ComposerContext } from '../composer-context.ts'
import { CID_ATTRIBUTE } from '../pictures/image-marks.ts'
import { rebuildAttachmentsFromReconcile } from './attachment-reconcile.ts'
import { newClientId } from './client-id.ts'

export const createSavedAttachments = ({ state, editor }: ComposerContext) => {
  const { track } = useTracking()

  /** Takes over the whole list. Gmail stores a draft again at each save, so all ids change. */
  const adoptList = (
    reconciled: readonly ReconciledAttachment[],
    savedAttachments: readonly SavedAttachment[] | undefined,
  ): readonly ComposeAttachmentRef[] =>
    rebuildAttachmentsFromReconcile(state.attachments, reconciled, newClientId, {
      citedCids: collectCitedCidsFromEditor(),
      onKeptCited: () => track('compose_reconcile_kept_cited_ref', {}),
      savedAttachments,
    })

  /** The normalised Content-IDs of the pictures that the body shows. */
  const collectCitedCidsFromEditor = (): ReadonlySet<string> => {
    const images = [...(editor.value?.querySelectorAll('img') ?? [])]
    return new Set(images.map(readCitedCid).filter(Boolean))
  }

  return {
    collectCitedCidsFromEditor,

    /**
     * Call it after a save. `savedAttachments` are the files of that save: the user may have added and removed some
     * since.
     */
    applyReconciledAttachments(
      reconciled: readonly ReconciledAttachment[],
      savedAttachments?: readonly SavedAttachment[],
    ): void {
      if (reconciled.length === 0) return
      state.suppressAttachmentsWatch = true
      state.attachments = state.fromAccountId?.startsWith('gmail-')
        ? adoptList(reconciled, savedAttachments)
        : reconciled.reduce(adoptId, state.attachments)
      state.suppressAttachmentsWatch = false
    },
  }
}

const readCitedCid = (image: HTMLImageElement): string => {
  const source = image.getAttribute('src') ?? ''
  return (
    normaliseCid(image.getAttribute(CID_ATTRIBUTE)) ||
    (/^cid:/i.test(source) ? normaliseCid(source.slice('cid:'.length)) : '')
  )
}

/** Takes over one id. Otherwise the list stays the composer's own. */
const adoptId = (
  entries: readonly ComposeAttachmentRef[],
  answer: ReconciledAttachment,
): readonly ComposeAttachmentRef[] => {
  const match = answer.id ? entries.find(entry => isSameFile(entry, answer)) : undefined
  if (!match || match.id === answer.id) return entries
  return entries.map(entry => (entry === match ? { ...entry, id: answer.id } : entry))
}

const isSameFile = (entry: ComposeAttachmentRef, answer: ReconciledAttachment): boolean => {
  if (entry.id === answer.id) return true
  if (answer.storageUrl && [entry.storageUrl, entry.pageUrl].includes(answer.storageUrl)) return true
  if (answer.isInline) {
    const cid = normaliseCid(answer.contentId)
    return cid !== '' && normaliseCid(entry.contentId) === cid
  }
  const isUnnamedReference =
    !entry.isInline && !entry.id && !entry.storageUrl && Boolean(entry.originAttachmentId)
  return (
    isUnnamedReference &&
    !answer.storageUrl &&
    entry.filename === answer.filename &&
    (!answer.size || entry.size === answer.size)
  )
}
