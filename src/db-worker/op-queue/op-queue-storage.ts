// The queue of changes: keeps every change of mail that the user makes until the server has it, and for a
// while longer. Nothing here talks to a server.

import { joinOperations } from '#shared/join-operations.ts'
import { clearing } from './clearing.ts'
import { crashRecovery } from './crash-recovery.ts'
import { enqueueing } from './enqueue.ts'
import { heldRows } from './held-rows.ts'
import { movedIds } from './moved-ids.ts'
import { newestDraftSave } from './newest-draft-save.ts'
import { overlayReads } from './overlay-reads.ts'
import { picking } from './picking.ts'
import { statusChanges } from './status-changes.ts'
import { takeBack } from './take-back.ts'

/** Works on the file that the mail store has open. */
export const createOpQueueStorage = joinOperations({
  clearing,
  crashRecovery,
  newestDraftSave,
  enqueueing,
  heldRows,
  movedIds,
  overlayReads,
  picking,
  statusChanges,
  takeBack,
})

export type OpQueueStorage = ReturnType<typeof createOpQueueStorage>
