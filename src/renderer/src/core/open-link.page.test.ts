import { expect, test, vi } from 'vitest'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { openBodyLink } from './open-link.ts'

test('a link leaves through the main process; one that is refused ends in the log', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const opened: string[] = []
  openPageBridge({
    shell: {
      openExternal(address) {
        opened.push(address)
        return address.startsWith('https:')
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
  warn.mockRestore()
})
