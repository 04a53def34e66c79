// Links to online meetings: finding them in text, comparing two, and choosing the one of an event.

import { PLATFORM_DOMAINS } from '#shared/config/platform-addresses.ts'

type MeetingProvider = 'google_meet' | 'teams' | 'zoom' | 'webex' | 'gotomeeting' | 'viriroro'
/** "other" means that the server knows of a meeting, but not of its provider. */
export type MeetingType = MeetingProvider | 'other'

type MeetingAccess = Readonly<{ meetingId?: string | undefined; passcode?: string | undefined }>

export type MeetingMatch = MeetingAccess &
  Readonly<{
    url: string
    meetingType: MeetingProvider
    /** The place of the link in the text. */
    index: number
    length: number
  }>

export type EventMeeting = MeetingAccess &
  Readonly<{ meetingUrl: string; meetingType: MeetingType; source: 'server' | 'description' | 'location' }>

type EventTexts = Readonly<{
  description?: string | null
  location?: string | null
  meetingInfo?: (MeetingAccess & Readonly<{ isOnlineMeeting?: boolean } & ServerLink>) | null
}>
type ServerLink = Readonly<{ meetingUrl?: string | undefined; meetingType?: MeetingType | undefined }>

type ProviderLinks = Readonly<{
  /** The provider's hosts, each with its subdomains. */
  domains: readonly string[]
  /** Pattern of what follows the host in a link to a meeting, and to no other page. */
  path: string
}>

const PROVIDERS: Readonly<Record<MeetingProvider, ProviderLinks>> = {
  google_meet: {
    domains: ['meet.google.com'],
    path: String.raw`(?<id>[a-z]{3}-?[a-z]{4}-?[a-z]{3}\b|lookup/[\w-]+)`,
  },
  teams: {
    domains: ['teams.microsoft.com', 'teams.live.com', 'teams.microsoft.us'],
    path: String.raw`(?:l/meetup-join|meet)/(?<id>[\w.%:@-]+)`,
  },
  zoom: {
    domains: ['zoom.us', 'zoom.com', 'zoomgov.com'],
    path: String.raw`(?:j|s|w|my|wc(?:/join)?)/(?<id>\w+(?:[.-]\w+)*)`,
  },
  webex: {
    domains: ['webex.com'],
    path: String.raw`(?:(?:meet|join)/(?<id>[\w%+-]+(?:\.[\w%+-]+)*)|[\w./-]*\bj\.php\?|wbxmjs/joinservice/|webappng/sites/)`,
  },
  gotomeeting: {
    domains: ['gotomeeting.com', 'meet.goto.com', 'gotomeet.me'],
    path: String.raw`(?:(?:meeting/)?join/|(?<=meet\.goto\.com/|gotomeet\.me/))(?<id>[\w-]+)`,
  },
  viriroro: { domains: PLATFORM_DOMAINS, path: String.raw`call/(?<id>[\w-]+)` },
}

/** Ends a link early where Chinese text or the next link follows without a blank. */
const LINK_CHARACTER = String.raw`(?:(?![,;]https?://)[\w.~:/?#@!$&()*+,;=%-])`
const ANY_LINK = new RegExp(String.raw`\bhttps?://${LINK_CHARACTER}+`, 'gi')

const compile = ({ domains, path }: ProviderLinks): RegExp => {
  const hosts = domains.map(domain => RegExp.escape(domain)).join('|')
  return new RegExp(
    String.raw`(?:\bhttps?://|(?<![\w.@/%=&-]))(?:[\w-]+\.)*(?:${hosts})/${path}${LINK_CHARACTER}*`,
    'gi',
  )
}

const COMPILED = (Object.keys(PROVIDERS) as MeetingProvider[]).map(
  type => [type, compile(PROVIDERS[type])] as const,
)

const TRAILING_PUNCTUATION = '.,;:!?)*~'

