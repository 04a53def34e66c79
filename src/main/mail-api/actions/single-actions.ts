// Changes a single message, a conversation or a folder.

import { VURaziError } from '#main/foundation/http/errors.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { isGroupFolderId, OWN_FOLDER_PREFIX } from '#shared/mail/folder-ids.ts'
import { parseImapRfcThreadId, threadingMessageId } from '#shared/mail/imap-thread-ids.ts'
import { isRecord } from '#shared/outside-values.ts'
import type { WireRecord } from '#shared/read-fields.ts'
import type { CopyNotes, NativeImap, NativeMailAction, NativeMoveResult } from '../direct/native-imap.ts'
import { NativeMailError } from '../direct/native-mail-error.ts'
import type { MailApi } from '../mail-api.ts'
import { MailApiError } from '../mail-api-error.ts'
import { type FinishedRequest, unwrapAnswer } from '../transport/envelope.ts'
import { parseWriteTiming, stampWriteTiming, takeDeviceTime, timingSince } from './write-timing.ts'

export type MessageTarget = Readonly<{
  emailId: string
  accountId: string
  accountEmail: string
  copyNotes?: CopyNotes | undefined
}>

export type ThreadActionParams = Readonly<{
  accountId: string
  threadId: string
  platform?: string | undefined
  memberIds?: readonly string[] | undefined
  /** The folder in which the user acted. */
  sourceFolderId?: string | undefined
  copyNotes?: CopyNotes | undefined
}>

export type MoveMapping = NativeMoveResult

/**
 * The moves that this device made directly; empty for changes by the backend. `writeTimingOf` reads the
 * timing that the list carries.
 */
export type SingleActionResult = readonly MoveMapping[]

type ActionBody = WireRecord & Readonly<{ account_id: string }>

type DirectChange = (imap: NativeImap) => Promise<readonly MoveMapping[]>

export const EMAILS_PATH = '/api/vu-zodar/emails'

const THREAD_ACTION_PATH = '/api/vu-zodar/mailbox/thread/action'
const MARK_ALL_READ_PATH = '/api/vu-zodar/mailbox/folder/mark-all-read'

export const singleActions = (api: MailApi) => {
  const changeMessage = (
    action: string,
    path: string,
    target: MessageTarget,
    mutation: NativeMailAction,
    extra: WireRecord & Readonly<{ folder_id?: string }> = {},
  ) =>
    _simpleAction(api, `${EMAILS_PATH}/${path}`, { ...messageFields(target), ...extra }, action, imap =>
      imap.mutate([target.emailId], mutation, undefined, extra.folder_id, target.copyNotes),
    )

  const changeThread = (
    action: string,
    params: ThreadActionParams,
    mutation: 'move' | 'archive' | 'trash',
    folderId?: string,
  ) => {
    const { accountId, threadId, platform, memberIds = [] } = params
    const source = threadActionSourceFolderId(accountId, platform, params.sourceFolderId)
    const body = {
      account_id: accountId,
      thread_id: threadId,
      action: mutation === 'move' ? 'move_to_folder' : mutation,
      platform: platform || providerKindFromAccountId(accountId),
      folder_id: folderId,
      member_ids: memberIds.length > 0 ? memberIds : undefined,
      source_folder_id: source,
    }
    return _simpleAction(api, THREAD_ACTION_PATH, body, action, async imap => {
      const members = await findMembers(imap, params, source)
      return moveExisting(imap, members, source, ids =>
        imap.mutate(ids, mutation, source, folderId, params.copyNotes),
      )
    })
  }

  return {
    markRead: ({ isRead, ...target }: MessageTarget & Readonly<{ isRead: boolean }>) =>
      changeMessage('markRead', 'mark-read', target, isRead ? 'mark_read' : 'mark_unread', {
        is_read: isRead,
      }),
    toggleStar: ({ isStarred, ...target }: MessageTarget & Readonly<{ isStarred: boolean }>) =>
      changeMessage('toggleStar', 'toggle-star', target, isStarred ? 'star' : 'unstar', {
        is_starred: isStarred,
      }),
    archive: (target: MessageTarget) => changeMessage('archive', 'archive', target, 'archive'),
    moveToJunk: (target: MessageTarget) => changeMessage('moveToJunk', 'move-to-junk', target, 'junk'),
    moveToInbox: (target: MessageTarget) => changeMessage('moveToInbox', 'move-to-inbox', target, 'inbox'),
    moveToFolder: ({ folderId, ...target }: MessageTarget & Readonly<{ folderId: string }>) =>
      changeMessage('moveToFolder', 'move-to-folder', target, 'move', { folder_id: folderId }),

    /**
     * Marks a folder as read. With `clickedAt`, in epoch milliseconds, later mail stays unread in accounts
     * to which this device connects directly.
     */
    markFolderAllRead({
      accountId,
      folderId,
      clickedAt,
    }: Readonly<{ accountId: string; folderId: string; clickedAt?: number | undefined }>) {
      const body = { account_id: accountId, folder_id: folderId }
      return _simpleAction(api, MARK_ALL_READ_PATH, body, 'markFolderAllRead', async imap => {
        await imap.markFolderRead(folderId, clickedAt)
        return []
      })
    },

    /** Moves a conversation. The backend also moves messages that this device has never loaded. */
    threadMove: (params: ThreadActionParams & Readonly<{ folderId: string }>) =>
      changeThread('threadMove', params, 'move', params.folderId),
    threadArchive: (params: ThreadActionParams) => changeThread('threadArchive', params, 'archive'),
    threadTrash: (params: ThreadActionParams) => changeThread('threadTrash', params, 'trash'),
  }
}

