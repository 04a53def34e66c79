/*
 * Opens addresses through the application's own handler and shell, with environment variables that
 * lead to a recording browser instead of a real one. The variables and the bus connection last
 * until the test ends.
 */
import { vi } from 'vitest'
import { shellHandlers } from '#main/app/bridge/desktop/shell-handlers.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { openMessageBus } from '#platform/system/message-bus.ts'
import { createShell } from '#platform/system/shell.ts'
import { afterUse } from '../after-use.ts'
import { createTestWindow } from '../app/test-window.ts'
import { createUserBrowser } from './user-desktop.ts'

/** Opens addresses as the application does, in a browser that only records them. */
export const openTestShell = () => {
  const { environment, nextPage } = createUserBrowser()
  for (const [name, value] of Object.entries({ ...environment, DISPLAY: '', XDG_CURRENT_DESKTOP: '' }))
    vi.stubEnv(name, value)
  // Nothing listens at this address, so the shell finds no desktop services on a session bus.
  const sessionBus = openMessageBus({ busAddress: 'unix:path=/nowhere' })
  afterUse(() => {
    sessionBus.close()
    vi.unstubAllEnvs()
  })
  const shell = createShell({ sessionBus, log: getLogger('main') })
  const { openExternal } = shellHandlers({ shell, environment: { isMac: false, isWindows: false } })
  const { window } = createTestWindow()
  const opened: string[] = []
  return {
    /** The addresses that the browser has received. */
    opened,
    async openExternal(address: string) {
      const answer = await openExternal(window, address)
      // A refused address opens no page, so waiting for one would only run into the time limit.
      // After a success, `opened` is complete before the caller gets the answer.
      if (answer.success) opened.push(await nextPage())
      return answer
    },
  }
}
