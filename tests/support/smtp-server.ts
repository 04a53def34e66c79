import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import { createSecureContext, TLSSocket } from 'node:tls'
import { inject } from 'vitest'
import { afterUse } from './after-use.ts'
import type { Certificates } from './certificates.ts'
import type { MailAccount } from './mail-account.ts'
import { type ReceivedMail, type SmtpStage, serveSmtp } from './smtp-session.ts'

/** Another answer, such as `550 No such user`; the right one, but late or held; a lost connection; no answer for ever. */
export type SmtpFault =
  | Readonly<{ reply: string }>
  | Readonly<{ delayMs: number }>
  | Readonly<{ heldUntil: Promise<unknown> }>
  | 'drop'
  | 'silence'

export type SmtpServer = Readonly<{
  host: 'localhost'
  /** Offers STARTTLS. */
  port: number
  /** Speaks TLS from the first byte. */
  tlsPort: number
  mails: readonly ReceivedMail[]
  /** The commands of all sessions, in order, also those that came in the clear. */
  commands: readonly string[]
  /** From now on the mail that it takes for this account also arrives in its inbox on Dovecot. */
  deliverTo(recipient: MailAccount): void
  /** Ends the open connections, as servers do with idle ones. */
  hangUp(): void
  openConnections(): number
  /** For the next `times` that a session reaches the stage; always when left out. */
  fail(stage: SmtpStage, fault: SmtpFault, times?: number): void
  /** From now on connections are refused. */
  close(): Promise<void>
}>

type PlannedFault = { stage: SmtpStage; fault: SmtpFault; timesLeft: number }

const appendToInbox = async (
  { host, tlsPort, address, password }: MailAccount,
  { content }: ReceivedMail,
) => {
  const { ImapFlow } = await import('imapflow')
  const tls = { ca: readFileSync(inject('certificates').authority) }
  const auth = { user: address, pass: password }
  const client = new ImapFlow({ host, port: tlsPort, secure: true, tls, auth, logger: false })
  await client.connect()
  await client.append('INBOX', Buffer.from(content, 'latin1'))
  await client.logout()
}

/** An SMTP server for one account, which can fail at every stage. It ends with the test. */
export const smtpServer = async (
  account: Pick<MailAccount, 'address' | 'password'>,
  { certificate, key }: Certificates = inject('certificates'),
): Promise<SmtpServer> => {
  const secureContext = createSecureContext({ cert: readFileSync(certificate), key: readFileSync(key) })
  const mails: ReceivedMail[] = []
  const commands: string[] = []
  const mailboxes: MailAccount[] = []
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
    hear: (command: string) => void commands.push(command),
    async take(mail: ReceivedMail) {
      mails.push(mail)
      for (const mailbox of mailboxes.filter(({ address }) => mail.recipients.includes(address)))
        await appendToInbox(mailbox, mail)
    },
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
  afterUse(close)
  return {
    host: 'localhost',
    port: (plainServer.address() as AddressInfo).port,
    tlsPort: (tlsServer.address() as AddressInfo).port,
    mails,
    commands,
    deliverTo: recipient => void mailboxes.push(recipient),
    hangUp,
    openConnections: () => connections.size,
    fail: (stage, fault, times = Number.POSITIVE_INFINITY) =>
      void faults.push({ stage, fault, timesLeft: times }),
    close,
  }
}
