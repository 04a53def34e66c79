import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { Transform, type TransformCallback } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { setTimeout as pause } from 'node:timers/promises'
import { afterUse } from './after-use.ts'

const REQUEST_LINE = /^[A-Z]+ \S+ HTTP\/1\.1\r\n/
const HOST_LINE = /\r\nhost: [^\r]+/i

/** Replaces the relay's host name in a request, because the local backend answers only to its own. */
const nameHost = (host: string) =>
  new Transform({
    transform(piece: Buffer, _, done) {
      const head = piece.toString('latin1')
      const isRequest = REQUEST_LINE.test(head)
      done(null, isRequest ? Buffer.from(head.replace(HOST_LINE, `\r\nhost: ${host}`), 'latin1') : piece)
    },
  })

/**
 * A connection between an application and the local backend that can be slow, break or hang. The application gets
 * `origin` instead of the backend's.
 */
export class Relay {
  /** How long each piece of data takes, one after another. */
  delayMs = 0
  readonly #backendPort: number
  readonly #server = createServer(client => this.#connect(client))
  readonly #sockets = new Set<Socket>()
  #isDown = false
  #frozen: PromiseWithResolvers<void> | undefined
  #accepted = 0
  #carriedBytes = 0

  constructor(backendPort: number) {
    this.#backendPort = backendPort
  }

  async open(): Promise<void> {
    await once(this.#server.listen(0, '127.0.0.1'), 'listening')
  }

  get port(): number {
    return (this.#server.address() as AddressInfo).port
  }

  get origin(): string {
    return `http://127.0.0.1:${this.port}`
  }

  /** The number of connections so far, also while the relay was down. */
  get connections(): number {
    return this.#accepted
  }

  /** The number of bytes so far, in both directions. */
  get carriedBytes(): number {
    return this.#carriedBytes
  }

  /** Closes all connections. New ones are possible. */
  cut(): void {
    for (const socket of this.#sockets) socket.destroy()
  }

  /** Closes all connections, and refuses new ones until the returned function is called. */
  takeDown(): () => void {
    this.#isDown = true
    this.cut()
    return () => {
      this.#isDown = false
    }
  }

  /** Keeps the connections open but passes nothing on, until the returned function is called. */
  freeze(): () => void {
    const frozen = Promise.withResolvers<void>()
    this.#frozen = frozen
    return () => {
      this.#frozen = undefined
      frozen.resolve()
    }
  }

  /** Closes all connections, and lets new ones wait until the returned function is called. */
  interrupt(): () => void {
    const thaw = this.freeze()
    this.cut()
    return thaw
  }

  async close(): Promise<void> {
    this.cut()
    this.#frozen?.resolve()
    await new Promise(done => this.#server.close(done))
  }

  #connect(client: Socket): void {
    this.#accepted += 1
    if (this.#isDown) {
      client.destroy()
      return
    }
    const backend = connect(this.#backendPort, '127.0.0.1')
    for (const socket of [client, backend]) {
      this.#sockets.add(socket)
      socket.once('close', () => this.#sockets.delete(socket))
    }
    // Each end can close at any time. The pipeline then closes the other.
    void Promise.allSettled([
      pipeline(client, nameHost(`127.0.0.1:${this.#backendPort}`), this.#holdBack(), backend),
      pipeline(backend, this.#holdBack(), client),
    ])
  }

  #holdBack(): Transform {
    const hold = async (piece: Buffer, done: TransformCallback) => {
      if (this.delayMs > 0) await pause(this.delayMs)
      await this.#frozen?.promise
      this.#carriedBytes += piece.length
      done(null, piece)
    }
    return new Transform({ transform: (piece, _, done) => void hold(piece, done) })
  }
}

export const openRelay = async ({ port }: Readonly<{ port: number }>): Promise<Relay> => {
  const relay = new Relay(port)
  await relay.open()
  afterUse(() => relay.close())
  return relay
}
