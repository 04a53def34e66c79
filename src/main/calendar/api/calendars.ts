// Lists the calendars and their accounts, and changes their colours.

import { messageOf } from '#shared/outside-values.ts'
import { wireList } from '#shared/read-fields.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import type {
  CalendarAccount,
  CalendarAccountList,
  CalendarColorChange,
  CalendarConnectionStatus,
  CalendarEntry,
  ColorWriteResult,
} from '#shared/types/calendar-accounts.ts'
import type { OutlookCategory } from '#shared/types/calendar-event.ts'
import { _readColorWriteResult, parseCalendarAccountList, parseCalendarEntry } from './account-parser.ts'
import { parseOutlookCategories } from './answer-lists.ts'
import { _readPlatform } from './connection-state.ts'
import { ImapCalendarSessionChangedError } from './errors.ts'
import { type CalendarApi, logCall, payloadOf, readAnswer } from './transport.ts'

/** Adds the calendars of IMAP accounts, which the server does not list. */
export const calendars = ({ transport, imapCalendars }: CalendarApi) => {
  // Null means that the read failed, while an empty list is a real answer, given also when there
  // is no IMAP support. Callers join their fallback with "??", so the difference decides whether
  // older data is used.
  const _readImapAccounts = async (): Promise<readonly CalendarAccount[] | null> => {
    if (!imapCalendars) return []
    try {
      return await imapCalendars.accounts()
    } catch (error) {
      // This error must end the whole call. Turned into null, it would make the callers fall back
      // to remembered accounts, although the accounts or the user have just changed.
      if (error instanceof ImapCalendarSessionChangedError) throw error
      logCall('warn', `IMAP calendar roster unavailable: ${messageOf(error)}`)
      return null
    }
  }

  // After a failed read, the remembered accounts stand in for the current ones. An empty roster
  // that was read successfully stays empty, because "??" replaces only null and undefined.
  const _imapAccounts = async (): Promise<readonly CalendarAccount[]> =>
    (await _readImapAccounts()) ?? imapCalendars?.cachedAccounts() ?? []

  /**
   * If the list cannot be read, any IMAP account counts: "No calendar is connected" would hide the events that are
   * stored on this device.
   */
  const _mayHaveImapCalendar = async (): Promise<boolean> => {
    // After a failed read, the ids of the connected accounts are enough, since only their number
    // matters here. With one connected id and a failed read, the result is still true.
    const found = (await _readImapAccounts()) ?? imapCalendars?.connectedAccountIds() ?? []
    return found.length > 0
  }

  return {
    async getConnectionStatus(): Promise<CalendarConnectionStatus> {
      const action = 'getConnectionStatus'
      const client = await transport.get(action, '/api/ai-calendar/connection-status')
      const payload = payloadOf(readAnswer(client, action))
      const [google, outlook] = [_readPlatform(payload.google), _readPlatform(payload.outlook)]
      logCall('info', 'connection_status', {
        google: google.connected,
        outlook: outlook.connected,
        google_state: google.connectionState ?? 'none',
        outlook_state: outlook.connectionState ?? 'none',
      })
      // The IMAP accounts come last because "||" stops at the first true value. With Google or
      // Outlook connected, they are not read at all, so a failing or changed roster cannot disturb
      // the answer.
      const anyConnected = google.connected || outlook.connected || (await _mayHaveImapCalendar())
      return { google, outlook, anyConnected }
    },

    async listCalendarAccounts(): Promise<CalendarAccountList> {
      const action = 'listCalendarAccounts'
      const client = await transport.get(action, '/api/ai-calendar/accounts')
      const list = parseCalendarAccountList(readAnswer(client, action))
      // The mailboxes are read only after the server's answer has been accepted. If that answer
      // fails, the call ends before it reaches them.
      const ofMailboxes = await _imapAccounts()
      const accounts = [...list.accounts, ...ofMailboxes]
      const colorful = accounts.filter(({ colorWriteCapability }) => colorWriteCapability?.status === 'ok')
      logCall('info', action, { accounts: accounts.length, color_capable: colorful.length })
      // The later keys replace those of the spread list, so their order matters. The server's flag
      // does not count IMAP accounts: false from the server with one mailbox account becomes true.
      return { ...list, accounts, sourcesConnected: list.sourcesConnected || ofMailboxes.length > 0 }
    },

    /** Includes secondary and shared calendars, as their providers list them now. Events carry the same ids. */
    async listCalendars(): Promise<readonly CalendarEntry[]> {
      const action = 'listCalendars'
      const client = await transport.get(action, '/api/ai-calendar/calendars')
      // A row that gives no entry and an entry without an account id both become an empty array,
      // which flatMap removes. One bad row therefore does not spoil the list.
      const ofServer = wireList(payloadOf(readAnswer(client, action)).calendars).flatMap(row => {
        const entry = parseCalendarEntry(row, { accountId: '', platform: 'google' })
        return entry?.accountId ? entry : []
      })
      const ofMailboxes = (await _imapAccounts()).flatMap(account => account.calendars)
      const entries = [...ofServer, ...ofMailboxes]
      const count = (isCounted: (entry: CalendarEntry) => boolean) => entries.filter(isCounted).length
      // The counts treat missing values as unremarkable: an entry without isSelected is not
      // counted as selected, and one without enumerationStatus is not counted as degraded.
      logCall('info', action, {
        count: entries.length,
        primary: count(({ isPrimary }) => isPrimary),
        selected: count(({ isSelected }) => isSelected === true),
        degraded: count(
          ({ enumerationStatus }) => enumerationStatus !== undefined && enumerationStatus !== 'provider',
        ),
      })
      return entries
    },

    /**
     * Lists the categories of an Outlook account. Outlook has no colours for single events: an event takes that of its
     * category.
     */
    async listOutlookCategories(accountEmail: string): Promise<readonly OutlookCategory[]> {
      const action = 'listOutlookCategories'
      const client = await transport.get(action, '/api/ai-calendar/outlook-categories', {
        account_email: accountEmail,
      })
      const categories = parseOutlookCategories(readAnswer(client, action))
      logCall('info', action, { count: categories.length })
      return categories
    },

    /** Returns a refusal as a result. Throws only when no answer came. */
    async updateCalendarColor(change: CalendarColorChange): Promise<ColorWriteResult> {
      const { calendarId, accountId, color, foregroundColor } = change
      const action = 'updateCalendarColor'
      // The id is encoded because a slash or "#" in it would otherwise change the path: "a/b#c"
      // becomes "a%2Fb%23c".
      const path = `/api/ai-calendar/calendars/${encodeURIComponent(calendarId)}/color`
      const body = { account_id: accountId, color, foreground_color: foregroundColor ?? null }
      const client = await transport.put(action, path, { body })
      // The body is read directly instead of through readAnswer, so that a refusal reaches the
      // caller as a status and not as an exception.
      const read = _readColorWriteResult(client.data)
      // A body that claims success does not outweigh a failed request: status "ok" with client.ok
      // false becomes "error". Any other status is kept, because it says more about the refusal.
      const result: ColorWriteResult = read.status === 'ok' && !client.ok ? { status: 'error' } : read
      // Logged as hashes, because both ids can be an address.
      const [calendar, account] = [calendarId, accountId].map(shortHash)
      logCall('info', action, { calendar_id: calendar, account_id: account, status: result.status })
      return result
    },
  }
}