const QUERY_PASSCODE_KEYS: Readonly<Partial<Record<MeetingProvider, readonly string[]>>> = {
  teams: ['p'],
  zoom: ['pwd'],
  webex: ['pwd', 'PW'],
}

/** These parameters tell meetings apart that have the same path. */
const IDENTITY_QUERY_KEYS = ['mtid', 'meetingid']

const PASSCODE_REACH = 200
const WRITTEN_PASSCODE =
  /(?:pass ?code|password|kenncode|passwort|code secret|mot de passe|contraseña|senha|密码|密碼|パスコード|パスワード|암호)\s{0,3}[:：]\s{0,3}([^\s<>]{3,32})/i

/** Returns the links in the order of the text, never overlapping. */
export const findMeetingUrls = (text: string | null | undefined): readonly MeetingMatch[] => {
  if (!text) return []
  const candidates = COMPILED.flatMap(([type, pattern]) =>
    [...text.matchAll(pattern)].flatMap(match => buildMatch(text, type, match) ?? []),
  )
  if (candidates.length === 0) return []
  const isInsideLink = createLinkCheck(text)
  const kept: MeetingMatch[] = []
  let end = 0
  for (const match of candidates.sort((a, b) => a.index - b.index || b.length - a.length)) {
    if (match.index < end || isInsideLink(match.index)) continue
    kept.push(match)
    end = match.index + match.length
  }
  return kept
}

/** Returns the first link of a text. */
export const detectMeetingUrl = (text: string | null | undefined): MeetingMatch | null =>
  findMeetingUrls(text)[0] ?? null

/**
 * Reads a text that is a single link. Null when it leads to no meeting, or when the text holds more, such as
 * a room behind the link.
 */
export const classifyMeetingUrl = (link: string | null | undefined): MeetingMatch | null => {
  const type = platformForHost(hostOf(link))
  if (!link || !type || /\s/.test(link.trim())) return null
  const [match] = link.matchAll(PATTERN_OF[type])
  const built = match?.index === 0 && buildMatch(link, type, match)
  return built ? { ...built, url: link, length: link.length } : null
}

export const sameMeetingUrl = (
  first: string | null | undefined,
  second: string | null | undefined,
): boolean => {
  if (!first || !second) return false
  const hasSameText = plainForm(first) === plainForm(second)
  const [one, other] = [classifyMeetingUrl(first), classifyMeetingUrl(second)]
  if (!one || !other) return hasSameText
  if (one.meetingType !== other.meetingType) return false
  const hasSameHost = hostOf(first) === hostOf(second)
  if (one.meetingId && other.meetingId) {
    const isScoped = hostScopedIdentity(one) || hostScopedIdentity(other)
    return one.meetingId.toLowerCase() === other.meetingId.toLowerCase() && (hasSameHost || !isScoped)
  }
  if (!hasSameHost) return false
  const [identity, otherIdentity] = [identityParams(first), identityParams(second)]
  if (!identity || !otherIdentity) return hasSameText
  return identity === otherIdentity && parseLink(first)?.pathname === parseLink(second)?.pathname
}

/**
 * Chooses the meeting of an event. One of our own wins over all others, and what the server knows over what
 * stands in the text.
 */
export const resolveEventMeeting = (event: EventTexts | null | undefined): EventMeeting | null => {
  if (!event) return null
  const found = (['description', 'location'] as const).flatMap(source =>
    findMeetingUrls(event[source]).map(match => ({ ...match, source })),
  )
  const own = found.find(({ meetingType }) => meetingType === 'viriroro')
  const detected = own ?? found[0]
  const server = event.meetingInfo
  if (own || !server?.isOnlineMeeting) return detected ? fromText(detected) : null

  const meetingUrl = server.meetingUrl || detected?.url
  if (!meetingUrl) return null
  const isDetected = !server.meetingUrl || sameMeetingUrl(server.meetingUrl, detected?.url)
  const access = isDetected ? detected : undefined
  const knownType = server.meetingType === 'other' ? undefined : server.meetingType
  return {
    meetingUrl,
    meetingType: knownType ?? detected?.meetingType ?? 'other',
    meetingId: server.meetingId || access?.meetingId,
    passcode: server.passcode || access?.passcode,
    source: 'server',
  }
}

