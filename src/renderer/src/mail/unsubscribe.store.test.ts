import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { shellHandlers } from '#main/app/bridge/shell-handlers.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { openMessageBus } from '#platform/system/message-bus.ts'
import { createShell } from '#platform/system/shell.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { useUnsubscribe } from './unsubscribe.ts'

const LEFT = 'You are unsubscribed from this sender.'
const IN_BROWSER = 'Finish unsubscribing in your browser.'
const FAILED = 'You could not be unsubscribed. Try the link in the message.'
const PAGE = 'https://news.example/leave'

/** The real way of an address out of the window, to a browser that notes it. */
const openShell = () => {
  const folder = temporaryFolder()
  const notes = join(folder, 'notes')
  writeFileSync(join(folder, 'browser'), `#!/bin/sh\nprintf '%s' "$@" >> "${notes}"\n`, { mode: 0o755 })
  vi.stubEnv('BROWSER', join(folder, 'browser'))
  vi.stubEnv('DISPLAY', '')
  vi.stubEnv('XDG_CURRENT_DESKTOP', '')
  const sessionBus = openMessageBus({ busAddress: 'unix:path=/nowhere' })
  afterUse(() => {
    sessionBus.close()
    vi.unstubAllEnvs()
  })
  const shell = createShell({ sessionBus, log: getLogger('main') })
  const { openExternal } = shellHandlers({ shell, environment: { isMac: false, isWindows: false } })
  const { window } = createTestWindow()
  return {
    openExternal: (address: string) => openExternal(window, address),
    opened: () => (existsSync(notes) ? readFileSync(notes, 'utf8') : ''),
  }
}

test.each([
  ['the server has done it', { methodUsed: 'one_click', url: null }, LEFT, ''],
  ['a page is left to the user', { methodUsed: 'open_in_browser', url: PAGE }, IN_BROWSER, PAGE],
  ['no page is named', { methodUsed: 'open_in_browser', url: null }, FAILED, ''],
  ['the address is a file', { methodUsed: 'open_in_browser', url: 'file:///etc/passwd' }, FAILED, ''],
  ['there is no way', null, FAILED, ''],
])('unsubscribing when %s', async (_name, data, text, page) => {
  const { openExternal, opened } = openShell()
  const asked: unknown[] = []
  const unsubscribe = async (message: unknown) => {
    asked.push(message)
    return data ? { success: true, data } : { success: false, error: { message: 'No link found' } }
  }
  vi.stubGlobal(BRIDGE_GLOBAL, { mail: { unsubscribe }, shell: { openExternal } })
  afterUse(() => vi.unstubAllGlobals())

  const { unsubscribeFromEmail } = useUnsubscribe()
  const message = { accountId: 'a', emailId: 'e' }
  await Promise.all([unsubscribeFromEmail(message), unsubscribeFromEmail(message)])
  expect(useAppToast().toasts.value[0]?.text).toBe(text)
  expect(asked).toEqual([message])
  await expect.poll(opened).toBe(page)
})
