/*
 * Builds a bridge in memory from a partial table of answers and installs it as the global for the
 * page. Ready values are worked out once, on opening, while operations are kept by channel and
 * looked up at each call. Events go the other way, through the returned `push`.
 */
import { createPageApi } from '#bridge/page-api.ts'
import {
  type AnswerOf,
  type ArgumentsOf,
  channelOf,
  type EventName,
  type NamespaceTable,
  type OperationName,
  type PayloadOf,
  type ReadyValueName,
  type ValueOf,
} from '#shared/bridge/table.ts'
import { type BridgeTables, bridgeTables } from '#shared/bridge/tables.ts'
import { BRIDGE_GLOBAL, type StartValues } from '#shared/bridge/vedovud-bridge.ts'
import { createSharedPageHost } from '../memory-host.ts'

type Answers<Table> = {
  readonly [Name in OperationName<Table>]?: (
    ...args: ArgumentsOf<Table[Name]>
  ) => AnswerOf<Table[Name]> | Promise<AnswerOf<Table[Name]>>
} & {
  /**
   * No promise is allowed here, because the value is read while the bridge opens.
   */
  readonly [Name in ReadyValueName<Table>]?: () => ValueOf<Table[Name]>
}

type MainProcess = { readonly [Namespace in keyof BridgeTables]?: Answers<BridgeTables[Namespace]> }

type Push = <Namespace extends keyof BridgeTables, Name extends EventName<BridgeTables[Namespace]> & string>(
  namespace: Namespace,
  name: Name,
  payload: PayloadOf<BridgeTables[Namespace][Name]>,
) => void

/** Creates the bridge of the page under test. The test answers the operations that it expects, and pushes events. */
export const openPageBridge = (
  mainProcess: MainProcess,
  startValues: Partial<StartValues> = {},
): { push: Push } & Pick<ReturnType<typeof createSharedPageHost>, 'wouldQuitLoseWords'> => {
  const answers = new Map<string, (...args: never[]) => unknown>()
  const readyValues: Record<string, Record<string, unknown>> = {}
  for (const [namespace, operations] of Object.entries(mainProcess)) {
    const table: NamespaceTable = bridgeTables[namespace as keyof BridgeTables]
    for (const [name, answer] of Object.entries(operations)) {
      // The spread keeps the ready values already gathered for the same namespace.
      if (table[name]?.kind === 'readyValue')
        readyValues[namespace] = { ...readyValues[namespace], [name]: answer() }
      else answers.set(channelOf(namespace, name), answer)
    }
  }
  const { host, push, wouldQuitLoseWords } = createSharedPageHost(
    async (channel, args) => {
      const answer = answers.get(channel)
      // The function is async, so this reaches its caller as a rejected promise that names the
      // channel.
      if (!answer) throw new Error(`This test does not answer ${channel}`)
      return answer(...(args as never[]))
    },
    { platform: 'linux', hasSystemFrame: true, readyValues, ...startValues },
  )
  // `configurable` lets a later test define the global again. Without it, the second definition
  // would throw.
  Object.defineProperty(globalThis, BRIDGE_GLOBAL, { value: createPageApi(host), configurable: true })
  return { push: (namespace, name, payload) => push(channelOf(namespace, name), payload), wouldQuitLoseWords }
}
