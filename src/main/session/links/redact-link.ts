/**
 * Parameters that say where a link leads and how something went. Everything else can be a secret, a name or an address.
 */
const LOGGED_KEYS: ReadonlySet<string> = new Set([
  'flow',
  'notification_type',
  'oauth_cancelled',
  'oauth_error',
  'page',
  'platform',
  'provider',
  'reason',
  'success',
  'tab',
])

const CREDENTIALS = /^([^/?#]*\/\/)[^/?#]*@/
const KEY_AND_VALUE = /([?&#])([^?&#=]*)=([^&#]*)/g

/**
 * Removes secrets from a link for the log. Any page can send a link of any length, so no pattern reads a character
 * twice: a key ends where the next one can begin.
 */
export const redactLink = (link: string): string =>
  link.replace(CREDENTIALS, '$1REDACTED@').replace(KEY_AND_VALUE, redactValue)

/** A second question mark can hide another pair in a harmless value. */
const redactValue = (pair: string, separator: string, key: string, value: string): string =>
  LOGGED_KEYS.has(key) && !value.includes('=') ? pair : `${separator}${key}=REDACTED`
