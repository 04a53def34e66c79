/*
 * Reads and changes the user's settings for the inbox, notifications, calendar notifications and
 * account order, and tells the categories of newly arrived messages. The settings lie in four
 * stores, which settingsAnswer joins into one answer. Apart from the account order, each settings
 * change writes to its store first and then returns that whole answer, so the client sees the
 * state after its change.
 */
import { z } from 'zod'
import { isMailNotificationMode, type MailNotificationMode } from '#shared/mail/notification-modes.ts'
import { ok } from '../../answers.ts'
import { CalendarNotifications, calendarNotifications } from '../../calendar/notification-settings.ts'
import { accountOrder } from '../../mail/accounts.ts'
import { Categories, InboxSettings, inboxSettings } from '../../mail/inbox-settings.ts'
import { categoryOf } from '../../mail/mail-category.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { deviceOf, notificationState } from '../../mail/notification-state.ts'
import { type RouteRequest, userRoute } from '../../router.ts'
import type { UserStore } from '../../store/user-store.ts'

const SETTINGS = '/api/vu-zodar/settings'

const AccountOrder = z.object({ account_order: z.array(z.string()) })

const Mode = z.custom<MailNotificationMode>(isMailNotificationMode)

/**
 * An account that is listed under accounts must have a mode, although accounts itself may be left
 * out.
 */
const NotificationChange = z.object({
  enhanced_notifications_enabled: z.boolean().optional(),
  default_mode: Mode.optional(),
  accounts: z.record(z.string(), z.object({ mode: Mode })).optional(),
})

/**
 * The mailbox is named by provider and address here, not by an account id.
 */
const Arrivals = z.object({
  platform: z.string(),
  account_email: z.string(),
  arrivals: z.array(z.object({ message_id: z.string() })),
})

/**
 * The inbox settings are spread first, so the three named keys after them would win over fields of
 * the same name.
 */
const settingsAnswer = (request: RouteRequest, store: UserStore) => {
  // Notification settings are looked up for the device that sends the request.
  const notification_settings = store.of(notificationState).settings(deviceOf(request))
  return ok({
    settings: {
      ...store.of(inboxSettings).get(),
      notification_settings,
      calendar_notification_settings: store.of(calendarNotifications).get(),
      account_order: store.of(accountOrder).get(),
    },
    promo_signature_campaign_line: 'Sent with Vedovud',
    promo_signature_off_hint: 'Your mail goes out without the line.',
    promo_signature_confirm_line: 'Leave the line out of all your mail?',
  })
}

export default [
  userRoute(`GET ${SETTINGS}`, settingsAnswer),

  /** Changes only the fields that the request contains. */
  userRoute(`PUT ${SETTINGS}`, (request, store) => {
    const settings = store.of(inboxSettings)
    // The merge is shallow. A nested object in the request replaces the stored one as a whole.
    settings.set({ ...settings.get(), ...request.readBody(InboxSettings.partial()) })
    return settingsAnswer(request, store)
  }),

  userRoute(`PUT ${SETTINGS}/accounts/order`, (request, store) => {
    // The Set drops repeated ids and keeps the first place of each: b, a, b is stored as b, a.
    store.of(accountOrder).set([...new Set(request.readBody(AccountOrder).account_order)])
    return ok()
  }),

  userRoute(`PATCH ${SETTINGS}/unified_category_settings`, (request, store) => {
    const settings = store.of(inboxSettings)
    const before = settings.get()
    // Merges one level deeper than the general PUT, so categories that the request leaves out keep
    // their values.
    const categories = { ...before.unified_category_settings, ...request.readBody(Categories.partial()) }
    settings.set({ ...before, unified_category_settings: categories })
    return settingsAnswer(request, store)
  }),

  userRoute(`PATCH ${SETTINGS}/notification_settings`, (request, store) => {
    store.of(notificationState).change(deviceOf(request), request.readBody(NotificationChange))
    return settingsAnswer(request, store)
  }),

  userRoute(`PATCH ${SETTINGS}/calendar_notification_settings`, (request, store) => {
    const settings = store.of(calendarNotifications)
    settings.set({ ...settings.get(), ...request.readBody(CalendarNotifications.partial()) })
    return settingsAnswer(request, store)
  }),

  userRoute(`DELETE ${SETTINGS}/notification_settings/device`, (request, store) => {
    store.of(notificationState).reset(deviceOf(request))
    return settingsAnswer(request, store)
  }),

  userRoute('POST /api/velmora-agent/notification-classifications', (request, store) => {
    const { platform: provider, account_email: address, arrivals } = request.readBody(Arrivals)
    // Both provider and address must match. If no mailbox does, the request still succeeds and
    // every message is reported as unavailable.
    const mailbox = store
      .of(mailboxes)
      .all.find(candidate => candidate.provider === provider && candidate.owner.address === address)
    const classify = (messageId: string) => {
      const message = mailbox?.find(messageId)
      if (!message) return { status: 'unavailable' }
      return { status: 'classified', category: categoryOf(message) }
    }
    // The answer is keyed by message id, so an id that arrives twice gives a single entry.
    return ok({ states: Object.fromEntries(arrivals.map(({ message_id: id }) => [id, classify(id)])) })
  }),
]
