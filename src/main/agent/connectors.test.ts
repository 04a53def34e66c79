/*
 * Runs the connectors service against a local backend and checks what it reads, how it words
 * refusals and which requests it sends. Planned faults replace single answers where a test needs a
 * certain form, a refusal or a lost connection. The table of addresses needs no backend, because
 * `absoluteUrl` sends nothing. The test that connects and disconnects services is one sequence:
 * each step relies on what the backend has kept from the steps before.
 */
import { expect, test } from 'vitest'
import { type Answer, json } from '#local-backend/answers.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { createNativeAgentConnectorsService } from './connectors.ts'

const INSTALLED = 'GET /api/personalization/get_installed_custom_tools'
const CATALOGUE = 'GET /api/custom_tools_config'
const ALLOWLIST = 'GET /api/payment/connectors_allowlist'
const WWW = 'https://www.viriroro.example'

const openConnectors = async () => {
  const world = await openMailApi({ messagesPerMailbox: 0 })
  // The world already contains the session and the environment that the service needs. It is
  // returned too, so that tests can plan faults and read requests.
  return { ...world, connectors: createNativeAgentConnectorsService(world) }
}

test('the catalogue and the connected tools are read correctly in every form that the server uses', async () => {
  const { backend, connectors, environment } = await openConnectors()
  const plain = { icon: null, description: null, oauthUrl: null, revokeUrl: null, tools: null }
  // Five of the eight rows are connectors. `/new` wins over `/old`, and 7 is no tool name. A
  // connect address makes "shop" take a key although it is an MCP server. "MCP_00ffA1b2" has
  // exactly eight hex digits and counts as MCP; the next name has nine, and its 'true' is a text,
  // so it uses OAuth. The last three rows need another browser or have no name.
  const rows = [
    { name: 'notes', title: '', oauthUrl: '/new', oauth_url: '/old', tools: ['read', 7], icon: '/notes.svg' },
    { name: 'shop', connect_url: '/connect', is_mcp: true, icon: 'HTTPS://icons.example/shop.svg' },
    { name: 'MCP_00ffA1b2' },
    { name: 'mcp_00ffa1b2c', isMcp: 'true' },
    { name: 'wiki', isMcp: true },
    { name: 'browser', viriroro_browser_required: true },
    { name: '' },
    'notes',
  ]
  const expected = [
    {
      ...plain,
      name: 'notes',
      title: 'notes',
      oauthUrl: '/new',
      tools: ['read'],
      icon: environment.getURL('/notes.svg'),
      authType: 'oauth',
    },
    { ...plain, name: 'shop', title: 'shop', icon: 'HTTPS://icons.example/shop.svg', authType: 'api_key' },
    { ...plain, name: 'MCP_00ffA1b2', title: 'MCP_00ffA1b2', authType: 'mcp' },
    { ...plain, name: 'mcp_00ffa1b2c', title: 'mcp_00ffa1b2c', authType: 'oauth' },
    { ...plain, name: 'wiki', title: 'wiki', authType: 'mcp' },
  ]
  // The list can be the answer itself or stand in `tools` or `data`. The first array wins, so the
  // empty `data` in the second form does not hide the rows, and the text 'none' in the third is
  // passed over.
  for (const answer of [rows, { tools: rows, data: [] }, { tools: 'none', data: rows }]) {
    backend.faults.plan(CATALOGUE, { answer: json(answer) })
    expect(await connectors.getCatalog()).toEqual(expected)
  }

  // A value can be a flag, a name or a record. Without a usable name, the key serves as the name.
  // The answer has no `installed_mcp_tools`, which gives an empty list.
  const tools = {
    notes: true,
    shop: ' Shop ',
    drive: { name: '', icon: '/d.svg' },
    mcp_00000001: { name: 'Tides' },
  }
  backend.faults.plan(INSTALLED, { answer: json({ installed_custom_tools: tools }) })
  const none = { icon: null, isMcp: false }
  expect(await connectors.listInstalled()).toEqual({
    customTools: [
      { ...none, key: 'notes', name: 'notes' },
      { ...none, key: 'shop', name: 'Shop' },
      { ...none, key: 'drive', name: 'drive', icon: environment.getURL('/d.svg') },
      { ...none, key: 'mcp_00000001', name: 'Tides', isMcp: true },
    ],
    mcpTools: [],
  })
  backend.faults.plan(ALLOWLIST, {
    answer: json({ tool_ids: ['a', 1], is_admin: 'true', is_explicit_allowlist: true }),
  })
  // The text 'true' does not make anybody an admin; only the boolean does.
  expect(await connectors.getAllowlist()).toEqual({ toolIds: ['a'], isAdmin: false, isExplicit: true })

  // A gateway answers instead of the server.
  backend.faults.plan(INSTALLED, { answer: { status: 200, body: '<html>' } })
  // A success status is not enough. If the page were accepted, the user would seem to have no
  // connected tools.
  await expect(connectors.listInstalled()).rejects.toMatchObject({ code: 'ENETWORK' })
})

