// The steps that bring removed mail back once the server has moved it. On Gmail they lead through the inbox: a move
// into a label would replace the other labels, and an archive does not lift a message out of the trash.

import { GMAIL_SYNTHETIC_ARCHIVE_ID, isRestorableFolder } from '#shared/mail/folder-ids.ts'
import type { FolderKey } from '#shared/mail/folders.ts'
import { recordOf } from '#shared/outside-values.ts'
import { filledText, wireBoolean, wireList } from '#shared/read-fields.ts'
import type { OpApply } from '#shared/types/op-kinds.ts'
import type { EnqueueInput, QueuedOp, UndoRestoreRequest } from '#shared/types/op-queue.ts'
import type { OpsCacheBridge } from '../cache-bridge.ts'
import { findTargetKey } from '../commit/commit-targets.ts'
import { hasStableMoveIds, REMOVAL_OP_TYPES, removalReversible, THREAD_OP_TYPES } from '../op-families.ts'
import { parsePayload, type StoredPayload } from '../op-payload.ts'

export type ReversePlan = Readonly<{
  reverses: readonly EnqueueInput[]
  /** Mail that shows in its folder again at once. */
  restore?: UndoRestoreRequest
  refreshFolderIds: readonly string[]
}>

type Member = Readonly<{ id: string; wasInInbox?: boolean }>

type Steps = Readonly<{
  reverses: readonly EnqueueInput[]
  restored?: Readonly<{ emailIds: readonly string[] }> | Readonly<{ threadId: string }>
}>

type Route = Readonly<{
  restoreFolderId: string
  inbox: string | null
  /** True when the mail returns to what Gmail keeps as a label, such as its sent or starred mail, or to its archive. */
  isLabelRestore: boolean
  isToArchive: boolean
  /** Fields that keep the mail visible in its folder while the step that carries it waits. */
  pin: OpApply['not-spam']
  /** The fields of a step that starts where the removal has left the mail. */
  first: StepFields
  /** The fields of a step that waits until the mail is in the inbox. */
  later: StepFields
}>

type StepFields = Pick<EnqueueInput, 'accountId' | 'accountEmail' | 'sourceFolder' | 'undoOf'>

/** Plans the steps. `hint` is the folder that the user was looking at. Null when nothing can bring the mail back. */
export const _planRemovalReverse = (
  folders: Pick<OpsCacheBridge, 'resolveWellKnownFolderId'> | undefined,
  row: QueuedOp,
  { hint, isKnownApplied }: Readonly<{ hint?: string | null; isKnownApplied: boolean }>,
): ReversePlan | null => {
  const { accountId, opType } = row
  if (!removalReversible(accountId) || !REMOVAL_OP_TYPES.has(opType)) return null
  const payload: StoredPayload = parsePayload(row) ?? { apply: {} }
  const folderOf = (key: FolderKey | undefined) =>
    key ? (folders?.resolveWellKnownFolderId(accountId, key) ?? null) : null
  const inbox = folderOf('inbox')
  // Gmail's archive is no label, and need not be among the folders of the account.
  const archive = folderOf('archive') ?? (hasStableMoveIds(accountId) ? null : GMAIL_SYNTHETIC_ARCHIVE_ID)
  const target = findTargetKey(row)
  const landing = (target === 'archive' ? archive : folderOf(target)) ?? undefined
  const origins = [filledText(payload.apply.physicalSourceFolder), filledText(payload.sourceFolder), hint]
  const restoreFolderId = origins.find(isRestorableFolder) ?? inbox
  if (!restoreFolderId) return null

  const isToArchive = restoreFolderId === archive
  const hasLabels = inbox !== null && !hasStableMoveIds(accountId)
  const account = { accountId, accountEmail: payload.accountEmail }
  const undoOf = { opId: row.id, createdAt: row.createdAt }
  const route: Route = {
    restoreFolderId,
    inbox,
    isLabelRestore: hasLabels && !['SPAM', 'TRASH'].includes(restoreFolderId),
    isToArchive,
    pin: { restoreFolderId, ...(!isKnownApplied && { originUncertain: true }) },
    first: { ...account, sourceFolder: landing, undoOf },
    later: { ...account, sourceFolder: inbox ?? undefined, undoOf: { ...undoOf, after: true } },
  }
  const steps = THREAD_OP_TYPES.has(opType) ? planThread(route, payload) : planMessage(route, row, payload)
  if (!steps) return null
  return {
    reverses: steps.reverses,
    restore: steps.restored && { ...steps.restored, accountId, folderId: restoreFolderId },
    refreshFolderIds: landing ? [restoreFolderId, landing] : [restoreFolderId],
  }
}

