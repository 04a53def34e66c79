import {
  GMAIL_SYNTHETIC_ARCHIVE_ID,
  isGmailArchivedFolderSet,
  isGmailStateLabel,
} from '#shared/mail/folder-ids.ts'

type FolderFields = Readonly<{
  platform?: string | null | undefined
  folderId?: string | null | undefined
  folder_id?: string | null | undefined
  parentFolderId?: string | null | undefined
  labelIds?: readonly string[] | null | undefined
  labels?: readonly string[] | null | undefined
}>

/** Returns the folders under which a message of the server is filed. Empty when it names none. */
export const computeEmailFolders = (email: FolderFields): readonly string[] => {
  const platform = email.platform?.toLowerCase()
  const folderId = email.folderId || email.folder_id
  if (platform === 'outlook') return listOfOne(folderId || email.parentFolderId)

  const labels = [email.labelIds, email.labels].find(list => list?.length)
  if (!labels) return listOfOne(folderId)

  // A folder on an IMAP server may have the name of a Gmail label that only marks a state.
  const isImapFolder = (label: string) => platform === 'imap' && label === folderId
  const folders = labels.filter(label => !isGmailStateLabel(label) || isImapFolder(label))
  const bins = folders.filter(label => label === 'TRASH' || label === 'SPAM')
  if (bins.length > 0) return bins
  const isArchived = platform === 'gmail' && isGmailArchivedFolderSet(labels)
  return isArchived && !folders.includes(GMAIL_SYNTHETIC_ARCHIVE_ID)
    ? [...folders, GMAIL_SYNTHETIC_ARCHIVE_ID]
    : folders
}

/** Pairs each message with its own folders, whichever folder's page brought it. */
export const stampedWithFolders = <Email extends FolderFields>(emails: readonly Email[]) =>
  emails.map(email => ({ email, folders: computeEmailFolders(email) }))

const listOfOne = (folderId: string | null | undefined): readonly string[] => (folderId ? [folderId] : [])
