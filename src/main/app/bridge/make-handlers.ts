import type { PlatformWindow } from '#platform/window-types.ts'
import type { AnswerOf, ArgumentsOf, OperationName } from '#shared/bridge/table.ts'
import type { BridgeTables } from '#shared/bridge/tables.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'

type DataOf<Operation> = AnswerOf<Operation> extends IpcResult<infer Data> ? Data : never

/** Work without a result answers true. */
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

/** What handlers do, by their names. The result, or the failure, still has to go into the envelope. */
export type WorksOf<Namespace extends keyof BridgeTables> = {
  readonly [Name in OperationName<BridgeTables[Namespace]>]?: Work<BridgeTables[Namespace][Name]>
}

/** Refuses a name that the namespace lacks. */
export type KnownWorks<Namespace extends keyof BridgeTables, Works> = Works & {
  readonly [Name in Exclude<keyof Works, keyof WorksOf<Namespace>>]: never
}

type HandlersFor<Namespace extends keyof BridgeTables, Works extends WorksOf<Namespace>> = {
  readonly [Name in keyof Works & keyof BridgeTables[Namespace]]: (
    ...args: Parameters<NonNullable<Works[Name]>>
  ) => Promise<AnswerOf<BridgeTables[Namespace][Name]>>
}

/** `answer` does the work of each call. It gets the operation's name and the first argument, for the log. */
export const makeHandlers = <Namespace extends keyof BridgeTables, Works extends WorksOf<Namespace>>(
  works: Works,
  answer: (operation: string, work: () => unknown, request: unknown) => Promise<IpcResult<unknown>>,
): HandlersFor<Namespace, Works> =>
  Object.fromEntries(
    Object.entries(works as Readonly<Record<string, (...args: never[]) => unknown>>).map(
      ([name, work]): unknown[] => [name, (...args: never[]) => answer(name, () => work(...args), args[1])],
    ),
  )