/** The members of a conversation that were noted at its removal. */
export const snapshotMembersOf = ({ apply }: StoredPayload): readonly Member[] =>
  [...wireList(apply.undoMemberIds).map(id => ({ id })), ...wireList(apply.undoMembers)].flatMap(member => {
    const { id, wasInInbox } = recordOf(member)
    return typeof id === 'string' ? { id, wasInInbox: wireBoolean(wasInInbox) } : []
  })

/** Moves mail that has come to Gmail's inbox only with its conversation back to where it was. */
const returnOthers = ({ later }: Route, { apply }: StoredPayload): readonly EnqueueInput[] =>
  wireList(apply.undoOthers).flatMap((other): EnqueueInput | [] => {
    const { id: emailId, place } = recordOf(other)
    if (typeof emailId !== 'string') return []
    if (place === 'trash')
      return { ...later, emailId, opType: 'delete-soft', apply: { folderWellKnownName: null } }
    return { ...later, emailId, opType: place === 'spam' ? 'mark-spam' : 'archive', apply: {} }
  })

const planMessage = (route: Route, { emailId }: QueuedOp, { apply }: StoredPayload): Steps | null =>
  emailId ? planMessages(route, [{ id: emailId, wasInInbox: wireBoolean(apply.wasInInbox) }]) : null

const planMessages = (route: Route, members: readonly Member[]): Steps => ({
  reverses: members.flatMap(member => messageSteps(route, member)),
  restored: { emailIds: members.map(({ id }) => id) },
})

const messageSteps = (route: Route, { id: emailId, wasInInbox }: Member): readonly EnqueueInput[] => {
  const { restoreFolderId, inbox, isLabelRestore, isToArchive, pin, first } = route
  const endsInInbox = restoreFolderId === inbox || (isLabelRestore && !isToArchive && wasInInbox !== false)
  if (endsInInbox) return [{ ...first, emailId, opType: 'not-spam', apply: pin }]
  if (isLabelRestore)
    return [{ ...first, emailId, opType: 'not-spam', apply: {} }, archiveAgain(route, emailId)]
  return [{ ...first, emailId, opType: 'move', apply: { ...pin, targetFolderId: restoreFolderId } }]
}

const archiveAgain = ({ later, pin }: Route, emailId: string): EnqueueInput => ({
  ...later,
  emailId,
  opType: 'archive',
  apply: pin,
})

const leaveInboxAgain = (route: Route, emailId: string): EnqueueInput => {
  const { isLabelRestore, restoreFolderId, later, pin } = route
  if (isLabelRestore) return archiveAgain(route, emailId)
  return { ...later, emailId, opType: 'move', apply: { ...pin, targetFolderId: restoreFolderId } }
}

const planThread = (route: Route, payload: StoredPayload): Steps | null => {
  const { restoreFolderId, inbox, isLabelRestore, isToArchive, pin, first, later } = route
  const threadId = filledText(payload.apply.threadId)
  if (!threadId) return null
  const members = snapshotMembersOf(payload)
  const hasFolders = hasStableMoveIds(first.accountId)
  if (hasFolders && members.length > 0) return planMessages(route, members)

  const thread = { threadId, platform: filledText(payload.apply.platform) }
  const moveTo = (targetFolderId: string, pinned: Route['pin']): EnqueueInput => ({
    ...first,
    emailId: null,
    threadId,
    opType: 'thread-move',
    apply: { ...pinned, ...thread, targetFolderId },
  })
  const others = returnOthers(route, payload)
  // Gmail has moved the members that lay elsewhere as well, and they must not end up in spam or in the trash.
  const isPartlyElsewhere =
    members.length > 0 && (payload.apply.undoThreadInInbox === true || others.length > 0)
  // Nobody knows which members of an Outlook conversation lay in the folder, so they show again only with the commit.
  if (!inbox || restoreFolderId === inbox || !(isLabelRestore || isPartlyElsewhere))
    return {
      reverses: [moveTo(restoreFolderId, pin), ...(restoreFolderId === inbox ? others : [])],
      restored: hasFolders ? undefined : { threadId },
    }

  const restored = members.length > 0 ? { emailIds: members.map(({ id }) => id) } : { threadId }
  const outsideInbox = members.filter(({ wasInInbox }) => !wasInInbox)
  const isAllInInbox = outsideInbox.length === 0 && payload.apply.undoThreadInInbox !== false
  const isSomeInInbox = payload.apply.undoThreadInInbox === true || outsideInbox.length < members.length
  if (!isLabelRestore || isSomeInInbox || (isAllInInbox && !isToArchive)) {
    return {
      reverses: [moveTo(inbox, pin), ...outsideInbox.map(({ id }) => leaveInboxAgain(route, id)), ...others],
      restored,
    }
  }
  const apply = { ...pin, ...thread }
  return {
    reverses: [
      moveTo(inbox, {}),
      { ...later, emailId: null, threadId, opType: 'thread-archive', apply },
      ...others.filter(({ opType }) => opType !== 'archive'),
    ],
    restored,
  }
}
