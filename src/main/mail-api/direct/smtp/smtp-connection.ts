// The one connection to an account's SMTP server, kept open between messages. The library's pooled transport
// cannot be used: it reads a message before the server has asked for it, so nobody could tell whether a
// failed message may have been sent.

import { connect as connectPlain, isIP, type Socket } from 'node:net'
import { Readable } from 'node:stream'
import { connect as connectTls } from 'node:tls'
import type Client from 'nodemailer/lib/smtp-connection'
import type { SMTPConnectionSendInfo } from 'nodemailer/lib/smtp-connection'
import { networkStart } from '#main/foundation/network-start.ts'
import { LARGER_THAN_SERVER_TAKES } from '#shared/mail/limits.ts'
import { recordOf, textOf } from '#shared/outside-values.ts'
import { stringsIn } from '#shared/read-fields.ts'
import { isPostponed, isWithoutNetwork, rawCode } from '../classify-failure.ts'
import { NativeMailError, sessionEnded } from '../native-mail-error.ts'
import type { MailCredentials, MailEndpoint } from '../runtime/mail-credentials.ts'
import type { ComposedMessage } from './compose-message.ts'

export type SmtpTimeouts = Readonly<{
  connectMs: number
  silenceMs: number
  /**
   * How long the server may stay silent after the whole message, since it checks for viruses and spam before
   * it answers.
   */
  verdictMs: number
}>

type Login = Pick<MailCredentials, 'smtp' | 'username' | 'password'>
/** All other recipients get the message. */
type Delivery = Readonly<{ refused: readonly string[] }>

const SMTP_TIMEOUTS: SmtpTimeouts = { connectMs: 15_000, silenceMs: 30_000, verdictMs: 180_000 }
const MAX_MESSAGES_PER_CONNECTION = 100
const PIECE_BYTES = 64 * 1024
/** A server may send this at any time, whatever it has done with the message. */
const CLOSING = 421
/**
 * A server can also end an upload with this reply. Some refuse dangerous files with the same number, but
 * 5.7.
 */
const TOO_LARGE = /^552(?![ -]5\.7\.)/

export class SmtpConnection {
  readonly #login: Login
  readonly #timeouts: SmtpTimeouts
  #client: Client | undefined
  #messageCount = 0
  #lastTurn: Promise<unknown> = Promise.resolve()
  #isClosed = false
  #isAbandoned = false
  /**
   * Whether the server may have the whole message. A server must not deliver a message whose end is missing.
   */
  #mayHaveLeft = false

  constructor(login: Login, timeouts = SMTP_TIMEOUTS) {
    this.#login = login
    this.#timeouts = timeouts
  }

  /** Logs in and disconnects. Throws the library's own error. */
  static async checkLogin(login: Login): Promise<void> {
    const connection = new SmtpConnection(login)
    await connection.#connect().finally(() => connection.#disconnect())
  }

  /** Sends one message at a time, and each at most once. */
  deliver(message: ComposedMessage): Promise<Delivery> {
    const turn = this.#lastTurn.then(() => this.#deliverNow(message))
    this.#lastTurn = Promise.allSettled([turn])
    return turn
  }

  /** The message that is being sent continues; those that wait fail with "closed". */
  close(): void {
    this.#isClosed = true
    void this.#lastTurn.then(() => this.#disconnect())
  }

