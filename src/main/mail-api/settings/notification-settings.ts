// Settings for which new mail causes a notification. The server stores them for the user, and for each
// device with its own choice.

import { asAbsoluteIso } from '#main/foundation/absolute-time.ts'
import type { VURaziClient } from '#main/foundation/http/client.ts'
import { keepSession } from '#main/session/hold-session.ts'
import type { MailNotificationMode } from '#shared/mail/notification-modes.ts'
import { isRecord } from '#shared/outside-values.ts'
import { filledText, recordOf, type WireRecord, wordOf } from '#shared/read-fields.ts'
import type { CloudNotificationSettings } from '#shared/types/notifications.ts'
import type { MailApi } from '../mail-api.ts'
import { MailApiError } from '../mail-api-error.ts'
import { unwrapAnswer } from '../transport/envelope.ts'
import { parseCloudNotificationSettings } from '../wire/notifications.ts'
import { notificationDevice } from './notification-device.ts'

/**
 * One batch of new messages, all from a single account. The account is named once for the whole
 * request, so arrivals of two accounts need two requests.
 */
export type ArrivalsRequest = Readonly<{
  platform: string
  accountEmail: string
  /** `receivedAt` is ISO text or the date of a mail header, as in the message. */
  arrivals: readonly Readonly<{ messageId: string; threadId: string; receivedAt: string }>[]
}>

/**
 * A category exists only together with `classified`; the other states carry nothing but their
 * name. Callers therefore have to check `status` before they can read `category`.
 */
export type ArrivalClassification =
  Readonly<{ status: 'classified'; category: string }> | Readonly<{ status: (typeof UNCLASSIFIED)[number] }>

/**
 * One list serves both the type above and the check at run time, so a state added here is accepted
 * by the parser and known to the type at once. `classified` stays out because it needs a category.
 */
const UNCLASSIFIED = ['pending', 'filtered', 'unavailable'] as const
/**
 * Applies to the classification request alone; the settings requests pass no timeout of their own.
 */
const CLASSIFICATION_TIMEOUT_MS = 5000

/**
 * Appends the query that names this device. The path must not have a query of its own, since the
 * question mark is added without looking for one.
 */
const forThisDevice = (path: string): string => `${path}?${new URLSearchParams(notificationDevice())}`

/**
 * The suffix goes in front of the query: `/notification_settings` gives
 * `/api/vu-zodar/settings/notification_settings?...`, and no suffix gives the settings as a whole.
 */
const settingsPath = (suffix = ''): string => forThisDevice(`/api/vu-zodar/settings${suffix}`)

/**
 * Has to run on freshly read settings and before a mode is saved, because the flag arrives only
 * with the server's answer.
 */
const requireDeviceSupport = (settings: CloudNotificationSettings): void => {
  if (settings.device_settings_supported) return
  throw new MailApiError({
    message: 'The server keeps no notification modes for single devices',
    code: 'device_settings_unsupported',
  })
}

/**
 * Throws for a state it does not know instead of treating it as `unavailable`, so a changed
 * protocol shows up as an error.
 */
const parseClassification = (value: unknown): ArrivalClassification => {
  if (!isRecord(value) || !('status' in value))
    throw new MailApiError({ message: 'Notification classification state missing' })
  const category = filledText(value.category)
  // `classified` without a category does not return here. It falls through to the list below,
  // which lacks that word, and so ends as an invalid state.
  if (value.status === 'classified' && category) return { status: value.status, category }
  const status = wordOf(UNCLASSIFIED, value.status)
  if (!status) throw new MailApiError({ message: 'Invalid notification classification state' })
  return { status }
}

/**
 * Runs while the request body is being built, so a single unreadable date stops the whole batch
 * before anything is sent.
 */
const receivedAtIso = (receivedAt: string): string => {
  const time = asAbsoluteIso(receivedAt)
  if (time) return time
  throw new MailApiError({ message: 'Notification arrival without a valid date' })
}

