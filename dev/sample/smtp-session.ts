import type { Socket } from 'node:net'
import { messageOf } from '#shared/outside-values.ts'

/**
 * The stages of a session at which something can go wrong. At `message` the server has the whole mail and can
 * still refuse it. At `receipt` it has accepted the mail, but the client may not learn so.
 */
export type SmtpStage =
  'greeting' | 'hello' | 'starttls' | 'login' | 'sender' | 'recipient' | 'data' | 'message' | 'receipt'

export type ReceivedMail = Readonly<{
  sender: string
  recipients: readonly string[]
  /** The raw message as a string with one character for each byte. */
  content: string
}>

export type SmtpHost = Readonly<{
  /** Sends the usual answer or fails as planned. Returns whether the session can go on. */
  answer(socket: Socket, stage: SmtpStage, usual?: string): Promise<boolean>
  secure(socket: Socket): Socket
  isRightLogin(address: string | undefined, password: string | undefined): boolean
  onCommand(command: string): void
  take(mail: ReceivedMail): Promise<void>
}>

type Lines = AsyncGenerator<string, undefined>

async function* linesOf(socket: Socket): Lines {
  let rest = ''
  try {
    for await (const chunk of socket.iterator({ destroyOnReturn: false })) {
      const lines = (rest + (chunk as Buffer).toString('latin1')).split('\r\n')
      rest = lines.pop() ?? ''
      yield* lines
    }
  } catch {
    // A broken connection counts as a normal end.
  }
}

const readLogin = async (socket: Socket, lines: Lines, command: string): Promise<string[]> => {
  const decode = (base64 = ''): string => Buffer.from(base64, 'base64').toString()
  const ask = async (question: string): Promise<string> => {
    socket.write(`334 ${question}\r\n`)
    return decode((await lines.next()).value)
  }
  const [, method, initial] = command.split(' ')
  if (method?.toUpperCase() === 'LOGIN')
    return [initial ? decode(initial) : await ask('VXNlcm5hbWU6'), await ask('UGFzc3dvcmQ6')]
  return (initial ? decode(initial) : await ask('')).split('\0').slice(1)
}

/** Reads the mail up to the line with a single dot. Undefined when the connection ends before that. */
const readContent = async (lines: Lines): Promise<string | undefined> => {
  const content: string[] = []
  for (;;) {
    const { value } = await lines.next()
    if (value === undefined) return undefined
    if (value === '.') return content.map(line => `${line}\r\n`).join('')
    content.push(value.startsWith('.') ? value.slice(1) : value)
  }
}

const addressIn = (command: string): string => /<(.*?)>/.exec(command)?.[1] ?? ''

/** Serves one connection. Logins and mail are only accepted over TLS. */
export const serveSmtp = async (
  socket: Socket,
  host: SmtpHost,
  phase: 'plain' | 'upgraded' | 'tls',
): Promise<void> => {
  const lines = linesOf(socket)
  const reply = (text: string): boolean => socket.write(`${text}\r\n`)
  let isLoggedIn = false
  let sender = ''
  let recipients: string[] = []

  if (phase !== 'upgraded') await host.answer(socket, 'greeting', '220 mail.test ready')
  for await (const line of lines) {
    host.onCommand(line)
    const verb = line.split(' ')[0]?.toUpperCase()
    if (verb === 'QUIT') socket.end('221 Bye\r\n')
    else if (verb === 'EHLO') {
      const extension = phase === 'plain' ? 'STARTTLS' : 'AUTH PLAIN LOGIN'
      await host.answer(socket, 'hello', `250-mail.test\r\n250 ${extension}`)
    } else if (verb === 'STARTTLS') {
      if (await host.answer(socket, 'starttls', '220 Go ahead'))
        return serveSmtp(host.secure(socket), host, 'upgraded')
    } else if (phase === 'plain') reply('530 5.7.0 Must issue a STARTTLS command first')
    else if (verb === 'AUTH') {
      const [address, password] = await readLogin(socket, lines, line)
      if (!host.isRightLogin(address, password)) reply('535 5.7.8 Authentication failed')
      else isLoggedIn = await host.answer(socket, 'login', '235 2.7.0 Welcome')
    } else if (!isLoggedIn) reply('530 5.7.0 Authentication required')
    else if (verb === 'RSET') reply('250 OK')
    else if (verb === 'MAIL') {
      recipients = []
      if (await host.answer(socket, 'sender', '250 OK')) sender = addressIn(line)
    } else if (verb === 'RCPT') {
      if (await host.answer(socket, 'recipient', '250 OK')) recipients.push(addressIn(line))
    } else if (verb === 'DATA') {
      if (!(await host.answer(socket, 'data', '354 Go ahead'))) continue
      const content = await readContent(lines)
      if (content === undefined) return
      if (!(await host.answer(socket, 'message'))) continue
      try {
        await host.take({ sender, recipients, content })
      } catch (error) {
        reply(`554 5.3.0 ${messageOf(error).split('\n')[0]}`)
        continue
      }
      await host.answer(socket, 'receipt', '250 2.0.0 Taken')
    } else reply('502 5.5.2 Unknown command')
  }
}
