// Reads the system's answer on how to reach an address, which has the form of a proxy auto-config script: "PROXY
// host:port; SOCKS5 host:port; DIRECT".

export type ProxyEntry = Readonly<{
  kind: 'http' | 'https' | 'socks5' | 'socks4'
  /** An IPv6 address is stored without brackets. */
  host: string
  port: number
}>

const KINDS: ReadonlyMap<string, ProxyEntry['kind']> = new Map([
  ['PROXY', 'http'],
  ['HTTPS', 'https'],
  ['SOCKS', 'socks5'],
  ['SOCKS5', 'socks5'],
  ['SOCKS4', 'socks4'],
])

/** Lists the usable proxies in their order. Entries after "DIRECT" are never tried. */
export const listProxies = (answer: string): readonly ProxyEntry[] => {
  const entries = answer.split(';').map(entry => entry.trim())
  const direct = entries.findIndex(entry => entry.toUpperCase() === 'DIRECT')
  return entries.slice(0, direct === -1 ? undefined : direct).flatMap(entry => {
    const [, keyword = '', address = ''] = /^(\S+)\s+(.+)$/.exec(entry) ?? []
    const kind = KINDS.get(keyword.toUpperCase())
    const place = parseHostPort(address)
    return kind && place ? [{ kind, ...place }] : []
  })
}

/** Returns the first proxy. Undefined means a direct connection. */
export const parsePacResult = (answer: string): ProxyEntry | undefined => listProxies(answer)[0]

export const parseHostPort = (text: string): Pick<ProxyEntry, 'host' | 'port'> | undefined => {
  const [, bracketed, plain, digits = ''] = /^(?:\[([^\]]+)\]|([^[\]]+)):(\d+)$/.exec(text) ?? []
  const host = bracketed ?? plain
  const port = Number(digits)
  return host && port >= 1 && port <= 65_535 ? { host, port } : undefined
}

/** The host and port as they are written in an address. */
export const authorityOf = ({ host, port }: ProxyEntry): string =>
  `${host.includes(':') ? `[${host}]` : host}:${port}`
