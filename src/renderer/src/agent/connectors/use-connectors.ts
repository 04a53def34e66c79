// Loads, connects and disconnects the services that the agent may use. Runs while their panel is open.

import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import type { ConnectorCatalogEntry, InstalledConnectorTool } from '#shared/types/agent-connectors.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import {
  type ConnectorCard,
  type ConnectorState,
  connectorCards,
  installedIdentities,
} from './connector-cards.ts'
import {
  connectLightConnector,
  fetchConnectorAllowlist,
  fetchConnectorCatalog,
  fetchConnectorWebOrigin,
  listInstalledConnectors,
  onConnectorsChanged,
  openConnectorOAuth,
  revokeConnectorOAuth,
  uninstallConnectorMcp,
} from './connector-client.ts'
import { LIGHT_CONNECTORS, type LightConnectorDef } from './connector-tables.ts'
import { isMailSuiteConnectorKey, isMailSuiteRevokeUrl, KNOWN_CONNECTOR_META } from './known-connectors.ts'

/** How long the user is expected to take in the browser. */
const OAUTH_PENDING_TIMEOUT_MS = 2 * 60_000

/**
 * Stands in until the first answer arrives. The null allowlist counts as missing, so servers that
 * answer again trigger a load even if none has finished yet.
 */
const NOTHING_KNOWN: ConnectorState = {
  installed: { customTools: [], mcpTools: [] },
  catalog: [],
  allowlist: null,
}

/** Explains why a connector cannot be disconnected here: it shares its access with an account. */
export type MailSuiteGuidance = Readonly<{
  title: string
  /** Whether the connector belongs to an account. Otherwise it only shares the access. */
  isMailSuite: boolean
}>

type Disconnection = Readonly<{ title: string; connector: string; authType: 'oauth' | 'api_key' | 'mcp' }>

const log = getLogger('ConnectorsBrowser')

/**
 * The path used when a connector names none of its own: the name `abc` gives
 * `/api/oauth/abc/revoke`.
 */
const lightRevokeUrl = (name: string): string => `/api/oauth/${name}/revoke`

