// The only way from a page to the main process. A namespace that the main process does not offer is missing, and a page
// without a main process has none. No call throws or rejects, so a caller that needs no answer writes `void
// callMain(…)`.

import { tryOnScopeDispose } from '@vueuse/core'
import { BRIDGE_GLOBAL, type VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import type { IpcError, IpcResult } from '#shared/types/ipc-result.ts'

export type MainProcess = Partial<VedovudBridge>

/** A call of one operation, undefined where the main process does not offer it. */
export type MainCall<Answer> = (main: MainProcess) => Promise<Answer> | undefined

/** The code of a call whose operation the main process does not offer. */
export const IPC_UNAVAILABLE = 'ipc_unavailable'
/** The code of a rejected call that has none of its own. */
export const IPC_ERROR = 'ipc_error'

/**
 * Calls an operation: `callMain(main => main.auth?.logout())`. A missing operation and a rejected call are failed
 * results like any other.
 */
export const callMain = async <Data>(call: MainCall<IpcResult<Data>>): Promise<IpcResult<Data>> => {
  const delivery = await callMainPlain(call)
  return delivery.success ? delivery.data : delivery
}

/**
 * Calls one of the few operations that answer without an `IpcResult`. Their answer, also false or null, becomes the
 * `data`.
 */
export const callMainPlain = async <Answer>(call: MainCall<Answer>): Promise<IpcResult<Answer>> => {
  try {
    const answer = call(mainProcess())
    if (!answer) return { success: false, error: { message: IPC_UNAVAILABLE, code: IPC_UNAVAILABLE } }
    return { success: true, data: await answer }
  } catch (thrown) {
    return { success: false, error: toIpcError(thrown) }
  }
}

/**
 * Listens to an event of the main process: `listenToMain(main => main.auth?.onLoggedOut(leave))`. It ends with the
 * component or store that calls it; any other caller ends it with the returned function.
 */
export const listenToMain = (subscribe: (main: MainProcess) => (() => void) | undefined): (() => void) => {
  const stop = subscribe(mainProcess()) ?? (() => {})
  tryOnScopeDispose(stop)
  return stop
}

/** Reads a value that the page has at hand, without waiting: `readFromMain(main => main.platform)`. */
export const readFromMain = <Value>(read: (main: MainProcess) => Value): Value => read(mainProcess())

const mainProcess = (): MainProcess => Reflect.get(globalThis, BRIDGE_GLOBAL) ?? {}

const toIpcError = (thrown: unknown): IpcError =>
  thrown instanceof Error
    ? { code: IPC_ERROR, ...thrown, message: thrown.message }
    : { code: IPC_ERROR, message: String(thrown) }
