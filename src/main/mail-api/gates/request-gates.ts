// Checks around each request: before it, to spare one that cannot succeed, and between its answer and the envelope,
// to give certain answers a code on which callers act.

import { accountGates } from './account-gates.ts'
import { answerGates } from './answer-gates.ts'
import { folderGates } from './folder-gates.ts'
import { messageGates } from './message-gates.ts'

export const createRequestGates = () => ({
  ...accountGates(),
  ...answerGates,
  ...folderGates(),
  ...messageGates,
})

export type RequestGates = ReturnType<typeof createRequestGates>
