import { COMPANIES } from './companies.ts'
import type { Language } from './languages/language.ts'
import type { Random } from './random.ts'

const knownNames = new Map<string, string>()

/** Returns the name of a month or weekday. The names are cached, because `Intl` is slow. */
const dateWord = (locale: string, date: number, part: 'month' | 'weekday'): string => {
  const day = new Date(date)
  const key = `${locale} ${part} ${part === 'month' ? day.getUTCMonth() : day.getUTCDay()}`
  const name = knownNames.get(key) ?? day.toLocaleString(locale, { [part]: 'long', timeZone: 'UTC' })
  knownNames.set(key, name)
  return name
}

/**
 * Returns a function that fills the placeholders in the texts of a conversation, always with the same words.
 */
export const wording = (random: Random, { locale }: Language, date: number): ((text: string) => string) => {
  const day = new Date(date)
  const words: Record<string, string> = {
    month: dateWord(locale, date, 'month'),
    nextMonth: dateWord(locale, Date.UTC(day.getUTCFullYear(), day.getUTCMonth() + 1), 'month'),
    weekday: dateWord(locale, date, 'weekday'),
    number: String(1_000 + random.below(90_000)),
    project: random.pick(COMPANIES).name,
  }
  return text => text.replace(/\{(\w+)\}/g, (whole, word: string) => words[word] ?? whole)
}
