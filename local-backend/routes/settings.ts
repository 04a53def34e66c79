/*
 * Gives a user's clients their inbox settings and sorts new mail for notifications. Two pieces of
 * state lie behind the settings: one object that all the user's devices share, which the routes
 * change in place, and notification settings looked up by the device of the request. Each settings
 * route ends in the same answer, so a client gets the complete settings back after a change. The
 * classification route only reads the mailboxes.
 */
import { json } from '../answers.ts'
import { mailboxes } from '../mailboxes.ts'
import { deviceOf, notificationState } from '../notification-state.ts'
import type { ReceivedRequest } from '../router.ts'
import { userRoute } from '../sessions.ts'
import type { BackendStore } from '../store.ts'

type Fields = Readonly<Record<string, unknown>>
type ArrivalsRequest = Readonly<{
  platform: string
  account_email: string
  arrivals: readonly Readonly<{ message_id: string; received_at: string }>[]
}>

const SETTINGS = '/api/vu-zodar/settings'

/** Shared by all clients of the user. */
const inboxSettings = (): Record<string, unknown> => ({
  promo_signature_enabled: true,
  promo_signature_disabled_accounts: [],
  unified_category_settings: { enabled: false, categories: [] },
})

/**
 * `notification_settings` comes after the spread, so the device's own settings win even if a PUT
 * has stored that key in the shared object.
 */
const settingsAnswer = (request: ReceivedRequest, store: BackendStore) => {
  const notification_settings = store.of(notificationState).settings(deviceOf(request))
  return json({
    status: 0,
    settings: { ...store.of(inboxSettings), notification_settings },
    promo_signature_campaign_line: 'Sent with Vedovud',
    promo_signature_off_hint: 'Your mail goes out without the line.',
    promo_signature_confirm_line: 'Leave the line out of all your mail?',
  })
}

export default [
  userRoute(`GET ${SETTINGS}`, settingsAnswer),

  /** What a request does not name stays. */
  userRoute(`PUT ${SETTINGS}`, (request, store) => {
    // Merges only the top level: a body with `unified_category_settings: { enabled: true }`
    // replaces the whole nested object and its `categories`.
    Object.assign(store.of(inboxSettings), request.json())
    return settingsAnswer(request, store)
  }),

  userRoute(`PATCH ${SETTINGS}/unified_category_settings`, (request, store) => {
    const settings = store.of(inboxSettings)
    const before = settings.unified_category_settings as Fields
    // Merges one level deeper than PUT: `{ enabled: true }` over `{ enabled: false, categories: []
    // }` keeps `categories`. A list that is sent replaces the old one.
    settings.unified_category_settings = { ...before, ...(request.json() as Fields) }
    return settingsAnswer(request, store)
  }),

  userRoute(`PATCH ${SETTINGS}/notification_settings`, (request, store) => {
    store.of(notificationState).change(deviceOf(request), request.json() as Fields)
    return settingsAnswer(request, store)
  }),

  userRoute(`DELETE ${SETTINGS}/notification_settings/device`, (request, store) => {
    store.of(notificationState).reset(deviceOf(request))
    return settingsAnswer(request, store)
  }),

  /** Mail that people wrote needs the user; the rest can be cleaned up. */
  userRoute('POST /api/velmora-agent/notification-classifications', (request, store) => {
    const { platform, account_email: address, arrivals } = request.json() as ArrivalsRequest
    const mailbox = store
      .of(mailboxes)
      .all.find(candidate => candidate.provider === platform && candidate.owner.address === address)
    // Without a matching mailbox every id becomes `unavailable`, so the request still succeeds.
    const classify = (messageId: string) => {
      const message = mailbox?.find(messageId)
      if (!message) return { status: 'unavailable' }
      return { status: 'classified', category: message.isBulk ? 'cleanup' : 'needs_you' }
    }
    return json({
      status: 0,
      states: Object.fromEntries(arrivals.map(({ message_id: id }) => [id, classify(id)])),
    })
  }),
]
