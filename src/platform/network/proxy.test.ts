import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:net'
import { expect, test, vi } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { startPrivateBus } from '#tests/support/desktop/private-bus.ts'
import { freePort } from '#tests/support/free-port.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { startWebServer } from '#tests/support/web-server.ts'
import { type MessageBus, openMessageBus } from '../system/message-bus.ts'
import { createProxyResolver } from './proxy.ts'
import { type ProxySettings, parseDesktopProxies } from './proxy-settings.ts'

const noBus = openMessageBus({ busAddress: 'unix:path=/nowhere' })

const resolveAll = async (settings: ProxySettings, addresses: readonly string[]) => {
  const resolve = createProxyResolver({
    variables: {},
    sessionBus: noBus,
    readSettings: async () => settings,
  })
  return Promise.all(addresses.map(resolve))
}

test('environment variables take precedence over the desktop’s settings, and local addresses need no proxy', async () => {
  const variables = {
    https_proxy: 'http://anna:secret@proxy.example:3128',
    ALL_PROXY: 'socks5://[fd00::1]',
    NO_PROXY: 'internal.example, .local,special.example:8443',
  }
  const readSettings = vi.fn()
  const resolve = createProxyResolver({ variables, sessionBus: noBus, readSettings })
  const answers = {
    'https://viriroro.example/path': 'PROXY proxy.example:3128',
    'http://viriroro.example': 'SOCKS5 [fd00::1]:1080',
    'https://mail.internal.example': 'DIRECT',
    'https://notinternal.example': 'PROXY proxy.example:3128',
    'https://printer.local': 'DIRECT',
    'https://special.example:8443': 'DIRECT',
    'https://special.example': 'PROXY proxy.example:3128',
    'http://127.0.0.1:4870': 'DIRECT',
  }
  for (const [address, answer] of Object.entries(answers))
    expect(await resolve(address), address).toBe(answer)
  expect(readSettings).not.toHaveBeenCalled()
})

test('the desktop is asked only once for many requests to one server', async () => {
  const bus = await startPrivateBus()
  const { port } = await startWebServer(() => undefined)
  const asked: string[] = []
  await bus.offerService('org.freedesktop.portal.Desktop', {
    Lookup: (address: string) => {
      asked.push(address)
      return ['as', address.includes('viriroro') ? [`socks://127.0.0.1:${port}`, 'direct://'] : ['direct://']]
    },
  })
  const sessionBus = openMessageBus({ busAddress: bus.address })
  const resolve = createProxyResolver({ variables: {}, sessionBus })
  const answers = await Promise.all(
    ['/one?code=1', '/two'].map(path => resolve(`https://viriroro.example${path}`)),
  )
  const answer = `SOCKS5 127.0.0.1:${port}; DIRECT`
  expect(answers).toEqual([answer, answer])
  expect(await resolve('https://other.example')).toBe('DIRECT')
  expect(asked).toEqual(['https://viriroro.example', 'https://other.example'])
  sessionBus.close()
})

test('a proxy that cannot be reached, as outside the office, is skipped if there is an alternative', async () => {
  const { port } = await startWebServer(() => undefined)
  const [gone, there] = [`http://127.0.0.1:${await freePort()}`, `http://127.0.0.1:${port}`]
  const resolve = (...proxies: string[]) => {
    const desktop = { call: async () => [proxies] } as unknown as MessageBus
    return createProxyResolver({ variables: {}, sessionBus: desktop })('https://viriroro.example')
  }
  expect(await resolve(gone, 'direct://')).toBe('DIRECT')
  expect(await resolve(gone, there, gone)).toBe(
    [there, gone].map(proxy => `PROXY ${proxy.slice(7)}`).join('; '),
  )
  expect(await resolve(gone)).toBe(`PROXY ${gone.slice(7)}`)
})