export const notificationSettings = ({ transport }: MailApi) => {
  /**
   * Binds an operation to the user who is signed in when it begins: its requests are only sent under that
   * session.
   */
  const openSession = () => {
    // Read once, when the operation begins. Every later check compares against this value, so a
    // session must be opened before the first await and not after it.
    const sessionId = transport.auth.getSessionId()
    return {
      auth: keepSession(transport.auth),
      // Uses the captured values and not `this`, which lets `captureNotificationSession` hand it
      // out as a bare function.
      assertSame(): void {
        if (transport.auth.getSessionId() === sessionId) return
        throw new MailApiError({ message: 'Another user has signed in meanwhile', code: 'session_changed' })
      },
    }
  }
  type Session = ReturnType<typeof openSession>

  const settingsIn = (client: VURaziClient, action: string, session: Session): CloudNotificationSettings => {
    // The user may have changed while the request was under way. Checking before the answer is
    // unwrapped keeps one user's settings, or an error about them, from reaching the next user.
    session.assertSame()
    const { settings } = unwrapAnswer(client, action)
    return parseCloudNotificationSettings(recordOf(settings).notification_settings)
  }

  const read = async (session: Session): Promise<CloudNotificationSettings> => {
    const action = 'getNotificationSettings'
    const client = await transport.get(action, settingsPath(), undefined, { auth: session.auth })
    return settingsIn(client, action, session)
  }

  // Sends only the fields in `change` and returns the settings from the server's answer, so
  // callers need no second read.
  const save = async (
    session: Session,
    action: string,
    change: WireRecord,
  ): Promise<CloudNotificationSettings> => {
    const path = settingsPath('/notification_settings')
    const client = await transport.patch(action, path, change, { auth: session.auth })
    return settingsIn(client, action, session)
  }

  return {
    /** Returns a check that throws once another user, or nobody, is signed in. */
    captureNotificationSession: (): (() => void) => openSession().assertSame,

    getCloudNotificationSettings: async (): Promise<CloudNotificationSettings> => read(openSession()),

    setEnhancedNotificationsEnabled: async (isEnabled: boolean): Promise<CloudNotificationSettings> =>
      save(openSession(), 'setNotificationSettings', { enhanced_notifications_enabled: isEnabled }),

    async setCloudNotificationMode(mode: MailNotificationMode): Promise<CloudNotificationSettings> {
      // One session covers both the read and the save. If each opened its own, a change of user
      // between them would go unnoticed and the mode would be saved for the wrong user.
      const session = openSession()
      requireDeviceSupport(await read(session))
      return save(session, 'setNotificationSettings', { default_mode: mode })
    },

    /**
     * With null, the account follows the default mode again. Never run two at once, since each sends the
     * modes of all accounts.
     */
    async setCloudAccountNotificationMode(
      accountEmail: string,
      mode: MailNotificationMode | null,
    ): Promise<CloudNotificationSettings> {
      const session = openSession()
      const settings = await read(session)
      requireDeviceSupport(settings)
      const { [accountEmail.trim().toLowerCase()]: _, ...others } = settings.accounts
      // A mode puts the account back under the same key. Null sends the map without it, and that
      // absence is what makes the account follow the default.
      const accounts = mode ? { ...others, [accountEmail.trim().toLowerCase()]: { mode } } : others
      return save(session, 'setAccountNotificationSettings', { accounts })
    },

    /** Makes this device follow the user's modes again. */
    async resetDeviceNotificationSettings(): Promise<CloudNotificationSettings> {
      const action = 'resetDeviceNotificationSettings'
      const session = openSession()
      const path = settingsPath('/notification_settings/device')
      const client = await transport.delete(action, path, undefined, { auth: session.auth })
      return settingsIn(client, action, session)
    },

    /** Returns the assistant's classification of messages that have just arrived, by message id. */
    async getNotificationClassifications(
      { platform, accountEmail, arrivals }: ArrivalsRequest,
      signal?: AbortSignal,
    ): Promise<ReadonlyMap<string, ArrivalClassification>> {
      const action = 'getNotificationClassifications'
      const session = openSession()
      const client = await transport.post(
        action,
        forThisDevice('/api/velmora-agent/notification-classifications'),
        {
          platform,
          account_email: accountEmail,
          arrivals: arrivals.map(({ messageId, threadId, receivedAt }) => ({
            message_id: messageId,
            thread_id: threadId,
            received_at: receivedAtIso(receivedAt),
          })),
        },
        { timeout: CLASSIFICATION_TIMEOUT_MS, signal, auth: session.auth },
      )
      // This answer does not pass through `settingsIn`, so the check for a changed user has to be
      // made here, again before unwrapping.
      session.assertSame()
      const { states } = unwrapAnswer(client, action)
      if (!isRecord(states))
        throw new MailApiError({ message: 'Notification classification response missing' })
      // Built from the requested arrivals and not from the answer: states for other ids are
      // ignored, a requested id without a state makes the whole call throw, and an id given twice
      // yields one entry.
      return new Map(arrivals.map(({ messageId }) => [messageId, parseClassification(states[messageId])]))
    },
  }
}
