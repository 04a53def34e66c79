// Simulates a person who goes through the lists of one mailbox: sets flags, moves, deletes and undoes.

import type { EmailRow } from '#shared/types/email.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { RemovalReceipt } from '#shared/types/mail-changes.ts'
import type { UndoRemovalRequest } from '#shared/types/op-queue.ts'
import type { World } from '../world.ts'
import { ask } from './ask.ts'
import { isOfScenario, type Place } from './desks.ts'
import type { Person } from './person.ts'
import type { MessageState } from './promises.ts'

/**
 * Pairs a bridge call that is already running with what it should make of the chosen messages.
 * `becomes` names just the fields that the call alters.
 */
type Change = Readonly<{
  becomes: Partial<MessageState>
  call: Promise<IpcResult<unknown>>
  /** The kind of undo. Absent for a change that cannot be undone. */
  undoKind?: UndoRemovalRequest['kind']
}>

/** The visited folders, mostly the inbox. */
const VISITED = ['inbox', 'inbox', 'inbox', 'archive', 'trash'] as const
type Visited = (typeof VISITED)[number]

const MAX_SELECTION = 6

/**
 * The answer can be "cut off", so callers check `answer` before they touch `data`. Rows beyond the
 * limit of 1000 are not seen.
 */
export const readList = ({ callMail }: World, { accountId, folderIds }: Person['desk'], place: Place) =>
  ask(callMail('listWindowRead', { accountId, folderId: folderIds[place], op: 'reload', limit: 1000 }))

/**
 * Does one round of sorting: refresh, read, choose rows, change them, record the outcome and
 * sometimes undo it. Outcomes are recorded by subject, because a move can give a message a new id.
 */
export const sortMail = async (person: Person): Promise<void> => {
  const { world, desk, promises, random } = person
  const place = random.pick(VISITED)
  // Updates the folder first, as a window does, because moved messages have new ids on an IMAP server.
  await ask(world.callMail('updateFolder', { accountId: desk.accountId, folderId: desk.folderIds[place] }))
  const list = await readList(world, desk, place)
  // A list that could not be read counts as empty, so the round ends without a change or a record.
  const rows = list.answer === 'given' ? list.data.emails.filter(isOfScenario) : []
  if (rows.length === 0) return
  const isSelection = random.chance(0.3)
  const first = random.below(rows.length)
  // A selection asks for 2 to 6 neighbouring rows, but the end of the list can shorten it. With 10
  // rows, `first` 8 and a count of 5, only rows 8 and 9 are chosen.
  const chosen = rows.slice(first, first + (isSelection ? 2 + random.below(MAX_SELECTION - 1) : 1))
  const change = isSelection ? changeSelection(person, place, chosen) : changeOne(person, place, chosen)
  const asked = await ask(change.call)
  // Applies one answer to all chosen rows, so a batch is recorded as a whole.
  const note = (becomes: Partial<MessageState>, answer: typeof asked.answer) => {
    for (const { subject } of chosen) promises.recordChange(subject, becomes, answer)
  }
  // This must be recorded before the undo, whose outcome builds on it.
  note(change.becomes, asked.answer)
  // About three in ten undoable changes are undone. After "cut off" there is no receipt to undo
  // with.
  if (asked.answer === 'cut off' || !change.undoKind || random.chance(0.7)) return

  // The cast relies on `undoKind`: set it only on a call whose result carries `opIds`.
  const { opIds } = asked.data as RemovalReceipt
  const folderId = desk.folderIds[place]
  // These are the ids from before the removal, with the folder in which the rows were read.
  const items = chosen.map(({ id }) => ({ emailId: id, restoreFolderId: folderId }))
  const undone = await ask(world.callMail('undoRemoval', { kind: change.undoKind, opIds, items }))
  // An undo that fails may have restored a part of the selection.
  const isBack = undone.answer === 'given' && undone.data.ok && undone.data.path !== null
  // A message archived from the inbox is recorded as back in the inbox only if the undo surely
  // worked. Otherwise the outcome counts as unknown.
  note({ place }, isBack ? 'given' : 'cut off')
}

const changeOne = (person: Person, place: Visited, [row]: readonly EmailRow[]): Change => {
  const { world, desk, random } = person
  if (!row) throw new Error('Nothing was chosen')
  const { callMail } = world
  const folderId = desk.folderIds[place]
  const message = { accountId: desk.accountId, emailId: row.id }
  const thread = { accountId: desk.accountId, threadId: row.threadId ?? '', sourceFolderId: folderId }
  const removal = { ...message, folderId, folderWellKnownName: place }
  const isSet = random.chance()
  // The repeats in `VISITED` remain as weights: from the archive, three of four picks lead to the
  // inbox and one to the trash.
  const target = random.pick(VISITED.filter(other => other !== place))
  const targetFolderId = desk.folderIds[target]

  // These are functions because building a `Change` sends its call. Only the picked one may run.
  const changes: (() => Change)[] = [
    () => ({ becomes: { unread: !isSet }, call: callMail('markRead', { ...message, isRead: isSet }) }),
    () => ({ becomes: { starred: isSet }, call: callMail('toggleStar', { ...message, isStarred: isSet }) }),
    () => ({ becomes: { place: target }, call: callMail('moveToFolder', { ...removal, targetFolderId }) }),
    () =>
      place === 'trash'
        ? { becomes: { place: null }, call: callMail('remove', removal) }
        : { becomes: { place: 'trash' }, call: callMail('remove', removal), undoKind: 'delete' },
  ]
  // Without a thread id this choice is not offered, so the empty `threadId` above is not sent.
  if (row.threadId)
    changes.push(() => ({
      becomes: { place: target },
      call: callMail('threadMove', { ...thread, targetFolderId }),
    }))
  if (place === 'inbox')
    changes.push(() => ({
      becomes: { place: 'archive' },
      call: callMail('archive', removal),
      undoKind: 'archive',
    }))
  return random.pick(changes)()
}

/**
 * Like `changeOne`, but with one batch call for all rows. They come from one list, so they share a
 * folder.
 */
const changeSelection = (person: Person, place: Visited, rows: readonly EmailRow[]): Change => {
  const { world, desk, random } = person
  const { callMail } = world
  const folderId = desk.folderIds[place]
  const items = rows.map(({ id }) => ({ accountId: desk.accountId, emailId: id, folderId }))
  const isSet = random.chance()
  const target = random.pick(VISITED.filter(other => other !== place))
  const targetFolderId = desk.folderIds[target]
  const changes: (() => Change)[] = [
    () => ({ becomes: { unread: !isSet }, call: callMail('markReadBatch', { items, isRead: isSet }) }),
    () => ({ becomes: { starred: isSet }, call: callMail('toggleStarBatch', { items, isStarred: isSet }) }),
    () => ({ becomes: { place: target }, call: callMail('moveToFolderBatch', { items, targetFolderId }) }),
  ]
  // Removals of a selection start from the inbox only, which gives five choices there and three
  // elsewhere. Deleting for good is left to `changeOne` in the trash.
  if (place === 'inbox')
    changes.push(
      () => ({
        becomes: { place: 'archive' },
        call: callMail('archiveBatch', { items }),
        undoKind: 'archive',
      }),
      () => ({ becomes: { place: 'trash' }, call: callMail('deleteBatch', { items }), undoKind: 'delete' }),
    )
  return random.pick(changes)()
}
