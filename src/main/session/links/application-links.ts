// Handles links of the application's own schemes: the return from a sign-in in the browser, clicks on notifications,
// and pages of the backend that lead here.

import type { EnvProvider, Launch } from '#main/foundation/env-provider.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { registerLinks, variablesOfRun } from '#platform/links/link-registration.ts'
import type { Links } from '#platform/links/links.ts'
import { findLauncher } from '#platform/process/installation.ts'
import type { Shell } from '#platform/system/shell.ts'
import { cutText } from '#shared/text/cut.ts'
import type { AuthCallbackParams } from '../auth-context.ts'
import type { AuthService } from '../auth-service.ts'
import { safeMessageOf } from '../sign-in/log-outlines.ts'
import { type DeepLinkRoute, readRoute, routeKeyOf } from './link-routes.ts'
import { redactLink } from './redact-link.ts'

export type { DeepLinkRoute } from './link-routes.ts'

type LinkCollaborators = Readonly<{
  environment: Pick<EnvProvider, 'appName' | 'deepLinkScheme' | 'emailDeepLinkScheme'>
  links: Pick<Links, 'onLink'>
  shell: Pick<Shell, 'openAddress'>
  launch: Launch
}>

/**
 * The query parameters that a sign-in link may hand to the sign-in. `#finishSignIn` copies these
 * names and drops the rest.
 */
const CALLBACK_KEYS = ['code', 'session_id', 'state', 'provider', 'user', 'token', 'api_host'] as const
const LOGGED_LINK_LENGTH = 500
const LOGGED_WORD_LENGTH = 80

const log = getLogger('main')

export class DeepLinkService {
  readonly #collaborators: LinkCollaborators
  /**
   * Undefined until `setAuthService` has run. A sign-in link that comes earlier is refused with a
   * logged reason and is not kept for later.
   */
  #auth: Pick<AuthService, 'handleCallback'> | undefined
  #activate: (() => void) | undefined
  /**
   * Without a handler a route is dropped silently: `#navigateTo` still reports success, so no
   * warning is logged. The handler has to be set before links are released to `handleURL`.
   */
  #navigate: ((route: DeepLinkRoute) => void) | undefined
  #holdStartLink: ((link: string) => void) | undefined

  constructor(collaborators: LinkCollaborators) {
    this.#collaborators = collaborators
  }

  setAuthService(auth: Pick<AuthService, 'handleCallback'>): void {
    this.#auth = auth
  }
  /** `activate` brings the application to the front. */
  setActivateCallback(activate: () => void): void {
    this.#activate = activate
  }
  setNavigateHandler(navigate: (route: DeepLinkRoute) => void): void {
    this.#navigate = navigate
  }
  /**
   * Keeps the link that has started the application until the UI can follow it, and then passes it to `handleURL`.
   * Sign-in links never wait: while nobody is signed in, that moment does not come.
   */
  setStartLinkHolder(hold: (link: string) => void): void {
    this.#holdStartLink = hold
  }

  /** Registers the application for its links, and handles those that came before. */
  async register(): Promise<void> {
    const { environment, links, launch } = this.#collaborators
    // The listener is attached before the early return and the `await` below, so links are handled
    // even when no scheme gets registered. It reads the callbacks when a link arrives, so a setter
    // called after `register` still takes effect for later links.
    links.onLink((link, { startedTheApplication }) => {
      // Three things must come together for a link to wait: it started the application, it is no
      // sign-in, and a holder has been set. Otherwise it is handled at once.
      const holder = startedTheApplication && !isSignInCallbackLink(link) ? this.#holdStartLink : undefined
      if (holder) holder(link)
      else this.handleURL(link)
    })
    const script = process.argv[1]
    if (!script) return
    const { appName: applicationName, deepLinkScheme, emailDeepLinkScheme } = environment
    // A run from source has no launcher to look for. In that case, or when none is found, the
    // command below is the running executable followed by the script.
    const launcher = launch.facts.isPackaged ? findLauncher() : undefined
    const isRegistered = await registerLinks(
      {
        applicationName,
        schemes: [deepLinkScheme, emailDeepLinkScheme],
        command: launcher ? [launcher.path] : [process.execPath, script],
        isInstalled: launcher?.isInstalled,
        variables: launch.facts.isPackaged ? {} : variablesOfRun(launch.variables),
        facts: launch.facts,
      },
      log,
    )
    if (isRegistered)
      log.info('[DeepLink] Registered schemes', { primary: deepLinkScheme, secondary: emailDeepLinkScheme })
  }

  /** Never throws: a link that cannot be followed is only logged. */
  handleURL(link: string): void {
    // The `try` covers synchronous failures, including one in `#activate`, after which the link is
    // not followed. Promises started further down are not awaited here, so `#finishSignIn` and
    // `#openOutside` attach their own handlers.
    try {
      this.#activate?.()
      this.#handle(link)
    } catch (error) {
      log.error('[DeepLink] Link failed', { reason: safeMessageOf(error) })
    }
  }

