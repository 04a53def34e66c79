// Tells the assistant about the message: what kind it is, where the caret stands, and its files.

import { computed } from 'vue'
import { canonicalPlatform } from '#shared/mail/account-ids.ts'
import { composerModeToWire, type WireWriteMode } from '#shared/mail/write-mode.ts'
import type { Account } from '#shared/types/account.ts'
import type { ComposeAttachmentRef, ComposerMode } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { ComposerContext } from '../../composer-context.ts'
import { captureRangeIn } from '../../editor/links/links.ts'
import { removeEmbeddedPictures } from '../embedded-pictures.ts'
import type { AiWriteAttachmentSource, AiWriteCursorContext, AiWritePanelInputs } from '../panel-contract.ts'

/**
 * All four parts or none: a file that lacks one of them cannot be fetched from the mail provider,
 * so referToProvider gives null instead of a partial reference.
 */
type ProviderReference = Required<
  Pick<AiWriteAttachmentSource, 'platform' | 'account_id' | 'message_id' | 'attachment_id'>
>

type AttachmentOwners = Readonly<{
  originMail: EmailRow | null | undefined
  accounts: readonly Account[]
  fromAccount: Account | null
  /** The current id of the stored draft: Gmail gives the draft, and its files, new ids at each save. */
  currentEmailId: string | null | undefined
}>

/**
 * A mode without a counterpart on the wire is treated as a new message.
 */
export const resolveAiWriteMode = (kind: ComposerMode): WireWriteMode => composerModeToWire(kind) ?? 'compose'

const aiWriteShowsSuggestedPrompts = (kind: ComposerMode): boolean => kind === 'reply' || kind === 'replyAll'

/** The text of the answered message. A draft answers nothing by itself. */
const resolveAiWriteFromEmail = (origin: EmailRow | null | undefined): string | undefined => {
  if (!origin || origin.isDraft) return undefined
  // An empty HTML body falls through to the plain text, and an empty text to undefined, so the
  // panel's inputs leave the field out.
  return origin.htmlBody ? removeEmbeddedPictures(origin.htmlBody) : origin.textBody || undefined
}

/**
 * The text before and after the caret. A selected text belongs to neither; with the panel in the text, all above it
 * comes before.
 */
export const readCursorContext = (
  editor: HTMLElement,
  anchor: Element | null,
  savedRange: Range | null,
): AiWriteCursorContext | null => {
  // Ends up spanning what lies between the two texts: the panel, the live selection, or a single
  // point.
  const place = document.createRange()
  // The panel wins over a saved range, and that over the live selection. For a saved range,
  // setting the start is enough: a new range ends at the beginning of the document, so its end
  // moves along and the range collapses to where the saved one ended. The saved text therefore
  // counts as text before.
  if (anchor && editor.contains(anchor)) place.selectNode(anchor)
  else if (savedRange && editor.contains(savedRange.commonAncestorContainer))
    place.setStart(savedRange.endContainer, savedRange.endOffset)
  else {
    // Unlike a saved range, the live selection keeps both its ends, so its text is on neither
    // side.
    const selection = captureRangeIn(editor)
    if (!selection) return null
    place.setStart(selection.startContainer, selection.startOffset)
    place.setEnd(selection.endContainer, selection.endOffset)
  }
  const around = document.createRange()
  around.selectNodeContents(editor)
  around.setEnd(place.startContainer, place.startOffset)
  const before = around.toString()
  // Resets both ends to the whole editor. Without it the range would still stop at the place, and
  // the second text would come out empty.
  around.selectNodeContents(editor)
  around.setStart(place.endContainer, place.endOffset)
  const after = around.toString()
  // Blank text counts as nothing, so a place followed only by empty paragraphs is still at the
  // end.
  return {
    text_before_cursor: before,
    text_after_cursor: after,
    is_at_end: after.trim() === '',
    is_at_start: before.trim() === '',
  }
}

