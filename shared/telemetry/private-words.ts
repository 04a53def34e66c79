// The last look at a text that leaves the program in a log, a usage event or a report. Messages of errors quote what
// their code was at work on.

import { folderForLog } from './values.ts'

/** `JSON.parse` quotes what it could not read, and that can be somebody's mail. */
const QUOTED_BY_PARSER = /(Unexpected token .{1,4}, )(?:\.\.\.)?".*?"(?:\.\.\.)?( is not valid JSON)/gsu
const ADDRESS_WITH_QUERY = /\bhttps?:\/\/[^\s"'<>?]+\?[^\s"'<>]+/gi
const QUERY_VALUE = /=[^&#]+/g
/**
 * A name may have blanks, and such as "re:Ann": it ends where the next part of the line begins, an error, or one of the
 * words that follow a folder in our lines. A dash stands for no folder.
 */
const FOLDER =
  /(?<=folder(?:_id)?:)(?!-?(?:\s|$)).+?(?=\s(?:\w{3,}:\S|\w*Error:|→|recovering_in_tick|resolve it)|$)/gm

/** Exactly these, and whatever ends with one of `PRIVATE_ENDINGS`. */
const PRIVATE_NAMES = 'name|value|from|to|cc|bcc|attendees|participants|recipients'
const PRIVATE_ENDINGS =
  'answer|body|content|credential|description|display_?name|file_?name|html|instruction|location|note|passphrase|password|preview|prompt|query|question|reply|secret|snippet|subject|summary|term|text|title|token|(?:api|model|private)_?key'
/**
 * Servers like to repeat in an error what they were asked. That is a member of a JSON text, or of one that is quoted
 * in another: then each of its quotation marks has the same backslashes before it. Matched as far as its value begins.
 */
const PRIVATE_MEMBER = new RegExp(
  String.raw`(?<!\\)(?<slashes>\\*)"(?:${PRIVATE_NAMES}|[\w-]*(?:${PRIVATE_ENDINGS})s?)\k<slashes>"\s*:\s*(?:\[|\k<slashes>")`,
  'gi',
)

/** The end may be cut off. */
const findEndOfText = (text: string, start: number, quote: string): number => {
  let end = text.indexOf(quote, start)
  while (end > start && text[end - 1] === '\\') end = text.indexOf(quote, end + 1)
  return end < 0 ? text.length : end
}

/** A list can hold others, and its texts can hold brackets. */
const findEndOfList = (text: string, start: number, quote: string): number => {
  let depth = 1
  for (let index = start; index < text.length; index++) {
    if (text.startsWith(quote, index))
      index = findEndOfText(text, index + quote.length, quote) + quote.length - 1
    else if (text[index] === '[') depth++
    else if (text[index] === ']' && --depth === 0) return index
  }
  return text.length
}

/** No pattern reads the values: a message with its pictures is too long for one. */
const withoutPrivateMembers = (text: string): string => {
  let masked = ''
  let end = 0
  PRIVATE_MEMBER.lastIndex = 0
  for (let member = PRIVATE_MEMBER.exec(text); member; member = PRIVATE_MEMBER.exec(text)) {
    const start = PRIVATE_MEMBER.lastIndex
    masked += `${text.slice(end, start)}…`
    const quote = `${member.groups?.slashes ?? ''}"`
    const findEnd = text[start - 1] === '[' ? findEndOfList : findEndOfText
    end = findEnd(text, start, quote)
    PRIVATE_MEMBER.lastIndex = end
  }
  return masked + text.slice(end)
}

/** Of a query only the names stay: any value can be a signature, a token or what somebody has searched for. */
export const withoutPrivateWords = (text: string): string =>
  withoutPrivateMembers(
    text
      .replace(QUOTED_BY_PARSER, '$1…$2')
      .replace(ADDRESS_WITH_QUERY, address => address.replace(QUERY_VALUE, '=…'))
      .replace(FOLDER, folderForLog),
  )
