// Knows where the application runs and which backend it uses. Callers ask whenever they build a request, and keep no
// address: when the user picks another login endpoint, the next request already goes there.

import { readFileSync } from 'node:fs'
import { type AppFacts, appFacts } from '#platform/process/app-facts.ts'
import { filledText } from '#shared/read-fields.ts'
import type { LoginEndpointDescription } from '#shared/types/session.ts'
import { buildUrlConfig, type UrlConfig } from './backend-urls.ts'
import { getLogger } from './logger.ts'
import {
  DEFAULT_LOGIN_ENDPOINT_ID,
  ENV_NAMES,
  type EnvironmentName,
  findLoginEndpoint,
  LOGIN_ENDPOINTS,
  type LoginEndpoint,
  loginEndpointOrigin,
} from './login-endpoints.ts'
import { type ReleaseChannel, releaseChannelOf } from './release-channel.ts'

/** Production, development, or a local backend on this machine. The number is the index in `ENV_NAMES`. */
export type EnvironmentType = 0 | 1 | 2

export type Launch = Readonly<{ variables: Readonly<Record<string, string | undefined>>; facts: AppFacts }>

type PlaceholderValues = Readonly<Record<string, string>>

const BUNDLE_ID = 'example.viriroro.vedovud'
const ENDPOINT_SWITCH = '--login-endpoint='
const TYPE_OF_WORD: Readonly<Record<string, EnvironmentType>> = { prod: 0, dev: 1, localhost: 2 }

const thisLaunch: Launch = { variables: process.env, facts: appFacts }
const log = getLogger('main')

export class EnvProvider {
  readonly environmentType: EnvironmentType
  readonly appName: string
  readonly appVersion: string
  /** Milliseconds since the epoch. 0 when the application runs from source. */
  readonly buildTime: number
  readonly platform = process.platform
  readonly arch = process.arch
  readonly bundleId = BUNDLE_ID
  /**
   * The id by which Windows assigns notifications to the application. Must equal the id of the shortcut in the Start
   * menu.
   */
  readonly windowsAumid = BUNDLE_ID
  readonly deepLinkScheme = 'vedovud'
  readonly emailDeepLinkScheme = 'vedovud-email'
  readonly hasLaunchLoginEndpointOverride: boolean

  readonly #endpoints: readonly LoginEndpoint[]
  readonly #facts: AppFacts
  readonly #channel: ReleaseChannel
  readonly #endpointListeners = new Set<(id: string) => void>()
  #endpointId: string
  #urls: UrlConfig

  constructor(endpoints: readonly LoginEndpoint[], launch: Launch = thisLaunch) {
    const manifest = readPackageJson()
    this.appName = filledText(manifest.productName) ?? filledText(manifest.name) ?? 'Vedovud'
    this.appVersion = filledText(manifest.version) ?? '0.0.0'
    this.buildTime = buildTimeOf(manifest.config)
    this.environmentType = resolveEnvironmentType(launch)
    this.#endpoints = endpoints
    this.#facts = launch.facts
    this.#channel = releaseChannelOf(this.platform, this.arch)

    const override = launchEndpointOf(launch)
    this.hasLaunchLoginEndpointOverride = override !== undefined
    this.#endpointId = override ?? DEFAULT_LOGIN_ENDPOINT_ID
    this.#urls = this.#urlsOfEndpoint()
    log.info('[Environment] Environment', {
      environment: this.environmentName,
      channel: this.channelName,
      loginEndpoint: this.#endpointId,
    })
  }

  get environmentName(): EnvironmentName {
    return ENV_NAMES[this.environmentType]
  }
  get isProd(): boolean {
    return this.environmentType === 0
  }
  get isLocalhost(): boolean {
    return this.environmentType === 2
  }

  get appId(): string {
    return this.#channel.appId
  }
  get channelName(): ReleaseChannel['channelName'] {
    return this.#channel.channelName
  }
  get platformName(): string {
    return this.#channel.platformName
  }
  get isMac(): boolean {
    return this.platform === 'darwin'
  }
  get isWindows(): boolean {
    return this.platform === 'win32'
  }
  get buildDate(): string {
    return this.buildTime === 0 ? 'dev' : new Date(this.buildTime).toISOString()
  }

