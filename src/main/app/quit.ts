import { getLogger } from '#main/foundation/logger.ts'
import { type FlushResult, quitDraftFlush } from '#main/foundation/quit-draft-flush.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { finishInTurn, type Step } from './steps.ts'

const log = getLogger('main')

/** Has every window store what is being typed. Never rejects, and takes three and a half seconds at most. */
export const flushDraftsForQuit = (
  windows: () => readonly PlatformWindow[],
  reason: string,
): Promise<FlushResult> =>
  quitDraftFlush.flush(
    {
      getTargets: () => windows().map(({ id, push }) => ({ id, send: push })),
      // This process holds none back.
      drainMain: async () => ({ pending: 0, timedOut: false }),
      log,
    },
    reason,
  )

export const finishForQuit = async (steps: readonly Step[]): Promise<void> => {
  log.info('[App] Shutting down')
  await finishInTurn(steps, (step, error) => log.error(`[App] Quit step failed step:${step}`, error))
}
