// Values and rules of calendars that every calendar screen and the main process share.

const isOneOf =
  (sources: readonly string[]) =>
  (source: string): boolean =>
    sources.includes(source)

/** Only these sources have colours of single events and proposals of other times. */
export const isOAuthCalendarSource = isOneOf(['google', 'outlook'])

export const isCalendarWriteSource = isOneOf(['google', 'outlook', 'caldav'])

/** Subscribed calendars also show for an account that has no calendars of its own. */
export const isSubscribedCalendarSource = isOneOf(['caldav', 'ics'])

/** Error of a read during which the accounts, the subscriptions or the user have changed. */
export const CALENDARS_CHANGED = 'calendar session changed'

/** Error of a read that a newer one has replaced: the server is asked for one list of events at a time. */
export const READ_REPLACED = 'calendar fetch superseded'

/** Takes "#" and six digits: no short form and no transparency. */
export const isValidHexColor = (text: string): boolean => /^#[\da-f]{6}$/i.test(text)

/** How much of a series a change reaches, in the order in which the choices are offered. */
export const RECURRING_SCOPES = ['single', 'following', 'all'] as const

/** Minutes before the beginning of an event. */
export const REMINDER_MINUTE_OPTIONS = [0, 5, 10, 15, 30, 60, 120, 1440] as const
export const REMINDER_MENU_OPTIONS = [5, 15, 60, 1440] as const

/** Google's colours for single events, with Google's ids. */
export const GOOGLE_EVENT_COLORS = [
  { id: '1', name: 'Lavender', color: '#7986cb' },
  { id: '2', name: 'Sage', color: '#33b679' },
  { id: '3', name: 'Grape', color: '#8e24aa' },
  { id: '4', name: 'Flamingo', color: '#e67c73' },
  { id: '5', name: 'Banana', color: '#f6bf26' },
  { id: '6', name: 'Tangerine', color: '#f4511e' },
  { id: '7', name: 'Peacock', color: '#039be5' },
  { id: '8', name: 'Graphite', color: '#616161' },
  { id: '9', name: 'Blueberry', color: '#3f51b5' },
  { id: '10', name: 'Basil', color: '#0b8043' },
  { id: '11', name: 'Tomato', color: '#d50000' },
] as const

/** The colours of `GOOGLE_EVENT_COLORS` in the order of the rainbow. */
export const CALENDAR_COLOR_PRESETS = [
  '#d50000',
  '#e67c73',
  '#f4511e',
  '#f6bf26',
  '#33b679',
  '#0b8043',
  '#039be5',
  '#3f51b5',
  '#7986cb',
  '#8e24aa',
  '#616161',
] as const

/** "auto" leaves the choice to the booking page, "none" means a meeting without video. */
export const SCHEDULING_VIDEO_PROVIDER_IDS = ['auto', 'teams', 'meet', 'zoom', 'none'] as const

/** Providers that may need a connection in the account settings first. */
export const CONNECTABLE_SCHEDULING_VIDEO_PROVIDERS = ['teams', 'meet', 'zoom'] as const

export const EVENT_ATTACHMENT_MAX_BYTES = 25 * 1024 * 1024
