// Tests the user's rules for the send check on mail that was already sent.

import type { BackendAccess } from '#main/session/backend-request.ts'
import { recordOf } from '#shared/outside-values.ts'
import {
  parseSimulation,
  parseSimulationEvaluation,
  parseSimulationRequest,
  type SendCheckSimulationAnswer,
  type SendCheckSimulationRequest,
} from '#shared/send-check/simulation.ts'
import { requireSession } from './bound-session.ts'
import type { RunningRequests } from './running-requests.ts'

const TIMEOUT_MS = 25_000
/** Takes long, because the server first reads a page of sent mail. */
const PREPARE_TIMEOUT_MS = 180_000

/**
 * Sends one simulation step under a cancellable id and parses the answer by its operation. A
 * `read` is a GET with the run id in the path. The others are POSTs to a path named after the
 * operation, with the remaining fields as body: `evaluate` goes to `/simulation/evaluate` with
 * `runId`, `itemId` and `settings`.
 */
export const simulate = async (
  backend: BackendAccess,
  requests: RunningRequests,
  requestId: string,
  request: SendCheckSimulationRequest,
): Promise<SendCheckSimulationAnswer> => {
  if (!requests.accepts(requestId)) throw new Error('invalid_simulation')
  const asked = parseSimulationRequest(request)
  const { operation, ...body } = asked
  const session = requireSession(backend)
  const answer = await requests.run(requestId, signal =>
    session.ask({
      ...(asked.operation === 'read'
        ? { method: 'GET', path: `/simulation/${asked.runId}` }
        : { method: 'POST', path: `/simulation/${operation}`, body }),
      timeoutMs: operation === 'prepare' ? PREPARE_TIMEOUT_MS : TIMEOUT_MS,
      signal,
    }),
  )
  // A 404 gets its own message whatever the operation, because it means that the server does not
  // know the run.
  if (!answer.ok) throw new Error(answer.status === 404 ? 'simulation_expired' : 'simulation_failed')
  switch (operation) {
    case 'prepare':
    case 'read':
      return parseSimulation(answer.data)
    case 'evaluate':
      return parseSimulationEvaluation(answer.data)
    case 'feedback':
      // Only the literal `true` confirms the save; an answer with `saved: 1` fails.
      if (recordOf(answer.data).saved !== true) throw new Error('simulation_failed')
      return { saved: true }
  }
}
