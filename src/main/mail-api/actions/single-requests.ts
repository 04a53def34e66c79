// Requests without a group of their own: contacts, unsubscribing, phishing reports, deleting.

import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { FOLDER_KEY_WELL_KNOWN, isTrashWellKnownName } from '#shared/mail/folders.ts'
import { filledText, textOrNull, wordOf } from '#shared/read-fields.ts'
import type { DirectoryQuery } from '#shared/types/contacts.ts'
import type { ContactSuggestion } from '#shared/types/email.ts'
import type { UnsubscribeResult } from '#shared/types/unsubscribe.ts'
import type { MailApi } from '../mail-api.ts'
import { unwrapAnswer } from '../transport/envelope.ts'
import { parseContactSuggestions } from '../wire/contacts.ts'
import {
  _simpleAction,
  EMAILS_PATH,
  type MessageTarget,
  messageFields,
  postQueuedChange,
  type SingleActionResult,
} from './single-actions.ts'
import { parseWriteTiming, stampWriteTiming, takeDeviceTime, timingSince } from './write-timing.ts'

/**
 * Tells the caller where the message went, whichever route served the report.
 */
export type PhishingReport = Readonly<{
  /** What was reported to the provider. Gmail accepts only the spam label, and IMAP has no reports. */
  providerReport: 'phishing' | 'spam' | 'none'
  /**
   * The value is 'trash' only when the backend's answer says so. The direct route and all other
   * answers give 'junk'.
   */
  destination: 'junk' | 'trash'
  /** The new id of an IMAP message that the backend moved. */
  emailId: string | null
  /**
   * On the direct route this is what the mail server returned for the move. Through the backend it
   * is an empty list, there only to carry the write timing, which is tied to this very array and
   * is lost when the array is copied.
   */
  mappings: SingleActionResult
}>

/**
 * The folder name decides between moving to the trash and deleting for good.
 */
type DeleteParams = MessageTarget & Readonly<{ folderWellKnownName?: string | undefined }>

export const singleRequests = (api: MailApi) => {
  const { transport, gates, direct } = api
  return {
    /** Searches the address books of Gmail and Outlook accounts. IMAP has none. */
    async searchContactsRemote({
      query,
      limit = 10,
      accountIds = [],
    }: DirectoryQuery): Promise<readonly ContactSuggestion[]> {
      const action = 'searchContactsRemote'
      // IMAP ids are dropped first. When the caller named only IMAP accounts, nothing is left and
      // the next line returns an empty list. Without that check account_ids would be undefined,
      // the same as for a caller that named no accounts.
      const searched = accountIds.filter(accountId => !isImapAccountId(accountId))
      if (!query.trim() || (accountIds.length > 0 && searched.length === 0)) return []
      const body = { query: query.trim(), limit, account_ids: searched.length > 0 ? searched : undefined }
      const client = await transport.post(action, '/api/vu-zodar/contacts/search', body)
      return parseContactSuggestions(unwrapAnswer(client, action).contacts)
    },

    /** Unsubscribes. The backend chooses the method from the headers that it has fetched itself. */
    async unsubscribe(target: MessageTarget): Promise<UnsubscribeResult> {
      const action = 'unsubscribe'
      const body = { ...messageFields(target), method: 'auto' }
      const client = await transport.post(action, `${EMAILS_PATH}/unsubscribe`, body)
      // Runs before the body is unwrapped, so throttling is reported as such and not as a general
      // failure of the answer.
      gates._assertNotThrottled(client, action)
      const answer = unwrapAnswer(client, action)
      return { methodUsed: textOrNull(answer.method_used), url: textOrNull(answer.url) }
    },

    // Tries the direct IMAP route, where a report is just a move to junk, and asks the backend
    // only if that route did not serve the request.
    async reportPhishing(target: MessageTarget): Promise<PhishingReport> {
      const action = 'reportPhishing'
      // Must be taken before the request is sent. timingSince takes the second time after the
      // move, so the two enclose the moment at which the provider changed the message.
      const issuedAt = takeDeviceTime()
      const served = await direct._direct(target.accountId, action, imap =>
        imap.mutate([target.emailId], 'junk', undefined, undefined, target.copyNotes),
      )
      if (served) {
        const mappings = stampWriteTiming(served.value, timingSince(issuedAt))
        return { providerReport: 'none', destination: 'junk', emailId: null, mappings }
      }
      const answer = await postQueuedChange(
        api,
        action,
        `${EMAILS_PATH}/report-phishing`,
        messageFields(target),
      )
      // Unknown words from the server fall back to the weakest claim: no report, junk, no new id.
      // An answer without a valid pair of times leaves the empty list unstamped, so writeTimingOf
      // returns undefined for it.
      return {
        providerReport: wordOf(['phishing', 'spam'], answer.provider_report) ?? 'none',
        destination: answer.destination === 'trash' ? 'trash' : 'junk',
        emailId: filledText(answer.email_id) ?? null,
        mappings: stampWriteTiming([], parseWriteTiming(answer)),
      }
    },

    deleteEmail: (params: DeleteParams) => deleteEmail(api, params),
  }
}

/** Deletes a message for good if it is in the trash, otherwise moves it there. */
export const deleteEmail = (api: MailApi, params: DeleteParams): Promise<SingleActionResult> => {
  const { emailId, accountId, folderWellKnownName } = params
  // Decided once for both routes, so that the backend and a direct connection do the same thing to
  // the message.
  const isInTrash = isTrashWellKnownName(folderWellKnownName)
  // For an IMAP message in the trash the body also names the trash folder by its well-known key.
  // In other cases folder_id stays undefined.
  const body = {
    ...messageFields(params),
    folder_well_known_name: folderWellKnownName || undefined,
    folder_id: isInTrash && isImapAccountId(accountId) ? FOLDER_KEY_WELL_KNOWN.trash : undefined,
  }
  // The callback is the direct form of the same request: 'delete' removes a message that is
  // already in the trash, 'trash' moves any other one there.
  return _simpleAction(api, `${EMAILS_PATH}/delete`, body, 'deleteEmail', imap =>
    imap.mutate([emailId], isInTrash ? 'delete' : 'trash', undefined, undefined, params.copyNotes),
  )
}
