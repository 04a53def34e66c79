/*
 * Shows consent pages and takes the user's decision. The token in the path leads to the consent
 * and to the store that holds it, and an unknown one gives the expired page with status 404. Allow
 * and deny meet in one function, which runs the callback of the consent and normally offers the
 * link that it returned.
 */
import { z } from 'zod'
import { type Answer, Refusal } from '../../answers.ts'
import { htmlPage } from '../../http/html-page.ts'
import { CONSENT_PATH, consentPage, consentScript, consents } from '../../oauth/consents.ts'
import { route } from '../../router.ts'
import type { Caller } from '../../users.ts'

const Choice = z.object({ address: z.string() })

/**
 * Follows the first link of the page, so it is passed only with a page that has one.
 */
const OPEN_LINK = "location.href = document.querySelector('a').href"

/**
 * Takes the first match among the stores that the caller can reach. The store comes along because
 * the decision also reads its script.
 */
const findConsent = (caller: Caller, token: string) =>
  caller.reachableUsers().flatMap(store => {
    const consent = store.of(consents).find(token)
    return consent ? [{ store, consent }] : []
  })[0]

const expiredPage = (): Answer => ({
  ...htmlPage('This page has expired', 'Go back to Vedovud and connect the mailbox again.', []),
  status: 404,
})

/** Answers a decision on a consent page. The first one counts, and a reload leads to the same link. */
const decide = (caller: Caller, token: string, address?: string): Answer => {
  const found = findConsent(caller, token)
  if (!found) return expiredPage()
  const { store, consent } = found
  // A denial has no address and skips this check.
  if (address !== undefined && !consent.addresses.includes(address))
    throw new Refusal(400, 'mailbox_not_offered', 'This mailbox was not offered')
  // The callback can connect a mailbox or a service, so ??= keeps it from running again. Opening
  // the deny path after allowing still gives the link of the approval.
  consent.link ??= consent.decide(address)
  const [title, text] = ['Back to Vedovud', 'You can close this tab.']
  if (store.of(consentScript).losesLink) return htmlPage(title, text, [])
  return htmlPage(title, text, [{ text: 'Open Vedovud', address: consent.link }], OPEN_LINK)
}

export default [
  route(`GET ${CONSENT_PATH}/{token}`, ({ parameters: { token } }, caller) => {
    const found = findConsent(caller, token)
    return found ? consentPage(token, found.consent) : expiredPage()
  }),
  route(`GET ${CONSENT_PATH}/{token}/allow`, (request, caller) =>
    decide(caller, request.parameters.token, request.readQuery(Choice).address),
  ),
  route(`GET ${CONSENT_PATH}/{token}/deny`, ({ parameters }, caller) => decide(caller, parameters.token)),
]