test('a proxy that did not answer causes no further waits, and is used again once it answers', async () => {
  const port = await freePort()
  const desktop = { call: async () => [[`http://127.0.0.1:${port}`, 'direct://']] } as unknown as MessageBus
  const resolve = createProxyResolver({ variables: {}, sessionBus: desktop })
  expect(await resolve('https://viriroro.example')).toBe('DIRECT')
  const proxy = createServer().listen(port, '127.0.0.1')
  afterUse(() => void proxy.close())
  await once(proxy, 'listening')
  expect(await resolve('https://other.example')).toBe('DIRECT')
  await expect.poll(() => resolve('https://viriroro.example')).toBe(`PROXY 127.0.0.1:${port}; DIRECT`)
})

test('the lookup fails when the desktop does not answer, and the next one asks again', async () => {
  const answers = [
    Promise.reject(new Error('silent')),
    Promise.resolve({ all: 'proxy.example:80', bypass: [] }),
  ]
  const readSettings = () => answers.shift() as Promise<ProxySettings>
  const silentBus = { call: () => Promise.reject(new Error('silent')) } as unknown as MessageBus
  const resolve = createProxyResolver({ variables: {}, sessionBus: silentBus, readSettings })
  await expect(resolve('https://viriroro.example')).rejects.toThrow('silent')
  expect(await resolve('https://viriroro.example')).toBe('PROXY proxy.example:80')
})

test('reads the settings of a desktop without a portal', async () => {
  const env = { ...process.env, GSETTINGS_BACKEND: 'keyfile', XDG_CONFIG_HOME: temporaryFolder() }
  const set = (schema: string, key: string, value: string) =>
    execFileSync('gsettings', ['set', `org.gnome.system.${schema}`, key, value], { env })
  const read = () => {
    const text = execFileSync('gsettings', ['list-recursively', 'org.gnome.system.proxy'], {
      env,
      encoding: 'utf8',
    })
    return parseDesktopProxies(text, 'linux')
  }
  set('proxy.https', 'host', 'proxy.example')
  set('proxy.https', 'port', '3128')
  set('proxy', 'ignore-hosts', "['10.0.0.0/8', 'fd00::/8', '*.internal']")
  expect(read()).toEqual({ bypass: [] })
  set('proxy', 'mode', 'manual')
  const addresses = [
    'https://a.example',
    'http://a.example',
    'https://10.1.2.3',
    'https://[fd00::5]',
    'https://a.internal',
  ]
  expect(await resolveAll(read(), addresses)).toEqual([
    'PROXY proxy.example:3128',
    ...['DIRECT', 'DIRECT', 'DIRECT', 'DIRECT'],
  ])
})

test('reads the settings of macOS and Windows', async () => {
  const mac = `<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
    1 : 169.254/16
  }
  ExcludeSimpleHostnames : 1
  HTTPEnable : 0
  HTTPPort : 1
  HTTPProxy : off.example
  HTTPSEnable : 1
  HTTPSPort : 8443
  HTTPSProxy : proxy.example
}`
  const windows = (server: string) => `
HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings
    ProxyEnable    REG_DWORD    0x1\r
    ProxyServer    REG_SZ    ${server}\r
    ProxyOverride    REG_SZ    *.internal;10.*;<local>\r
`
  const addresses = ['https://a.example', 'http://a.example', 'https://a.local', 'https://intranet']
  const network = ['https://10.1.2.3', 'https://1.10.2.3', 'https://a.internal']
  const proxied = 'PROXY proxy.example:8443'
  expect(await resolveAll(parseDesktopProxies(mac, 'darwin'), [...addresses, 'https://169.254.1.2'])).toEqual(
    [proxied, ...['DIRECT', 'DIRECT', 'DIRECT', 'DIRECT']],
  )
  const one = parseDesktopProxies(windows('proxy.example:8443'), 'win32')
  expect(await resolveAll(one, addresses)).toEqual([proxied, proxied, proxied, 'DIRECT'])
  expect(await resolveAll(one, network)).toEqual(['DIRECT', proxied, 'DIRECT'])
  const several = parseDesktopProxies(windows('https=proxy.example:8443;socks=other.example:9'), 'win32')
  expect(await resolveAll(several, addresses)).toEqual([proxied, 'SOCKS5 other.example:9', proxied, 'DIRECT'])
})
