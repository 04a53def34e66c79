// A local SMTP server for one account. The sample's IMAP mailbox sends through it, and tests can let it fail
// at any stage.

import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import { createSecureContext, TLSSocket } from 'node:tls'
import type { Certificates } from '#tests/support/mail-servers/certificates.ts'
import { type ReceivedMail, type SmtpStage, serveSmtp } from './smtp-session.ts'

/**
 * What goes wrong at a stage: another answer such as `550 No such user`, a delayed or held answer, a lost
 * connection, or no answer at all.
 */
export type SmtpFault =
  | Readonly<{ reply: string }>
  | Readonly<{ delayMs: number }>
  | Readonly<{ heldUntil: Promise<unknown> }>
  | 'drop'
  | 'silence'

export type RunningSmtpServer = Readonly<{
  host: 'localhost'
  /** The port that offers STARTTLS. */
  port: number
  /** The port that uses TLS from the start. */
  tlsPort: number
  /** The commands of all sessions in order, including unencrypted ones. */
  commands: readonly string[]
  /** Closes all open connections, as servers do with idle ones. */
  hangUp(): void
  openConnections(): number
  /** Lets the next `times` sessions fail at this stage, or all of them. */
  fail(stage: SmtpStage, fault: SmtpFault, times?: number): void
  /** Stops the server, so that connections are refused. */
  close(): Promise<void>
}>

type PlannedFault = { stage: SmtpStage; fault: SmtpFault; timesLeft: number }

/** Starts the server. Mail is confirmed to the client when `take` has settled. */
export const startSmtpServer = async (
  account: Readonly<{ address: string; password: string }>,
  { certificate, key }: Certificates,
  take: (mail: ReceivedMail) => Promise<void>,
): Promise<RunningSmtpServer> => {
  const secureContext = createSecureContext({ cert: readFileSync(certificate), key: readFileSync(key) })
  const commands: string[] = []
  const faults: PlannedFault[] = []
  const connections = new Set<Socket>()

  const secure = (socket: Socket): Socket =>
    new TLSSocket(socket, { isServer: true, secureContext }).on('error', () => socket.destroy())

  const answer = async (socket: Socket, stage: SmtpStage, usual?: string): Promise<boolean> => {
    const planned = faults.find(candidate => candidate.stage === stage && candidate.timesLeft > 0)
    if (planned) planned.timesLeft--
    const fault = planned?.fault
    if (fault === 'drop') socket.destroy()
    else if (fault === 'silence') await once(socket, 'close')
    else if (fault && 'reply' in fault) socket.write(`${fault.reply}\r\n`)
    else {
      if (fault)
        await ('heldUntil' in fault ? fault.heldUntil : pause(fault.delayMs, undefined, { ref: false }))
      if (usual) socket.write(`${usual}\r\n`)
      return true
    }
    return false
  }

  const host = {
    answer,
    secure,
    isRightLogin: (address?: string, password?: string) =>
      address === account.address && password === account.password,
    onCommand: (command: string) => void commands.push(command),
    take,
  }

  const listen = async (serve: (socket: Socket) => Promise<void>) => {
    const server = createServer(socket => {
      connections.add(
        socket.on('error', () => socket.destroy()).on('close', () => connections.delete(socket)),
      )
      void serve(socket)
    })
    await once(server.listen(0, '127.0.0.1'), 'listening')
    return server
  }
  const plainServer = await listen(socket => serveSmtp(socket, host, 'plain'))
  const tlsServer = await listen(socket => serveSmtp(secure(socket), host, 'tls'))

  const hangUp = (): void => {
    for (const connection of connections) connection.destroy()
  }
  const close = async (): Promise<void> => {
    const closed = [plainServer, tlsServer].map(server => new Promise(done => server.close(done)))
    hangUp()
    await Promise.all(closed)
  }
  return {
    host: 'localhost',
    port: (plainServer.address() as AddressInfo).port,
    tlsPort: (tlsServer.address() as AddressInfo).port,
    commands,
    hangUp,
    openConnections: () => connections.size,
    fail: (stage, fault, times = Number.POSITIVE_INFINITY) =>
      void faults.push({ stage, fault, timesLeft: times }),
    close,
  }
}
