import { getLogger } from '#main/foundation/logger.ts'
import type { PageCallHandler } from '#platform/window-types.ts'
import { appHandlers } from './app-handlers.ts'
import { crashHandlers } from './crash-handlers.ts'
import { pageReceivers } from './page-receivers.ts'
import { answerPageCalls } from './registrar.ts'
import { windowHandlers } from './window-handlers.ts'

/** Joins every operation of the bridge to what answers it. Called once, before any window opens. */
export const registerIpcHandlers = (): PageCallHandler => {
  const handlers = { app: appHandlers, crash: crashHandlers, window: windowHandlers }
  return answerPageCalls(handlers, pageReceivers, getLogger('main'))
}
