/*
 * Binds Google mailboxes through a real browser and checks both ways in which the result comes
 * back: the vedovud: link that the page opens, and polling. The inner consent function runs one
 * complete flow and returns what each way reported, together with the verifier needed to claim the
 * mailbox. The test uses it three times, for an allowed, a denied and a link-less consent, and the
 * number of accounts carries over from one to the next.
 */
import { chromium } from 'playwright'
import { expect, test } from 'vitest'
import { consentScript } from '#local-backend/oauth/consents.ts'
import { OauthBindFlowTracker } from '#main/session/bind/bind-flow.ts'
import { OauthBindStatusPoller } from '#main/session/bind/bind-status-poller.ts'
import { readRoute } from '#main/session/links/link-routes.ts'
import { findBrowser } from '#platform/browser/find-browser.ts'
import { startBind } from './support/bind-mailbox.ts'
import { openMailApi } from './support/open-mail-api.ts'

test('a consent in the browser is reported by link and by poll, and adds one mailbox', async () => {
  const { api, backend } = await openMailApi()
  await using browser = await chromium.launch({ executablePath: findBrowser() })

  const consent = async (choice: 'Allow' | 'Deny') => {
    const { authorizeUrl, flowRef, verifier } = await startBind(api, { clientRef: '1' })
    const tab = await browser.newPage()
    // The links are caught as navigation requests over the DevTools protocol, so no program has to
    // be registered for them. The listener is attached before the page loads, because the link may
    // follow directly on the consent.
    const links: unknown[] = []
    const session = await tab.context().newCDPSession(tab)
    await session.send('Page.enable')
    session.on('Page.frameRequestedNavigation', ({ url }) => {
      if (url.startsWith('vedovud:')) links.push(readRoute(new URL(url)))
    })
    await tab.goto(authorizeUrl)
    await tab.getByText('This is a local sample').waitFor()
    await tab.getByRole('link', { name: choice }).click()
    await tab.getByText('You can close this tab.').waitFor()

    // Settled by whichever callback comes first, with the bind code after a consent or the error
    // after a refusal. The same field therefore holds either.
    const polled = Promise.withResolvers<string | undefined>()
    const poller = new OauthBindStatusPoller({
      fetchStatus: api.getOauthBindStatus,
      onAuthorized: (_, bindCode) => polled.resolve(bindCode),
      onDeclined: (_, error) => polled.resolve(error),
    })
    poller.start(flowRef, 1, Date.now() + 60_000)
    poller.poke()
    return { tab, links, verifier, polled: (await polled.promise) ?? '' }
  }
  // Both outcomes give the same route and differ in one parameter, bindCode or error.
  const linkWith = (params: object) => ({
    name: 'oauthBind',
    params: { ...params, provider: 'google', clientRef: '1' },
  })

  const { tab, links, verifier, polled: bindCode } = await consent('Allow')
  await expect.poll(() => links).toEqual([linkWith({ bindCode })])
  // Dispatches the event directly, so the page's own link is followed without a real mouse click.
  // It must carry the same code as the automatic one.
  await tab.getByRole('link', { name: 'Open Vedovud' }).dispatchEvent('click')
  await expect.poll(() => links).toEqual([linkWith({ bindCode }), linkWith({ bindCode })])
  // Consent alone adds nothing. The account appears after the code is claimed together with the
  // verifier.
  expect(await api.listAccounts()).toHaveLength(3)

  const flows = new OauthBindFlowTracker()
  flows.markClaimPosted(bindCode)
  const { accounts } = await api.completeOauthBind({ bindCode, codeVerifier: verifier })
  expect(flows.wasClaimPosted(bindCode)).toBe(true)
  const { emails } = await api.listEmails({ accountId: `gmail-${accounts[0]}`, folderId: 'INBOX' })
  expect(emails.length).toBeGreaterThan(10)

  const denied = await consent('Deny')
  expect(denied.polled).toBe('access_denied')
  await expect.poll(() => denied.links).toEqual([linkWith({ error: 'access_denied' })])

  // From here on the page sends no link, so the poll is the one way to learn the code.
  backend.store.of(consentScript).losesLink = true
  const lost = await consent('Allow')
  await api.completeOauthBind({ bindCode: lost.polled, codeVerifier: lost.verifier, via: 'poll' })
  expect(lost.links).toEqual([])
  // Three at the start, plus one for each of the two claimed consents, makes five. The refusal
  // added none.
  expect(await api.listAccounts()).toHaveLength(5)
})
