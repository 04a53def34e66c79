/*
 * Drives `openBodyLink` through a bridge that accepts one address and refuses the rest, then reads
 * the warnings and toasts that result. The three calls build on each other, because the log spy
 * and the list of toasts are shared.
 */
import { expect, test, vi } from 'vitest'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { openBodyLink } from './open-link.ts'
import { useAppToast } from './toasts.ts'

test('the main process opens links; the user is told when there is no browser, and a refused link is logged', async () => {
  const { toasts } = useAppToast()
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const opened: string[] = []
  openPageBridge({
    shell: {
      openExternal(address) {
        opened.push(address)
        return address === 'https://example.com/'
          ? { success: true, data: true }
          : { success: false, error: { message: 'refused' } }
      },
    },
  })
  await openBodyLink('https://example.com/')
  expect(warn).not.toHaveBeenCalled()
  await openBodyLink('file:///etc/passwd')
  expect(opened).toEqual(['https://example.com/', 'file:///etc/passwd'])
  expect(warn).toHaveBeenCalledOnce()
  expect(toasts.value).toEqual([])
  // This address is refused just as the file was, but its https scheme adds a toast to the
  // warning.
  await openBodyLink('https://example.com/no-browser')
  expect(toasts.value).toMatchObject([{ text: expect.stringContaining('default browser') }])
  warn.mockRestore()
})
