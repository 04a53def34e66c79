import type { PageHost } from '#shared/bridge/page-host.ts'
import { channelOf } from '#shared/bridge/table.ts'

type MemoryHost = Readonly<{
  host: PageHost
  push: (channel: string, payload: unknown) => void
  /** Asks the window to store what is being typed, and returns whether text would be lost. */
  wouldQuitLoseWords: (isCertain?: boolean) => Promise<boolean>
}>

/** Connects a page's bridge to the main process within one process. Values are copied, as between two processes. */
export const createMemoryHost = (
  call: PageHost['call'],
  startValues: PageHost['startValues'] = {},
  send: PageHost['send'] = () => {},
): MemoryHost => {
  let receive: (channel: string, payload: unknown) => void = () => {}
  let hearBeforeQuit = (_losesWords: boolean): void => undefined
  return {
    host: {
      startValues,
      call: async (channel, args) => structuredClone(await call(channel, structuredClone(args))),
      send(channel, args) {
        if (channel === 'appQuitDraftFlushDone') hearBeforeQuit(args[1] !== null)
        send(channel, structuredClone(args))
      },
      listen(listener) {
        receive = listener
      },
    },
    push: (channel, payload) => receive(channel, structuredClone(payload)),
    wouldQuitLoseWords: (isCertain = false) =>
      new Promise(resolve => {
        hearBeforeQuit = resolve
        receive('appQuitDraftFlushRequest', { requestId: 'quit', isCertain })
      }),
  }
}

const pushesToEarlierBridges: MemoryHost['push'][] = []

/**
 * Creates a host for tests that share a page. Each test opens its own bridge, but some state lasts as long as the page
 * and listens to the first bridge. That one also gets all later pushes, and does not know the state of the network when
 * a test begins.
 */
export const createSharedPageHost = (...settings: Parameters<typeof createMemoryHost>): MemoryHost => {
  const memoryHost = createMemoryHost(...settings)
  const pushes = [...pushesToEarlierBridges, memoryHost.push]
  pushesToEarlierBridges.push(memoryHost.push)
  const push: MemoryHost['push'] = (channel, payload) => {
    for (const pushToBridge of pushes) pushToBridge(channel, payload)
  }
  push(channelOf('mail', 'onOpsNetworkStateChanged'), { state: 'unknown' })
  return { ...memoryHost, push }
}
