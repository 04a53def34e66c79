// Writes the desktop notices, shows them and passes each click on. The callers decide whether a notice is wanted.

import { getLogger } from '#main/foundation/logger.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { t } from '#main/foundation/translations.ts'
import type { Notifications } from '#platform/notifications.ts'
import { buildMailLink, buildReminderLink, buildToastXml } from './toast-xml.ts'

/** What the clicked notice was about. */
export type NotificationClickPayload = Readonly<{
  emailId?: string
  /** An account alone stands for its inbox. */
  accountId?: string
  folderId?: string
  /**
   * Set for a reminder, in place of the mail ids.
   */
  calendar?: Readonly<{
    eventId: string
    calendarProvider?: string
    notificationType?: string
    occurredAt?: string
  }>
}>

type MailTarget = Readonly<{ emailId: string; accountId: string; folderId?: string }>

export type NewMailPayload = MailTarget & Readonly<{ from: string; subject: string }>

/** Describes several messages or conversations by the newest one. */
export type CoalescedNoticePayload = MailTarget &
  Readonly<{ count: number; primaryFrom: string; primarySubject: string }>

/** Names the draft that was restored from the message. */
export type SendFailedNoticePayload = MailTarget & Readonly<{ subject: string }>

/** Every text except the event's id may be empty. */
export type CalendarReminderNoticePayload = Readonly<{
  title: string
  body: string
  eventId: string
  calendarProvider: string
  notificationType: string
  occurredAt: string
  /**
   * When not empty, it replaces the link that is built from the ids. On Windows a reminder is not
   * shown if this cannot be parsed as an absolute address.
   */
  deepLink: string
}>

/**
 * The arguments of one `trackEvent` call, spread into it as they are.
 */
type TrackedEvent = readonly [name: string, properties?: Readonly<Record<string, unknown>>]

type Notice = Readonly<{
  title: string
  body: string
  /**
   * Called only on Windows, where the toast needs a link. Elsewhere the click arrives through the
   * `clicked` callback alone.
   */
  launchLink(scheme: string): string
  click: NotificationClickPayload
  shownEvent: TrackedEvent
  /**
   * Missing for new mail and failed sends, whose clicks are passed on without being tracked.
   */
  clickedEvent?: TrackedEvent
}>

type NotificationServiceOptions = Readonly<{
  notifications: Notifications
  environment: Readonly<{ isWindows: boolean; deepLinkScheme: string }>
}>

/** How many notices can still be clicked, on the screen or in the desktop's list of earlier ones. */
export const MAX_LIVE_NOTIFICATIONS = 100
/** Matches the part of a longer text that a notice shows. No desktop shows more, and some show nothing of a very long text. */
const LONGEST_TEXT = /^.{200}(?=.)/su

const log = getLogger('main')

/**
 * Each notify method hands `#show` a function that composes its notice. `#show` runs it, `#track`
 * puts the result on the screen and keeps the function that withdraws it, and a click comes back
 * through `#passOn` to the one click handler.
 */
export class NotificationService {
  readonly #options: NotificationServiceOptions
  /**
   * The functions that withdraw the notices, the oldest first. A notice that has left the screen can still be clicked,
   * and stays in here.
   */
  readonly #live = new Set<() => void>()
  /**
   * A click that comes before this is set is tracked, if its kind is, and otherwise has no effect.
   */
  #clickHandler: ((payload: NotificationClickPayload) => void) | undefined

  constructor(options: NotificationServiceOptions) {
    this.#options = options
  }

  isSupported(): boolean {
    return this.#options.notifications.isSupported()
  }

  setClickHandler(handler: (payload: NotificationClickPayload) => void): void {
    this.#clickHandler = handler
  }

