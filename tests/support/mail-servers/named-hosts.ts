// A mail that names hosts in all known ways, and these hosts.

import { startWebServer } from '../web-server.ts'
import { buildHostileMail, FORBIDDEN_WAYS, PICTURE_WAYS } from './hostile-mail.ts'

/** Starts a server for each way to name a host. They record connections, because a preconnect sends no request. */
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
