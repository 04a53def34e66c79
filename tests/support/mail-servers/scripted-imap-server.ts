// An IMAP server for behaviour that Dovecot doesn't show. By default it accepts every login and has an empty inbox. A
// test scripts the rest.

import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { createSecureContext, TLSSocket } from 'node:tls'
import { inject } from 'vitest'
import { afterUse } from '../after-use.ts'
import type { Certificates } from './certificates.ts'

/** A command. `text` has no tag, but includes the literals. */
export type ImapCommand = Readonly<{ text: string; isEncrypted: boolean }>

/**
 * The lines of a reply, without line ends. One that begins with OK, NO or BAD gets the tag; without such a line the
 * command hangs.
 */
export type ImapReply = readonly string[]

type Script = ImapReply | ((command: ImapCommand, socket: Socket) => ImapReply | Promise<ImapReply>)

export type ScriptedImapServer = Readonly<{
  host: 'localhost'
  /** The port with STARTTLS, unless the options say otherwise. */
  port: number
  /** The port with TLS from the start. */
  tlsPort: number
  /** The commands of all connections, in order. */
  commands: readonly ImapCommand[]
  /** Scripts the replies to all commands that match, such as `/^UID MOVE/`. The newest script is used. */
  answer(pattern: RegExp, script: Script): void
  openConnections(): number
}>

type Options = Readonly<{
  /** The capabilities beside IMAP4rev1 and STARTTLS. */
  capabilities?: readonly string[]
  offersStartTls?: boolean
  greeting?: string
  certificates?: Pick<Certificates, 'certificate' | 'key'>
}>

const USUAL_SCRIPTS: readonly (readonly [RegExp, Script])[] = [
  [/^(LOGIN|ID|NOOP|CLOSE|LOGOUT|LSUB|STARTTLS)\b/, ['OK Done']],
  [/^LIST/, ['* LIST () "/" INBOX', 'OK Done']],
  [/^LIST "" ""/, ['* LIST (\\Noselect) "/" ""', 'OK Done']],
  [/^(SELECT|EXAMINE)/, ['* 0 EXISTS', '* OK [UIDVALIDITY 1] Fine', '* OK [UIDNEXT 1] Fine', 'OK Done']],
]

/** Starts the server, which ends with the test. */
export const scriptedImapServer = async (options: Options = {}): Promise<ScriptedImapServer> => {
  const { capabilities = [], offersStartTls = true, greeting = '* OK Ready' } = options
  const { certificate, key } = options.certificates ?? inject('certificates')
  const secureContext = createSecureContext({ cert: readFileSync(certificate), key: readFileSync(key) })
  const commands: ImapCommand[] = []
  const connections = new Set<Socket>()
  const tellCapabilities: Script = ({ isEncrypted }) => {
    const upgrade = offersStartTls && !isEncrypted ? ['STARTTLS'] : []
    return [['* CAPABILITY IMAP4rev1', ...upgrade, ...capabilities].join(' '), 'OK Done']
  }
  const scripts = [...USUAL_SCRIPTS, [/^CAPABILITY/, tellCapabilities] as const]

  const encrypt = (socket: Socket): Socket =>
    new TLSSocket(socket, { isServer: true, secureContext }).on('error', () => socket.destroy())

  const serve = (socket: Socket): void =>
    readCommands(socket, async (tag, text) => {
      const command = { text, isEncrypted: socket instanceof TLSSocket }
      commands.push(command)
      const script = scripts.findLast(([pattern]) => pattern.test(text))?.[1] ?? ['BAD Unknown command']
      const reply = typeof script === 'function' ? await script(command, socket) : script
      socket.write(reply.map(line => `${line.replace(/^(?=(OK|NO|BAD)\b)/, `${tag} `)}\r\n`).join(''))
      if (text === 'STARTTLS' && reply.at(-1)?.startsWith('OK')) serve(encrypt(socket))
    })

  const listen = async (wrap: (socket: Socket) => Socket): Promise<number> => {
    const server = createServer(raw => {
      connections.add(raw.on('error', () => raw.destroy()).on('close', () => connections.delete(raw)))
      const socket = wrap(raw)
      socket.write(`${greeting}\r\n`)
      serve(socket)
    })
    afterUse(async () => {
      for (const connection of connections) connection.destroy()
      await once(server.close(), 'close')
    })
    await once(server.listen(0, '127.0.0.1'), 'listening')
    return (server.address() as AddressInfo).port
  }

  return {
    host: 'localhost',
    port: await listen(socket => socket),
    tlsPort: await listen(encrypt),
    commands,
    answer: (pattern, script) => void scripts.push([pattern, script]),
    openConnections: () => connections.size,
  }
}

const readCommands = (socket: Socket, onCommand: (tag: string, text: string) => Promise<void>): void => {
  let received = ''
  /** The position after the last literal, where the line continues. */
  let lineStart = 0
  socket.on('data', (bytes: Buffer) => {
    received += bytes.toString('latin1')
    for (let end = received.indexOf('\r\n', lineStart); end >= 0; end = received.indexOf('\r\n', lineStart)) {
      const [, literalSize, needsNoLeave] = /\{(\d+)(\+?)\}$/.exec(received.slice(lineStart, end)) ?? []
      if (literalSize) {
        lineStart = end + 2 + Number(literalSize)
        if (!needsNoLeave) socket.write('+ Go on\r\n')
        continue
      }
      const [tag = '', ...words] = Buffer.from(received.slice(0, end), 'latin1').toString().split(' ')
      received = received.slice(end + 2)
      lineStart = 0
      void onCommand(tag, words.join(' '))
    }
  })
}
