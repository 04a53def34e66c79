// Reads one message from the main process, also for a post of a group mailbox.

import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { FOLDER_KEY_WELL_KNOWN } from '#shared/mail/folders.ts'
import type { EmailOpenResponse, EmailRow } from '#shared/types/email.ts'
import type { ReadEmailQuery } from '#shared/types/reading.ts'
import { deriveGroupReadParams, type GroupReadParams } from '../../../group-read.ts'
import type { EmailContext } from '../context.ts'

type ReadOptions = Pick<ReadEmailQuery, 'forceRemote'>

export type MessageReader = Readonly<{
  isGroupMessage: boolean
  /** Adds the group to a message of a group mailbox, which its files need. */
  withGroupId(email: EmailRow): EmailRow
  open(): Promise<EmailOpenResponse>
  read(): Promise<EmailRow>
  /** Opens the message, or reads it if it belongs to a group. The options apply only to that read. */
  fetch(groupOptions?: ReadOptions): Promise<EmailRow>
}>

export const createMessageReader = (store: EmailContext, row: EmailRow): MessageReader => {
  const { state, mail } = store
  const group = groupReadParamsOf(store, row)
  const withGroupId = (email: EmailRow) => (group ? { ...email, groupId: group.groupId } : email)
  const reference = () => ({
    emailId: row.id,
    accountId: row.accountId,
    folderId: row.folderId,
    folderWellKnownName: state.activeFolderKey ? FOLDER_KEY_WELL_KNOWN[state.activeFolderKey] : undefined,
  })
  const open = () =>
    mail.openEmail({
      ...reference(),
      threadId: row.threadId ?? undefined,
      conversationView: appPreferences.conversationViewEnabled,
    })
  const read = async (options?: ReadOptions) =>
    withGroupId(await mail.readEmail({ ...reference(), ...group, ...options }))

  return {
    isGroupMessage: group !== null,
    withGroupId,
    open,
    read,
    fetch: async groupOptions => (group ? read(groupOptions) : (await open()).email),
  }
}

export const groupReadParamsOf = (
  { state, findAccount }: EmailContext,
  row: EmailRow,
): GroupReadParams | null =>
  deriveGroupReadParams(
    row,
    (accountId, groupId) => findAccount(accountId)?.groups?.find(({ id }) => id === groupId)?.displayName,
    state.activeFolderId,
  )
