// Carries calls between a window's page and the main process. `page-side.ts` is the other end, and `wire.ts` the format
// of the messages.

import { randomUUID } from 'node:crypto'
import { messageOf } from '#shared/outside-values.ts'
import type { Log } from '#shared/types/log.ts'
import type { ProtocolSession } from '../browser/protocol.ts'
import type { LoopbackServer } from '../content/loopback-server.ts'
import { createLongMessages, type LongMessages } from './long-messages.ts'
import { createOutbox, type Outbox } from './outbox.ts'
import { connectPage, isWindowPage, relayMessages } from './page-side.ts'
import { createValueCodec } from './value-codec.ts'
import { createWire, type Message, type Packet } from './wire.ts'

export type PageCallsOptions = Readonly<{
  /** Source of a function expression that receives the `PageHost`. */
  pageScript: string
  startValues: () => Readonly<Record<string, unknown>>
  /** Handles a call. The result, or the message of the error, goes back to the page. */
  call(channel: string, args: readonly unknown[]): unknown
  send(channel: string, args: readonly unknown[]): void
  loopback: LoopbackServer
  log: Log
}>

export type PageCalls = Readonly<{
  /** Called right before each load of the page. Returns headers for its document, which carry the start values. */
  beginLoad(): Readonly<Record<string, string>>
  push(channel: string, payload: unknown): void
}>

/** One document of the window, from the moment when its start values are read. */
type Load = Readonly<{
  name: string
  /** The world from which the page's messages come, and to which they go. Resolves when the page begins. */
  world: PromiseWithResolvers<number>
  reservePlace: Outbox
  longMessages: LongMessages
}>

const wire = createWire(createValueCodec())

export const attachPageCalls = async (
  session: ProtocolSession,
  options: PageCallsOptions,
): Promise<PageCalls> => {
  let shown: Load | undefined
  let coming: Load | undefined
  const findLoad = (name: string | undefined) => [shown, coming].find(load => load?.name === name)

  const server = options.loopback.serve(async (request, response, path) => {
    const [name, place] = path.split('/')
    const load = findLoad(name)
    if (load) await load.longMessages.answer(request, response, Number(place))
    else response.writeHead(404).end()
  })
  void session.ended.then(server.stop)

  const transmit = ({ longMessages, reservePlace }: Load, message: Message): void => {
    const text = wire.encode(message, longMessages.store)
    reservePlace()(text)
  }

  const answer = async (load: Load, { id, channel, args }: Message & { kind: 'call' }): Promise<void> => {
    try {
      transmit(load, { kind: 'answer', id, value: await options.call(channel, args) })
    } catch (error) {
      transmit(load, { kind: 'failure', id, reason: messageOf(error) })
    }
  }

  const receive = (load: Load, packet: Packet): void => {
    try {
      const message = wire.decode(packet, load.longMessages.take)
      if (message.kind === 'call') void answer(load, message)
      if (message.kind === 'send') options.send(message.channel, message.args)
    } catch (error) {
      options.log.error('[Page] message failed', error)
    }
  }

  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name !== 'toMain') return
    const [loadName, ...packets] = JSON.parse(payload) as [string, ...Packet[]]
    const load = findLoad(loadName)
    if (!load) return
    if (load === coming) {
      load.world.resolve(executionContextId)
      shown = coming
      coming = undefined
    }
    for (const packet of packets) receive(load, packet)
  })

  const sources = [createValueCodec, createWire, createOutbox, options.pageScript]
  await Promise.all([
    session.send('Page.enable'),
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: 'toMain', executionContextName: 'page-calls' }),
    session.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `(${relayMessages})(${isWindowPage})`,
      worldName: 'page-calls',
    }),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source: `(${connectPage})(${sources})` }),
  ])

  const openLoad = (): Load => {
    const name = randomUUID()
    const world = Promise.withResolvers<number>()
    const reservePlace = createOutbox(name, async batch => {
      const executionContextId = await world.promise
      const call = { functionDeclaration: 'batch => toPage(batch)', arguments: [{ value: batch }] }
      // Fails when the page is gone, and its messages with it.
      await session.send('Runtime.callFunctionOn', { ...call, executionContextId }).catch(() => undefined)
    })
    return { name, world, reservePlace, longMessages: createLongMessages() }
  }

  return {
    beginLoad() {
      coming = openLoad()
      const address = `${server.address}/${coming.name}`
      const first = wire.encode({ kind: 'start', address, values: options.startValues() }, () => {
        throw new Error('The start values of a page are too long')
      })
      const start = Buffer.from(`["${coming.name}",${first}]`).toString('base64')
      return { 'Server-Timing': `start;desc="${start}"` }
    },
    push(channel, payload) {
      for (const load of [shown, coming]) if (load) transmit(load, { kind: 'push', channel, payload })
    },
  }
}
