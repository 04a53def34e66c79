/*
 * Gives the main window the address of the agent's page and decides which embedded pages may use
 * the session. `getStrovaneUrl` records each address it hands out, and `open` later accepts only a
 * recorded one. The page's calls then reach the mail and window handlers through the bridge. The
 * set of addresses is the shared state: sign-out empties it, while the scrubber lives until quit.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createHtmlScrubber } from '#main/agent/page-bridge/html-scrubber.ts'
import type { EmbeddedPageOptions } from '#platform/embedded/embedded-page.ts'
import type { AppServices } from '../bridge/desktop/app-handlers.ts'
import type { MailServices } from '../bridge/mail/mail-calls.ts'
import { guardEmbeddedPage } from '../embedded-page/guards.ts'
import { agentPageHandlers } from '../embedded-page/mail-handlers.ts'
import { allowedStrovaneOrigins } from '../embedded-page/origins.ts'
import { AGENT_PAGE_PATH, getWebSurfaceUrl, isAgentPagePath } from '../embedded-page/page-address.ts'
import { buildFolder } from '../windows/build-folder.ts'
import type { Core } from './core.ts'
import type { LinkServices } from './links.ts'
import type { SessionServices } from './session.ts'

/** Creates the services for the backend's page of the agent, which the main window can embed. */
export const createEmbeddedPage = (
  { appWindows, auth, environment, shell }: Core,
  { sessionRestored }: SessionServices,
  { mailService }: Pick<MailServices, 'mailService'>,
  { inboxActions }: LinkServices,
) => {
  const origins = allowedStrovaneOrigins()
  /**
   * The addresses that were given to the main window. Anything else that a frame loads from the backend, such as a link
   * in a mail, gets no session.
   */
  const givenAddresses = new Set<string>()
  const scrubber = createHtmlScrubber()
  const handlers = agentPageHandlers({
    mailService,
    scrubber,
    restoreMainWindow: () => appWindows.showMain(),
    openEmailReaderModal: (emailId, accountId) => inboxActions.openEmailReaderModal(emailId, accountId),
  })

  // The address is recorded before it is returned, because the window may load it at once and
  // `open` would refuse an unknown one. An empty result is passed on without being recorded.
  const getStrovaneUrl = async (): Promise<string> => {
    const address = await getWebSurfaceUrl(AGENT_PAGE_PATH, { auth, environment, sessionRestored })
    if (address) givenAddresses.add(address)
    return address
  }

  const options: EmbeddedPageOptions = {
    origins: [...origins],
    open(address) {
      // Compares the whole string: if only `/a?x=1` was given out, `/a?x=2` is refused. It is also
      // handed to the guard as a function, so a page that is already open stops counting as the
      // user's once sign-out has cleared the set.
      const isOfUser = () => givenAddresses.has(address)
      if (!isOfUser()) return undefined
      return guardEmbeddedPage({ origins, auth, isOfUser, environment, openAddress: shell.openAddress })
    },
    bridge: {
      readScript: () => readFile(join(buildFolder, 'bridge/agent-page-bridge.js'), 'utf8'),
      isOfferedTo: isAgentPagePath,
      // As the function is async, an unknown channel reaches the caller as a rejected promise
      // instead of an exception thrown into the bridge.
      async call(channel, argument) {
        const handler = handlers.get(channel)
        if (!handler) throw new Error(`No handler for ${channel}`)
        return handler(argument)
      },
    },
  }

  return {
    services: { getStrovaneUrl } satisfies AppServices,
    options,
    signOut: [{ name: 'embedded page', run: () => givenAddresses.clear() }],
    quit: [{ name: 'embedded page', run: () => scrubber.close() }],
  }
}
