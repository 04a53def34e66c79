// Applies the waiting changes to messages that were read from the cache: whether each shows as unread, and
// whether with a star.

import type { EmailRow } from '#shared/types/email.ts'
import { folderReadMaskForEmail, folderReads } from './overlay-sql.ts'
import type { StoreContext } from './store-context.ts'

/** What the waiting changes say about one message; 1 means yes. */
export type MetadataOverlay = Readonly<{ unread?: number; is_starred?: number }>

/** The part of the queue that reads need. */
export type OverlayReader = Readonly<{
  computeMetadataOverlay(emailId: string, accountId: string): MetadataOverlay | null | undefined
  /** Messages without a change may be missing. */
  computeMetadataOverlayBatch(
    emailIds: readonly string[],
    accountId: string,
  ): ReadonlyMap<string, MetadataOverlay>
}>

type Installed = { reader?: OverlayReader }

const createInstalled = (): Installed => ({})

export const overlayRows = (store: StoreContext) => ({
  /** Called once for each opened file, as soon as its queue is built. */
  setOpQueueOverlay(reader: OverlayReader): void {
    store.memory(createInstalled).reader = reader
  },
})

export const mergeOverlayIntoEmail = (
  email: EmailRow,
  overlay: MetadataOverlay | null | undefined,
): EmailRow => {
  if (overlay?.unread === undefined && overlay?.is_starred === undefined) return email
  return {
    ...email,
    ...(overlay.unread !== undefined && { unread: overlay.unread === 1 }),
    ...(overlay.is_starred !== undefined && { isStarred: overlay.is_starred === 1 }),
  }
}

/**
 * Applies the changes of the message itself. Marking its folder as read does not affect a message that is
 * read alone.
 */
export const _applyOverlaySingle = (store: StoreContext, email: EmailRow): EmailRow =>
  mergeOverlayIntoEmail(
    email,
    store.memory(createInstalled).reader?.computeMetadataOverlay(email.id, email.accountId),
  )

const IS_FOLDER_BEING_READ_SQL = `${folderReads('1', ':account')} LIMIT 1`

const MASKED_IDS_SQL = `
  SELECT e.id FROM json_each(:emails) listed CROSS JOIN emails e ON e.id = listed.value
  WHERE ${folderReadMaskForEmail('e.id', ':account')}`

/** Returns the messages that show as read only because one of their folders is being marked as read. */
const _folderReadMaskedIds = (
  store: StoreContext,
  accountId: string,
  emailIds: readonly string[],
): ReadonlySet<string> => {
  if (!store.get(IS_FOLDER_BEING_READ_SQL, { account: accountId })) return new Set()
  const masked = store.all<{ id: string }>(MASKED_IDS_SQL, {
    account: accountId,
    emails: JSON.stringify(emailIds),
  })
  return new Set(masked.map(row => row.id))
}

/** Returns the very same list when no change is waiting. */
export const _applyOverlayBatch = (store: StoreContext, emails: readonly EmailRow[]): readonly EmailRow[] => {
  const { reader } = store.memory(createInstalled)
  const overlays = new Map(
    [...Map.groupBy(emails, email => email.accountId)].map(([accountId, ofAccount]) => {
      const ids = ofAccount.map(({ id }) => id)
      const changes = reader?.computeMetadataOverlayBatch(ids, accountId)
      return [accountId, { changes, masked: _folderReadMaskedIds(store, accountId, ids) }] as const
    }),
  )
  if ([...overlays.values()].every(({ changes, masked }) => !changes?.size && !masked.size)) return emails
  return emails.map(email => {
    const overlay = overlays.get(email.accountId)
    const change = overlay?.changes?.get(email.id)
    const merged = mergeOverlayIntoEmail(email, change)
    const isMasked = change?.unread === undefined && overlay?.masked.has(email.id)
    return isMasked ? { ...merged, unread: false, folderReadMasked: true } : merged
  })
}