test.for<[what: string, answer: Answer, message: string]>([
  ['the wrong fields', json({ detail: [{ msg: 'No key' }, {}, { msg: 'No id' }] }, 422), 'No key; No id'],
  ['its reason', json({ detail: '', message: 'Ask your admin' }, 403), 'Ask your admin'],
  ['nothing', { status: 502, body: '<html>' }, 'uninstall failed (http 502)'],
  ['a refusal within a success', json({ status: 1, message: 'not yours' }), 'not yours'],
])("a refusal contains the server's reason: %s", async ([, answer, message]) => {
  const { backend, connectors } = await openConnectors()
  backend.faults.plan('DELETE /api/mcp/{id}', { answer })
  // Given an Error, `toThrow` compares the whole message. A plain string would also match a part
  // of it.
  await expect(connectors.uninstallMcp('mcp_4b1d09ce')).rejects.toThrow(new Error(message))
})

test('a service is connected with a key and disconnected, and a refused key appears only in the request', async () => {
  const readLog = captureLog()
  const { asOwnUser, backend, connectors } = await openConnectors()
  const keysOf = async () => (await connectors.listInstalled()).customTools.map(({ key }) => key)
  const keysBefore = await keysOf()
  // With 19 characters, it is longer than the shortest text that is removed from messages, so the
  // refusal shows "…" in its place.
  const secret = 'wrong horse battery'
  const login = { connector: 'stripe', credentials: { api_key: secret } }
  await expect(connectors.connectLight(login)).rejects.toThrow(new Error('Stripe does not accept "…"'))
  expect(backend.requests.to('POST /api/oauth/{connector}/connect')[0]?.json()).toEqual({
    credentials: login.credentials,
  })
  // Looks for single words, so that a remaining part of the key is found as well.
  expect(await readLog()).not.toMatch(/horse|battery/)

  await connectors.connectLight({ ...login, credentials: { api_key: 'right' } })
  // Without this path, the request would go to an address made from the name "hubspot_token".
  const connectPath = '/api/oauth/hubspot/connect_token'
  await connectors.connectLight({
    connector: 'hubspot_token',
    credentials: { access_token: 'right' },
    connectPath,
  })
  expect(await keysOf()).toEqual([...keysBefore, 'stripe', 'hubspot_token'])
  await connectors.revokeOAuth('/api/oauth/hubspot/revoke_token')
  // The answers are lost, and the requests are sent again.
  backend.faults.plan('GET /api/oauth/{connector}/revoke', { drop: 'after-effect' })
  // The first request has removed the server, so the repeated one finds nothing. That must count
  // as done, or the user would see an error for a removal that has worked.
  backend.faults.plan('DELETE /api/mcp/{id}', { drop: 'after-effect' })
  await connectors.revokeOAuth(`${connectors.webOrigin()}/api/oauth/stripe/revoke`)
  await connectors.uninstallMcp('mcp_4b1d09ce')
  expect(await keysOf()).toEqual(keysBefore)
  expect((await connectors.listInstalled()).mcpTools).toEqual([])

  // With the user's own mail, reading gives empty results, so that a page can still be shown.
  // Connecting has no such neutral result and is rejected with the reason.
  const own = createNativeAgentConnectorsService(asOwnUser())
  expect(await own.listInstalled()).toEqual({ customTools: [], mcpTools: [] })
  expect(await own.getCatalog()).toEqual([])
  expect(await own.getAllowlist()).toEqual({ toolIds: [], isAdmin: false, isExplicit: true })
  await expect(own.connectLight(login)).rejects.toThrow('connects no services to your own mail')
})