  #handle(link: string): void {
    // `URL.parse` returns null for text that is no URL, where `new URL` would throw. The warning
    // leaves the text out, because it has not been redacted.
    const url = URL.parse(link)
    if (!url) {
      log.warn('[DeepLink] Failed to parse URL')
      return
    }
    const { protocol: scheme } = url
    const route = cutText(routeKeyOf(url), LOGGED_WORD_LENGTH)
    log.info('[DeepLink] Received', { scheme, route, safeUrl: loggableLink(url) })
    // `URL.protocol` ends with a colon while the configured scheme has none, so the colon is added
    // for the comparison.
    const isEmailLink = scheme === `${this.#collaborators.environment.emailDeepLinkScheme}:`
    // The route of an e-mail link contains the account's address.
    trackEvent('app_deep_link_received', { scheme, route: isEmailLink ? 'emailDetail' : route })
    const refusal = this.#follow(url)
    // The reason can quote parts of the link, such as an unknown route of arbitrary length, so it
    // is cut before it is logged.
    if (refusal) log.warn(`[DeepLink] ${cutText(refusal, LOGGED_LINK_LENGTH)}`)
  }

  /** Follows the link. Returns the reason if it leads nowhere. */
  #follow(url: URL): string | undefined {
    const { deepLinkScheme, emailDeepLinkScheme } = this.#collaborators.environment
    const { protocol: scheme, host, searchParams: query } = url
    // The scheme of e-mail links is checked first because their host is an account and not the
    // name of a route. An account called `settings` must not open the settings.
    if (scheme === `${emailDeepLinkScheme}:`) return this.#navigateTo(readEmailRoute(url))
    if (scheme !== `${deepLinkScheme}:`) return `Unknown scheme scheme:${scheme}`
    // This has to come before `readRoute`, which does not know the sign-in paths and would report
    // `auth/callback` as an unknown route.
    if (isSignInCallback(url)) return this.#finishSignIn(query)
    // `open_link` leaves the application through the shell instead of navigating, so it is handled
    // here and has no `DeepLinkRoute`.
    if (host === 'open_link') return this.#openOutside(query.get('url'))
    return this.#navigateTo(readRoute(url))
  }

  #navigateTo(route: DeepLinkRoute | string): string | undefined {
    // A string is the reason why there is no route. It is passed up to `#handle`, which logs it.
    if (typeof route === 'string') return route
    this.#navigate?.(route)
    return undefined
  }

  #finishSignIn(query: URLSearchParams): string | undefined {
    if (!this.#auth) return 'AuthService not wired, ignoring callback'
    // `has` keeps the difference between missing and empty: `?code=&state=x` gives `{ code: '',
    // state: 'x' }`, without the other keys. If a parameter is repeated, `get` takes the first
    // value.
    const given = CALLBACK_KEYS.filter(key => query.has(key)).map(key => [key, query.get(key)])
    const callback: AuthCallbackParams = Object.fromEntries(given)
    const { code, session_id: sessionId, token, provider, api_host: host } = callback
    // The log learns whether these three are there, never their values, since they can open a
    // session.
    const present = { code: Boolean(code), sessionId: Boolean(sessionId), token: Boolean(token) }
    // The defaults `azure` and `-` are for the log line alone. `callback` is passed on as it came,
    // without a provider if the link named none.
    const [from, at] = [provider || 'azure', host || '-'].map(word => cutText(word, LOGGED_WORD_LENGTH))
    log.info('[DeepLink] Auth callback', { ...present, provider: from, apiHost: at })
    const fail = (reason = '') => log.warn(`[DeepLink] Auth callback processing failed${reason}`)
    // The result is not awaited, so the link counts as followed as soon as the sign-in has
    // started. A falsy result and a rejection both end in a warning, the second one with its
    // reason.
    this.#auth.handleCallback(callback).then(
      isSignedIn => isSignedIn || fail(),
      (error: unknown) => fail(` reason:${safeMessageOf(error)}`),
    )
    return undefined
  }

  #openOutside(address: string | null): string | undefined {
    // Covers a missing parameter, which is null, and an empty one.
    if (!address) return 'open_link missing url param'
    if (!/^https?:\/\//i.test(address))
      return `open_link blocked non-http target:${cutText(address, LOGGED_WORD_LENGTH)}`
    // The `try` in `handleURL` has ended by the time this promise settles, so a rejection without
    // this handler would stay unhandled.
    this.#collaborators.shell.openAddress(address).catch((error: unknown) => {
      log.warn('[DeepLink] open_link failed', { reason: safeMessageOf(error) })
    })
    return undefined
  }
}

const readEmailRoute = (url: URL): DeepLinkRoute | string => {
  try {
    // `decodeURIComponent` throws on a broken escape such as `%zz`. The `catch` turns that into a
    // reason without quoting the link.
    const account = decodeURIComponent(url.host)
    const emailId = decodeURIComponent(url.pathname.slice(1))
    if (!account || !emailId) return `email_link malformed url:${loggableLink(url)}`
    return { name: 'emailDetail', params: { account, emailId } }
  } catch {
    return 'email_link invalid_encoding'
  }
}

/** Whether the link belongs to a sign-in, which needs no window. */
const isSignInCallbackLink = (link: string): boolean => {
  // Runs in the listener before `handleURL`, so the link has not been parsed yet. Text that is no
  // URL counts as no sign-in and is reported later by `#handle`.
  const url = URL.parse(link)
  return url !== null && url.protocol === 'vedovud:' && isSignInCallback(url)
}

const isSignInCallback = (url: URL): boolean => /adb2c\/api\/auth|auth\/callback/.test(routeKeyOf(url))

/**
 * Redacting comes before cutting. `redactLink` recognises credentials by the `@` behind them, so a
 * cut in front of that sign would leave them readable in the log.
 */
const loggableLink = ({ href }: URL): string => cutText(redactLink(href), LOGGED_LINK_LENGTH)
