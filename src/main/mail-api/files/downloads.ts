// Downloads attachments and uploaded files.

import type { VURaziClient } from '#main/foundation/http/client.ts'
import { isLoggedOutAnswer } from '#main/foundation/http/logged-out.ts'
import { accountEmailFromAccountId, isImapAccountId } from '#shared/mail/account-ids.ts'
import { isClientTempEmailId } from '#shared/mail/message-ids.ts'
import { cutText } from '#shared/text/cut.ts'
import { clearAuthFailures } from '../direct/auth-failure-gate.ts'
import type { MailApi } from '../mail-api.ts'
import { MailApiError } from '../mail-api-error.ts'

/**
 * Two requests are shared when all these fields agree, so a field added here also separates
 * downloads that differ in it.
 */
type AttachmentTarget = Readonly<{
  platform: string
  /** Required for IMAP. */
  accountId?: string | undefined
  messageId: string
  attachmentId: string
  filename: string
  /** All three are set for a post of an Outlook group, whose bytes are in the group's mailbox. */
  groupId?: string | undefined
  conversationId?: string | undefined
  postId?: string | undefined
}>

const FROM_STORAGE_PATH = '/api/vu-zodar/attachment/preview-from-storage'
/**
 * The binary response type is what lets readBytes expect a Uint8Array; any other shape is rejected
 * there.
 */
const AS_BYTES = { timeout: 60_000, responseType: 'binary' } as const
const SHOWN_ANSWER_LENGTH = 200

/**
 * The map belongs to one returned object, so downloads are shared between callers of that object
 * and not across several of them.
 */
export const downloads = (api: MailApi) => {
  const loading = new Map<string, Promise<Uint8Array>>()
  return {
    /**
     * Shares one download between callers: over a slow connection the user may return to a message while its
     * pictures still load.
     */
    downloadAttachment(target: AttachmentTarget): Promise<Uint8Array> {
      // Fields that are undefined vanish from the JSON, so leaving out groupId and passing
      // undefined give the same key. Order counts, however: the same fields written in another
      // order start a second download.
      const key = JSON.stringify(target)
      // The entry is removed on success as well as on failure, so nothing is cached and a failed
      // download can be tried again. The removal runs asynchronously, hence after the entry is set
      // below.
      const bytes = loading.get(key) ?? loadAttachment(api, target).finally(() => loading.delete(key))
      loading.set(key, bytes)
      // Callers that share a download receive the same array, so none of them may modify it.
      return bytes
    },

    /** Downloads a file that was uploaded but is not part of a message yet. */
    async downloadAttachmentFromStorageUrl(storageUrl: string, filename?: string): Promise<Uint8Array> {
      const action = 'downloadAttachmentFromStorageUrl'
      // An address of blanks becomes empty and is refused before a request is made. An empty file
      // name is left out of the query.
      const query = { storage_url: storageUrl.trim(), filename: filename || undefined }
      if (!query.storage_url)
        throw new MailApiError({ message: `${action}: empty storage_url`, code: 'storage-url-missing' })
      return readBytes(await api.transport.get(action, FROM_STORAGE_PATH, query, AS_BYTES), action)
    },
  }
}

