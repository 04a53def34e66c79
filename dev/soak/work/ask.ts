import type { IpcResult } from '#shared/types/ipc-result.ts'

/** The result of a call. After "cut off" it is unknown whether the call has had an effect. */
export type Asked<Data> = Readonly<{ answer: 'given'; data: Data }> | Readonly<{ answer: 'cut off' }>

/** Waits for a call of the window. It is cut off when the application is killed. */
export const ask = async <Data>(call: Promise<IpcResult<Data>>): Promise<Asked<Data>> => {
  const result = await call.catch(() => undefined)
  if (result?.success) return { answer: 'given', data: result.data }
  if (result) console.log(`    refused: ${result.error.code ?? '-'} ${result.error.message}`)
  return { answer: 'cut off' }
}
