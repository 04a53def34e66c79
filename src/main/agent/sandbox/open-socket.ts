import type { Socket } from 'node:net'
import { WebSocket } from 'ws'
import type { UpgradeRequest } from './upgrade-request.ts'

export type SocketError = Error & Readonly<{ code?: string }>

export type SocketEvents = Readonly<{
  onOpen(): void
  onText(text: string): void
  /** Called for a refused upgrade or a lost connection. `onClose` follows. */
  onError(error: SocketError): void
  onClose(code: number, reason: string): void
}>

type SocketOptions = Readonly<{
  /** When false, events of the socket are ignored. */
  isLatest(): boolean
  longestSilenceMs: number
}>

/** How often the silence of a connection is measured during `longestSilenceMs`. */
const CHECKS_PER_SILENCE = 6

export const openSocket = (
  { url, headers, agent }: UpgradeRequest,
  { onOpen, onText, onError, onClose }: SocketEvents,
  { isLatest, longestSilenceMs }: SocketOptions,
): WebSocket => {
  const whileLatest =
    <Values extends unknown[]>(act: (...values: Values) => void) =>
    (...values: Values) => {
      if (isLatest()) act(...values)
    }
  // One event per turn of the loop. Otherwise the frames of a long answer would block everything else.
  const options = { headers, agent, followRedirects: false, allowSynchronousEvents: false }
  const socket = new WebSocket(url, options)
  socket.on('upgrade', response => endWhenDead(socket, response.socket, longestSilenceMs))
  socket.on('open', whileLatest(onOpen))
  // Text arrives as bytes too.
  socket.on(
    'message',
    whileLatest(data => onText((data as Buffer).toString())),
  )
  socket.on('error', whileLatest(onError))
  socket.on(
    'close',
    whileLatest((code, reason) => onClose(code, reason.toString())),
  )
  return socket
}

/**
 * Closes a dead connection. After sleep or a change of network it can stay open without an error while nothing arrives.
 * Counts bytes, because a large frame takes a while on a slow line.
 */
const endWhenDead = (socket: WebSocket, connection: Socket, longestSilenceMs: number): void => {
  let received = connection.bytesRead
  let silentChecks = 0
  const check = () => {
    silentChecks = connection.bytesRead === received ? silentChecks + 1 : 0
    received = connection.bytesRead
    if (silentChecks === CHECKS_PER_SILENCE && socket.readyState === WebSocket.OPEN) socket.ping()
    if (silentChecks === 2 * CHECKS_PER_SILENCE) socket.terminate()
  }
  const timer = setInterval(check, longestSilenceMs / CHECKS_PER_SILENCE).unref()
  socket.once('close', () => clearInterval(timer))
}
