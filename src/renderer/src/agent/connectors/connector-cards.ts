// Builds the cards of the connectors panel from the server's answers and our own tables.

import { containsTyped } from '#shared/text/plain-letters.ts'
import type {
  ConnectorAllowlist,
  ConnectorCatalogEntry,
  InstalledConnectors,
  InstalledConnectorTool,
} from '#shared/types/agent-connectors.ts'
import {
  CATEGORY_ORDER,
  type ConnectorCategory,
  categoryOf,
  LIGHT_CONNECTORS,
  type LightConnectorDef,
} from './connector-tables.ts'
import { isKnownConnectorName, KNOWN_CONNECTOR_META } from './known-connectors.ts'

/** A field is null if it could not be read. */
export type ConnectorState = Readonly<{
  installed: InstalledConnectors
  catalog: readonly ConnectorCatalogEntry[] | null
  /**
   * While this is null, isAllowed refuses every name, so only connected services and MCP tools get
   * cards.
   */
  allowlist: ConnectorAllowlist | null
}>

type CardBase = Readonly<{
  /**
   * Keeps the letter case of its source, so comparisons have to lower it first.
   */
  key: string
  title: string
  icon: string | null
  description: string | null
  installed: boolean
  /**
   * The value mcp is added here only, because CONNECTOR_CATEGORY has no such group.
   */
  category: ConnectorCategory | 'mcp'
  /** What the agent can do with the service. */
  actions: readonly string[]
}>
/**
 * Checking kind narrows the type of source, so code that needs the entry, the definition or the
 * tool must look at kind first.
 */
export type ConnectorCard = CardBase &
  (
    | Readonly<{ kind: 'catalog'; source: ConnectorCatalogEntry }>
    /** Connected with a key that the user enters. */
    | Readonly<{ kind: 'light'; source: LightConnectorDef }>
    /** Still connected, but no longer offered. */
    | Readonly<{ kind: 'orphan'; source: InstalledConnectorTool }>
    | Readonly<{ kind: 'mcp'; source: InstalledConnectorTool }>
  )

/**
 * There is no view for mcp. Cards of that category are found under all and, being installed, under
 * connected.
 */
export const CARD_VIEWS = ['all', 'connected', ...CATEGORY_ORDER] as const
export type CardView = (typeof CARD_VIEWS)[number]

const DENY_ALL = 'deny_all'
const ALL = 'all'

/** All names are in lower case. */
export const installedIdentities = ({ customTools }: InstalledConnectors): ReadonlySet<string> =>
  new Set(customTools.flatMap(({ key, name }) => [key.toLowerCase(), name.toLowerCase()]))

/** Offers nothing new while the organisation's rules are unknown. */
const isAllowed = (allowlist: ConnectorAllowlist | null, name: string): boolean => {
  if (!allowlist) return false
  const { toolIds, isExplicit } = allowlist
  // This check must come before the one for all: a list with both deny_all and all allows nothing.
  if (toolIds.includes(DENY_ALL)) return false
  if (toolIds.includes(ALL)) return true
  // An empty list allows everything, unless the organisation set it explicitly, in which case it
  // allows nothing.
  if (toolIds.length === 0) return !isExplicit
  return toolIds.some(id => id.toLowerCase() === name.toLowerCase())
}

/** Whether the organisation hides some connectors from the user. */
export const isLimited = ({ allowlist, catalog }: ConnectorState): boolean =>
  allowlist !== null &&
  catalog?.length !== 0 &&
  (allowlist.toolIds.includes(DENY_ALL) ||
    (allowlist.toolIds.length > 0 ? !allowlist.toolIds.includes(ALL) : allowlist.isExplicit))

