// The last look at a text that leaves the program in a log, a usage event or a report. Messages of errors quote what
// their code was at work on.

/** `JSON.parse` quotes what it could not read, and that can be somebody's mail. */
const QUOTED_BY_PARSER = /(Unexpected token .{1,4}, )(?:\.\.\.)?".*?"(?:\.\.\.)?( is not valid JSON)/gsu
const ADDRESS_WITH_QUERY = /\bhttps?:\/\/[^\s"'<>?]+\?[^\s"'<>]+/gi
const QUERY_VALUE = /=[^&#]+/g

/** Of a query only the names stay: any value can be a signature, a token or what somebody has searched for. */
export const withoutPrivateWords = (text: string): string =>
  text
    .replace(QUOTED_BY_PARSER, '$1…$2')
    .replace(ADDRESS_WITH_QUERY, address => address.replace(QUERY_VALUE, '=…'))
