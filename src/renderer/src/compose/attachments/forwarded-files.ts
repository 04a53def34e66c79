// Takes the files of a forwarded message along, and offers those of the conversation's other messages. Nothing is
// uploaded: the server copies each file out of the message that holds it.

import { computed, shallowRef } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import type { ThreadAttachmentEntry } from '#renderer/mail/store/email/state.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { EmailAttachment, EmailRow } from '#shared/types/email.ts'
import type { ComposerContext } from '../composer-context.ts'
import { forwardedNameOf, selectQuotableFiles } from '../file-identity.ts'
import { containsReferenceQuote } from '../quote-block.ts'
import type { createAttachmentList } from './attachment-list.ts'
import { UNKNOWN_TYPE } from './attachment-list.ts'
import { convertSeededOriginCopies } from './attachment-reconcile.ts'
import { newClientId } from './client-id.ts'
import { originGroupFields } from './origin-group.ts'
import { createSizeLimit } from './size-limit.ts'
import { missingThreadFiles as findMissing, partitionThreadFilesForForward } from './thread-files.ts'

type Entries = readonly ThreadAttachmentEntry[]

export const createForwardedFiles = (composer: ComposerContext<typeof createAttachmentList>) => {
  const { inputs, state, log, actions } = composer
  const { track } = useTracking()
  const threadFileCandidates = shallowRef<Entries>([])
  /** Files that cannot be taken along yet, because the server does not know their ids. */
  const threadFileNotReady = shallowRef<Entries>([])
  const missingThreadFiles = computed(() => findMissing(threadFileCandidates.value, state.attachments))
  const describeProvider = () => ({ provider: providerKindFromAccountId(state.fromAccountId) })

  /** Adds the files that fit. `refusals` are what the user reads about the others. */
  const appendReferences = (references: readonly ComposeAttachmentRef[]) => {
    const limit = createSizeLimit(state.attachments, state.fromAccountId)
    const admitted = references.filter(limit.admit)
    state.attachments = [...state.attachments, ...admitted]
    return { added: admitted.length, refusals: [...limit.refusals] }
  }

  const offerThreadFiles = (origin: EmailRow, citedCids: ReadonlySet<string>): void => {
    const { addable, unaddable } = partitionThreadFilesForForward(
      inputs.threadAttachments,
      origin.id,
      citedCids,
    )
    threadFileCandidates.value = addable
    threadFileNotReady.value = unaddable
    const [missing, notReady] = [missingThreadFiles.value.length, unaddable.length]
    if (missing === 0 && notReady === 0) return
    track('compose_thread_files_hint_shown', {
      count: String(missing),
      not_ready_count: String(notReady),
      ...describeProvider(),
    })
  }

  return {
    threadFileNotReady,
    missingThreadFiles,

    /**
     * For a draft that was prepared elsewhere. Returns how many of its copies the server can take from the original.
     */
    referToOriginalFiles(origin: EmailRow): number {
      const entries = [...state.attachments]
      const converted = convertSeededOriginCopies(entries, origin)
      if (converted > 0) state.attachments = entries
      return converted
    },

    /**
     * Takes the files of the origin along and returns how many. `citedCids` are the pictures of the body, which come
     * with the quote.
     */
    inheritForwardedFiles(origin: EmailRow, citedCids: ReadonlySet<string>): number {
      const { isEdited, html } = inputs.initialDraft ?? {}
      // An earlier composer had the files with the quote, and the user has removed what is missing.
      if (isEdited && !hasUnknownFiles(origin) && containsReferenceQuote(html ?? '')) {
        // Without a list the server could take them along all the same.
        state.userTouchedAttachments = true
        return 0
      }
      if (state.attachments.length === 0 && hasUnknownFiles(origin))
        actions.reportAttachmentErrors(i18n.global.t('agent.header.filesUnavailable'))
      const files = inheritableOriginTargets(origin, citedCids, state.attachments)
      const { added, refusals } = appendReferences(
        files.map(file => referTo(file, { messageId: origin.id, rfcMessageId: origin.messageId }, origin)),
      )
      actions.reportAttachmentErrors(...refusals)
      offerThreadFiles(origin, citedCids)
      return added
    },

    attachMissingThreadFiles(): void {
      const missing = missingThreadFiles.value
      if (missing.length === 0) return
      state.userTouchedAttachments = true
      const { added, refusals } = appendReferences(
        missing.map(entry => referTo(entry.attachment, entry, inputs.originMail)),
      )
      state.attachmentError = refusals.join('\n') || null
      const skipped = missing.length - added
      log.info(`Thread files attached added:${added} skipped:${skipped}`)
      track('compose_thread_files_added', {
        count: String(added),
        skipped: String(skipped),
        ...describeProvider(),
      })
    },
  }
}

/** Whether only a folder's list is known of the message: that tells that there are files, but not which. */
const hasUnknownFiles = ({ attachments, hasAttachments }: EmailRow): boolean =>
  hasAttachments === true && !attachments?.length

/** The files to take along. If the composer already holds a file of the same name, that is an edited copy. */
const inheritableOriginTargets = (
  { id, attachments = [] }: EmailRow,
  citedCids: ReadonlySet<string>,
  held: readonly ComposeAttachmentRef[],
): readonly EmailAttachment[] => {
  if (!id) return []
  // A picture of the text may have the same name as a file below it.
  const heldNames = new Set(held.filter(({ isInline }) => !isInline).map(({ filename }) => filename))
  return selectQuotableFiles(attachments ?? [], citedCids).filter(
    file => !heldNames.has(forwardedNameOf(file)),
  )
}

/**
 * The entry of a file that the server copies out of its message. `origin` names the group when the file belongs to a
 * post.
 */
const referTo = (
  file: EmailAttachment,
  { messageId, rfcMessageId }: Pick<ThreadAttachmentEntry, 'messageId' | 'rfcMessageId'>,
  origin: EmailRow | null | undefined,
): ComposeAttachmentRef => ({
  clientId: newClientId(),
  filename: forwardedNameOf(file),
  mimeType: file.mimeType || UNKNOWN_TYPE,
  size: file.size || 0,
  isInline: false,
  originMessageId: messageId,
  originAttachmentId: file.id,
  originRfcMessageId: rfcMessageId,
  ...(origin && originGroupFields(origin, file)),
  // The server cannot find a file without an id, and the message would leave without it.
  status: file.id ? 'uploaded' : 'failed',
})
