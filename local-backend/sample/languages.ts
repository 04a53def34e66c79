import { arabic } from './languages/arabic.ts'
import { chinese } from './languages/chinese.ts'
import { english } from './languages/english.ts'
import { french } from './languages/french.ts'
import { german } from './languages/german.ts'
import { hebrew } from './languages/hebrew.ts'
import { italian } from './languages/italian.ts'
import { japanese } from './languages/japanese.ts'
import { korean } from './languages/korean.ts'
import type { Language } from './languages/language.ts'
import { polish } from './languages/polish.ts'
import { portuguese } from './languages/portuguese.ts'
import { russian } from './languages/russian.ts'
import { spanish } from './languages/spanish.ts'
import { turkish } from './languages/turkish.ts'

/**
 * The languages of the sample mail. A language is used as often as it is listed here, so most mail is in
 * English.
 */
export const LANGUAGES: readonly Language[] = [
  ...Array.from({ length: 10 }, () => english),
  ...[arabic, chinese, french, german, german, hebrew, italian, japanese, korean],
  ...[polish, portuguese, russian, spanish, turkish],
]
