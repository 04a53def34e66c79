import type { PlatformWindow } from '#platform/window-types.ts'
import type { AnswerOf, ArgumentsOf, OperationName } from '#shared/bridge/table.ts'
import type { BridgeTables } from '#shared/bridge/tables.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'

type DataOf<Operation> = AnswerOf<Operation> extends IpcResult<infer Data> ? Data : never

/** Work without a result returns true. */
type Work<Operation> =
  true extends DataOf<Operation>
    ? (
        window: PlatformWindow,
        ...args: ArgumentsOf<Operation>
      ) => void | Promise<void> | DataOf<Operation> | Promise<DataOf<Operation>>
    : (
        window: PlatformWindow,
        ...args: ArgumentsOf<Operation>
      ) => DataOf<Operation> | Promise<DataOf<Operation>>

/** The work of handlers, by their names. Its result or failure is not in the envelope yet. */
export type WorksOf<Namespace extends keyof BridgeTables> = {
  readonly [Name in OperationName<BridgeTables[Namespace]>]?: Work<BridgeTables[Namespace][Name]>
}

/** Causes a type error for a name that the namespace does not have. */
export type KnownWorks<Namespace extends keyof BridgeTables, Works> = Works & {
  readonly [Name in Exclude<keyof Works, keyof WorksOf<Namespace>>]: never
}

type HandlersFor<Namespace extends keyof BridgeTables, Works extends WorksOf<Namespace>> = {
  readonly [Name in keyof Works & keyof BridgeTables[Namespace]]: (
    ...args: Parameters<NonNullable<Works[Name]>>
  ) => Promise<AnswerOf<BridgeTables[Namespace][Name]>>
}

/**
 * Turns work into handlers. `answer` runs the work of each call; it gets the name of the operation and the first
 * argument for the log.
 */
export const makeHandlers = <Namespace extends keyof BridgeTables, Works extends WorksOf<Namespace>>(
  works: Works,
  answer: (operation: string, work: () => unknown, request: unknown) => Promise<IpcResult<unknown>>,
): HandlersFor<Namespace, Works> =>
  Object.fromEntries(
    Object.entries(works as Readonly<Record<string, (...args: never[]) => unknown>>).map(
      ([name, work]): unknown[] => [name, (...args: never[]) => answer(name, () => work(...args), args[1])],
    ),
  )
