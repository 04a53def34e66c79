// Addresses that the main process answers itself: `vedovud-attachment://HOST/PATH` and
// `vedovud-agent-file://HOST/PATH`. Pictures and media take them as they are. Frames and `fetch` know web
// addresses only and take the second form, `https://HOST.SCHEME.localhost/PATH`, in which each host is an
// origin of its own. Frames of one site share a process, and a script that never ends in one of them stops
// the others. So there are further sites with the same content: `https://HOST.SCHEME-1.localhost/PATH` and
// so on.

export const ATTACHMENT_SCHEME = 'vedovud-attachment'
export const AGENT_FILE_SCHEME = 'vedovud-agent-file'

const FURTHER_SITES = [1, 2, 3] as const

export type FurtherSite = (typeof FURTHER_SITES)[number]

const OWN_ADDRESS = new RegExp(`^(${ATTACHMENT_SCHEME}|${AGENT_FILE_SCHEME})://([a-z0-9_-]+)(?=[/?#]|$)`, 'i')
const WEB_ADDRESS = new RegExp(
  `^https://([a-z0-9_-]+)\\.(${ATTACHMENT_SCHEME}|${AGENT_FILE_SCHEME})(?:-[${FURTHER_SITES.join('')}])?\\.localhost(?=[/?#]|$)`,
  'i',
)

/** Returns the form for frames and `fetch`. Any other address stays as it is. */
export const toWebAddress = (address: string, site?: FurtherSite): string =>
  address.replace(OWN_ADDRESS, `https://$2.$1${site ? `-${site}` : ''}.localhost`)

/** Returns the scheme's own form. Any other address stays as it is. */
export const fromWebAddress = (address: string): string => address.replace(WEB_ADDRESS, '$2://$1')

/** Lists all web origins of the scheme, as policies and the browser's patterns name them. */
export const webOriginsOf = (scheme: string): readonly string[] =>
  ['', ...FURTHER_SITES.map(site => `-${site}`)].map(suffix => `https://*.${scheme}${suffix}.localhost`)
