import { subscribe, unsubscribe } from 'node:diagnostics_channel'
import type { Socket } from 'node:net'
import { afterUse } from './after-use.ts'

const NEW_SOCKET_CHANNEL = 'net.client.socket'

const breakOff = (socket: Socket) =>
  socket.destroy(Object.assign(new Error('connect ENETUNREACH'), { code: 'ENETUNREACH', syscall: 'connect' }))

/** Sees every connection that this process opens from now on, whatever its protocol. */
export const watchSockets = () => {
  const sockets: Socket[] = []
  let isNetworkAway = false
  const onSocket = (message: unknown) => {
    const { socket } = message as { socket: Socket }
    sockets.push(socket)
    // Its owner has no error listener yet.
    if (isNetworkAway) process.nextTick(breakOff, socket)
  }
  subscribe(NEW_SOCKET_CHANNEL, onSocket)
  afterUse(() => void unsubscribe(NEW_SOCKET_CHANNEL, onSocket))
  const listOpen = () => sockets.filter(socket => !socket.destroyed)

  return {
    /** Also those that have failed or ended. */
    countOpened: () => sockets.length,
    listOpenPorts: () => listOpen().map(socket => socket.remotePort),

    /** Open connections break and new ones fail. Answers the function that brings the network back. */
    cutNetwork(): () => void {
      isNetworkAway = true
      for (const socket of listOpen()) socket.destroy()
      return () => {
        isNetworkAway = false
      }
    },
  }
}
