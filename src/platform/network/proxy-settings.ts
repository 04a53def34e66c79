// Reads the proxies that the user has set for the whole desktop, in the form of each system.

import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

export type ProxySettings = Readonly<{
  /** The proxies for `http` and `https` addresses, such as `http://proxy.example:3128`; `all` is for the rest. */
  http?: string | undefined
  https?: string | undefined
  all?: string | undefined
  /** Hosts that are reached without a proxy: names, `*.endings`, address ranges, `<local>` for names without a dot. */
  bypass: readonly string[]
}>

const TIMEOUT_MS = 2000
const NONE: ProxySettings = { bypass: [] }

export const readProxyVariables = (
  variables: Readonly<Record<string, string | undefined>>,
): ProxySettings | undefined => {
  const read = (name: string) => variables[name] || variables[name.toUpperCase()] || undefined
  const [http, https, all] = [read('http_proxy'), read('https_proxy'), read('all_proxy')]
  return http || https || all ? { http, https, all, bypass: listOf(read('no_proxy')) } : undefined
}

/** Reads the settings of the desktop, which may have none. Rejects when it does not answer. */
export const readDesktopProxies = async (): Promise<ProxySettings> => {
  const { platform } = process
  const [program, ...words] = commandOf[platform] ?? [
    'gsettings',
    'list-recursively',
    'org.gnome.system.proxy',
  ]
  try {
    const { stdout } = await promisify(execFile)(program, words, { timeout: TIMEOUT_MS })
    return parseDesktopProxies(stdout, platform)
  } catch (error) {
    if (error instanceof Error && 'killed' in error && error.killed)
      throw new Error(`${program} gave no answer in ${TIMEOUT_MS} ms`, { cause: error })
    return NONE
  }
}

const commandOf: Partial<Record<NodeJS.Platform, readonly [string, ...string[]]>> = {
  darwin: ['scutil', '--proxy'],
  win32: ['reg', 'query', 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings'],
}

export const parseDesktopProxies = (text: string, platform: NodeJS.Platform): ProxySettings =>
  (parsers[platform] ?? parseGnome)(text)

const parseGnome = (text: string): ProxySettings => {
  const read = (schema: string, key: string) =>
    text.match(new RegExp(`^org\\.gnome\\.system\\.${schema} ${key} (.*)$`, 'm'))?.[1] ?? ''
  const proxy = (kind: string, scheme = 'http') =>
    addressOf(scheme, read(`proxy.${kind}`, 'host').slice(1, -1), read(`proxy.${kind}`, 'port'))
  if (read('proxy', 'mode') !== "'manual'") return NONE
  const bypass = [...read('proxy', 'ignore-hosts').matchAll(/'([^']+)'/g)].map(([, host = '']) => host)
  return { http: proxy('http'), https: proxy('https'), all: proxy('socks', 'socks'), bypass }
}

const parseMac = (text: string): ProxySettings => {
  const read = (key: string) => text.match(new RegExp(`^\\s*${key} : (\\S+)$`, 'm'))?.[1] ?? ''
  const proxy = (kind: string, scheme = 'http') =>
    read(`${kind}Enable`) === '1' ? addressOf(scheme, read(`${kind}Proxy`), read(`${kind}Port`)) : undefined
  const hosts = [...text.matchAll(/^\s*\d+ : (\S+)$/gm)].map(([, host = '']) => completeRange(host))
  const bypass = read('ExcludeSimpleHostnames') === '1' ? [...hosts, '<local>'] : hosts
  return { http: proxy('HTTP'), https: proxy('HTTPS'), all: proxy('SOCKS', 'socks'), bypass }
}

/** Completes an address range: "169.254/16", which every Mac has in its list, is short for "169.254.0.0/16". */
const completeRange = (host: string): string => {
  const [, start = '', bits] = /^([\d.]+)(\/\d+)$/.exec(host) ?? []
  return bits ? `${[...start.split('.'), 0, 0, 0].slice(0, 4).join('.')}${bits}` : host
}

/** Reads one server for everything, or "http=host:port;https=host:port;socks=host:port". */
const parseWindows = (text: string): ProxySettings => {
  const read = (key: string) =>
    text.match(new RegExp(`^\\s*${key}\\s+REG_\\w+\\s+(.+?)\\s*$`, 'm'))?.[1] ?? ''
  if (Number(read('ProxyEnable')) !== 1) return NONE
  const servers = new Map(listOf(read('ProxyServer')).map(server => splitAt(server, '=')))
  const bypass = listOf(read('ProxyOverride'))
  const everything = servers.get('')
  if (everything) return { all: everything, bypass }
  const socks = servers.get('socks')
  return { http: servers.get('http'), https: servers.get('https'), all: socks && `socks://${socks}`, bypass }
}

const parsers: Partial<Record<NodeJS.Platform, (text: string) => ProxySettings>> = {
  darwin: parseMac,
  win32: parseWindows,
}

const addressOf = (scheme: string, host: string, port: string): string | undefined =>
  host && Number(port) > 0 ? `${scheme}://${host}:${port}` : undefined

const listOf = (text = ''): readonly string[] => text.split(/[,;\s]+/).filter(Boolean)

const splitAt = (text: string, mark: string): [string, string] => {
  const place = text.indexOf(mark)
  return place < 0 ? ['', text] : [text.slice(0, place), text.slice(place + 1)]
}
