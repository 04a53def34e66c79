import { textOf } from '#shared/outside-values.ts'

/**
 * Prefixes that mail programs of different languages put before the subject of a reply or a forwarded
 * message.
 */
const MARKS = [
  // English, also in most other languages.
  ...['re', 'fw', 'fwd'],
  // German.
  ...['aw', 'antw', 'antwort', 'wg'],
  // French and Spanish.
  ...['ref', 'réf', 'tr', 'res', 'rv', 'env'],
  // Italian, Portuguese, Polish, Dutch, Indonesian.
  ...['r', 'rif', 'i', 'enc', 'odp', 'pd', 'doorst', 'bls', 'trs'],
  // Swedish, Norwegian, Danish, Finnish.
  ...['sv', 'vs', 'vb', 'vl', 'vd'],
  // Chinese.
  ...['回复', '回覆', '答复', '答覆', '转发', '轉寄', '转寄', '轉發'],
  // Hebrew and Arabic.
  ...['השב', 'הועבר', 'رد', 'إعادة توجيه'],
]

/** Matches any number of prefixes, each perhaps with a counter, as in "Re[2]: AW (3):". */
const LEADING_MARKS = new RegExp(
  `^(?:(?:${MARKS.join('|')})\\s?(?:\\[\\d+\\]|\\(\\d+\\))?\\s?[:：]\\s*)+`,
  'iu',
)

/**
 * Returns the subject without prefixes, which a message and all its replies share. Empty for an empty
 * subject.
 */
export const baseSubject = (subject: unknown): string =>
  textOf(subject).trim().replace(LEADING_MARKS, '').replace(/\s+/g, ' ').toLowerCase()
