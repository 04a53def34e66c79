import type { CalendarEvent, CalendarSource, ReminderMinutes } from './calendar-event.ts'

/** Whether colours of one kind can be written for an account. */
export type ColorCapability = Readonly<{
  status: 'ok' | 'reconnect_required' | 'not_supported'
  scopeKeys?: readonly string[]
  /** The permission that is missing. */
  scopeRequired?: string
  message?: string
}>

export type CalendarEntry = Readonly<{
  /** The id that events carry as `calendarId`. */
  id: string
  accountId: string
  name: string
  color?: string
  isPrimary: boolean
  /** Also true for a colleague's calendar that the user may edit. */
  isOwner: boolean
  isActuallyOwned?: boolean
  /** When absent, only the primary calendar is shown. */
  isSelected?: boolean
  /** "provider" for an entry that the provider has just listed. Any other is less reliable. */
  enumerationStatus?: string
  platform: CalendarSource
  canEdit?: boolean
  canCreate?: boolean
  canDelete?: boolean
  canInvite: boolean
  canReply: boolean
}>

export type CalendarAccount = Readonly<{
  /** Same as the id of the mail account. */
  id: string
  platform: CalendarSource
  email: string
  displayName: string
  isPrimary: boolean
  calendars: readonly CalendarEntry[]
  /** For colours of calendars. Absent counts as not supported. */
  colorWriteCapability?: ColorCapability
  /** For colours of single events. */
  eventColorCapability?: ColorCapability
  /** Null when the account has no out-of-office blocks. */
  outOfOffice: 'full' | 'no_decline' | null
}>

export type CalendarAccountList = Readonly<{
  accounts: readonly CalendarAccount[]
  defaultAccountId: string | null
  sourcesConnected: boolean
}>

export type CalendarColorChange = Readonly<{
  calendarId: string
  accountId: string
  /** A colour such as "#33b679". */
  color: string
  foregroundColor?: string
}>

export type ColorWriteResult = Readonly<{
  status: 'ok' | 'reconnect_required' | 'forbidden' | 'not_found' | 'not_supported' | 'error'
  message?: string
  /** The colour that the provider has stored. */
  color?: string
}>

/** Connection to one provider. `oauthUrl` starts its authorisation. */
export type CalendarPlatformConnection = Readonly<{
  connected: boolean
  oauthUrl: string | null
  syncStatus?: 'syncing' | 'disabled' | 'not_synced' | null
  connectionState?: 'connected' | 'not_connected' | 'needs_reconnect' | 'blocked_by_org_policy' | null
}>

export type CalendarConnectionStatus = Readonly<{
  google: CalendarPlatformConnection
  outlook: CalendarPlatformConnection
  /** Also true for the calendar of an IMAP account. */
  anyConnected: boolean
}>

export type CalendarNotificationSettings = Readonly<{
  /** Null for no reminder. */
  defaultReminderMinutes: ReminderMinutes | null
  enabled: boolean
}>

export type EventAttachmentUpload = Readonly<{
  eventId: string
  platform: string
  accountEmail: string
  filename: string
  mimeType: string
  fileBytes: Uint8Array
}>

export type EventAttachmentRef = Readonly<{
  eventId: string
  platform: string
  accountEmail: string
  attachmentId: string
}>

export type EventAttachmentResult = Readonly<{
  eventId: string
  event?: CalendarEvent
  /** Set when the answer lacks the event, which must be read again. */
  refreshRequired: boolean
}>

type WriteRights = Readonly<{
  canEdit: boolean
  canCreate: boolean
  canDelete: boolean
  canInvite: boolean
  canReply: boolean
}>

/** One calendar of a subscription. */
export type SubscriptionCalendar = WriteRights &
  Readonly<{
    calendarId: string
    name: string
    color?: string
    /** False for a list of tasks. */
    supportsEvents: boolean
    enabled: boolean
    lastSyncStatus?: string
    totalEvents?: number
  }>

/** A feed or a CalDAV server that the backend polls for the user. */
export type CalendarSubscription = WriteRights &
  Readonly<{
    sourceId: string
    kind: 'caldav' | 'ics'
    displayName: string
    displayUrl: string
    host: string
    authKind: 'basic' | 'none'
    username: string | null
    isProviderSubscription: boolean
    pollIntervalS: number
    status: 'active' | 'auth_failed' | 'unreachable' | 'disabled'
    lastErrorCode: string | null
    /** Seconds since 1970. */
    lastSuccessAt: number | null
    consecutiveFailures: number
    calendars: readonly SubscriptionCalendar[]
  }>

/** What the server has found behind an address that the user typed. */
export type CalendarSourceDiscovery = Readonly<{
  kind: 'caldav' | 'ics'
  /** Null for a feed, whose address is what the user typed. */
  url: string | null
  displayUrl: string
  /** The host that was found. The user sees it before being asked for a password. */
  origin: string
  needsCredentials: boolean
  providerId: string | null
  displayName: string | null
  /** Page on which the provider explains its application passwords. */
  credentialHelpUrl: string | null
  /** Kind of password, such as "app_password". */
  credentialLabel: string | null
  /** Kind of user name, such as "email". */
  usernameHint: string | null
  derivedFrom: string | null
}>