test('nothing is connected or removed when a gateway answers instead of the server', async () => {
  const { backend, connectors } = await openConnectors()
  const page = { answer: { status: 200, body: '<html>' } }
  backend.faults.plan('POST /api/oauth/{connector}/connect', page)
  backend.faults.plan('DELETE /api/mcp/{id}', page)
  // The backend would accept this key, so the failure can come only from the gateway's page.
  const login = { connector: 'stripe', credentials: { api_key: 'right' } }
  await expect(connectors.connectLight(login)).rejects.toMatchObject({ code: 'ENETWORK' })
  await expect(connectors.uninstallMcp('mcp_4b1d09ce')).rejects.toMatchObject({ code: 'ENETWORK' })
})

// The first three rows are accepted: a path, and the backend's name with and without "www" in both
// directions. Another scheme, port or host and a user name are refused. The texts starting with
// "@" and "." are simply appended to the origin: the first turns the backend's host into a user
// name, the second makes it the beginning of a longer host name.
test.for([
  [WWW, '/api/oauth/notes/revoke', `${WWW}/api/oauth/notes/revoke`],
  [WWW, 'https://viriroro.example/revoke', 'https://viriroro.example/revoke'],
  ['https://viriroro.example', `${WWW}/revoke`, `${WWW}/revoke`],
  [WWW, 'https://elsewhere.example/revoke', undefined],
  [WWW, 'http://www.viriroro.example/revoke', undefined],
  [WWW, 'https://www.viriroro.example:8443/revoke', undefined],
  [WWW, 'https://somebody@www.viriroro.example/revoke', undefined],
  [WWW, '@elsewhere.example/revoke', undefined],
  [WWW, '.elsewhere.example/revoke', undefined],
  [WWW, 'https://[', undefined],
] as const)('a request to %s for %s goes to %s', ([origin, address, expected]) => {
  // Joins the texts without adding a slash, which is what lets an address without one change the
  // host.
  const environment = { getURL: (path: string) => origin + path }
  const connectors = createNativeAgentConnectorsService({ auth: { getSessionId: () => 's' }, environment })
  if (expected) expect(connectors.absoluteUrl(address)).toBe(expected)
  else expect(() => connectors.absoluteUrl(address)).toThrow(/untrusted origin|invalid connector url/)
})

test('no request is sent to another server than the backend, or to another path there', async () => {
  const { backend, connectors } = await openConnectors()
  const { host } = new URL(connectors.webOrigin())
  const credentials = { api_key: 'right' }
  // The addresses with "@" keep the backend's origin, so only the check for a user name and
  // password stops them. The leading 0 is appended to the origin and lengthens its port. The id
  // ".." would survive encoding and then remove a part of the path.
  const refused = [
    connectors.revokeOAuth(`http://user:word@${host}/api/oauth/google_drive/revoke`),
    connectors.revokeOAuth(`0/api/oauth/google_drive/revoke`),
    connectors.revokeOAuth(''),
    connectors.connectLight({
      connector: 'stripe',
      credentials,
      connectPath: `@${host}/api/oauth/stripe/connect`,
    }),
    connectors.connectLight({ connector: '..', credentials }),
    connectors.connectLight({ connector: '', credentials }),
    connectors.uninstallMcp('..'),
    connectors.uninstallMcp(''),
  ]
  for (const { status } of await Promise.allSettled(refused)) expect(status).toBe('rejected')
  // The rejections alone could also be the backend's own refusals. The empty list shows that
  // nothing was sent.
  expect(backend.requests.all).toEqual([])
})
