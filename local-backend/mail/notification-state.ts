import { randomUUID } from 'node:crypto'
import type { MailNotificationMode } from '#shared/mail/notification-modes.ts'
import type {
  CalendarReminderDelivery,
  NotificationAnchor,
  NotificationDelivery,
} from '#shared/types/notifications.ts'
import type { SampleMessage } from '../sample/records.ts'
import { keptRecords, keptValue } from '../store/kept.ts'
import type { UserStore } from '../store/user-store.ts'
import { allAccounts } from './accounts.ts'
import { categoryOf, type MailCategory } from './mail-category.ts'
import type { Mailbox } from './mailbox.ts'
import { type MailboxChange, mailboxes } from './mailboxes.ts'

type Modes = Readonly<{
  default_mode: MailNotificationMode
  accounts: Readonly<Record<string, Readonly<{ mode: MailNotificationMode }>>>
}>

type Change = Partial<Modes> & Readonly<{ enhanced_notifications_enabled?: boolean }>

/** An entry and the version of the state in which it was added. */
type Versioned<Entry> = Readonly<{ version: number; entry: Entry }>

const USER_MODES: Modes = { default_mode: 'all', accounts: {} }

const deviceModes = keptRecords<Modes>('device-notification-modes')
const enhancedOptIn = keptValue('enhanced-notifications', false)

/**
 * Decides which new mail brings a notification. Devices can have settings of their own. While the user has
 * enhanced notifications on, new sample mail is classified, and notifications are sent for what matters.
 */
class NotificationState {
  readonly #store: UserStore
  readonly #anchors: Versioned<NotificationAnchor>[] = []
  readonly #deliveries: Versioned<NotificationDelivery>[] = []
  readonly #firstVersion = Date.now()
  #version = this.#firstVersion
  #settingsVersion = this.#firstVersion
  /** The ids of IMAP accounts that devices were last told. */
  #imapAccounts: readonly string[] = []
  #changed = new AbortController()

  constructor(store: UserStore) {
    this.#store = store
    store.of(mailboxes).onChange(change => this.#classifyNewMail(change))
  }

  /** Aborts at the next change. */
  get changed(): AbortSignal {
    return this.#changed.signal
  }

  /** Returns the settings that apply to a device. */
  settings(deviceId: string) {
    const own = this.#store.of(deviceModes).get(deviceId)
    return {
      device_settings_supported: true,
      device_override: own !== undefined,
      device_limit_reached: false,
      enhanced_notifications_enabled: this.#store.of(enhancedOptIn).get(),
      ...(own ?? USER_MODES),
    }
  }

  /**
   * Changes settings. Enhanced notifications are switched on for the user, and modes only for the device that
   * sends them.
   */
  change(deviceId: string, { enhanced_notifications_enabled: isEnhanced, ...modes }: Change): void {
    const devices = this.#store.of(deviceModes)
    this.#store.transaction(() => {
      if (isEnhanced !== undefined) this.#store.of(enhancedOptIn).set(isEnhanced)
      if (Object.keys(modes).length > 0)
        devices.set(deviceId, { ...(devices.get(deviceId) ?? USER_MODES), ...modes })
    })
    this.#settingsVersion = this.#advance()
  }

  reset(deviceId: string): void {
    this.#store.of(deviceModes).delete(deviceId)
    this.#settingsVersion = this.#advance()
  }

  /** Sets or changes the category of a message, without a notification. */
  classify({ provider, owner }: Mailbox, message: SampleMessage, category: MailCategory): void {
    const entry: NotificationAnchor = {
      ...placeOf(provider, owner.address, message),
      category,
      todo_id: '',
      status: 'classified',
      notify: category !== 'cleanup',
    }
    this.#anchors.push({ version: this.#advance(), entry })
  }

  /** Sends the reminder of a calendar event. Its details can be chosen for tests. */
  remind(details: Partial<Omit<CalendarReminderDelivery, 'delivery_type'>> = {}): CalendarReminderDelivery {
    const reminder: CalendarReminderDelivery = {
      delivery_type: 'calendar_reminder',
      delivery_id: randomUUID(),
      event_id: 'sample-event',
      calendar_provider: 'google',
      notification_type: 'reminder',
      title: 'Planning the spring evening',
      body: 'Begins in 10 minutes',
      deep_link: 'vedovud://open_local_page?page=calendar_event&event_id=sample-event',
      occurred_at: new Date().toISOString(),
      ...details,
    }
    this.deliver(reminder)
    return reminder
  }

  /** Sends a notification. A repeated entry is sent again. */
  deliver(entry: NotificationDelivery): void {
    this.#deliveries.push({ version: this.#advance(), entry })
  }

  /**
   * Returns what a device does not know yet: everything when its version is from another run, nothing when it
   * is up to date.
   */
  snapshotAfter(knownVersion: string, deviceId: string) {
    this.#updateImapAccounts()
    const version = Number(knownVersion)
    if (version === this.#version) return undefined
    const isKnown = version >= this.#firstVersion && version < this.#version
    const listNew = <Entry>(entries: readonly Versioned<Entry>[]): readonly Entry[] =>
      entries.filter(entry => !isKnown || entry.version > version).map(({ entry }) => entry)
    return {
      version: String(this.#version),
      reset: !isKnown,
      classifications: listNew(this.#anchors),
      deliveries: listNew(this.#deliveries),
      ...((!isKnown || this.#settingsVersion > version) && {
        settings: this.settings(deviceId),
        classification_enabled: this.#isClassifying(),
        unavailable_accounts: this.#imapAccounts,
      }),
    }
  }

  /** Notices new IMAP accounts. Devices have to know them, because their mail is not classified here. */
  #updateImapAccounts(): void {
    const present = allAccounts(this.#store)
      .filter(({ provider }) => provider === 'imap')
      .map(({ accountId }) => accountId)
    if (present.join() === this.#imapAccounts.join()) return
    this.#imapAccounts = present
    this.#settingsVersion = this.#advance()
  }

  #isClassifying(): boolean {
    return this.#store.sample !== undefined && this.#store.of(enhancedOptIn).get()
  }

  #classifyNewMail({ type, mailbox, ...change }: MailboxChange): void {
    if (type !== 'added' || !('message' in change) || !this.#isClassifying()) return
    const { message } = change
    const { provider, owner } = mailbox
    const isNews = message.unread && message.folderIds.includes(mailbox.folderId('inbox'))
    if (provider === 'imap' || !isNews || message.from.address === owner.address) return
    const category = categoryOf(message)
    this.classify(mailbox, message, category)
    if (category === 'cleanup') return
    this.deliver({
      ...placeOf(provider, owner.address, message),
      event_id: `mail-${message.id}`,
      category,
      sender: `${message.from.name} <${message.from.address}>`,
      subject: message.subject,
    })
  }

  #advance(): number {
    this.#version += 1
    this.#changed.abort()
    this.#changed = new AbortController()
    return this.#version
  }
}

const placeOf = (platform: string, account: string, { id, threadId, date }: SampleMessage) => ({
  platform,
  account,
  message_id: id,
  thread_id: threadId,
  date: new Date(date).toISOString(),
})

export const notificationState = (store: UserStore): NotificationState => new NotificationState(store)

export const deviceOf = ({ query }: Readonly<{ query: URLSearchParams }>): string =>
  query.get('notification_device_id') ?? ''
