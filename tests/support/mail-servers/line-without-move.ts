// A connection to Dovecot that hides the MOVE command, and that can break at a chosen command.

import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { connect, createServer, type TLSSocket } from 'node:tls'
import { inject } from 'vitest'
import { afterUse } from '../after-use.ts'

type Break = Readonly<{ command: RegExp; isCarriedOut: boolean }>

export const openLineWithoutMove = async (serverPort: number) => {
  const { certificate, key } = inject('certificates')
  const sockets = new Set<TLSSocket>()
  let nextBreak: Break | undefined
  let nextDelay: Readonly<{ command: RegExp; until: () => Promise<unknown> }> | undefined
  let heldCommand: Readonly<{ command: RegExp; noteArrival: () => void }> | undefined

  let refused: RegExp | undefined

  const tls = { cert: readFileSync(certificate), key: readFileSync(key) }
  const line = createServer(tls, client => {
    const server = connect({ host: 'localhost', port: serverPort })
    let isLastAnswer = false
    const end = () => {
      for (const socket of [client, server]) socket.destroy()
    }
    for (const socket of [client, server]) {
      sockets.add(socket)
      socket.on('error', end).on('close', end)
    }
    client.on('data', (command: Buffer) => {
      const [tag = ''] = command.toString('latin1').split(' ')
      if (refused?.test(command.toString('latin1')))
        return void client.write(`${tag} NO [NOPERM] Not allowed\r\n`)
      if (heldCommand?.command.test(command.toString('latin1'))) return heldCommand.noteArrival()
      if (nextDelay?.command.test(command.toString('latin1'))) {
        void nextDelay.until().then(() => server.write(command))
        nextDelay = undefined
        return
      }
      const breaksNow = nextBreak?.command.test(command.toString('latin1'))
      if (breaksNow && !nextBreak?.isCarriedOut) end()
      else server.write(command)
      if (!breaksNow) return
      isLastAnswer = true
      nextBreak = undefined
    })
    server.on('data', (answer: Buffer) => {
      if (isLastAnswer) end()
      // Also hides the compression that Dovecot 2.4 offers, because compressed commands could not be read here.
      else client.write(answer.toString('latin1').replace(/ (?:MOVE|COMPRESS=DEFLATE)\b/g, ''), 'latin1')
    })
  })
  await once(line.listen(0, '127.0.0.1'), 'listening')
  afterUse(() => {
    line.close()
    for (const socket of sockets) socket.destroy()
  })

  return {
    tlsPort: (line.address() as AddressInfo).port,
    /** Breaks the connection once, when the client sends this command. The server may still have carried it out. */
    breakAt(command: RegExp, { isCarriedOut }: Pick<Break, 'isCarriedOut'>): void {
      nextBreak = { command, isCarriedOut }
    },
    /** Delays this command once: the server gets it when `until` has resolved. */
    delayAt(command: RegExp, until: () => Promise<unknown>): void {
      nextDelay = { command, until }
    },
    /** Refuses such commands from now on, without passing them to the server. */
    refuse(command: RegExp): void {
      refused = command
    },
    /** Resolves when the client sends this command. The server never gets it, and the connection stays open. */
    untilHeldAt: (command: RegExp) =>
      new Promise<void>(noteArrival => {
        heldCommand = { command, noteArrival }
      }).finally(() => {
        heldCommand = undefined
      }),
  }
}