/** The files of the message, and those of the answered one, which are not sent along. */
export const listAttachmentSources = (
  attachments: readonly ComposeAttachmentRef[],
  { originMail, accounts, fromAccount, currentEmailId }: AttachmentOwners,
): readonly AiWriteAttachmentSource[] => {
  // When the account of the message is not in the list, no reference can be built with it, and the
  // files of that message are reported as failed unless a stored copy exists.
  const originAccount = accounts.find(({ id }) => id === originMail?.accountId) ?? null
  // Null unless the origin is itself a stored draft. The current id goes first, since the one in
  // the origin may date from before the last save.
  const draftId = originMail?.isDraft ? currentEmailId || originMail.id : null
  const own = attachments.map((entry, index): AiWriteAttachmentSource => {
    const { originMessageId, originAttachmentId, id, filename } = entry
    // A file taken over from another message is looked up there, with the account of the origin.
    // Any other needs an id of its own and a stored draft that holds it, in the account the
    // message is sent from.
    const provider = referToProvider(
      originMessageId ? originAccount : fromAccount,
      originMessageId || (id ? draftId : null),
      originAttachmentId || id,
    )
    // Blank fields must go, because the count of those left tells whether a stored copy exists.
    const stored = omitBlankFields({
      storage_url: entry.storageUrl || entry.pageUrl,
      orvisto_file_id: entry.orvistoFileId,
      orvisto_path: entry.orvistoPath,
    })
    const isReadable = provider !== null || Object.keys(stored).length > 0
    const hasFailed = entry.status === 'failed' || !isReadable
    // An upload under way is pending even though nothing can be read yet. After that a reported
    // failure outweighs a usable reference. The index in the last fallback keeps files of the same
    // name apart.
    return {
      id: entry.clientId || id || `${filename}-${index}`,
      filename,
      mime_type: entry.mimeType,
      source: originMessageId ? 'original_message' : 'draft',
      status: entry.status === 'uploading' ? 'pending' : hasFailed ? 'failed' : 'ready',
      ...stored,
      ...provider,
    }
  })
  // The files of a draft are the message's own, so none are added as those of an answered message.
  if (!originMail || originMail.isDraft) return own

  const known = new Set(own.map(describeReference))
  const ofOrigin = (originMail.attachments ?? []).map((part): AiWriteAttachmentSource => {
    const provider = referToProvider(originAccount, originMail.id, part.id)
    return {
      id: `original-${part.id}`,
      filename: part.filename,
      mime_type: part.mimeType,
      source: 'original_message',
      status: provider ? 'ready' : 'failed',
      ...provider,
    }
  })
  // A file without a reference has the key '||', which it would share with every other such file.
  // It is therefore kept without a comparison; the rest are dropped when the message already
  // carries them.
  return [...own, ...ofOrigin.filter(source => !source.platform || !known.has(describeReference(source)))]
}

export const createAiWriteContext = (composer: ComposerContext) => {
  const { inputs, state, editor, aiSession, selectedAccount, log } = composer
  const getCursorContextForAi = (): AiWriteCursorContext | null => {
    try {
      // Read at each call and not computed, as the caret moves without any reactive state
      // changing. An error is logged and gives null, so the panel goes on without the context.
      return editor.value && readCursorContext(editor.value, aiSession.anchorEl, aiSession.savedRange)
    } catch (error) {
      log.warn('getCursorContextForAi failed', error)
      return null
    }
  }
  const attachmentContextSources = computed(() =>
    listAttachmentSources(state.attachments, {
      originMail: inputs.originMail,
      accounts: inputs.accounts,
      fromAccount: selectedAccount.value,
      currentEmailId: inputs.currentEmailId,
    }),
  )

  // Computed apart from the panel's inputs, so that a change of the subject or the recipients does
  // not strip the pictures from the answered text again.
  const answeredText = computed(() => resolveAiWriteFromEmail(inputs.originMail))

  return {
    getCursorContextForAi,
    /** What the panel needs to know of the message. The session tells it the rest. */
    aiPanelInputs: computed((): Omit<AiWritePanelInputs, 'session' | 'editorElement' | 'showSpaceOptout'> => {
      const { subject, to, cc, bcc } = state
      const answered = answeredText.value
      return {
        mode: resolveAiWriteMode(inputs.mode),
        showSuggestedPrompts: aiWriteShowsSuggestedPrompts(inputs.mode),
        originalEmail: inputs.originMail ?? null,
        emailContext: { subject, to, cc, bcc, ...(answered && { from_email: answered }) },
        attachmentContextSources: attachmentContextSources.value,
        getCursorContext: getCursorContextForAi,
        allowAgentHandoff: inputs.allowAgentHandoff ?? false,
      }
    }),
  }
}

const referToProvider = (
  account: Account | null,
  messageId: string | null | undefined,
  attachmentId: string | null | undefined,
): ProviderReference | null => {
  const platform = canonicalPlatform(account?.platform)
  if (!account || !platform || !messageId || !attachmentId) return null
  return { platform, account_id: account.id, message_id: messageId, attachment_id: attachmentId }
}

/**
 * Equal for two entries that mean the same attachment, such as 'account|origin|a' for a file taken
 * over and for its source.
 */
const describeReference = ({ account_id, message_id, attachment_id }: AiWriteAttachmentSource): string =>
  [account_id, message_id, attachment_id].join('|')

const omitBlankFields = (
  fields: Readonly<Record<string, string | null | undefined>>,
): Record<string, string> =>
  Object.fromEntries(Object.entries(fields).filter((entry): entry is [string, string] => Boolean(entry[1])))
