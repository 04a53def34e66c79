// Checks around each request: before it, to avoid one that cannot succeed, and after its answer, to give
// certain answers a code that callers handle.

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
