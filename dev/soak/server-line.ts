// A proxy between the application and a mail server, with which a scenario can break connections.

import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { afterUse } from '#tests/support/after-use.ts'

export type ServerLine = Awaited<ReturnType<typeof openServerLine>>

export const openServerLine = async (serverPort: number) => {
  const sockets = new Set<Socket>()
  let bytesPerConnection = Infinity
  const dropAll = () => {
    for (const socket of sockets) socket.destroy()
  }

  const line = createServer(client => {
    const server = connect(serverPort, '127.0.0.1')
    for (const socket of [client, server]) {
      sockets.add(socket)
      socket.on('error', () => socket.destroy())
      socket.on('close', () => {
        sockets.delete(socket)
        client.end()
        server.destroy()
      })
    }
    client.pipe(server)
    server.on('data', (bytes: Buffer) => {
      if (server.bytesRead > bytesPerConnection) server.destroy()
      else client.write(bytes)
    })
  })
  await once(line.listen(0, '127.0.0.1'), 'listening')
  afterUse(() => {
    line.close()
    dropAll()
  })

  return {
    port: (line.address() as AddressInfo).port,
    /**
     * Ends all open connections, and each new one after the server has sent this many bytes. `Infinity`
     * repairs the line.
     */
    cutAfter(bytes: number): void {
      bytesPerConnection = bytes
      dropAll()
    },
  }
}
