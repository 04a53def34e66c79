// Changes many messages at once. The backend takes them in one request; messages of accounts to which this
// device connects directly are changed group by group. A message that fails is reported in the result, and
// only an error that concerns all of them is thrown.

import { VURaziError } from '#main/foundation/http/errors.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { isTrashWellKnownName } from '#shared/mail/folders.ts'
import { isClientTempEmailId, isVedovudIntentMessageId } from '#shared/mail/message-ids.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { WireRecord } from '#shared/read-fields.ts'
import { messageRefPrefixOf } from '../direct/message-ref.ts'
import type { NativeMailAction } from '../direct/native-imap.ts'
import type { MailApi } from '../mail-api.ts'
import { MailApiError } from '../mail-api-error.ts'
import { type BatchActionResult, mergeBatchResult, parseBatchAnswer } from './batch-result.ts'
import { EMAILS_PATH, type MessageTarget, messageFields, postQueuedChange } from './single-actions.ts'
import { deleteEmail } from './single-requests.ts'
import { takeDeviceTime, timingSince, writeTimingOf } from './write-timing.ts'

export type BatchItem = MessageTarget &
  Readonly<{
    /** Well-known name of the folder that has the message. Only `deleteBatch` reads it. */
    folderWellKnownName?: string | undefined
  }>

type Items = readonly BatchItem[]

type Batch = Readonly<{
  action: string
  path: string
  mutation: NativeMailAction
  /** Further fields of the request. */
  extra?: WireRecord & Readonly<{ folder_id?: string }>
}>

const MARK_READ: Batch = { action: 'markReadBatch', path: 'mark-read-batch', mutation: 'mark_read' }
const MARK_UNREAD: Batch = { action: 'markUnreadBatch', path: 'mark-unread-batch', mutation: 'mark_unread' }
const STAR: Batch = { action: 'toggleStarBatch', path: 'toggle-star-batch', mutation: 'star' }
const ARCHIVE: Batch = { action: 'archiveBatch', path: 'archive-batch', mutation: 'archive' }
const MOVE: Batch = { action: 'moveToFolderBatch', path: 'move-to-folder-batch', mutation: 'move' }
const TRASH: Batch = { action: 'deleteBatch', path: 'delete-batch', mutation: 'trash' }

const FLAG_MUTATIONS: readonly NativeMailAction[] = ['mark_read', 'mark_unread', 'star', 'unstar']
/** Errors with which a single missing message fails its whole group, also when its folder was renumbered. */
const LOST_CODES = ['not_found', 'history_expired']

export const batchActions = (api: MailApi) => ({
  markReadBatch: (items: Items, isRead: boolean) =>
    _batchAction(api, isRead ? MARK_READ : MARK_UNREAD, items),

  toggleStarBatch: (items: Items, isStarred: boolean) =>
    _batchAction(
      api,
      { ...STAR, mutation: isStarred ? 'star' : 'unstar', extra: { is_starred: isStarred } },
      items,
    ),

  archiveBatch: (items: Items) => _batchAction(api, ARCHIVE, items),

  moveToFolderBatch: (items: Items, folderId: string) =>
    _batchAction(api, { ...MOVE, extra: { folder_id: folderId } }, items),

  /**
   * Moves messages to the trash. A batch names no folders, so messages that are already in an IMAP trash are
   * deleted one by one.
   */
  async deleteBatch(items: Items): Promise<BatchActionResult> {
    const permanent = items.filter(isInImapTrash)
    if (permanent.length === 0) return _batchAction(api, TRASH, items)
    const others = items.filter(item => !isInImapTrash(item))
    const result = emptyResult()
    if (others.length > 0) mergeBatchResult(result, await _batchAction(api, TRASH, others))
    for (const item of permanent) mergeBatchResult(result, await deleteForGood(api, item))
    return result
  },
})

const _batchAction = async (api: MailApi, batch: Batch, items: Items): Promise<BatchActionResult> => {
  const imapItems = items.filter(isOfImapAccount)
  if (!api.direct.runtime() || imapItems.length === 0) return askBackend(api, batch, items)
  const others = items.filter(item => !isOfImapAccount(item))
  const result = emptyResult()
  if (others.length > 0) mergeBatchResult(result, await askBackend(api, batch, others))
  for (const [accountId, group] of groupsOf(batch, imapItems)) {
    const part = await changeOnDevice(api, batch, accountId, group)
    mergeBatchResult(result, part ?? (await askBackend(api, batch, group)))
  }
  return result
}

