// Removes private words from every text that leaves the program in a log, a usage event or a report. Error
// messages quote the data that their code was working on.

import { folderForLog } from './values.ts'

/**
 * Matches the part of a text that `JSON.parse` quotes when it can't read it, which can be somebody's mail.
 */
const QUOTED_BY_PARSER = /(Unexpected token .{1,4}, )(?:\.\.\.)?".*?"(?:\.\.\.)?( is not valid JSON)/gsu
const ADDRESS_WITH_QUERY = /\bhttps?:\/\/[^\s"'<>?]+\?[^\s"'<>]+/gi
const QUERY_VALUE = /=[^&#]+/g
/**
 * Matches folder names in our log lines. A name may contain blanks and text such as "re:Ann", so it ends
 * only where the next fact of the line begins, an error, or one of the words that follow a folder there. A
 * dash stands for no folder.
 */
const FOLDER =
  /(?<=folder(?:_id)?:)(?!-?(?:\s|$)).+?(?=\s(?:\w{3,}:\S|\w*Error:|→|recovering_in_tick|resolve it)|$)/gm

/** Names of private JSON members, as they are. */
const PRIVATE_NAMES = 'name|value|from|to|cc|bcc|attendees|participants|recipients'
const PRIVATE_ENDINGS =
  'answer|body|content|credential|description|display_?name|file_?name|html|instruction|location|note|passphrase|password|preview|prompt|query|question|reply|secret|snippet|subject|summary|term|text|title|token|(?:api|model|private)_?key'
/**
 * Matches a private JSON member up to its value: servers like to repeat the request in an error. The JSON
 * can be quoted inside another, and then each of its quotation marks has the same backslashes before it.
 */
const PRIVATE_MEMBER = new RegExp(
  String.raw`(?<!\\)(?<slashes>\\*)"(?:${PRIVATE_NAMES}|[\w-]*(?:${PRIVATE_ENDINGS})s?)\k<slashes>"\s*:\s*(?:\[|\k<slashes>")`,
  'gi',
)

/** Returns the end of a quoted text, or of the whole text when that was cut off. */
const findEndOfText = (text: string, start: number, quote: string): number => {
  let end = text.indexOf(quote, start)
  while (end > start && text[end - 1] === '\\') end = text.indexOf(quote, end + 1)
  return end < 0 ? text.length : end
}

/** Finds the end of a list, which can hold other lists, and texts with brackets. */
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

/**
 * Masks the values of private members. No pattern reads the values: a message with its pictures is too long
 * for one.
 */
const maskPrivateMembers = (text: string): string => {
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

/**
 * Masks private words. Of a query only the names of the parameters stay: any value can be a signature, a
 * token or what somebody has searched for.
 */
export const maskPrivateWords = (text: string): string =>
  maskPrivateMembers(
    text
      .replace(QUOTED_BY_PARSER, '$1…$2')
      .replace(ADDRESS_WITH_QUERY, address => address.replace(QUERY_VALUE, '=…'))
      .replace(FOLDER, folderForLog),
  )
