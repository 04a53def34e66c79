// Keeps what the server has last said about notifications: the user's settings, and its verdict on each recent message.

import { canonicalPlatform, isImapAccountId } from '#shared/mail/account-ids.ts'
import { foldAddress } from '#shared/mail/addresses.ts'
import type { MailNotificationMode } from '#shared/mail/notification-modes.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import type { Account } from '#shared/types/account.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type {
  CloudNotificationSettings,
  NotificationAnchor,
  NotificationDelivery,
  NotificationSnapshot,
} from '#shared/types/notifications.ts'

export type ClassificationState =
  | Readonly<{ status: 'classified'; category: string }>
  | Readonly<{ status: 'filtered' | 'pending' | 'unavailable' }>

/** A message that the badge may count. */
export type BadgeTodo = Readonly<{
  kind: string
  /** Only "active" ones are counted. */
  status: string
  category: string
  meta: Readonly<{
    accountEmail: string
    platform: string
    messageId: string
    /** Used when `messageId` is empty. */
    emailId?: string
    threadId: string
    date: string
  }>
}>

export type NotificationEvents = {
  /** Emitted when the settings have changed, or the verdict on some mail. */
  notificationStateChanged: []
  notificationDeliveries: [deliveries: readonly NotificationDelivery[]]
}

type AccountAddress = Pick<Account, 'email'>

export class NotificationSyncState {
  settings: CloudNotificationSettings | null = null
  /** The settings of the last run, which count until the server answers. */
  formerSettings: CloudNotificationSettings | null = null
  #classifying: Pick<NotificationSnapshot, 'classification_enabled' | 'unavailable_accounts'> = {}
  readonly #anchors = new Map<string, NotificationAnchor>()
  readonly #listeners = new Set<() => void>()

  apply(snapshot: NotificationSnapshot): void {
    if (snapshot.reset) this.#anchors.clear()
    // What a later snapshot leaves out stays as it was.
    const { classification_enabled = this.#classifying.classification_enabled } = snapshot
    const { unavailable_accounts = this.#classifying.unavailable_accounts } = snapshot
    this.#classifying = omitUndefined({ classification_enabled, unavailable_accounts })
    if (snapshot.settings) this.settings = snapshot.settings
    for (const anchor of snapshot.classifications) this.#anchor(anchor)
    this.#announce()
  }

  applySettings(settings: CloudNotificationSettings): void {
    this.settings = settings
    this.#announce()
  }

  clear(): void {
    this.settings = null
    this.formerSettings = null
    this.#classifying = {}
    this.#anchors.clear()
    this.#listeners.clear()
  }

  /** Calls the listener until the state is cleared. */
  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  mode(account?: AccountAddress | null): MailNotificationMode {
    const settings = this.settings ?? this.formerSettings
    if (!settings) return 'all'
    const own = account && settings.accounts[account.email.toLowerCase()]
    return own?.mode ?? settings.default_mode
  }

  /**
   * Whether the server classifies the account's mail. IMAP mail counts as classified only when the server has said so.
   */
  isClassified(accountId: string): boolean {
    const { classification_enabled: isEnabled, unavailable_accounts: unavailable } = this.#classifying
    if (isEnabled === false || unavailable?.includes(accountId)) return false
    return !isImapAccountId(accountId) || unavailable !== undefined
  }

  classifications(
    account: Pick<Account, 'id' | 'email' | 'platform'>,
    emails: readonly Pick<EmailRow, 'id' | 'threadId' | 'date'>[],
  ): ReadonlyMap<string, ClassificationState> {
    const anchors = [...this.#anchors.values()].filter(anchor => isAnchorOf(anchor, account))
    const byMessage = new Map(anchors.map(anchor => [anchor.message_id, anchor]))
    const latestByThread = new Map<string, number>()
    for (const { thread_id: threadId, date } of anchors)
      latestByThread.set(threadId, Math.max(latestByThread.get(threadId) ?? 0, Date.parse(date) || 0))
    const isUnavailable =
      this.#classifying.classification_enabled === false ||
      this.#classifying.unavailable_accounts?.includes(account.id)

    const classify = ({ id, threadId, date }: (typeof emails)[number]): ClassificationState => {
      const anchor = byMessage.get(id)
      if (anchor?.status === 'classified') return { status: 'classified', category: anchor.category }
      if (anchor) return { status: anchor.status }
      // A later message of the conversation speaks for this one.
      if ((latestByThread.get(threadId || id) ?? 0) > Date.parse(date)) return { status: 'filtered' }
      return { status: isUnavailable ? 'unavailable' : 'pending' }
    }
    return new Map(emails.map(email => [email.id, classify(email)]))
  }

  badgeTodos(): readonly BadgeTodo[] {
    return [...this.#anchors.values()]
      .filter(({ status }) => status === 'classified')
      .map(({ category, account, platform, message_id, thread_id, date }) => ({
        kind: 'mail',
        status: 'active',
        category,
        meta: { accountEmail: account, platform, messageId: message_id, threadId: thread_id, date },
      }))
  }

  /** Stores the verdict on a message. A to-do belongs to one message at a time. */
  #anchor(anchor: NotificationAnchor): void {
    const key = keyOf(anchor)
    const replaced = this.#anchors.get(key)
    if (anchor.todo_id) {
      for (const [otherKey, other] of this.#anchors)
        if (other.todo_id === anchor.todo_id) this.#anchors.delete(otherKey)
    }
    if (anchor.deleted || !anchor.message_id) return
    this.#anchors.set(key, { ...anchor, todo_id: anchor.todo_id || (replaced?.todo_id ?? '') })
  }

  #announce(): void {
    for (const listener of this.#listeners) listener()
  }
}

const keyOf = ({ platform, account, message_id: messageId }: NotificationAnchor): string =>
  JSON.stringify([canonicalPlatform(platform), foldAddress(account), messageId])

const isAnchorOf = (anchor: NotificationAnchor, account: Pick<Account, 'email' | 'platform'>): boolean => {
  const provider = canonicalPlatform(anchor.platform)
  return (
    provider !== null &&
    provider === canonicalPlatform(account.platform) &&
    foldAddress(anchor.account) === foldAddress(account.email)
  )
}
