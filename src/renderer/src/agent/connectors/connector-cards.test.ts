/*
 * Checks how the server's answers become the cards of the connectors panel, how those cards are
 * counted and searched, and which addresses also end access to mail. Small builders supply a state
 * with defaults, and a test overrides just the parts that matter to it. Cards are mostly compared
 * as short strings of kind, key and installed mark, in a list, so their order is checked as well.
 */
import { expect, test } from 'vitest'
import type { ConnectorAllowlist, ConnectorCatalogEntry } from '#shared/types/agent-connectors.ts'
import {
  type ConnectorCard,
  type ConnectorState,
  connectorCards,
  countCards,
  filterCards,
} from './connector-cards.ts'
import { LIGHT_CONNECTORS } from './connector-tables.ts'
import { isMailSuiteRevokeUrl } from './known-connectors.ts'

const ORIGIN = 'https://www.viriroro.example'

/**
 * With these defaults an entry passes the catalogue filter of connectorCards. A test drops one by
 * giving another authType or a null oauthUrl.
 */
const entry = (name: string, given: Partial<ConnectorCatalogEntry> = {}): ConnectorCatalogEntry => ({
  name,
  title: name,
  icon: null,
  description: null,
  oauthUrl: `/api/oauth/${name}/authorize`,
  revokeUrl: null,
  tools: null,
  authType: 'oauth',
  ...given,
})
const tool = (key: string, name = key, isMcp = false) => ({ key, name, icon: null, isMcp })
const allowing = (toolIds: readonly string[], isExplicit = false): ConnectorAllowlist => ({
  toolIds,
  isAdmin: false,
  isExplicit,
})
/**
 * Without overrides nothing is installed and everything is allowed, which gives one light card for
 * each entry of LIGHT_CONNECTORS.
 */
const stateOf = (given: Partial<ConnectorState>): ConnectorState => ({
  installed: { customTools: [], mcpTools: [] },
  catalog: [],
  allowlist: allowing(['all']),
  ...given,
})
const shortOf = ({ kind, key, installed }: ConnectorCard): string =>
  `${kind} ${key}${installed ? ' installed' : ''}`
const cardsOf = (given: Partial<ConnectorState>): readonly string[] =>
  connectorCards(stateOf(given), ORIGIN).map(shortOf)

test('connectors that the organisation does not allow are not offered, but connected ones stay', () => {
  // SLACK has to match the catalogue's slack despite its letter case. Stripe has no catalogue
  // entry here, so its card comes from the light table.
  const state = {
    installed: { customTools: [tool('SLACK'), tool('stripe')], mcpTools: [] },
    catalog: [entry('slack'), entry('notion')],
  }
  const connected = ['catalog slack installed', 'light stripe installed']
  const offered = cardsOf(state)
  expect(offered).toHaveLength(2 + LIGHT_CONNECTORS.length)
  // The cases are, in order: unknown rules, deny_all winning over all, an explicit empty list, an
  // ordinary empty list, a name in another letter case, and hubspot as the alias of hubspot_token.
  const cases: readonly [allowlist: ConnectorAllowlist | null, expected: readonly string[]][] = [
    [null, connected],
    [allowing(['deny_all', 'all', 'notion']), connected],
    [allowing([], true), connected],
    [allowing([]), offered],
    [allowing(['Notion']), ['catalog slack installed', 'catalog notion', 'light stripe installed']],
    [allowing(['hubspot']), ['catalog slack installed', 'light hubspot_token', 'light stripe installed']],
  ]
  for (const [allowlist, expected] of cases) expect(cardsOf({ ...state, allowlist })).toEqual(expected)
})

test('each connector has one card, even if several lists contain it', () => {
  // The first MCP tool is in both lists and must end up as one mcp card. The second is only a
  // custom tool, so it becomes an orphan, and unheard_of gets no card.
  const installed = {
    customTools: [
      tool('Gmail'),
      tool('mcp_00000001', 'Tides', true),
      tool('mcp_00000002', 'Moons', true),
      tool('unheard_of'),
    ],
    mcpTools: [tool('mcp_00000001', 'Tides', true)],
  }
  // Only Airtable passes the catalogue filter, and it replaces the light card of the same name.
  // Stripe falls back to its light card, while zoom has none and disappears.
  const catalog = [
    entry('Airtable'),
    entry('stripe', { authType: 'api_key' }),
    entry('zoom', { oauthUrl: null }),
  ]
  const cards = connectorCards(
    stateOf({ installed, catalog, allowlist: allowing(['airtable', 'stripe', 'zoom']) }),
    null,
  )
  expect(cards.map(shortOf)).toEqual([
    'catalog Airtable',
    'light stripe',
    'orphan Gmail installed',
    'orphan mcp_00000002 installed',
    'mcp mcp_00000001 installed',
  ])
  // The icons of Stripe and Gmail are paths, which cannot be resolved because the web origin is
  // null here.
  expect(cards.map(({ title, category, icon }) => [title, category, icon])).toEqual([
    ['Airtable', 'data', null],
    ['Stripe', 'ops', null],
    ['Gmail', 'communication', null],
    ['Moons', 'mcp', null],
    ['Tides', 'mcp', null],
  ])
})

test('cards are counted by category, and found by title, description and key', () => {
  const catalog = [
    entry('hubspot', { title: 'Customers', description: 'Deals and cafés' }),
    entry('new', { title: 'Neu' }),
  ]
  const installed = { customTools: [], mcpTools: [tool('mcp_00000001', 'Tides', true)] }
  const cards = connectorCards(
    stateOf({ catalog, installed, allowlist: allowing(['hubspot', 'new']) }),
    ORIGIN,
  )
  const views = ['all', 'connected', 'crm', 'other', 'data'] as const
  // The four cards are hubspot, new, hubspot_token and the MCP tool. Only the last is connected,
  // only hubspot is in crm, and new and hubspot_token count as other.
  expect(views.map(view => countCards(cards, view))).toEqual([4, 1, 1, 2, 0])
  const find = (search: string) => filterCards(cards, 'all', search).map(({ key }) => key)
  expect(find(' HUBSPOT ')).toEqual(['hubspot', 'hubspot_token'])
  expect(find('deals and cafe')).toEqual(['hubspot'])
  // An MCP card has the category mcp, which is not a view, so it must not turn up under other.
  expect(filterCards(cards, 'other', 'tides')).toEqual([])
  expect(cards[2]?.icon).toBe(`${ORIGIN}/user-upload-image/manual/icons/custom_tools/hubspot_icon.svg`)
})

test("recognises every form of an address that would revoke access to the user's mail", () => {
  const ends = ['/api/oauth/google/revoke', `${ORIGIN}/api/oauth/microsoft/revoke?all=1`]
  const ownAccess = ['/api/oauth/google_drive/revoke', '/api/oauth/notion/revoke', 'http://[']
  expect([...ends, ...ownAccess].filter(isMailSuiteRevokeUrl)).toEqual(ends)
})
