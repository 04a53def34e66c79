import type { PageHost } from '#shared/bridge/page-host.ts'

type MemoryHost = Readonly<{ host: PageHost; push: (channel: string, payload: unknown) => void }>

/** Joins a page's bridge to the main process within one process. Values cross as copies, as they do between two. */
export const createMemoryHost = (
  call: PageHost['call'],
  startValues: PageHost['startValues'] = {},
  send: PageHost['send'] = () => {},
): MemoryHost => {
  let receive: (channel: string, payload: unknown) => void = () => {}
  return {
    host: {
      startValues,
      call: async (channel, args) => structuredClone(await call(channel, structuredClone(args))),
      send: (channel, args) => send(channel, structuredClone(args)),
      listen(listener) {
        receive = listener
      },
    },
    push: (channel, payload) => receive(channel, structuredClone(payload)),
  }
}
