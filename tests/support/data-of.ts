import type { IpcResult } from '#shared/types/ipc-result.ts'

/** Of a call that nothing is to refuse. */
export const dataOf = async <Data>(call: Promise<IpcResult<Data>>): Promise<Data> => {
  const result = await call
  if (result.success) return result.data
  throw new Error(`Refused: ${result.error.code ?? '-'} ${result.error.message}`)
}
