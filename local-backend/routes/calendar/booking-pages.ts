/*
 * Serves the public booking pages and the pages on which an invited host accepts or declines. A
 * visitor has no store of their own here, so each request opens the scheduling of every sample
 * user within reach and searches it for the handle or the invitation key. Whatever is not found
 * gets the same 404 page. Found links go to the page module, which shows slots or a form and books
 * from the form.
 */
import { z } from 'zod'
import { type Answer, Refusal } from '../../answers.ts'
import { openCalendar } from '../../calendar/calendar-route.ts'
import { htmlPage } from '../../http/html-page.ts'
import { route } from '../../router.ts'
import type { Caller } from '../../users.ts'

/**
 * Both are optional: "from" picks the day the slots are shown from, and "start" picks one slot.
 */
const SlotQuery = z.object({
  from: z.iso.date().optional(),
  start: z.iso.datetime().optional(),
})

/**
 * Loads the page module on the first request that needs it. Later calls get the same module from
 * the cache.
 */
const loadPages = () => import('../../calendar/scheduling/booking-page.ts')

/**
 * The status stands after the spread so that it replaces the one from htmlPage.
 */
const notFound = (): Answer => ({
  ...htmlPage('Nothing to book here', 'Ask for a new link.', []),
  status: 404,
})

/** Opens the booking links of all users that the visitor may reach. */
const openAll = ({ reachableUsers }: Caller) =>
  Promise.all(
    reachableUsers()
      .filter(store => store.sample)
      .map(async store => (await openCalendar(store)).scheduling),
  )

/**
 * Handles are compared exactly, and the first user with a matching one wins.
 */
const findPage = async (caller: Caller, handle: string) =>
  (await openAll(caller)).find(scheduling => scheduling.readLinkInfo().url_identifier === handle)

/**
 * Gives a falsy result both when no user has the handle and when that user has no active link with
 * the slug, so callers need one check only.
 */
const findLink = async (caller: Caller, { handle, slug }: Readonly<{ handle: string; slug: string }>) => {
  const scheduling = await findPage(caller, handle)
  const link = scheduling?.findActiveLink(slug)
  return scheduling && link && { scheduling, link }
}

/**
 * The key does not tell whose invitation it is, so each scheduling is asked in turn. A Refusal
 * means "not here" and the search goes on; any other error is a real failure and ends it. The
 * result is undefined when all refuse.
 */
const findInvitation = async (caller: Caller, key: string) => {
  for (const scheduling of await openAll(caller)) {
    try {
      return { scheduling, ...scheduling.getOpenInvitation(key) }
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
    }
  }
  return undefined
}

export default [
  route('GET /scheduling/{handle}', async ({ parameters }, caller) => {
    const scheduling = await findPage(caller, parameters.handle)
    return scheduling ? (await loadPages()).listPage(scheduling) : notFound()
  }),

  route('GET /scheduling/{handle}/{slug}', async (request, caller) => {
    const found = await findLink(caller, request.parameters)
    if (!found) return notFound()
    const { from, start } = request.readQuery(SlotQuery)
    const { formPage, slotPage } = await loadPages()
    // A start takes precedence over "from". Its format was checked by SlotQuery, so Date.parse
    // gives a number: "1970-01-01T00:01:00Z" becomes 60000.
    return start
      ? formPage(found.scheduling, found.link, Date.parse(start))
      : slotPage(found.scheduling, found.link, from)
  }),

  route('POST /scheduling/{handle}/{slug}', async (request, caller) => {
    const found = await findLink(caller, request.parameters)
    if (!found) return notFound()
    // The body is that of a plain HTML form, so it is read as URL-encoded text, not as JSON.
    const form = new URLSearchParams(request.body.toString())
    return (await loadPages()).bookFromForm(found.scheduling, found.link, form)
  }),

  /** The page to which the link in a host's invitation leads. */
  route('GET /scheduling/invitations/{key}', async ({ parameters: { key } }, caller) => {
    const found = await findInvitation(caller, key)
    if (!found) return notFound()
    const { owner, link } = found
    return htmlPage(`Take part in “${link.name}”?`, `${owner} would see when you have time.`, [
      { text: 'Take part', address: `/scheduling/invitations/${key}/accept` },
      { text: 'Decline', address: `/scheduling/invitations/${key}/decline` },
    ])
  }),

  route('GET /scheduling/invitations/{key}/accept', async ({ parameters: { key } }, caller) => {
    // The invitation is looked up again, because it may have been closed since the page with the
    // two choices was shown.
    const found = await findInvitation(caller, key)
    if (!found) return notFound()
    found.scheduling.takeHostStep(key, 'accept')
    return htmlPage('You take part', 'You can close this tab.', [])
  }),

  route('GET /scheduling/invitations/{key}/decline', async ({ parameters: { key } }, caller) => {
    const found = await findInvitation(caller, key)
    if (!found) return notFound()
    found.scheduling.takeHostStep(key, 'decline')
    return htmlPage('You do not take part', 'You can close this tab.', [])
  }),
]
