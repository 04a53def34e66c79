// Decides what a line shows, and what the list shows when it is empty.

import { senderLabel } from '#shared/mail/recipients.ts'
import type { EmailRow, ThreadMetadata } from '#shared/types/email.ts'
import { messageCarriesFiles } from '../thread-files.ts'

export type EmptyState = 'loading' | 'syncFailed' | 'emptyFilter' | 'emptyFolder'

type EmptyStateInput = Readonly<{
  emailCount: number
  loading: boolean
  loadingMore: boolean
  fillPending: boolean
  firstSyncPending: boolean
  error: boolean
  filterActive: boolean
  categoryActive: boolean
}>

type LineInput = Readonly<{ email: EmailRow; isThreadMember: boolean; members: readonly EmailRow[] }>

type FilesInput = LineInput &
  Readonly<{
    folderGroupsConversations: boolean
    threadId: string | null
    cached: readonly EmailRow[] | undefined
    meta: FilesMetadata | undefined
  }>

type FilesMetadata = Pick<ThreadMetadata, 'localMessageCount' | 'hasAttachments'>

type FoldersInput = LineInput & Readonly<{ ownerAccountId: string | null; draftsFolderId: string | null }>

export const resolveMailListEmptyState = (list: EmptyStateInput): EmptyState | null => {
  if (list.emailCount > 0) return null
  if (list.loading || list.loadingMore || list.fillPending || list.firstSyncPending) return 'loading'
  if (list.error) return 'syncFailed'
  return list.filterActive || list.categoryActive ? 'emptyFilter' : 'emptyFolder'
}

/** The recipients to name: those of To, or else of Cc, or else of Bcc, as clubs and schools often write. */
export const listAddressees = (
  { to, cc, bcc }: EmailRow,
  isShown: (recipient: string) => boolean = () => true,
): readonly string[] =>
  [to, cc, bcc]
    .map(people => people?.filter(recipient => recipient.trim() && isShown(recipient)) ?? [])
    .find(({ length }) => length > 0) ?? []

/** "Ada +2" for three. Empty without a recipient. */
export const recipientsLabel = (email: EmailRow): string => {
  const [first, ...others] = listAddressees(email)
  if (!first) return ''
  return others.length > 0 ? `${senderLabel(first)} +${others.length}` : senderLabel(first)
}

/**
 * Whether a row has files. The metadata's flag also counts logos, so it only decides for messages that are not
 * loaded.
 */
export const rowCarriesFiles = (line: FilesInput): boolean => {
  if (messageCarriesFiles(line.email)) return true
  if (line.isThreadMember || !line.folderGroupsConversations) return false
  if (line.members.some(messageCarriesFiles)) return true
  if (!line.threadId) return false
  if (line.cached?.some(messageCarriesFiles)) return true
  return line.meta?.hasAttachments === true && threadHasUnseenMembers(line.meta, line.members, line.cached)
}

export const threadHasUnseenMembers = (
  meta: FilesMetadata | undefined,
  members: readonly EmailRow[],
  cached: readonly EmailRow[] = [],
): boolean => {
  const localCount = meta?.localMessageCount ?? 0
  return localCount <= 0 || new Set([...members, ...cached].map(({ id }) => id)).size < localCount
}

/** Whether a scheduled message could not be sent: without the user it will not leave. */
export const hasSendFailed = ({ scheduledMeta }: Pick<EmailRow, 'scheduledMeta'>): boolean =>
  Boolean(scheduledMeta?.hasError || scheduledMeta?.needsReauth)

/**
 * Lists the folders of a line's messages, each once. Without other accounts, as folder ids are valid only within one.
 */
export const rowFolderIds = (line: FoldersInput): readonly string[] => {
  const { email, ownerAccountId, draftsFolderId } = line
  const isOwn = ({ accountId }: EmailRow) => !accountId || !ownerAccountId || accountId === ownerAccountId
  const others = line.isThreadMember
    ? []
    : line.members.filter(member => member.id !== email.id && isOwn(member))
  const folderIds = [email, ...others].flatMap(source => memberFolderIds(source, draftsFolderId))
  return [...new Set(folderIds)].filter(Boolean)
}

/** The folders of one message. For a draft, the folder Drafts is left out. */
export const memberFolderIds = (email: EmailRow, draftsFolderId: string | null): readonly string[] =>
  email.folders?.filter(folderId => !email.isDraft || folderId !== draftsFolderId) ?? []
