// The mail store's operations, which the main process calls by name. A file exports one function that makes its
// operations from the store's context, and has its place in the list at the end, in alphabetical order.

import { joinOperations } from '#shared/join-operations.ts'
import { accounts } from './accounts.ts'
import { agentRecents } from './agent-recents.ts'
import { bodies } from './bodies.ts'
import { contacts } from './contacts.ts'
import { draftStates } from './draft-states.ts'
import { emailPatches } from './email-patches.ts'
import { emailWrites } from './email-writes.ts'
import { folderCounters } from './folder-counters.ts'
import { folderCursors } from './folder-cursors.ts'
import { folderMembership } from './folder-membership.ts'
import { folderPages } from './folder-pages.ts'
import { folderRead } from './folder-read.ts'
import { keyRenames } from './key-renames.ts'
import { mergedLists } from './merged-lists.ts'
import { overlayRows } from './overlay-rows.ts'
import { pendingDrafts } from './pending-drafts.ts'
import { retention } from './retention.ts'
import { search } from './search.ts'
import { storageStats } from './storage-stats.ts'
import { syncState } from './sync-state.ts'
import { threadMoves } from './thread-moves.ts'
import { threadReads } from './thread-reads.ts'
import { threadSnooze } from './thread-snooze.ts'
import { undoRestore } from './undo-restore.ts'

export const createOperations = joinOperations({
  accounts,
  agentRecents,
  bodies,
  contacts,
  draftStates,
  emailPatches,
  emailWrites,
  folderCounters,
  folderCursors,
  folderMembership,
  folderPages,
  folderRead,
  keyRenames,
  mergedLists,
  overlayRows,
  pendingDrafts,
  retention,
  search,
  storageStats,
  syncState,
  threadMoves,
  threadReads,
  threadSnooze,
  undoRestore,
})
