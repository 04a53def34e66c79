// Drafts on the server. Drafts that this device writes for an IMAP account are only stored locally.

import { VURaziError } from '#main/foundation/http/errors.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { IMAP_MESSAGE_REF_PREFIX } from '#shared/mail/message-ids.ts'
import { filledText, firstOf, wireText } from '#shared/read-fields.ts'
import type { ComposeEmailData, ReconciledAttachment } from '#shared/types/compose.ts'
import { EMAILS_PATH, postQueuedChange } from '../actions/single-actions.ts'
import { deleteEmail } from '../actions/single-requests.ts'
import type { MailApi } from '../mail-api.ts'
import { MailApiError } from '../mail-api-error.ts'
import { parseReconciledAttachments } from './attachment-refs.ts'
import { messageContentFields } from './compose-body.ts'

export type DraftSaveResult = Readonly<{
  draftId: string
  /** Gmail changes this id at each save. */
  emailId: string
  attachments?: readonly ReconciledAttachment[]
  draftRevision?: string
}>

type DraftTarget = Readonly<{
  accountId: string
  accountEmail: string
  draftId?: string | null | undefined
  messageId?: string | null | undefined
}>

/** The server may need a long time to store the pictures of a large draft. */
const SAVE_TIMEOUT_MS = 300_000

export const drafts = (api: MailApi) => {
  let sleep = new AbortController()
  return {
    /** Creates a new draft when there is no `draftId`. */
    async upsertDraft(data: ComposeEmailData): Promise<DraftSaveResult> {
      if (isImapAccountId(data.accountId)) return describeLocalDraft(data)
      const answer = await postQueuedChange(
        api,
        'upsertDraft',
        `${EMAILS_PATH}/draft/upsert`,
        { ...messageContentFields(data), auto_save: data.autoSave ?? true, include_original: false },
        { timeout: SAVE_TIMEOUT_MS, signal: sleep.signal },
      )
      const attachments = parseReconciledAttachments(answer.attachments)
      const draftRevision = filledText(answer.draft_revision)
      return {
        draftId: wireText(firstOf(answer, 'draft_id', 'draftId')),
        emailId: wireText(firstOf(answer, 'message_id', 'messageId')),
        ...(attachments && { attachments }),
        ...(draftRevision && { draftRevision }),
      }
    },

    async deleteDraft({ accountId, accountEmail, draftId, messageId }: DraftTarget): Promise<void> {
      if (isImapAccountId(accountId)) {
        // Only another program can have stored this draft on the server. It is moved to the trash.
        const emailId = [messageId, draftId].find(id => id?.startsWith(IMAP_MESSAGE_REF_PREFIX))
        if (emailId) await deleteEmail(api, { emailId, accountId, accountEmail }).catch(ignoreGone)
        return
      }
      await postQueuedChange(api, 'deleteDraft', `${EMAILS_PATH}/draft/delete`, {
        email: accountEmail,
        account_id: accountId,
        draft_id: draftId || undefined,
        message_id: messageId || undefined,
      })
    },

    /** Returns a signal that ends saves when the computer has slept, for those that do not use this service. */
    untilSleep: (): AbortSignal => sleep.signal,

    /**
     * Call this after the computer was asleep, which mostly breaks the connections of these requests.
     * Otherwise all other changes of the mailbox would wait for their timeout.
     */
    failDraftSaves(): void {
      const message = 'The computer has slept during the save'
      sleep.abort(new VURaziError('NetworkError', message, { code: 'ENETWORK' }))
      sleep = new AbortController()
    },
  }
}

const ignoreGone = (error: unknown): void => {
  if (!(error instanceof MailApiError) || error.code !== 'not_found') throw error
}

const describeLocalDraft = ({ emailId, draftId }: ComposeEmailData): DraftSaveResult => {
  const localId = emailId || draftId
  if (localId) return { draftId: draftId || localId, emailId: localId, attachments: [] }
  throw new MailApiError({
    message: 'Local IMAP draft is missing its client id.',
    code: 'invalid_local_draft',
    retryable: false,
  })
}
