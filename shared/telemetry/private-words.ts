// The last look at a text that leaves the program in a log, a usage event or a report. Messages of errors quote what
// their code was at work on.

/** `JSON.parse` quotes what it could not read, and that can be somebody's mail. */
const QUOTED_BY_PARSER = /(Unexpected token .{1,4}, )(?:\.\.\.)?".*?"(?:\.\.\.)?( is not valid JSON)/gsu
const ADDRESS_WITH_QUERY = /\bhttps?:\/\/[^\s"'<>?]+\?[^\s"'<>]+/gi
const QUERY_VALUE = /=[^&#]+/g

/** Exactly these, and whatever ends with one of `PRIVATE_ENDINGS`. */
const PRIVATE_NAMES = 'name|value|from|to|cc|bcc|attendees|participants|recipients'
const PRIVATE_ENDINGS =
  'answer|body|content|credential|description|display_?name|file_?name|html|instruction|location|note|passphrase|password|preview|prompt|query|question|reply|secret|snippet|subject|summary|term|text|title|token|(?:api|model|private)_?key'
/**
 * Servers like to repeat in an error what they were asked. That is a member of a JSON text, or of one that is quoted
 * in another: then each of its quotation marks has the same backslashes before it. The end may be cut off.
 */
const PRIVATE_MEMBER = new RegExp(
  String.raw`(?<!\\)(\\*)"(${PRIVATE_NAMES}|[\w-]*(?:${PRIVATE_ENDINGS})s?)\1"(\s*:\s*)(\1"(?:(?!(?<!\\)\1")[^])*|\[[^\]]*)`,
  'gi',
)

/** Of a query only the names stay: any value can be a signature, a token or what somebody has searched for. */
export const withoutPrivateWords = (text: string): string =>
  text
    .replace(QUOTED_BY_PARSER, '$1…$2')
    .replace(ADDRESS_WITH_QUERY, address => address.replace(QUERY_VALUE, '=…'))
    .replace(
      PRIVATE_MEMBER,
      (_, slashes: string, name: string, colon: string, value: string) =>
        `${slashes}"${name}${slashes}"${colon}${value.startsWith('[') ? '[' : `${slashes}"`}…`,
    )
