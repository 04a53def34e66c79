import { expect, test } from 'vitest'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { reportFailedDownload } from './failed-download.ts'
import { useAppToast } from './toasts.ts'

test.for<[what: string, answer: IpcResult<unknown>, toastCount: number]>([
  ['a saved file', { success: true, data: { path: 'plan.pdf' } }, 0],
  ['a closed dialog', { success: false, error: { message: 'cancelled' } }, 0],
  ['a file that the server has lost', { success: false, error: { message: 'HTTP_404' } }, 1],
])('after %s the user sees so many notices', async ([, answer, toastCount]) => {
  await reportFailedDownload('plan', Promise.resolve(answer))
  expect(useAppToast().toasts.value).toHaveLength(toastCount)
})

test('that a file was not saved stays told until that file is saved, not another one', async () => {
  const { toasts } = useAppToast()
  const saved: IpcResult<unknown> = { success: true, data: {} }
  await reportFailedDownload('plan', Promise.resolve({ success: false, error: { message: 'HTTP_404' } }))
  await reportFailedDownload('photo', Promise.resolve(saved))
  expect(toasts.value).toHaveLength(1)
  await reportFailedDownload('plan', Promise.resolve(saved))
  expect(toasts.value).toEqual([])
})
