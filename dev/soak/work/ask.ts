import type { IpcResult } from '#shared/types/ipc-result.ts'

/** Without `data` nobody knows whether the call has had its effect. */
export type Asked<Data> = Readonly<{ answer: 'given'; data: Data }> | Readonly<{ answer: 'cut off' }>

/** The window dies with a kill, and its calls fail then. */
export const ask = async <Data>(call: Promise<IpcResult<Data>>): Promise<Asked<Data>> => {
  const result = await call.catch(() => undefined)
  if (result?.success) return { answer: 'given', data: result.data }
  if (result) console.log(`    refused: ${result.error.code ?? '-'} ${result.error.message}`)
  return { answer: 'cut off' }
}