/** Keeps the order of the sources, so that no card moves when it is connected. */
export const connectorCards = (
  { installed, catalog, allowlist }: ConnectorState,
  webOrigin: string | null,
): readonly ConnectorCard[] => {
  // Holds both the key and the name of each custom tool, so a service counts as connected if
  // either matches. MCP tools from the other list are not part of it.
  const identities = installedIdentities(installed)
  const isInstalled = (name: string): boolean => identities.has(name.toLowerCase())
  // A connected service stays visible whatever the allowlist says, so that the user can still see
  // and disconnect it.
  const isOffered = (name: string): boolean => isInstalled(name) || isAllowed(allowlist, name)
  // Leaves a full web address as it is and joins a path to the web origin. The result is null if
  // the origin is unknown or the two do not form a valid address.
  const resolveIcon = (icon: string): string | null => {
    if (/^https?:\/\//i.test(icon)) return icon
    return webOrigin && (URL.parse(icon, webOrigin)?.href ?? null)
  }

  // A catalogue that could not be read counts as empty, and the light, orphan and MCP cards are
  // still built. Entries without an OAuth address are dropped, as they could not be opened.
  const catalogCards = (catalog ?? [])
    .filter(({ authType, oauthUrl, name }) => authType === 'oauth' && oauthUrl && isOffered(name))
    .map(
      (source): ConnectorCard => ({
        kind: 'catalog',
        source,
        key: source.name,
        title: source.title,
        icon: source.icon,
        description: source.description,
        installed: isInstalled(source.name),
        category: categoryOf(source.name),
        actions: (source.tools ?? []).map(tool => tool.replaceAll('_', ' ')),
      }),
    )
  // Taken from the finished cards, not from the whole catalogue. An entry that was filtered out
  // therefore does not suppress the light card of the same name.
  const catalogNames = new Set(catalogCards.map(({ key }) => key.toLowerCase()))

  // The names in the table are in lower case and can be looked up directly. The alias only helps
  // to offer a card: with hubspot allowed, hubspot_token is offered, but a connected hubspot does
  // not mark it as installed.
  const lightCards = LIGHT_CONNECTORS.filter(
    ({ name, allowlistAlias }) =>
      !catalogNames.has(name) &&
      (isOffered(name) || (allowlistAlias && isAllowed(allowlist, allowlistAlias))),
  ).map(
    (source): ConnectorCard => ({
      kind: 'light',
      source,
      key: source.name,
      title: source.title,
      icon: resolveIcon(source.icon),
      description: source.description,
      installed: isInstalled(source.name),
      category: categoryOf(source.name),
      actions: [],
    }),
  )

  // MCP keys are included although their cards are built later. Otherwise a tool in both lists
  // would get an orphan card and an mcp card.
  const shownKeys = new Set([
    ...catalogNames,
    ...lightCards.map(({ key }) => key),
    ...installed.mcpTools.map(({ key }) => key.toLowerCase()),
  ])
  const orphanCards = installed.customTools
    .filter(({ key, isMcp }) => (isMcp || isKnownConnectorName(key)) && !shownKeys.has(key.toLowerCase()))
    .map((source): ConnectorCard => {
      // The tool's own icon wins over the known one, but the known title wins over the tool's
      // name. An MCP tool without a known entry keeps its own name.
      const known = KNOWN_CONNECTOR_META.get(source.key.toLowerCase())
      return {
        kind: 'orphan',
        source,
        key: source.key,
        title: known?.title ?? source.name,
        icon: source.icon ?? (known ? resolveIcon(known.icon) : null),
        description: known?.description ?? null,
        installed: true,
        category: source.isMcp ? 'mcp' : categoryOf(source.key),
        actions: [],
      }
    })

  const mcpCards = installed.mcpTools.map(
    (source): ConnectorCard => ({
      kind: 'mcp',
      source,
      key: source.key,
      title: source.name,
      icon: null,
      description: null,
      installed: true,
      category: 'mcp',
      actions: [],
    }),
  )
  return [...catalogCards, ...lightCards, ...orphanCards, ...mcpCards]
}

/**
 * A view other than all and connected is the name of a category, so it can be compared with the
 * category directly.
 */
const isInView = (card: ConnectorCard, view: CardView): boolean =>
  view === 'all' || (view === 'connected' ? card.installed : card.category === view)

export const countCards = (cards: readonly ConnectorCard[], view: CardView): number =>
  cards.filter(card => isInView(card, view)).length

export const filterCards = (
  cards: readonly ConnectorCard[],
  view: CardView,
  search: string,
): readonly ConnectorCard[] => {
  const wanted = search.trim()
  // Title, description and key are searched as one text joined by spaces, so a search can run
  // across two of them. A missing description adds nothing, where a plain null would add the word
  // null.
  return cards.filter(
    card =>
      isInView(card, view) && containsTyped(`${card.title} ${card.description ?? ''} ${card.key}`, wanted),
  )
}