/**
 * Returns a function that checks whether a place is inside another link: a meeting within such a link does
 * not count. The places must come in rising order.
 */
const createLinkCheck = (text: string): ((index: number) => boolean) => {
  const links = [...text.matchAll(ANY_LINK)]
  let next = 0
  return index => {
    const endOf = (link: RegExpExecArray | undefined) => (link ? link.index + link[0].length : Infinity)
    while (endOf(links[next]) <= index) next++
    return (links[next]?.index ?? index) < index
  }
}

const fromText = ({
  url: meetingUrl,
  meetingType,
  meetingId,
  passcode,
  source,
}: MeetingMatch & Pick<EventMeeting, 'source'>): EventMeeting => ({
  meetingUrl,
  meetingType,
  meetingId,
  passcode,
  source,
})

const PATTERN_OF = Object.fromEntries(COMPILED) as Readonly<Record<MeetingProvider, RegExp>>

const buildMatch = (
  text: string,
  type: MeetingProvider,
  { 0: raw, index, groups }: RegExpExecArray,
): MeetingMatch | null => {
  const link = trimEnd(raw, TRAILING_PUNCTUATION)
  const url = completeLink(link)
  if (platformForHost(hostOf(url)) !== type) return null
  return {
    url,
    meetingType: type,
    meetingId: groups?.id,
    passcode: findWrittenPasscode(text, index + raw.length) ?? passcodeFromQuery(url, type),
    index,
    length: link.length,
  }
}

/** Finds the passcode that invitations write below the link. One below the next link belongs to that. */
const findWrittenPasscode = (text: string, linkEnd: number): string | undefined => {
  const [near = ''] = text.slice(linkEnd, linkEnd + PASSCODE_REACH).split(/https?:/i, 1)
  return WRITTEN_PASSCODE.exec(near)?.[1]
}

const passcodeFromQuery = (link: string, type: MeetingProvider): string | undefined => {
  const query = parseLink(link)?.searchParams
  return QUERY_PASSCODE_KEYS[type]?.map(key => query?.get(key)).find(Boolean) ?? undefined
}

const identityParams = (link: string): string =>
  [...(parseLink(link)?.searchParams ?? [])]
    .map(([name, value]) => [name.toLowerCase(), value.toLowerCase()] as const)
    .filter(([name, value]) => value && IDENTITY_QUERY_KEYS.includes(name))
    .map(pair => pair.join('='))
    .sort()
    .join('&')

/**
 * Whether the id counts only on its own host: two companies may use the same name for a personal room, but
 * not the same number.
 */
const hostScopedIdentity = ({ meetingType, url }: MeetingMatch): boolean =>
  meetingType === 'webex' || (meetingType === 'zoom' && /\/my\//i.test(url))

const platformForHost = (host: string | undefined): MeetingProvider | undefined =>
  COMPILED.map(([type]) => type).find(type =>
    PROVIDERS[type].domains.some(domain => host === domain || host?.endsWith(`.${domain}`)),
  )

const completeLink = (link: string): string => (/^https?:\/\//i.test(link) ? link : `https://${link}`)

const parseLink = (link: string): URL | null => URL.parse(completeLink(link.trim()))

const hostOf = (link: string | null | undefined): string | undefined =>
  link ? parseLink(link)?.hostname.replace(/^www\./, '') : undefined

const plainForm = (link: string): string => trimEnd(link.trim().split('#', 1).join(''), '/').toLowerCase()

/** Loops instead of using a pattern, which would take quadratic time for a stranger's long row of dots. */
const trimEnd = (text: string, characters: string): string => {
  let end = text.length
  while (end > 0 && characters.includes(text.charAt(end - 1))) end--
  return text.slice(0, end)
}
