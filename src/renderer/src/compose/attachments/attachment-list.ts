// Keeps the files of a message that is being written, and the list of them that goes to the server.

import { computed } from 'vue'
import { showToast } from '#renderer/core/toasts.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import { isShownInDraft } from '#renderer/mail/thread-files.ts'
import { copyFromDraft } from '#shared/mail/draft-files.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { EmailAttachment } from '#shared/types/email.ts'
import type { AgentDraftFile, ComposerContext } from '../composer-context.ts'
import { newClientId } from './client-id.ts'

export const UNKNOWN_TYPE = 'application/octet-stream'

export const createAttachmentList = ({ state }: ComposerContext) => {
  const roster = useAccountsStore()
  const { userId } = roster
  /** The user is not known yet right after the start. */
  const isSameUser = () => !userId || roster.userId === userId

  const plainAttachments = (): readonly ComposeAttachmentRef[] => state.attachments.map(toWireCopy)

  return {
    /** The files that show as chips. The pictures of the body are in the list too. */
    visibleAttachments: computed(() => state.attachments.filter(({ isInline }) => !isInline)),
    isUploading: computed(
      () => state.filesOnTheirWay > 0 || state.attachments.some(({ status }) => status === 'uploading'),
    ),

    plainAttachments,

    /**
     * The list for the server. When it is absent, the server's draft keeps its own. Only an empty list that nobody has
     * touched is absent: an IMAP server takes over no files by itself, so it sends just what the list names.
     */
    attachmentsForPayload: (): readonly ComposeAttachmentRef[] | undefined =>
      state.attachments.length > 0 || state.userTouchedAttachments ? plainAttachments() : undefined,

    /** Changes an entry and returns the earlier one. Returns null when the user has removed it meanwhile. */
    changeAttachment(
      clientId: string | undefined,
      change: Partial<ComposeAttachmentRef>,
    ): ComposeAttachmentRef | null {
      const former = state.attachments.find(entry => entry.clientId === clientId)
      if (!former) return null
      state.attachments = state.attachments.map(entry => (entry === former ? { ...entry, ...change } : entry))
      return former
    },

    /**
     * Adds each message as a line below those that show already. After the composer has closed, they show as toasts.
     */
    reportAttachmentErrors(...messages: readonly string[]): void {
      if (state.composerUnmounted && isSameUser())
        for (const text of messages) showToast({ tone: 'error', text })
      state.attachmentError = [state.attachmentError, ...messages].filter(Boolean).join('\n') || null
    },

    removeAttachment(clientId: string | undefined): void {
      state.userTouchedAttachments = true
      state.attachments = state.attachments.filter(entry => entry.clientId !== clientId)
    },

    /** For a message that goes on as another draft: its files are copied out of the former one. */
    copyFilesFromDraft(emailId: string): void {
      state.attachments = state.attachments.map(entry => copyFromDraft(entry, emailId))
    },
  }
}

/** The entry for a file of a stored draft. `html` is the text of that draft. */
export const entryOfStoredFile = (
  file: EmailAttachment,
  html: string | null | undefined,
): ComposeAttachmentRef => ({
  id: file.id,
  clientId: newClientId(),
  filename: file.filename,
  mimeType: file.mimeType,
  size: file.size,
  contentId: file.contentId,
  storageUrl: file.storageUrl ?? null,
  orvistoFileId: file.orvistoFileId ?? null,
  orvistoPath: file.orvistoPath ?? null,
  // No server holds the files of an IMAP draft, so a forwarded one still has to be read from its own message.
  originMessageId: file.originMessageId ?? null,
  originAttachmentId: file.originAttachmentId ?? null,
  originRfcMessageId: file.originRfcMessageId ?? null,
  originGroupId: file.originGroupId ?? null,
  originGroupConversationId: file.originGroupConversationId ?? null,
  originGroupPostId: file.originGroupPostId ?? null,
  // Phones mark their photos as inline, although no text shows them. As pictures of the text they would be in no list.
  isInline: isShownInDraft(file, html),
  status: 'uploaded',
})

export const entryOfAgentFile = (file: AgentDraftFile): ComposeAttachmentRef => ({
  clientId: newClientId(),
  filename: file.name,
  mimeType: file.type || UNKNOWN_TYPE,
  size: file.size ?? 0,
  storageUrl: file.url ?? null,
  orvistoFileId: file.orvistoFileId ?? null,
  orvistoPath: file.orvistoPath ?? null,
  originMessageId: file.originMessageId ?? null,
  originAttachmentId: file.originAttachmentId ?? null,
  isInline: file.isInline === true,
  contentId: file.isInline ? (file.contentId ?? null) : null,
  status: 'uploaded',
})

/** The entry without what only the composer knows, such as the drive that a file was picked from. */
const toWireCopy = (entry: ComposeAttachmentRef): ComposeAttachmentRef => ({
  id: entry.id ?? null,
  clientId: entry.clientId,
  filename: entry.filename,
  mimeType: entry.mimeType,
  size: entry.size,
  contentId: entry.contentId ?? null,
  storageUrl: entry.storageUrl ?? null,
  pageUrl: entry.pageUrl ?? null,
  isInline: entry.isInline === true,
  pendingId: entry.pendingId ?? null,
  status: entry.status,
  error: entry.error ?? null,
  originMessageId: entry.originMessageId ?? null,
  originAttachmentId: entry.originAttachmentId ?? null,
  originRfcMessageId: entry.originRfcMessageId ?? null,
  originGroupId: entry.originGroupId ?? null,
  originGroupConversationId: entry.originGroupConversationId ?? null,
  originGroupPostId: entry.originGroupPostId ?? null,
  orvistoFileId: entry.orvistoFileId ?? null,
  orvistoPath: entry.orvistoPath ?? null,
})
