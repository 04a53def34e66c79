// Opens a mailbox service for adding accounts, with the application's handlers and its handling of links.

import { connectHandlers } from '#main/app/bridge/mail/accounts/connect-handlers.ts'
import { createNavigation } from '#main/app/navigation/navigation.ts'
import { OauthReturns } from '#main/app/navigation/oauth-returns.ts'
import { setTracker } from '#main/foundation/tracking/facade.ts'
import { readRoute } from '#main/session/links/link-routes.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { afterUse } from '../after-use.ts'
import { answerConsent } from '../bind-mailbox.ts'
import { createMailbox } from './open-mailbox.ts'

const WINDOW = {} as PlatformWindow

export const openAdding = async (options: Parameters<typeof createMailbox>[0] = {}) => {
  const opened = await createMailbox({ messagesPerMailbox: 2, ...options })
  const { api, browser, mailbox, service } = opened
  await opened.open()
  const events: Readonly<Record<string, unknown> & { name: string }>[] = []
  setTracker(undefined)
  setTracker({ track: (name, properties) => void events.push({ ...properties, name }) })
  afterUse(() => setTracker(undefined))

  const returns = new OauthReturns({
    send: mailbox.sendToRenderers,
    deviceRegistration: { register: async () => undefined },
    attempts: service,
  })
  service.setOauthBindSettle(outcome => returns.handleOutcome(outcome))
  const { navigate } = createNavigation({ oauthReturns: returns, showWindow() {}, dispatch() {} })
  const handlers = connectHandlers({ emailApi: api, mailService: service })

  return {
    ...opened,
    events,
    addAccount: (provider: unknown, options?: unknown) =>
      handlers.addAccount(WINDOW, provider as never, options as never),
    connectImap: (login: unknown) => handlers.connectImapSmtp(WINDOW, login as never),

    /** Answers the consent page that opened last, and returns the link back. */
    consent: (choice: 'Allow' | 'Deny' = 'Allow') => answerConsent(browser.pages.at(-1) ?? '', choice),

    /** Follows a link, and waits for the refresh that it starts. */
    async follow(link: URL | string): Promise<void> {
      const route = readRoute(new URL(link))
      if (typeof route === 'string') throw new Error(route)
      if (route.name === 'oauthBind') await returns.completeBind(route.params)
      else navigate(route)
      await mailbox.accountsRefreshInFlight
    },

    /** Returns the results that were reported to the windows, a word each. */
    outcomes: () =>
      opened.pushed('onOauthReturn').map(({ ok, errorCode }) => (ok ? 'ok' : (errorCode ?? 'cancelled'))),
    /** Returns the usage events about the ends of attempts. */
    reported: () =>
      events.flatMap(({ name, ok, source, reason }) => {
        if (name === 'account_add_succeeded') return [`succeeded ${source}`]
        if (name === 'account_add_failed') return [`failed ${reason}`]
        return name.endsWith('_result') ? [`funnel ${ok}`] : []
      }),
  }
}
