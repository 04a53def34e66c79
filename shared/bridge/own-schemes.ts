// Addresses that the main process answers itself: `vedovud-attachment://HOST/PATH` and `vedovud-agent-file://HOST/PATH`.
// Pictures and media take them as they are. Frames and `fetch` know web addresses only and take the second form,
// `https://HOST.SCHEME.localhost/PATH`, in which each host is an origin of its own.

export const ATTACHMENT_SCHEME = 'vedovud-attachment'
export const AGENT_FILE_SCHEME = 'vedovud-agent-file'

const OWN_ADDRESS = new RegExp(`^(${ATTACHMENT_SCHEME}|${AGENT_FILE_SCHEME})://([a-z0-9_-]+)(?=[/?#]|$)`, 'i')
const WEB_ADDRESS = new RegExp(
  `^https://([a-z0-9_-]+)\\.(${ATTACHMENT_SCHEME}|${AGENT_FILE_SCHEME})\\.localhost(?=[/?#]|$)`,
  'i',
)

/** The form for frames and `fetch`. Any other address stays as it is. */
export const toWebAddress = (address: string): string =>
  address.replace(OWN_ADDRESS, 'https://$2.$1.localhost')

/** Back to the scheme's own form. Any other address stays as it is. */
export const fromWebAddress = (address: string): string => address.replace(WEB_ADDRESS, '$2://$1')
