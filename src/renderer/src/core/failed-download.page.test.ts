/*
 * Separates the answers that stay silent from the one that raises a toast. A cancelled dialog also
 * arrives as a failed result, so its message alone keeps it from being reported.
 */
import { expect, test } from 'vitest'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { reportFailedDownload } from './failed-download.ts'
import { useAppToast } from './toasts.ts'

test.for<[what: string, answer: IpcResult<unknown>, toastCount: number]>([
  ['a saved file', { success: true, data: { path: 'plan.pdf' } }, 0],
  ['a closed dialog', { success: false, error: { message: 'cancelled' } }, 0],
  ['a file that the server has lost', { success: false, error: { message: 'HTTP_404' } }, 1],
])('after %s the user sees so many notices', async ([, answer, toastCount]) => {
  await reportFailedDownload(Promise.resolve(answer))
  expect(useAppToast().toasts.value).toHaveLength(toastCount)
})