/** Runs `onDevice` if this device connects to the account directly, and otherwise asks the backend. */
export const _simpleAction = async (
  api: MailApi,
  path: string,
  body: ActionBody,
  action: string,
  onDevice: DirectChange = async () => [],
): Promise<SingleActionResult> => {
  const issuedAt = takeDeviceTime()
  const served = await api.direct._direct(body.account_id, action, onDevice)
  if (served) return stampWriteTiming(served.value, timingSince(issuedAt))
  return stampWriteTiming([], parseWriteTiming(await postQueuedChange(api, action, path, body)))
}

/**
 * Sends a change from the queue. The queue repeats it after a 429 or a 5xx, so these get their codes
 * whatever the body says.
 */
export const postQueuedChange = async (
  { transport, gates }: MailApi,
  action: string,
  path: string,
  body: WireRecord,
  options?: Readonly<{ timeout: number; signal?: AbortSignal }>,
): Promise<WireRecord> => {
  const client = await transport.post(action, path, body, options)
  gates._assertNotThrottled(client, action)
  gates._assertOk5xx(client, action)
  assertFromBackend(client, action)
  return unwrapAnswer(client, action)
}

/**
 * Throws unless the backend has answered. Half an answer, or a page of the gateway, does not refuse a
 * change: the queue repeats it as after a lost answer.
 */
const assertFromBackend = ({ ok, status, data, edgeNotDelivered }: FinishedRequest, action: string): void => {
  const message = `${action}: no answer of the backend http:${status}`
  // The gateway in front of the backend has answered: it refuses clients without a pass, as during an
  // outage, and finds no backend while that is replaced.
  if (edgeNotDelivered || ((status === 403 || status === 404) && !isRecord(data)))
    throw new MailApiError({ message, code: 'http_5xx', edgeNotDelivered: true })
  if (isRecord(data)) return
  if (status === 401) throw new MailApiError({ message, signedOut: true })
  if (ok) throw new VURaziError('NetworkError', message, { code: 'ENETWORK' })
}

export const messageFields = ({ emailId, accountId, accountEmail }: MessageTarget) => ({
  email_id: emailId,
  account_id: accountId,
  email: accountEmail,
})

/**
 * Returns the folder to which an action on a conversation is limited. Gmail changes conversations only as a
 * whole.
 */
export const threadActionSourceFolderId = (
  accountId: string,
  platform?: string,
  sourceFolderId?: string,
): string | undefined => {
  const provider = platform || providerKindFromAccountId(accountId)
  if (!sourceFolderId || (provider !== 'outlook' && provider !== 'imap')) return undefined
  const isProviderFolder =
    !sourceFolderId.startsWith(OWN_FOLDER_PREFIX) && !isGroupFolderId(sourceFolderId, accountId)
  return isProviderFolder ? sourceFolderId : undefined
}

const findMembers = async (
  imap: NativeImap,
  { threadId, memberIds = [], copyNotes }: ThreadActionParams,
  sourceFolder: string | undefined,
): Promise<readonly string[]> => {
  const known = memberIds.filter(Boolean)
  if (known.length > 0) {
    if (!sourceFolder || (await includesFirstMessage(threadId, known, copyNotes))) return known
    // Moves the known messages even if the others cannot be found.
    const earlier = await imap.findEarlierMembers(threadId, sourceFolder, known).catch(() => [])
    return [...earlier, ...known]
  }
  const members = await imap.thread(threadId, sourceFolder)
  if (members.length === 0) throw new NativeMailError('not_found', 'The mail conversation is unavailable')
  return members.map(({ id }) => id)
}

/**
 * Whether the known messages include the first one of the conversation, so that there are no earlier ones.
 * Saves a search that can take seconds: most conversations consist of one message.
 */
const includesFirstMessage = async (
  threadId: string,
  members: readonly string[],
  copyNotes: CopyNotes | undefined,
): Promise<boolean> => {
  const root = parseImapRfcThreadId(threadId)?.root
  // A message without any Message-ID is a conversation of its own.
  if (!root) return true
  for (const id of members) if (threadingMessageId(await copyNotes?.messageIdOf(id)) === root) return true
  return false
}

/**
 * Moves the messages that are still in the folder. One that another device has just deleted or moved does
 * not block the others.
 */
const moveExisting = async (
  imap: NativeImap,
  members: readonly string[],
  folder: string | undefined,
  move: (ids: readonly string[]) => Promise<readonly MoveMapping[]>,
): Promise<readonly MoveMapping[]> => {
  try {
    return await move(members)
  } catch (error) {
    if (!folder || !(error instanceof NativeMailError) || error.code !== 'not_found') throw error
    const absent = await imap.absentFrom(folder, members, { priority: 'foreground', countsHidden: true })
    const present = members.filter(id => !absent.includes(id))
    if (absent.length === 0 || present.length === 0) throw error
    const moves = await move(present)
    const destinationFolder = moves[0]?.destinationFolder ?? folder
    return [...moves, ...absent.map(sourceId => ({ sourceId, destinationFolder, didMove: true }))]
  }
}
