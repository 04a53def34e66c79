import type { CalendarEvent, CalendarSource, ReminderMinutes } from './calendar-event.ts'

/** Whether colours of one kind can be written for an account. */
export type ColorCapability = Readonly<{
  status: 'ok' | 'reconnect_required' | 'not_supported'
  scopeKeys?: readonly string[]
  /** The permission that would make it possible. */
  scopeRequired?: string
  message?: string
}>

export type CalendarEntry = Readonly<{
  /** What events carry as `calendarId`. */
  id: string
  accountId: string
  name: string
  color?: string
  isPrimary: boolean
  /** True also for a colleague's calendar that the user may edit. */
  isOwner: boolean
  isActuallyOwned?: boolean
  /** Absent counts as shown only for the primary calendar. */
  isSelected?: boolean
  /** "provider" for a live entry; anything else is second best. */
  enumerationStatus?: string
  platform: CalendarSource
  canEdit?: boolean
  canCreate?: boolean
  canDelete?: boolean
  canInvite: boolean
  canReply: boolean
}>

export type CalendarAccount = Readonly<{
  /** As the mailbox's account id. */
  id: string
  platform: CalendarSource
  email: string
  displayName: string
  isPrimary: boolean
  calendars: readonly CalendarEntry[]
  /** Of its calendars; absent counts as not supported. */
  colorWriteCapability?: ColorCapability
  /** Of single events. */
  eventColorCapability?: ColorCapability
  /** Null when the account knows no out-of-office blocks. */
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
  /** Such as "#33b679". */
  color: string
  foregroundColor?: string
}>

export type ColorWriteResult = Readonly<{
  status: 'ok' | 'reconnect_required' | 'forbidden' | 'not_found' | 'not_supported' | 'error'
  message?: string
  /** What the provider made of it. */
  color?: string
}>

/** How one provider stands. `oauthUrl` begins its authorisation. */
export type CalendarPlatformConnection = Readonly<{
  connected: boolean
  oauthUrl: string | null
  syncStatus?: 'syncing' | 'disabled' | 'not_synced' | null
  connectionState?: 'connected' | 'not_connected' | 'needs_reconnect' | 'blocked_by_org_policy' | null
}>

export type CalendarConnectionStatus = Readonly<{
  google: CalendarPlatformConnection
  outlook: CalendarPlatformConnection
  /** Also true for the calendar of an IMAP mailbox. */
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
  dataBase64: string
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
  /** The answer lacks the event: read it again. */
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
export type SubscribedCalendar = WriteRights &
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
    /** In seconds since 1970. */
    lastSuccessAt: number | null
    consecutiveFailures: number
    calendars: readonly SubscribedCalendar[]
  }>

export type SharingPlatform = 'google' | 'outlook'
export type SharingRole = 'none' | 'freeBusyRead' | 'limitedRead' | 'read' | 'write'

/** What one person, or everyone in the organisation, may do with a calendar. */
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
