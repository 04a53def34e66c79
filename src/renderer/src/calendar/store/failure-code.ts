import { IPC_ERROR, IPC_UNAVAILABLE } from '#renderer/core/bridge.ts'
import type { IpcError } from '#shared/types/ipc-result.ts'

/** What the server calls a failure. Screens know the codes of the server and "unavailable", not those of the bridge. */
export const failureCodeOf = ({ code }: IpcError, fallback: string): string => {
  if (code === IPC_UNAVAILABLE) return 'unavailable'
  return code && code !== IPC_ERROR ? code : fallback
}
