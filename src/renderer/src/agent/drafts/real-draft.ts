// Keeps the text of the card in a draft in the user's mailbox, so that it also appears there.

import { leavesFilesBehind } from '#renderer/compose/left-draft.ts'
import { callMain } from '#renderer/core/bridge.ts'
import {
  announceNewText,
  clearDeleting,
  markSavedByCard,
  quiesceDeletes,
} from '#renderer/mail/draft-coordination.ts'
import { keepOpenNames } from '#renderer/mail/open-names.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import type { VedovudDraftSaveResult } from '#shared/types/agent-mail.ts'
import type { ReconciledAttachment } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { AgentDraftParams, DraftCardContext } from './card-context.ts'
import {
  beginFirstSave,
  digestText,
  readVedovudDraftBinding,
  type VedovudDraftBinding,
  writeVedovudDraftBinding,
} from './draft-binding.ts'
import { createVedovudDraftPersistence } from './draft-persistence.ts'
import { digestSaved, digestStored } from './draft-words.ts'
import type { createFileWriteBack } from './file-write-back.ts'

const KNOWN_TEXTS = 20

export const createRealDraft = (card: DraftCardContext<typeof createFileWriteBack>) => {
  const { scope, state, composer, mail, actions } = card
  const ownDigests = new Set<string>()

  const adoptAttachments = (
    { accountId, attachments = [] }: AgentDraftParams,
    reconciled: readonly ReconciledAttachment[],
    messageId: string | null | undefined,
  ): void => {
    // In the meantime the user may have continued to write, or changed the account.
    if (composer.value?.snapshot().accountId !== accountId) return
    const saved = attachments.map(({ clientId = null, filename, size, contentId = null }) => ({
      clientId,
      filename,
      size,
      contentId,
    }))
    composer.value.applyReconciledAttachments(reconciled, saved)
    if (messageId) state.mailboxDraftId = messageId
  }

  /** The server has added the quoted message, so the saved text differs from the one that was sent. */
  const rememberQuotedText = async ({ accountId }: AgentDraftParams, emailId: string): Promise<void> => {
    const query = { emailId, accountId, folderWellKnownName: 'drafts', skipSilentRefresh: true }
    const saved = await mail.readEmail(query).catch(() => null)
    if (saved) ownDigests.add(digestStored(saved))
  }

  const remove = async ({ accountId, messageId, draftId }: VedovudDraftBinding): Promise<void> => {
    if (!messageId) throw new Error('Saved draft has no message identity')
    const { formerHoldsFiles } = state
    state.formerHoldsFiles = null
    if (!state.discarding) {
      if (await formerHoldsFiles) return
      if (composer.value && (await leavesFilesBehind(composer.value))) return
    }
    await quiesceDeletes([messageId])
    try {
      await mail.deleteDraft({ accountId, emailId: messageId, draftId })
      writeVedovudDraftBinding(scope, null)
    } finally {
      clearDeleting(messageId)
    }
  }

  /** Reads the stored digests again, because an earlier card of the file can still be saving. */
  const listKnownDigests = (): readonly string[] => [
    ...new Set([...(readVedovudDraftBinding(scope)?.words ?? []), ...ownDigests]),
  ]

  const remember = (binding: VedovudDraftBinding, textDigest: string | undefined): void => {
    const words = listKnownDigests().slice(-KNOWN_TEXTS)
    const { hasLeftDrafts: hasLeft, superseded: isUnseen } = state
    const complete = {
      ...binding,
      ...(textDigest && { textDigest }),
      ...(isUnseen && { isUnseen }),
      ...(hasLeft && { hasLeft }),
      words,
    }
    draftPersistence.restore(complete)
    writeVedovudDraftBinding(scope, complete)
  }

  const write = async (draft: AgentDraftParams, binding: VedovudDraftBinding): Promise<void> => {
    // Until the file is written, it contains the earlier text.
    const earlierDigest = readVedovudDraftBinding(scope)?.textDigest
    remember(binding, earlierDigest)
    await actions.writeBackFile(draft, { sent: false }, true)
    const present = draftPersistence.identity()
    if (present)
      remember(present, state.superseded ? earlierDigest : digestText(state.lastWrittenContent ?? ''))
  }

  /** The draft in the mailbox that contains the saved text. */
  const draftPersistence = createVedovudDraftPersistence<AgentDraftParams>({
    async upsert(draft) {
      const { projectId, path } = scope
      const unansweredSave = draft.emailId ? undefined : beginFirstSave(scope, draft)
      const named = projectId && path ? { ...draft, fileKey: `${projectId}::${path}`, unansweredSave } : draft
      ownDigests.add(digestSaved(draft))
      const stored = readVedovudDraftBinding(scope)
      // Stored before the request, because its answer can be lost.
      if (stored)
        writeVedovudDraftBinding(scope, { ...stored, words: listKnownDigests().slice(-KNOWN_TEXTS) })
      const endSave = markSavedByCard(draft)
      const { emailId, openNames } = draft
      // Stored before the request too: the user may open the draft in Drafts while the save is running.
      if (emailId && openNames) keepOpenNames(emailId, openNames)
      const result = await callMain(main => main.nativeAgent?.vedovudDraftUpsert(named))
      endSave()
      if (!result.success) throw new Error(result.error.message || 'Draft save failed')
      const { draftId, messageId, attachments } = result.data
      if (isRecreated(draft, result.data)) state.hasLeftDrafts = true
      if (attachments) {
        ownDigests.add(digestSaved(draft, attachments))
        adoptAttachments(draft, attachments, messageId)
      }
      if (draft.includeOriginal && messageId) await rememberQuotedText(draft, messageId)
      if (messageId && messageId !== emailId && openNames) keepOpenNames(messageId, openNames)
      // The composer of the mail screen may show the same draft.
      if (messageId) announceNewText(messageId)
      return { draftId: draftId ?? null, messageId: messageId ?? null }
    },
    remove,
    write,
    platform: accountId => state.accounts.find(({ id }) => id === accountId)?.platform ?? '',
  })

  return {
    draftPersistence,

    /** The next save creates another draft. */
    forgetStoredDraft(): void {
      draftPersistence.restore(null)
      writeVedovudDraftBinding(scope, null)
    },

    /** Returns whether the text of a draft was not saved by any card of this file, and remembers the text. */
    rememberText(draft: EmailRow): boolean {
      const [words, digest] = [listKnownDigests(), digestStored(draft)]
      ownDigests.add(digest)
      // Earlier versions of the application stored no digests.
      return words.length > 0 && !words.includes(digest)
    },

    /** Writes the text only to the agent's file, because the mailbox already has it. */
    async recordText(params: AgentDraftParams): Promise<void> {
      const binding = draftPersistence.identity()
      if (!binding) return
      ownDigests.add(digestSaved(params))
      actions.keepOnDevice(params)
      await write(params, binding)
    },
  }
}

/** Whether the server has created a new draft because the old one is gone. For IMAP, only the id of the message tells. */
const isRecreated = (asked: AgentDraftParams, saved: VedovudDraftSaveResult): boolean => {
  const [formerId, id] = isImapAccountId(asked.accountId)
    ? [asked.emailId, saved.messageId]
    : [asked.draftId, saved.draftId]
  return Boolean(formerId && id && formerId !== id)
}
