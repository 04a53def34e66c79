import type { IpcResult } from '#shared/types/ipc-result.ts'

/** Returns the data of a call, and throws if the call was refused. */
export const dataOf = async <Data>(call: Promise<IpcResult<Data>>): Promise<Data> => {
  const result = await call
  if (result.success) return result.data
  throw new Error(`Refused: ${result.error.code ?? '-'} ${result.error.message}`)
}