const askBackend = async (api: MailApi, { action, path, extra }: Batch, items: Items) => {
  const body = {
    items: items.map(item => ({ ...messageFields(item), account_email: item.accountEmail })),
    ...extra,
  }
  return parseBatchAnswer(await postQueuedChange(api, action, `${EMAILS_PATH}/${path}`, body))
}

/**
 * Groups messages for one command each. Flags can be set twice, so one command serves a folder. A move that
 * fails halfway could not be repeated, so each message is moved alone.
 */
const groupsOf = ({ mutation }: Batch, items: Items): readonly (readonly [accountId: string, Items])[] => {
  const scopeOf = ({ emailId }: BatchItem): string =>
    FLAG_MUTATIONS.includes(mutation) ? (messageRefPrefixOf(emailId) ?? emailId) : emailId
  const groups = Map.groupBy(items, item => `${item.accountId}\0${scopeOf(item)}`)
  return [...groups.values()].flatMap(group => (group[0] ? [[group[0].accountId, group] as const] : []))
}

/** Returns null when this device does not connect to the account directly. */
const changeOnDevice = async (
  api: MailApi,
  batch: Batch,
  accountId: string,
  group: Items,
): Promise<BatchActionResult | null> => {
  const ids = [...new Set(group.map(({ emailId }) => emailId))]
  // Only this device has such a draft, with its flags and its folder.
  const isOfDevice = batch.mutation === 'move' || FLAG_MUTATIONS.includes(batch.mutation)
  if (isOfDevice && ids.every(isClientTempEmailId)) return { success: ids, failed: [] }
  const issuedAt = takeDeviceTime()
  try {
    const served = await api.direct._direct(accountId, batch.action, imap =>
      imap.mutate(ids, batch.mutation, undefined, batch.extra?.folder_id, group[0]?.copyNotes),
    )
    if (!served) return null
    const moves = served.value.map(
      ({ sourceId, destinationId, destinationFolder, didMove }) =>
        [sourceId, { id: destinationId, folderId: destinationFolder, didMove }] as const,
    )
    return {
      success: ids,
      failed: [],
      timing: timingSince(issuedAt),
      ...(moves.length > 0 && { moved: Object.fromEntries(moves) }),
    }
  } catch (error) {
    if (isOffline(error)) throw error
    if (isOnlyHere(batch, ids, error)) {
      // The copy may still wait to be filed, and would come back.
      if (batch.mutation === 'trash') await api.direct.runtime()?.moveUnfiledCopiesToTrash(accountId, ids)
      return { success: ids, failed: [] }
    }
    const isLost = error instanceof MailApiError && LOST_CODES.includes(error.code ?? '')
    if (!isLost || ids.length === 1) return failureOf(ids, error)
    const result = emptyResult()
    for (const item of group) mergeBatchResult(result, await _batchAction(api, batch, [item]))
    return result
  }
}

/**
 * Whether the messages are copies of sent mail that no server has filed. Moved to another folder, they would
 * be lost.
 */
const isOnlyHere = ({ mutation }: Batch, ids: readonly string[], error: unknown): boolean =>
  (mutation === 'trash' || FLAG_MUTATIONS.includes(mutation)) &&
  ids.every(isVedovudIntentMessageId) &&
  error instanceof MailApiError &&
  error.code === 'history_expired'

const deleteForGood = async (api: MailApi, item: BatchItem): Promise<BatchActionResult> => {
  try {
    return { success: [item.emailId], failed: [], timing: writeTimingOf(await deleteEmail(api, item)) }
  } catch (error) {
    if (isOffline(error)) throw error
    return failureOf([item.emailId], error)
  }
}

const failureOf = (emailIds: readonly string[], error: unknown): BatchActionResult => {
  const verdict = error instanceof MailApiError && { errorCode: error.code, retryable: error.retryable }
  return {
    success: [],
    failed: emailIds.map(emailId => ({ emailId, ...verdict, message: messageOf(error) })),
  }
}

const emptyResult = (): BatchActionResult => ({ success: [], failed: [] })

const isOffline = (error: unknown): boolean =>
  error instanceof VURaziError && error.errorCode === 'NetworkOffline'

const isOfImapAccount = ({ accountId }: BatchItem): boolean => isImapAccountId(accountId)

const isInImapTrash = (item: BatchItem): boolean =>
  isOfImapAccount(item) && isTrashWellKnownName(item.folderWellKnownName)