const loadAttachment = async (
  { transport, gates, direct, resolvers }: MailApi,
  given: AttachmentTarget,
): Promise<Uint8Array> => {
  const action = 'downloadAttachment'
  // Fields from the resolver win over the given ones, and all steps below must use this merged
  // target. The key for sharing was built earlier, from the given fields.
  const target = { ...given, ...resolvers.presentPartOf(given) }
  const { platform, accountId = '', messageId, attachmentId } = target
  // This comes before the platform is considered, so an unsynced draft is refused for IMAP as
  // well.
  if (isClientTempEmailId(messageId))
    throw new MailApiError({
      message: `${action}: draft not yet synced to server`,
      code: 'draft-not-synced',
    })
  if (platform === 'imap') {
    if (!isImapAccountId(accountId))
      throw new MailApiError({
        message: `${action}: IMAP account id is required`,
        code: 'imap_account_required',
      })
    // The direct route goes first. If it yields nothing, the download goes on through the backend,
    // where IMAP has a path of its own.
    const served = await direct._direct(accountId, action, imap => imap.attachment(messageId, attachmentId))
    if (served) return served.value.content
  }
  const client = await transport.get(action, pathOf(target), queryOf(target), AS_BYTES)
  // A group's refusal says nothing about the member's own account.
  const isOfOwnMailbox = accountId !== '' && !isOfGroupPost(target)
  // This must run before readBytes, which would turn every HTTP refusal into the general
  // attachment-http-error. A 401 with needs_reauth in its body has to be counted against the
  // account and reported under its own code.
  if (isOfOwnMailbox) gates._assertAccountAuthHealthy(client, accountId, action)
  const bytes = readBytes(client, action)
  // Reached only once real bytes were read, so a failed answer or a signed-out notice does not
  // reset the count of refusals.
  if (isOfOwnMailbox) clearAuthFailures(accountId)
  return bytes
}

/**
 * If one of the three is missing or empty, the request counts as one for the member's own mailbox,
 * and none of the group ids is sent.
 */
const isOfGroupPost = ({ groupId, conversationId, postId }: AttachmentTarget): boolean =>
  Boolean(groupId && conversationId && postId)

const pathOf = ({ platform, messageId, attachmentId }: AttachmentTarget): string => {
  if (platform === 'imap') return '/api/vu-zodar/emails/attachment'
  // Each id stays one segment: for gmail, message a/b and attachment c the path ends in
  // gmail/attachment/a%2Fb/c. IMAP ids travel in the query instead.
  const segments = [platform, 'attachment', messageId, attachmentId]
  // Encoding does not stop these from leading to another route.
  if (segments.some(segment => segment === '.' || segment === '..'))
    throw new MailApiError({ message: 'downloadAttachment: invalid id', code: 'invalid_request' })
  return `/api/vu-zodar/${segments.map(encodeURIComponent).join('/')}`
}

const queryOf = (target: AttachmentTarget) => ({
  filename: target.filename,
  account_id: target.accountId || undefined,
  ...(target.platform === 'imap' && {
    email: accountEmailFromAccountId(target.accountId),
    email_id: target.messageId,
    attachment_id: target.attachmentId,
  }),
  ...(isOfGroupPost(target) && {
    group_id: target.groupId,
    conversation_id: target.conversationId,
    post_id: target.postId,
  }),
})

/**
 * The checks build on each other: the status first, then the shape, and then the content, which
 * can only be decoded once it is known to be bytes.
 */
const readBytes = (client: VURaziClient, action: string): Uint8Array => {
  const { ok, status, data, dataAsText, headers } = client
  if (!ok)
    throw new MailApiError({
      message: `${action}: HTTP ${status} ${cutText(dataAsText, SHOWN_ANSWER_LENGTH)}`,
      status,
      code: 'attachment-http-error',
    })
  if (!(data instanceof Uint8Array))
    throw new MailApiError({ message: `${action}: unexpected response shape` })
  if (isSignedOutNotice(data, headers))
    throw new MailApiError({ message: `${action}: not logged in`, code: 'not_logged_in' })
  return data
}

/** This answer has status 200, and callers would store it on disk as the file. */
const isSignedOutNotice = (bytes: Uint8Array, headers: Headers | undefined): boolean => {
  // An attached JSON file that comes with a content-disposition header is returned as a file,
  // whatever it contains. Without headers, or with another content type, the bytes count as a file
  // too.
  if (headers?.has('content-disposition') || !headers?.get('content-type')?.includes('json')) return false
  try {
    return isLoggedOutAnswer(JSON.parse(new TextDecoder().decode(bytes)))
  } catch {
    // Bytes that are not valid JSON cannot be the notice, so they are passed on as the file.
    return false
  }
}
