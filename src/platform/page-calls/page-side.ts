// The code that runs in the page. Both functions are sent there as source text, so they use nothing from outside but
// their arguments.

import type { PageHost } from '#shared/bridge/page-host.ts'
import type { createOutbox } from './outbox.ts'
import type { ValueCodec } from './value-codec.ts'
import type { Message, Packet, Wire } from './wire.ts'

type PageGlobal = EventTarget & {
  top: unknown
  parent: unknown
  setTimeout(run: () => void): void
  document: { createElement(name: string): EventTarget }
  FocusEvent: new (type: string, options: { relatedTarget: EventTarget }) => Event
  performance: {
    getEntriesByType(type: 'navigation'): { serverTiming: readonly { name: string; description: string }[] }[]
  }
  reportError(error: unknown): void
}

/** Whether this frame is the window's page itself, not a frame inside it. */
export const isWindowPage = (page: Readonly<{ top: unknown }>): boolean => page.top === page

/**
 * Passes messages on between the page and the main process. It runs in an isolated world, the only one that has the
 * binding `toMain`. It meets the page's world at an element that is in no document, so that nobody else can listen or
 * send there, the page's frames included.
 */
export const relayMessages = (
  isPage: (frame: Readonly<{ top: unknown; parent: unknown }>) => boolean,
): void => {
  const world = globalThis as unknown as PageGlobal & {
    toMain(text: string): void
    toPage(text: string): void
  }
  if (!isPage(world)) return
  const connect = (event: Event) => {
    const line = (event as Event & { relatedTarget: EventTarget }).relatedTarget
    line.addEventListener('out', message => {
      // Tells the other side that the message has arrived.
      message.preventDefault()
      world.toMain((message as CustomEvent<string>).detail)
    })
    const waiting: string[] = []
    const isDelivered = (detail: string | undefined) =>
      !line.dispatchEvent(new CustomEvent('in', { detail, cancelable: true }))
    const deliver = () => {
      while (waiting.length > 0 && isDelivered(waiting[0])) waiting.shift()
      // While the debugger holds the page, because it seems to hang, no listener is called. Timers run afterwards.
      if (waiting.length > 0) world.setTimeout(deliver)
    }
    world.toPage = text => {
      waiting.push(text)
      deliver()
    }
  }
  world.addEventListener('page-line', connect, { once: true })
}

/** Connects the page. Runs in the page's own world before the page's first script. */
export const connectPage = (
  createValueCodec: () => ValueCodec,
  createWire: (codec: ValueCodec) => Wire,
  openOutbox: typeof createOutbox,
  runPageScript: (host: PageHost) => void,
): void => {
  const page = globalThis as unknown as PageGlobal
  // Only the headers of the document can be read at once and before the page begins.
  const [document] = page.performance.getEntriesByType('navigation')
  const header = document?.serverTiming.find(({ name }) => name === 'start')?.description
  if (page.top !== page || !header) return

  const wire = createWire(createValueCodec())
  const [load, first] = JSON.parse(new TextDecoder().decode(Uint8Array.fromBase64(header))) as [
    string,
    Packet,
  ]
  const start = wire.decode(first, () => new Uint8Array()) as Message & { kind: 'start' }

  const line = page.document.createElement('i')
  const toMain = async (text: string): Promise<void> => {
    while (line.dispatchEvent(new CustomEvent('out', { detail: text, cancelable: true }))) {
      // While the debugger holds the page, no listener is called. Timers run afterwards.
      await new Promise<void>(resolve => page.setTimeout(resolve))
    }
  }
  const reservePlace = openOutbox(load, toMain)
  const calls = new Map<number, Readonly<PromiseWithResolvers<unknown>>>()
  let lastCall = 0
  let lastStored = 0

  /**
   * Fetches a long message. When the machine's network changes, the browser cancels requests that have just begun, also
   * those to this machine.
   */
  const reach = async (place: number, request?: RequestInit): Promise<Response> => {
    for (let triesLeft = 10; ; triesLeft--) {
      try {
        return await fetch(`${start.address}/${place}`, request)
      } catch (error) {
        if (triesLeft === 1) throw error
      }
    }
  }

  const upload = async (place: number, bytes: Uint8Array): Promise<void> => {
    const body = new Blob([bytes as Uint8Array<ArrayBuffer>])
    const { ok, status } = await reach(place, { method: 'POST', body })
    if (!ok) throw new Error(`The main process refused a long message: ${status}`)
  }

  const transmit = (message: Message, fail: (error: unknown) => void) => {
    const uploads: Promise<void>[] = []
    const text = wire.encode(message, bytes => {
      uploads.push(upload(++lastStored, bytes))
      return lastStored
    })
    const fill = reservePlace()
    if (uploads.length === 0) return fill(text)
    Promise.all(uploads).then(
      () => fill(text),
      error => {
        fill('')
        fail(error)
      },
    )
  }

  const download = async (place: number): Promise<readonly [number, Uint8Array]> => {
    const response = await reach(place)
    if (!response.ok) throw new Error(`The main process lost a long message: ${response.status}`)
    return [place, new Uint8Array(await response.arrayBuffer())]
  }

  const earlyPushes: [channel: string, payload: unknown][] = []
  let receivePush = (channel: string, payload: unknown): void => void earlyPushes.push([channel, payload])

  const turns = new MessageChannel()
  const nextTurn = () =>
    new Promise<void>(resolve => {
      turns.port1.onmessage = () => resolve()
      turns.port2.postMessage(undefined)
    })
  let isAnswerFresh = false

  const receive = async (packet: Packet): Promise<void> => {
    const places = wire.placesIn(packet)
    const stored = new Map(places.length > 0 ? await Promise.all(places.map(download)) : [])
    const message = wire.decode(packet, place => stored.get(place) as Uint8Array)
    if (message.kind === 'push') {
      // The push is newer than the answer before it, so the code that awaits that answer runs first.
      if (isAnswerFresh) await nextTurn()
      isAnswerFresh = false
      // The listener is not awaited: it may itself wait for an answer that comes behind.
      receivePush(message.channel, message.payload)
    }
    if (message.kind !== 'answer' && message.kind !== 'failure') return
    isAnswerFresh = true
    const call = calls.get(message.id)
    calls.delete(message.id)
    if (message.kind === 'answer') call?.resolve(message.value)
    else call?.reject(new Error(message.reason))
  }

  // One after the other: a long message holds back those that follow it.
  let received = Promise.resolve()
  line.addEventListener('in', event => {
    // Tells the other side that the message has arrived.
    event.preventDefault()
    const [target, ...packets] = JSON.parse((event as CustomEvent<string>).detail) as [string, ...Packet[]]
    if (target !== load) return
    received = received.then(async () => {
      for (const packet of packets) await receive(packet).catch(page.reportError)
    })
  })
  page.dispatchEvent(new page.FocusEvent('page-line', { relatedTarget: line }))
  void toMain(JSON.stringify([load]))

  runPageScript({
    startValues: start.values,
    async call(channel, args) {
      const id = ++lastCall
      const call = Promise.withResolvers<unknown>()
      transmit({ kind: 'call', id, channel, args }, call.reject)
      calls.set(id, call)
      return call.promise
    },
    send: (channel, args) => transmit({ kind: 'send', channel, args }, page.reportError),
    listen(receiver) {
      receivePush = receiver
      for (const [channel, payload] of earlyPushes.splice(0)) receiver(channel, payload)
    },
  })
}
