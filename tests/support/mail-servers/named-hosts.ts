// A mail that names hosts in every way that we know, and the hosts.

import { startWebServer } from '../web-server.ts'
import { buildHostileMail, FORBIDDEN_WAYS, PICTURE_WAYS } from './hostile-mail.ts'

/** A server for each way to name a host. It notes connections, because a preconnect sends no request. */
export const startNamedHosts = async () => {
  const reached = new Set<string>()
  const addresses = new Map<string, string>()
  for (const way of Object.keys({ ...PICTURE_WAYS, ...FORBIDDEN_WAYS, page: 0 })) {
    const { server, origin } = await startWebServer((_, response) => response.writeHead(404).end())
    server.on('connection', () => reached.add(way))
    addresses.set(way, `${origin}/x`)
  }
  return { reached, addresses, mail: buildHostileMail(way => addresses.get(way) ?? '') }
}
