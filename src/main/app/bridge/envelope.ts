import type { IpcResult } from '#shared/types/ipc-result.ts'
import { fieldsOf } from './error-fields.ts'

/** `data` is never missing: work without a result returns true, and "nothing found" is null. */
type Data<Result> = Result extends void ? true : Result

export const ok = <Result>(result: Result): IpcResult<Data<Result>> => ({
  success: true,
  data: (result === undefined ? true : result) as Data<Result>,
})

/** Turns any thrown value into the failure that a window gets. Never throws itself. */
export const fail = (thrown: unknown): IpcResult<never> => failure(thrown, fieldsOf(thrown))

/** Runs the work of a handler, and returns its result or failure in the envelope. */
export const answer = async <Result>(work: () => Result): Promise<IpcResult<Data<Awaited<Result>>>> => {
  try {
    return ok(await work())
  } catch (error) {
    return fail(error)
  }
}

export const failure = (
  thrown: unknown,
  fields: Readonly<Record<string, unknown>>,
): Extract<IpcResult<never>, { success: false }> => ({
  success: false,
  error: { message: messageOf(thrown), ...fields },
})

const messageOf = (thrown: unknown): string => {
  try {
    return thrown instanceof Error ? String(thrown.message) : String(thrown)
  } catch {
    return 'unknown error'
  }
}
