// Lists the mail store's operations, which the main process calls by name. Each file exports one function
// that makes its operations from the store's context, and has its place in this alphabetical list.

import { joinOperations } from '#shared/join-operations.ts'
import { overlayRows } from './core/overlay-rows.ts'
import { checkpoint } from './file/checkpoint.ts'
import { deviceOnlyMail } from './file/device-only-mail.ts'
import { retention } from './file/retention.ts'
import { storageStats } from './file/storage-stats.ts'
import { folderCounters } from './folders/folder-counters.ts'
import { folderCursors } from './folders/folder-cursors.ts'
import { folderMembership } from './folders/folder-membership.ts'
import { folderRead } from './folders/folder-read.ts'
import { syncState } from './folders/sync-state.ts'
import { folderPages } from './lists/folder-pages.ts'
import { listWindow } from './lists/list-window.ts'
import { meetingMail } from './lists/meeting-mail.ts'
import { mergedLists } from './lists/merged-lists.ts'
import { recentUnread } from './lists/recent-unread.ts'
import { unfiledMail } from './lists/unfiled-mail.ts'
import { bodies } from './messages/bodies.ts'
import { draftStates } from './messages/draft-states.ts'
import { emailPatches } from './messages/email-patches.ts'
import { emailWrites } from './messages/email-writes.ts'
import { keyRenames } from './messages/key-renames.ts'
import { pendingDrafts } from './messages/pending-drafts.ts'
import { renumberedMail } from './messages/renumbered-mail.ts'
import { undoRestore } from './messages/undo-restore.ts'
import { accounts } from './records/accounts.ts'
import { agentRecents } from './records/agent-recents.ts'
import { contacts } from './records/contacts.ts'
import { search } from './search/search.ts'
import { threadMoves } from './threads/thread-moves.ts'
import { threadReads } from './threads/thread-reads.ts'
import { threadSnooze } from './threads/thread-snooze.ts'

/**
 * The entries are the functions themselves, not their results, because their operations can be
 * made only once there is a store context. undoRestore, for example, takes the context and returns
 * an object with restoreForUndo and two reading methods, which keep using that context. A new file
 * of operations needs an entry here as well as its import, or its methods do not become part of
 * createOperations. Helpers such as _ensureEmailInFolderSync stay out of the list: they take the
 * store as an argument and are imported directly by the code that needs them.
 */
export const createOperations = joinOperations({
  accounts,
  agentRecents,
  bodies,
  checkpoint,
  contacts,
  deviceOnlyMail,
  draftStates,
  emailPatches,
  emailWrites,
  folderCounters,
  folderCursors,
  folderMembership,
  folderPages,
  folderRead,
  keyRenames,
  listWindow,
  meetingMail,
  mergedLists,
  overlayRows,
  pendingDrafts,
  recentUnread,
  renumberedMail,
  retention,
  search,
  storageStats,
  syncState,
  threadMoves,
  threadReads,
  threadSnooze,
  undoRestore,
  unfiledMail,
})