  /** Like `close`, but a message that is still being uploaded also fails with "closed". */
  abandon(): void {
    this.#isAbandoned = true
    this.close()
    if (!this.#mayHaveLeft) this.#disconnect()
  }

  async #deliverNow({ raw, envelope }: ComposedMessage): Promise<Delivery> {
    if (this.#isClosed) throw sessionEnded()
    this.#mayHaveLeft = false
    let isUploading = false
    try {
      const client = (await this.#reuse()) ?? (await this.#connect())
      // The client's errors do not tell the stage: every lost connection is "CONN".
      const content = readInPieces(raw, isLast => {
        isUploading = true
        this.#mayHaveLeft = isLast
        if (isLast) allowSilence(client, this.#timeouts.verdictMs)
      })
      const { rejected } = await runCommand<SMTPConnectionSendInfo>(client, done =>
        client.send({ from: envelope.from, to: [...envelope.to], size: raw.length }, content, done),
      )
      allowSilence(client, this.#timeouts.silenceMs)
      if (++this.#messageCount >= MAX_MESSAGES_PER_CONNECTION) this.#disconnect()
      return { refused: rejected }
    } catch (cause) {
      this.#disconnect()
      const { responseCode } = recordOf(cause)
      const hasAnswered = typeof responseCode === 'number' && responseCode !== CLOSING
      if (hasAnswered && responseCode >= (this.#mayHaveLeft ? 400 : 500)) throw rejected(cause)
      if (this.#mayHaveLeft) throw outcomeUnknown(cause)
      if (this.#isClosed) throw sessionEnded()
      if (isUploading && !responseCode)
        throw new NativeMailError('upload_interrupted', 'The connection broke during the upload', { cause })
      throw isWithoutNetwork(cause) ? cause : rejected(cause)
    }
  }

  /** Checks the connection first: after sleep or a change of network it may be dead without any notice. */
  async #reuse(): Promise<Client | undefined> {
    const client = this.#client
    if (client) await runCommand(client, done => client.reset(done)).catch(() => this.#disconnect())
    return this.#client
  }

  async #connect(): Promise<Client> {
    const { smtp, username, password } = this.#login
    await networkStart()
    const { default: SmtpClient } = await import('nodemailer/lib/smtp-connection')
    if (this.#isAbandoned) throw sessionEnded()
    const client = new SmtpClient({
      host: smtp.host,
      port: smtp.port,
      connection: openSocket(smtp),
      // Recipients can see this name in a Received line. By default the client sends the name of this
      // computer.
      name: '[127.0.0.1]',
      secure: smtp.tls === 'implicit',
      secured: smtp.tls === 'implicit',
      requireTLS: smtp.tls === 'starttls',
      connectionTimeout: this.#timeouts.connectMs,
      greetingTimeout: this.#timeouts.connectMs,
      socketTimeout: this.#timeouts.silenceMs,
      logger: false,
    })
    const forget = () => {
      if (this.#client === client) this.#client = undefined
    }
    this.#client = client.on('error', forget).on('end', forget)
    this.#messageCount = 0
    await runCommand(client, done => client.connect(done))
    await runCommand(client, done => client.login({ user: username, pass: password }, done))
    return client
  }

  #disconnect(): void {
    this.#client?.close()
    this.#client = undefined
  }
}

const allowSilence = ({ _socket: socket }: Client, timeoutMs: number): void => {
  if (socket) socket.setTimeout(timeoutMs)
}

/**
 * The client reads the message only after the server's 354, and each piece once the previous one is being
 * sent.
 */
const readInPieces = (raw: Buffer, beforePiece: (isLast: boolean) => void): Readable => {
  let end = 0
  return new Readable({
    highWaterMark: PIECE_BYTES,
    read() {
      const start = end
      end += PIECE_BYTES
      const isLast = end >= raw.length
      beforePiece(isLast)
      this.push(raw.subarray(start, end))
      if (isLast) this.push(null)
    },
  })
}

/** By default the client asks name servers directly, and ignores the hosts file and the rules of a VPN. */
const openSocket = ({ host, port, tls }: MailEndpoint): Socket =>
  tls === 'implicit'
    ? connectTls({ host, port, ...(!isIP(host) && { servername: host }) })
    : connectPlain({ host, port })

/** When the connection is lost, the client emits events but never calls most callbacks. */
const runCommand = <Answer>(
  client: Client,
  start: (done: (error?: Error | null, answer?: Answer) => void) => void,
): Promise<Answer> => {
  const { promise, resolve, reject } = Promise.withResolvers<Answer>()
  // A callback that is still called right after the end has the more precise error.
  const lost = Object.assign(new Error('Connection closed unexpectedly'), { code: 'ECONNECTION' })
  const onEnd = () => setImmediate(reject, lost)
  client.on('error', reject).on('end', onEnd)
  start((error, answer) => (error ? reject(error) : resolve(answer as Answer)))
  return promise.finally(() => client.off('error', reject).off('end', onEnd))
}

const outcomeUnknown = (cause: unknown): NativeMailError => {
  const message = 'Delivery result is uncertain. Check Sent before trying again.'
  return new NativeMailError('send_outcome_unknown', message, { cause })
}

const rejected = (cause: unknown): NativeMailError => {
  // A server that cannot check the password now has not refused it.
  const code = rawCode(cause) === 'EAUTH' && !isPostponed(cause) ? 'needs_reauth' : 'provider_rejected'
  const refusedRecipients = stringsIn(recordOf(cause).rejected)
  return new NativeMailError(code, describeRejection(cause), { cause, refusedRecipients })
}

const describeRejection = (cause: unknown): string => {
  const { code, response } = recordOf(cause)
  if (code !== 'EMESSAGE') return 'SMTP rejected the send before DATA'
  // Without a reply the client itself has refused the message, because of the server's size limit.
  return response === undefined || TOO_LARGE.test(textOf(response))
    ? LARGER_THAN_SERVER_TAKES
    : 'The mail server has refused the message'
}
