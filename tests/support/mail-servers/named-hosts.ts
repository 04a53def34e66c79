// A mail that names hosts in every way that we know, and the hosts.

import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterUse } from '../after-use.ts'
import { buildHostileMail, FORBIDDEN_WAYS, PICTURE_WAYS } from './hostile-mail.ts'

/** A server for each way to name a host. It notes connections, because a preconnect sends no request. */
export const startNamedHosts = async () => {
  const reached = new Set<string>()
  const addresses = new Map<string, string>()
  for (const way of Object.keys({ ...PICTURE_WAYS, ...FORBIDDEN_WAYS, page: 0 })) {
    const server = createServer((_, response) => response.writeHead(404).end()).listen(0, '127.0.0.1')
    server.on('connection', () => reached.add(way))
    afterUse(() => server.close().closeAllConnections())
    await once(server, 'listening')
    addresses.set(way, `http://127.0.0.1:${(server.address() as AddressInfo).port}/x`)
  }
  return { reached, addresses, mail: buildHostileMail(way => addresses.get(way) ?? '') }
}
