import { IPC_ERROR, IPC_UNAVAILABLE } from '#renderer/core/bridge.ts'
import type { IpcError } from '#shared/types/ipc-result.ts'

/**
 * The server's code of a failure. The screens know the server's codes and "unavailable", but not those of the bridge.
 */
export const failureCodeOf = ({ code }: IpcError, fallback: string): string => {
  if (code === IPC_UNAVAILABLE) return 'unavailable'
  return code && code !== IPC_ERROR ? code : fallback
}