  get homePath(): string {
    return this.#facts.homeFolder
  }
  get userDataPath(): string {
    return this.#facts.userDataFolder
  }
  get logsPath(): string {
    return this.#facts.logsFolder
  }
  get tempPath(): string {
    return this.#facts.temporaryFolder
  }

  get loginEndpointId(): string {
    return this.#endpointId
  }
  get loginEndpoint(): LoginEndpointDescription {
    return describeLoginEndpoint(this.#endpointId, this.#endpoints)
  }
  /** The only host whose sign-in links are accepted. */
  get loginEndpointHost(): string {
    return new URL(this.httpDomain).hostname
  }

  /**
   * Returns false for an unknown id. Listeners are called only after a real change, when the addresses are already new.
   */
  updateLoginEndpoint(id: string): boolean {
    if (!findLoginEndpoint(id, this.#endpoints)) {
      log.warn('[Environment] updateLoginEndpoint rejected unknown', { endpointId: id })
      return false
    }
    if (id === this.#endpointId) return true
    this.#endpointId = id
    this.#urls = this.#urlsOfEndpoint()
    log.info('[Environment] Login endpoint updated', { endpointId: id, httpDomain: this.httpDomain })
    for (const listener of this.#endpointListeners) listener(id)
    return true
  }

  /** Applies the stored choice, unless an endpoint was named for this launch. That one is never stored. */
  restoreLoginEndpoint(storedId: string): boolean {
    const isRestorable =
      !this.hasLaunchLoginEndpointOverride && findLoginEndpoint(storedId, this.#endpoints) !== undefined
    return isRestorable && this.updateLoginEndpoint(storedId)
  }

  onLoginEndpointChange(listener: (id: string) => void): () => void {
    this.#endpointListeners.add(listener)
    return () => void this.#endpointListeners.delete(listener)
  }

  get httpDomain(): string {
    return this.#urls.httpDomain
  }
  /** Returns an address of the backend's API. Placeholders in the path are filled if values are given. */
  getURL(path: string, values?: PlaceholderValues): string {
    return this.httpDomain + (values ? this.replacePlaceholders(path, values) : path)
  }
  getLoginURL(provider = 'azure'): string {
    if (provider === 'google') return this.#urls.googleLoginURL
    if (provider === 'apple') return this.#urls.appleLoginURL
    return this.#urls.loginURL
  }
  getAppAuthURL(provider: string, code: string): string {
    return this.replacePlaceholders(this.#urls.appAuthURL, { provider, code: encodeURIComponent(code) })
  }
  getLoginSelectURL(): string {
    return this.#urls.loginSelectURL
  }
  getAuthCallbackURL(): string {
    return this.#urls.authCallbackURL
  }
  getUserInfoURL(): string {
    return this.#urls.userInfoURL
  }
  getLogoutURL(): string {
    return this.#urls.logoutURL
  }
  getApiTokenListURL(): string {
    return this.#urls.apiTokenListURL
  }
  getApiTokenCreateURL(): string {
    return this.#urls.apiTokenCreateURL
  }
  getOauthRedirectBaseURL(): string {
    return this.#urls.oauthRedirectBaseURL
  }
  getUpdateURL(): string {
    return this.replacePlaceholders(this.#urls.updateBaseURL)
  }
  getFeedbackURL(): string {
    return this.#urls.feedbackURL
  }
  getFeedbackSubmitURL(): string {
    return this.getURL('/api/voice-realtime/feedback/submit')
  }
  /** The address that returns signed addresses for uploads. */
  getFeedbackUploadURL(): string {
    return this.getURL('/api/voice-realtime/feedback/get-upload-url')
  }
  getReportURL(): string {
    return this.#urls.reportURL
  }
  getTrackingURL(): string {
    return this.#urls.trackingURL
  }
  /** Any answer from this address, whatever its status, proves that the backend can be reached. */
  getProbeUrl(): string {
    return this.getURL('/robots.txt')
  }
  getProbeTarget(): Readonly<{ host: string; port: number }> {
    const { hostname, port, protocol } = new URL(this.httpDomain)
    return { host: hostname, port: port ? Number(port) : protocol === 'https:' ? 443 : 80 }
  }

  getUserAgent(): string {
    const { runtimeVersion, browserVersion } = this.#facts
    const products = [
      `Vedovud/${this.appVersion}`,
      `Node/${runtimeVersion || 'unknown'}`,
      `Chromium/${browserVersion || 'unknown'}`,
    ]
    return `${products.join(' ')} ${this.platform}/${this.arch}`
  }

  /**
   * Replaces each `{name}` with the given value, the built-in one, or nothing. Inserted values are not searched for
   * placeholders, and a brace that is never closed stays.
   */
  replacePlaceholders(text: string, values: PlaceholderValues = {}): string {
    return text.replace(/\{([^}]*)\}/g, (_, name: string) =>
      Object.hasOwn(values, name) ? (values[name] ?? '') : this.#builtInValue(name),
    )
  }

  toJSON() {
    return {
      appId: this.appId,
      appName: this.appName,
      appVersion: this.appVersion,
      buildTime: this.buildTime,
      buildDate: this.buildDate,
      platform: this.platform,
      arch: this.arch,
      channelName: this.channelName,
      environment: this.environmentName,
      loginEndpoint: this.loginEndpointId,
    }
  }

  #urlsOfEndpoint(): UrlConfig {
    const endpoint =
      findLoginEndpoint(this.#endpointId, this.#endpoints) ??
      findLoginEndpoint(DEFAULT_LOGIN_ENDPOINT_ID, this.#endpoints)
    if (!endpoint) throw new Error('login endpoint table has no default row')
    return buildUrlConfig(loginEndpointOrigin(endpoint, this.environmentName))
  }

  #builtInValue(name: string): string {
    switch (name) {
      case 'os':
        return this.#channel.os
      case 'arch':
        return this.arch
      case 'channel':
        return this.channelName
      case 'time':
        return String(Math.floor(Date.now() / 1000))
      case 'timestamp':
        return String(Date.now())
      case 'request_id':
        return crypto.randomUUID()
      default:
        return ''
    }
  }
}

export const resolveEnvironmentType = ({ variables, facts } = thisLaunch): EnvironmentType => {
  const chosen = TYPE_OF_WORD[variables.APP_ENV?.toLowerCase() ?? '']
  if (chosen !== undefined) return chosen
  return !facts.isPackaged && variables.VEDOVUD_DEV === '1' ? 2 : 0
}

export const describeLoginEndpoint = (
  id: string,
  endpoints: readonly LoginEndpoint[] = LOGIN_ENDPOINTS,
): LoginEndpointDescription => {
  const { name = id, nameKey, nameKeyWin } = findLoginEndpoint(id, endpoints) ?? {}
  return {
    id,
    name,
    isDefault: id === DEFAULT_LOGIN_ENDPOINT_ID,
    ...(nameKey && { nameKey }),
    ...(nameKeyWin && { nameKeyWin }),
  }
}

type Manifest = Readonly<Partial<Record<'name' | 'productName' | 'version' | 'config', unknown>>>

/** Reads the application's own manifest. An unreadable one counts as empty. */
export const readPackageJson = (): Manifest => {
  try {
    const manifest: unknown = JSON.parse(
      readFileSync(new URL('../../../package.json', import.meta.url), 'utf8'),
    )
    return typeof manifest === 'object' && manifest !== null ? manifest : {}
  } catch {
    return {}
  }
}

const buildTimeOf = (config: unknown): number => {
  const time =
    typeof config === 'object' && config !== null && 'buildTime' in config ? Number(config.buildTime) : 0
  return Number.isFinite(new Date(time).getTime()) ? time : 0
}

const launchEndpointOf = ({ variables, facts }: Launch): string | undefined => {
  const word = facts.arguments.find(argument => argument.startsWith(ENDPOINT_SWITCH))
  return variables.APP_LOGIN_ENDPOINT || word?.slice(ENDPOINT_SWITCH.length) || undefined
}

export const envProvider = new EnvProvider(LOGIN_ENDPOINTS)