/** A CalDAV provider that the server knows. */
export type CalendarSourceProvider = Readonly<{
  providerId: string
  host: string
  displayName: string
  credentialLabel: string
  credentialHelpUrl: string | null
  usernameHint: string
  emailDomains: readonly string[]
}>

/** Only CalDAV uses `username`, `password` and `providerId`. */
export type SourceConnectParams = Readonly<{
  kind: 'caldav' | 'ics'
  url: string
  displayName: string | null
  username: string | null
  password: string | null
  providerId: string | null
}>

export type SourceChanges = Readonly<{
  displayName?: string
  pollIntervalS?: number
  color?: string
  /** Maps calendar ids to whether they are shown. */
  calendarEnabled?: Readonly<Record<string, boolean>>
}>

/**
 * For a CalDAV account, a new password, with the user name only if that is new too. For a feed, its new
 * address.
 */
export type SourceCredentials = Readonly<{ password: string; username?: string }> | Readonly<{ url: string }>

export type SharingPlatform = 'google' | 'outlook'
export type SharingRole = 'none' | 'freeBusyRead' | 'limitedRead' | 'read' | 'write'

/** What one person, or everybody in the organisation, may do with a calendar. */
export type SharingPermission = Readonly<{
  id: string
  role: SharingRole
  email: string | null
  name: string | null
  isOrgDefault: boolean
  isRemovable: boolean
  isInsideOrganization: boolean
  /** Empty when the server does not say. */
  allowedRoles: readonly SharingRole[]
}>

/** Who may see the main calendar of an account. */
export type SharingPermissionList = Readonly<{
  accountEmail: string
  permissions: readonly SharingPermission[]
  editable: boolean
  /** Null when the server does not say. */
  platform: SharingPlatform | null
}>

/** Without `accountEmail`, the server chooses the account. */
export type SharingAccount = Readonly<{ accountEmail?: string }>
export type ShareCalendarParams = SharingAccount & Readonly<{ email: string; role: SharingRole }>
export type SharingPermissionChange = SharingAccount & Readonly<{ permissionId: string; role: SharingRole }>
export type SharingMutationResult = Readonly<{ accountEmail: string; permission: SharingPermission }>

export type ColleagueEventsParams = Readonly<{
  email: string
  /** Start as an instant, as is `end`. */
  start: string
  end: string
  accountEmail?: string
}>

export type ColleagueEventsResult = Readonly<{
  events: readonly CalendarEvent[]
  colleagueEmail: string
  /** "free_busy" when the server may only tell when this person is busy. */
  viewType: 'full' | 'free_busy'
  totalCount: number
}>

export type AttendeeFreeBusyParams = Readonly<{
  platform: string
  attendees: readonly string[]
  /** A day in `timezone`, such as "2026-09-08". */
  date: string
  timezone: string
  accountEmail?: string
  durationMinutes?: number
}>

export type FreeBusyBlock = Readonly<{
  status: 'busy' | 'tentative' | 'oof' | 'working_elsewhere'
  start: string
  end: string
}>

/** When a person is busy. Only a "known" schedule without blocks means free. */
export type FreeBusySchedule = Readonly<{
  email: string
  status: 'known' | 'unknown'
  blocks: readonly FreeBusyBlock[]
}>

export type FreeBusySuggestion = Readonly<{ start: string; end: string; outsideUsualHours: boolean }>

export type AttendeeFreeBusyResult = Readonly<{
  schedules: readonly FreeBusySchedule[]
  suggestions: readonly FreeBusySuggestion[]
  /** How many of the `total` people have a calendar that was read. */
  queried: number
  total: number
  coverage: 'full' | 'partial'
  /** Whether the provider asks for fewer requests for now. */
  throttled: boolean
}>

export type PublicHoliday = Readonly<{
  /** A date such as "2026-12-25". */
  date: string
  localName: string
  name: string
  /** False for a holiday of some regions only. */
  global: boolean
}>

export type PublicHolidaysParams = Readonly<{ countryCode: string; years: readonly number[] }>
export type PublicHolidays = Readonly<{ countryCode: string; holidays: readonly PublicHoliday[] }>
/** `countryCode` has two capital letters. */
export type HolidayCountry = Readonly<{ countryCode: string; name: string }>

export type LocationSearchParams = Readonly<{
  query: string
  /** Place of the device. Near places come first. */
  near?: Readonly<{ latitude: number; longitude: number }>
}>

export type LocationSuggestion = Readonly<{
  id: string
  name: string
  address: string
  latitude: number
  longitude: number
  /** In capital letters. */
  countryCode?: string
}>

/** Addresses of the servers of public maps, without a slash at the end. */
export type MapServers = Readonly<{
  /** Serves pictures as `/zoom/column/row.png`. */
  tiles: string
  googleMaps: string
  naverMap: string
}>
