import { subscribe, unsubscribe } from 'node:diagnostics_channel'
import type { Socket } from 'node:net'
import { afterUse } from './after-use.ts'

const NEW_SOCKET_CHANNEL = 'net.client.socket'

const breakOff = (socket: Socket) =>
  socket.destroy(Object.assign(new Error('connect ENETUNREACH'), { code: 'ENETUNREACH', syscall: 'connect' }))

/** Records every connection that this process opens from now on, whatever its protocol. */
export const watchSockets = () => {
  const sockets: Socket[] = []
  let isNetworkAway = false
  const onSocket = (message: unknown) => {
    const { socket } = message as { socket: Socket }
    sockets.push(socket)
    // Breaks the socket a moment later, because its owner has no error listener yet.
    if (isNetworkAway) process.nextTick(breakOff, socket)
  }
  subscribe(NEW_SOCKET_CHANNEL, onSocket)
  afterUse(() => void unsubscribe(NEW_SOCKET_CHANNEL, onSocket))
  const listOpen = () => sockets.filter(socket => !socket.destroyed)

  return {
    /** Returns the number of opened connections, including failed and closed ones. */
    countOpened: () => sockets.length,
    listOpenPorts: () => listOpen().map(socket => socket.remotePort),

    /** Breaks open connections and lets new ones fail, until the returned function is called. */
    cutNetwork(): () => void {
      isNetworkAway = true
      for (const socket of listOpen()) socket.destroy()
      return () => {
        isNetworkAway = false
      }
    },
  }
}
