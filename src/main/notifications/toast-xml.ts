// Builds the XML that Windows shows in place of a title and a body, and the links that a click on it opens. The click
// can come when the application no longer runs, and the link then starts it.

export type Toast = Readonly<{ launchLink: string; title: string; body: string }>

type Reminder = Readonly<{
  eventId: string
  calendarProvider: string
  notificationType: string
  /** The server's own link to the event. */
  deepLink: string
}>

export const buildToastXml = ({ launchLink, title, body }: Toast): string =>
  [
    `<toast launch="${escapeXml(launchLink)}" activationType="protocol">`,
    '<visual><binding template="ToastGeneric">',
    `<text>${escapeXml(title)}</text><text>${escapeXml(body)}</text>`,
    '</binding></visual></toast>',
  ].join('')

export const buildMailLink = (
  scheme: string,
  { emailId, accountId }: Readonly<{ emailId: string; accountId: string }>,
): string => buildLink(scheme, 'notif', { emailId, accountId })

/** Throws when the server's link is not an absolute address. */
export const buildReminderLink = (
  scheme: string,
  { eventId, calendarProvider, notificationType, deepLink }: Reminder,
): string =>
  deepLink
    ? new URL(deepLink).href
    : buildLink(scheme, 'open_local_page', {
        page: 'calendar_event',
        event_id: eventId,
        calendar_provider: calendarProvider,
        notification_type: notificationType,
      })

const buildLink = (scheme: string, host: string, values: Readonly<Record<string, string>>): string => {
  const link = new URL(`${scheme}://${host}`)
  for (const [name, value] of Object.entries(values)) if (value) link.searchParams.set(name, value)
  return link.href
}

/** Characters that XML cannot contain. Windows shows nothing of a text that it cannot parse. */
const FORBIDDEN = /[^\t\n\r\u0020-\ud7ff\ue000-\ufffd\u{10000}-\u{10ffff}]/gu

const escapeXml = (text: string): string =>
  text
    .replace(FORBIDDEN, '')
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
    .replaceAll("'", '&apos;')