export const useConnectors = () => {
  const shell = useNativeAgentShellStore()
  // Turns false when the scope ends. Requests that are still running look at it to decide whether
  // to read the lists again and how to report a failure.
  let isOpen = true
  const state = shallowRef(NOTHING_KNOWN)
  const webOrigin = ref<string | null>(null)
  const isLoading = ref(true)
  const hasLoadFailed = ref(false)
  const hasActionFailed = ref(false)
  const guidance = shallowRef<MailSuiteGuidance | null>(null)

  // --- Loading

  let lastLoad = 0
  // The promise of the latest `load` call. Overtaken reads return it, so callers of overlapping
  // loads all end up waiting for the last one.
  let newestLists: Promise<void> | undefined
  const load = (): Promise<void> => {
    newestLists = readLists()
    return newestLists
  }
  const readLists = async (): Promise<void> => {
    // An action may finish after the panel has closed. Its `load` then ends here without sending
    // requests.
    if (!isOpen) return
    lastLoad += 1
    const current = lastLoad
    // The three requests may fail independently. With `Promise.all`, a failing catalog would also
    // discard the installed connectors.
    const [installed, catalog, allowlist] = await Promise.allSettled([
      listInstalledConnectors(),
      fetchConnectorCatalog(),
      fetchConnectorAllowlist(),
    ])
    // An older request waits for the newest one, so that its callers see the current lists.
    if (current !== lastLoad) return isOpen ? newestLists : undefined
    // Only the newest read gets this far, so an overtaken answer can neither end the loading state
    // nor replace newer lists.
    isLoading.value = false
    hasLoadFailed.value = installed.status === 'rejected'
    // The installed list alone decides whether loading failed. The previous `state` stays, so
    // cards that were already known do not vanish.
    if (installed.status === 'rejected') {
      log.warn('[Connectors] connector load failed', installed.reason)
      return
    }
    // Null marks a list that could not be read, as opposed to an empty one.
    // `whenServersAnswerAgain` below uses this to decide whether to load again.
    state.value = {
      installed: installed.value,
      catalog: catalog.status === 'fulfilled' ? catalog.value : null,
      allowlist: allowlist.status === 'fulfilled' ? allowlist.value : null,
    }
    const identities = installedIdentities(installed.value)
    // A service that now appears as installed stops waiting before its timer runs out.
    // `endPending` replaces the map instead of changing it, so this loop over the old keys is not
    // disturbed.
    for (const name of pendingTimers.value.keys()) if (identities.has(name.toLowerCase())) endPending(name)
  }
  // Shows the loading state again, which loads started by events or actions do not do.
  const retry = (): void => {
    isLoading.value = true
    void load()
  }

  /** Returns the function that handles a failure. */
  const beginAction = (title: string): ((error: unknown) => void) => {
    hasActionFailed.value = false
    // Obtained when the action starts, with the title of its service, and called only if the
    // failure arrives after closing. Until then `hasActionFailed` tells the panel.
    const tellFailure = shell.prepareFailure(title)
    return error => {
      log.warn('[Connectors] connector action failed', error)
      hasActionFailed.value = true
      // Once the panel is closed, only this message tells the user that the service is still connected.
      if (!isOpen) tellFailure('agent.connectors.actionFailed')
    }
  }

  // --- Connecting in the browser

  /** The timers of services that are being connected, by name. */
  const pendingTimers = shallowRef<ReadonlyMap<string, number>>(new Map())
  // Also correct for a name that is not waiting, because clearing an undefined timer does nothing.
  // The map is replaced because a `shallowRef` does not notice changes inside it.
  const endPending = (name: string): void => {
    clearTimeout(pendingTimers.value.get(name))
    pendingTimers.value = new Map([...pendingTimers.value].filter(([pending]) => pending !== name))
  }
  const connect = async ({ name, title, oauthUrl }: ConnectorCatalogEntry): Promise<void> => {
    // A second click while the service is waiting neither opens the browser again nor starts
    // another timer.
    if (!oauthUrl || pendingTimers.value.has(name)) return
    const fail = beginAction(title)
    // Frees the card after two minutes if the user abandons the browser. It only ends the waiting
    // and does not cancel the authorisation itself.
    const timer = window.setTimeout(() => endPending(name), OAUTH_PENDING_TIMEOUT_MS)
    pendingTimers.value = new Map([...pendingTimers.value, [name, timer]])
    track('agent_connector_install_started', { connector: name, auth_type: 'oauth' })
    try {
      // Success here does not end the waiting. That happens when `readLists` finds the service
      // installed or when the timer fires.
      await openConnectorOAuth(oauthUrl)
    } catch (error) {
      fail(error)
      endPending(name)
    }
  }

  /** Rejects with the server's message about a wrong key. Continues when the user closes the form. */
  const connectByKey = async (
    { name, title, connectPath }: LightConnectorDef,
    credentials: Readonly<Record<string, string>>,
    isFormClosed: () => boolean,
  ): Promise<void> => {
    const fail = beginAction(title)
    const report = { connector: name, auth_type: 'api_key' }
    try {
      await connectLightConnector({ connector: name, credentials, connectPath })
    } catch (error) {
      track('agent_connector_install_failed', report)
      // While the form is open, the rejection below carries the error to it. Once it is closed,
      // the failure is reported like that of other actions.
      if (isFormClosed()) fail(error)
      throw error
    }
    track('agent_connector_install_succeeded', report)
    // Not awaited, so the promise resolves as soon as the key is accepted, possibly before the
    // card changes.
    void load()
  }

  // --- Disconnecting

  const busyKeys = shallowRef<ReadonlySet<string>>(new Set())
  /** The card stays busy until the lists are up to date. */
  const disconnect = async (
    key: string,
    { title, connector, authType }: Disconnection,
    request: () => Promise<void>,
  ): Promise<void> => {
    // The key acts as a lock: a second request for the same card is ignored until the first one
    // and its reload are over.
    if (busyKeys.value.has(key)) return
    const fail = beginAction(title)
    busyKeys.value = new Set([...busyKeys.value, key])
    try {
      await request()
      track('agent_connector_revoked', { connector, auth_type: authType })
      // Waits for the newest lists, even if another load overtakes this one. Releasing the card
      // earlier would show it as connected and idle for a moment.
      await load()
    } catch (error) {
      fail(error)
    } finally {
      busyKeys.value = new Set([...busyKeys.value].filter(busy => busy !== key))
    }
  }

  // Asks the sources in order: the catalog, the light connectors, the known connectors and finally
  // the default path. Names are compared without regard to case, but the default path keeps the
  // key as it is. A catalog that failed to load is skipped.
  const revokeUrlOf = (key: string): string => {
    const isSame = ({ name }: Readonly<{ name: string }>): boolean => name.toLowerCase() === key.toLowerCase()
    const light = LIGHT_CONNECTORS.find(isSame)
    return (
      state.value.catalog?.find(isSame)?.revokeUrl ??
      (light && (light.revokePath ?? lightRevokeUrl(light.name))) ??
      KNOWN_CONNECTOR_META.get(key.toLowerCase())?.revokePath ??
      lightRevokeUrl(key)
    )
  }
  // Access shared with a mail account is not revoked here. Either the key or the revoke path is
  // enough to recognise it; then `guidance` is set and no request is sent.
  const revokeUnlessShared = (key: string, title: string, revokeUrl: string): void => {
    const isMailSuite = isMailSuiteConnectorKey(key)
    if (isMailSuite || isMailSuiteRevokeUrl(revokeUrl)) {
      guidance.value = { title, isMailSuite }
      const intercept = isMailSuite ? 'mail_suite' : 'shared_revoke'
      track('agent_connector_revoke_redirected', { connector: title, intercept })
      return
    }
    void disconnect(key, { title, connector: key, authType: 'oauth' }, () => revokeConnectorOAuth(revokeUrl))
  }
  const removeMcp = ({ key }: InstalledConnectorTool, title: string): void =>
    void disconnect(key, { title, connector: 'mcp', authType: 'mcp' }, () => uninstallConnectorMcp(key))

  const disconnectCard = (card: ConnectorCard): void => {
    const { key, title } = card
    // The path on the card's own catalog entry wins. The wider search only fills in when the entry
    // has none.
    if (card.kind === 'catalog') revokeUnlessShared(key, title, card.source.revokeUrl ?? revokeUrlOf(key))
    else if (card.kind === 'light') {
      const revokeUrl = card.source.revokePath ?? lightRevokeUrl(key)
      void disconnect(key, { title, connector: key, authType: 'api_key' }, () =>
        revokeConnectorOAuth(revokeUrl),
      )
    } else if (card.kind === 'mcp' || card.source.isMcp) removeMcp(card.source, title)
    else revokeUnlessShared(key, title, revokeUrlOf(key))
  }

  // Loads again whenever connectors change, which is also how a finished authorisation can end its
  // waiting before the timeout.
  onConnectorsChanged(() => void load())
  whenServersAnswerAgain(() => {
    const { catalog, allowlist } = state.value
    // Reloads only if something is missing, so a brief network failure does not cause requests
    // when the lists are complete.
    if (hasLoadFailed.value || !catalog || !allowlist) void load()
  })
  // Loaded apart from the lists. If it fails, the origin stays null and the cards are built
  // without it.
  fetchConnectorWebOrigin().then(
    origin => {
      webOrigin.value = origin
    },
    () => log.warn('[Connectors] The web origin is not known'),
  )
  void load()
  onScopeDispose(() => {
    isOpen = false
    // Makes every read in progress outdated, so a late answer no longer changes the state. Actions
    // already sent continue.
    lastLoad += 1
    for (const timer of pendingTimers.value.values()) clearTimeout(timer)
  })

  return {
    state,
    cards: computed(() => connectorCards(state.value, webOrigin.value)),
    webOrigin,
    isLoading,
    hasLoadFailed,
    hasActionFailed,
    guidance,
    retry,
    connect,
    connectByKey,
    disconnect: disconnectCard,
    // Takes the catalog name exactly as `connect` stored it, whereas `isBusy` takes the key of a
    // card.
    isPending: (name: string): boolean => pendingTimers.value.has(name),
    isBusy: (key: string): boolean => busyKeys.value.has(key),
  }
}