  notifyNewMail(payload: NewMailPayload): void {
    this.#show('notifyNewMail', () => ({
      title: t('notif.newMailTitle'),
      body: t('notif.newMailBody', { from: payload.from, subject: nameSubject(payload.subject) }),
      ...leadToMail(payload),
      shownEvent: ['notif_new_mail_shown'],
    }))
  }

  notifyNewMailCoalesced(payload: CoalescedNoticePayload): void {
    const { count: n } = payload
    this.#show('notifyNewMailCoalesced', () => ({
      title: t('notif.newMailCoalescedTitle', { n }),
      body: t('notif.newMailCoalescedBody', namePrimary(payload)),
      ...leadToMail(payload),
      shownEvent: ['notif_new_mail_shown', { coalesced: true, count: n }],
    }))
  }

  notifySendFailed(payload: SendFailedNoticePayload): void {
    this.#show('notifySendFailed', () => ({
      title: t('notif.sendFailedTitle'),
      body: t('notif.sendFailedBody', { subject: nameSubject(payload.subject) }),
      ...leadToMail(payload),
      shownEvent: ['notif_send_failed_shown'],
    }))
  }

  notifySnoozeDue(payload: NewMailPayload): void {
    this.#show('notifySnoozeDue', () => ({
      title: t('notif.snoozeDueTitle'),
      body: t('notif.snoozeDueBody', { from: payload.from, subject: nameSubject(payload.subject) }),
      ...leadToMail(payload),
      shownEvent: ['notif_snooze_due_shown'],
      clickedEvent: ['notif_snooze_due_clicked'],
    }))
  }

  notifySnoozeDueCoalesced(payload: CoalescedNoticePayload): void {
    const { count: n } = payload
    this.#show('notifySnoozeDueCoalesced', () => ({
      title: t('notif.snoozeDueCoalescedTitle', { n }),
      body: t('notif.snoozeDueCoalescedBody', namePrimary(payload)),
      ...leadToMail(payload),
      shownEvent: ['notif_snooze_due_shown', { coalesced: true, count: n }],
      clickedEvent: ['notif_snooze_due_clicked', { coalesced: true }],
    }))
  }

  notifyCalendarReminder(payload: CalendarReminderNoticePayload): void {
    const { title, body, eventId, calendarProvider, notificationType, occurredAt } = payload
    this.#show('notifyCalendarReminder', () => ({
      title: title || t('notif.calendarReminderTitle'),
      body: body || t('notif.calendarReminderBody'),
      launchLink: scheme => buildReminderLink(scheme, payload),
      click: {
        calendar: {
          eventId,
          ...(calendarProvider && { calendarProvider }),
          ...(notificationType && { notificationType }),
          ...(occurredAt && { occurredAt }),
        },
      },
      shownEvent: ['notif_calendar_reminder_shown'],
      clickedEvent: ['notif_calendar_reminder_clicked'],
    }))
  }

  /** Withdraws all notices, so that none is left that leads nowhere. */
  closeAll(): void {
    // Read before the set is cleared, for the log line below.
    const count = this.#live.size
    for (const withdraw of this.#live) withdraw()
    this.#live.clear()
    if (count > 0) log.info('[Notifications] closeAll cleared', { count })
  }

  /**
   * Composes only when notices are supported, and inside the `try`, so that a failing translation
   * or link is logged under the operation's name and never reaches the caller. The shown event
   * comes last: a notice that throws on its way does not count as shown.
   */
  #show(operation: string, compose: () => Notice): void {
    if (!this.isSupported()) return
    try {
      const notice = compose()
      this.#track(notice)
      trackEvent(...notice.shownEvent)
    } catch (error) {
      log.warn(`[Notifications] ${operation} failed`, { reason: error })
    }
  }

  #track(notice: Notice): void {
    const { notifications, environment } = this.#options
    // Cut before the toast is built, so that the cut cannot split an XML escape such as `&amp;`.
    const words = { title: cutToShow(notice.title), body: cutToShow(notice.body) }
    const toast = environment.isWindows && {
      toastXml: buildToastXml({ ...words, launchLink: notice.launchLink(environment.deepLinkScheme) }),
    }
    // Makes room before the new notice is added: at 100 the oldest goes, and 99 and the new one
    // make 100 again. It runs after the toast is built, so a link that throws costs no older
    // notice its place.
    while (this.#live.size >= MAX_LIVE_NOTIFICATIONS) this.#withdrawOldest()
    const withdraw = notifications.show({
      ...words,
      ...toast,
      // Both callbacks use `withdraw`, which has no value until `show` has returned, so `show`
      // must not call them while it is still running.
      clicked: () => {
        // Taken out first, so that a handler that calls `closeAll` does not withdraw this notice a
        // second time.
        this.#live.delete(withdraw)
        this.#passOn(notice)
        // Reached even when the handler throws, because `#passOn` catches the error.
        withdraw()
      },
      // A notice that was never shown must not take one of the 100 places.
      failed: () => this.#live.delete(withdraw),
    })
    this.#live.add(withdraw)
  }

  #passOn({ click, clickedEvent }: Notice): void {
    try {
      if (clickedEvent) trackEvent(...clickedEvent)
      this.#clickHandler?.(click)
    } catch (error) {
      log.warn('[Notifications] A click led nowhere', { reason: error })
    }
  }

  #withdrawOldest(): void {
    // A set is iterated in the order of insertion, so its first entry is the oldest notice.
    const [oldest] = this.#live
    if (!oldest) return
    this.#live.delete(oldest)
    oldest()
  }
}

/**
 * The folder goes into the click payload only, and only when it is not empty. The link carries
 * just the message and the account.
 */
const leadToMail = ({ emailId, accountId, folderId }: MailTarget): Pick<Notice, 'click' | 'launchLink'> => ({
  click: { emailId, accountId, ...(folderId && { folderId }) },
  launchLink: scheme => buildMailLink(scheme, { emailId, accountId }),
})

/**
 * A subject of nothing but spaces counts as none. Any other loses the spaces around it.
 */
const nameSubject = (subject: string): string => subject.trim() || t('notif.noSubject')

const namePrimary = ({ primaryFrom, primarySubject }: CoalescedNoticePayload) => ({
  from: primaryFrom,
  subject: nameSubject(primarySubject),
})

/**
 * The pattern counts whole code points, so an emoji is never split, and it needs one more
 * character after the 200. A text of 200 therefore stays as it is, while one of 201 becomes its
 * first 200 and an ellipsis.
 */
const cutToShow = (text: string): string => {
  const [start] = LONGEST_TEXT.exec(text) ?? []
  return start === undefined ? text : `${start}…`
}
