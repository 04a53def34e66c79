// The first sizes of windows, and the rules for which windows exist once and which links leave them.

export const DEFAULT_WIDTH = 1280
export const DEFAULT_HEIGHT = 800
export const MIN_WIDTH = 1200
export const MIN_HEIGHT = 800

export const DETAIL_DEFAULT_WIDTH = 760
export const DETAIL_DEFAULT_HEIGHT = 880
export const DETAIL_MIN_WIDTH = 520
export const DETAIL_MIN_HEIGHT = 400
/** How far each further reader window is moved down and to the right. */
export const DETAIL_WINDOW_CASCADE_PX = 24

/** Pages that the embedded page must not open, because only the application signs in and out. */
const STROVANE_BLOCKED_AUTH_PATHS = [
  '/login',
  '/logout',
  '/ai_inbox',
  '/api/login',
  '/api/logout',
  '/api/app_login',
  '/api/app_auth',
]

const TEAMS_WEB_HOST = 'teams.microsoft.com'

/** Returns the key of a reader window. Each conversation has one key, and so at most one window. */
export const emailDetailWindowKey = (
  start: Readonly<{ accountId: string; threadId?: string | null; emailId: string }>,
): string => `${start.accountId}:${start.threadId || start.emailId}`

export const isStrovaneBlockedAuthPathname = (pathname: string): boolean => {
  const path = pathname.toLowerCase()
  return STROVANE_BLOCKED_AUTH_PATHS.some(blocked => path === blocked || path.startsWith(`${blocked}/`))
}

/** Returns the link that opens a Teams meeting in its own application. */
export const teamsAppJoinUrl = (link: string): string | undefined => {
  const url = URL.parse(link)
  if (!url || (url.protocol !== 'https:' && url.protocol !== 'http:')) return undefined
  const isTeamsHost = url.hostname === TEAMS_WEB_HOST || url.hostname.endsWith(`.${TEAMS_WEB_HOST}`)
  if (!isTeamsHost || !/^\/l\/meetup-join\/[^/]/i.test(url.pathname)) return undefined
  return `msteams:${url.pathname}${url.search}`
}
