// Drafts on the server. Those that this device writes for an IMAP account stay here.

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
  /** Gmail gives a draft a new one at each save. */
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

/** The server may need long to take in the pictures of a large draft. */
const SAVE_TIMEOUT_MS = 300_000

export const drafts = (api: MailApi) => {
  let sleep = new AbortController()
  return {
    /** Without a `draftId` it is a new one. */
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
        // Only another program has put a draft there. It goes into the trash.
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

    /** Ends a save that passes this service by together with the others. */
    untilSleep: (): AbortSignal => sleep.signal,

    /**
     * After a sleep of the computer, which mostly costs them their connection. Until their time is up, all other changes
     * of the mailbox would wait behind them.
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
