/*
 * Creates folders in Outlook mailboxes and in IMAP mailboxes that are not on a mail server, with
 * one route for each kind. Both pass the name and the parent to addFolder, which returns either
 * the new folder or a key of PROBLEMS. The routes tell these apart by typeof and turn a key into a
 * 400 answer in their own format. The mailbox is changed only after every check has passed.
 */
import { randomBytes } from 'node:crypto'
import { z } from 'zod'
import { MAX_FOLDER_NAME_LENGTH } from '#shared/mail/limits.ts'
import { ok, refusal } from '../../answers.ts'
import { inMailbox, isOnMailServer } from '../../mail/asked-mailbox.ts'
import { noSuchImapAccount, setupFailure } from '../../mail/imap/setup-failures.ts'
import type { Mailbox } from '../../mail/mailbox.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { userRoute } from '../../router.ts'
import type { SampleFolder } from '../../sample/records.ts'

/**
 * A missing parent becomes null, which means the top level.
 */
const BelowParent = z.object({ parent_folder_id: z.string().nullable().default(null) })
const NewFolder = BelowParent.extend({ account_id: z.string(), folder_name: z.string().trim() })
const NewImapFolder = BelowParent.extend({ name: z.string().trim() })

const MAX_DEPTH = 10
const IMAP_DELIMITER = '/'

const PROBLEMS = {
  INVALID_NAME: 'A folder cannot have this name',
  DUPLICATE_NAME: 'A folder with this name exists already',
  MAX_DEPTH_EXCEEDED: 'Folders cannot be nested this deeply',
  PROVIDER_ERROR: 'The provider cannot create a folder there',
} as const

/**
 * The top level has depth 0, a folder directly in it 1, and a folder below that 2. An id that is
 * not found counts as 1 and ends the recursion.
 */
const depthOf = (mailbox: Mailbox, folderId: string | null): number =>
  folderId === null ? 0 : 1 + depthOf(mailbox, mailbox.findFolder(folderId)?.parentId ?? null)

/** Creates a folder. Returns it, or the reason why it was refused. */
const addFolder = (
  mailbox: Mailbox,
  name: string,
  parentId: string | null,
): SampleFolder | keyof typeof PROBLEMS => {
  const isImap = mailbox.provider === 'imap'
  const siblings = mailbox.folders.filter(folder => folder.parentId === parentId)
  if (parentId !== null && !mailbox.folders.some(({ id }) => id === parentId)) return 'PROVIDER_ERROR'
  // Names arrive trimmed, so one made of spaces is empty here. A slash in an IMAP name would read
  // as nesting: 'a/b' at the top level would get the same id as 'b' below 'a'.
  if (!name || name.length > MAX_FOLDER_NAME_LENGTH || (isImap && name.includes(IMAP_DELIMITER)))
    return 'INVALID_NAME'
  // Only folders under the same parent are compared, without regard to case: 'Work' blocks 'work'
  // beside it, but not below another folder.
  if (siblings.some(folder => folder.name.toLowerCase() === name.toLowerCase())) return 'DUPLICATE_NAME'
  // The depth is that of the parent. Below a parent at depth 9 the new folder reaches 10 and is
  // allowed, and below one at depth 10 it is refused.
  if (depthOf(mailbox, parentId) >= MAX_DEPTH) return 'MAX_DEPTH_EXCEEDED'
  // An IMAP folder has its path as its id, so the id of the parent already contains all folders
  // above it: 'Work' and 'Bills' give 'Work/Bills'. Other providers get a random id, and the path
  // is unused.
  const path = parentId === null ? name : `${parentId}${IMAP_DELIMITER}${name}`
  const folder = {
    id: isImap ? path : `${randomBytes(32).toString('hex')}=`,
    name,
    wellKnownName: null,
    parentId,
  }
  mailbox.addFolder(folder)
  return folder
}

const newFolderRecord = ({ id, name, parentId }: SampleFolder) => ({
  id,
  name,
  parent_folder_id: parentId,
  unread_count: 0,
  total_count: 0,
})

export default [
  userRoute('POST /api/vu-zodar/mailbox/folder/create', (request, store) => {
    const asked = request.readBody(NewFolder)
    return inMailbox(store, asked, mailbox => {
      const isOutlook = mailbox.provider === 'outlook'
      const folder = isOutlook
        ? addFolder(mailbox, asked.folder_name, asked.parent_folder_id)
        : 'PROVIDER_ERROR'
      if (typeof folder === 'string') return refusal(400, folder, PROBLEMS[folder])
      return ok({ folder: { ...newFolderRecord(folder), type: 'user' } })
    })
  }),

  userRoute('POST /api/vu-zodar/mailbox/imap-smtp/accounts/{id}/folders', (request, store) => {
    const asked = request.readBody(NewImapFolder)
    const accountId = request.parameters.id
    // This comes before the lookup, so a mailbox on a mail server gets the 503 rather than a
    // folder that would exist only here.
    if (isOnMailServer(store, { account_id: accountId }))
      return setupFailure(503, 'provider_unavailable', 'Only the application itself reaches this mailbox')
    const mailbox = store.of(mailboxes).find(accountId)
    if (mailbox?.provider !== 'imap') return noSuchImapAccount()
    const folder = addFolder(mailbox, asked.name, asked.parent_folder_id)
    if (typeof folder === 'string') return setupFailure(400, folder, PROBLEMS[folder])
    return ok({ folder: { ...newFolderRecord(folder), delimiter: IMAP_DELIMITER, attributes: [] } })
  }),
]
