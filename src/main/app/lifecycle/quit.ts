import { setTimeout as pause } from 'node:timers/promises'
import { getLogger } from '#main/foundation/logger.ts'
import {
  type FlushCollaborators,
  type FlushResult,
  quitDraftFlush,
} from '#main/foundation/quit-draft-flush.ts'
import type { TrackingService } from '#main/foundation/tracking/service.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { finishInTurn, type Step } from './steps.ts'

const log = getLogger('main')

/** Makes every window store what is being typed. Never rejects, and takes three and a half seconds at most. */
export const flushDraftsForQuit = (
  windows: () => readonly PlatformWindow[],
  drainMain: FlushCollaborators['drainMain'],
  reason: string,
): Promise<FlushResult> =>
  quitDraftFlush.flush(
    {
      getTargets: () => windows().map(({ id, push }) => ({ id, send: push })),
      drainMain,
      log,
    },
    reason,
  )

/** Sends the last usage events. Those that the backend has not accepted in time are stored for the next start. */
export const finishTracking = async (
  tracking: Pick<TrackingService, 'shutdown' | 'persistNow'>,
  patienceMs: number,
): Promise<void> => {
  const hasEnded = tracking.shutdown().then(() => true)
  if (!(await Promise.race([hasEnded, pause(patienceMs, false)]))) tracking.persistNow()
}

export const finishForQuit = async (steps: readonly Step[]): Promise<void> => {
  log.info('[App] Shutting down')
  await finishInTurn(steps, (step, error) => log.error('[App] Quit step failed', { step }, error))
}
