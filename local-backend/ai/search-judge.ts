// Judges without a model which mail a search is about: messages that contain the words of the search, or
// related ones.

import { indexedWords } from '#shared/mail/index-words.ts'
import type { SearchIntent, SearchRelevance } from '#shared/types/semantic-search.ts'

export type JudgedEmail = Readonly<{ subject: string; from: string; preview: string }>

type Answer<Choice> = Readonly<{ choice: Choice; confidence: number }>

type RelevanceAnswer = Answer<SearchRelevance> &
  Readonly<{ probabilities: Readonly<Record<SearchRelevance, number>> }>

/**
 * Groups of related words. Each is given by its beginning, so that "invoic" also stands for "invoices" and
 * "invoiced".
 */
const RELATED_WORDS: readonly (readonly string[])[] = [
  ['invoic', 'bill', 'receipt', 'order', 'payment', 'paid', 'money', 'budget'],
  ['travel', 'trip', 'journey', 'holiday', 'vacation', 'ferry', 'flight', 'railway', 'train', 'hotel'],
  ['meeting', 'appointment', 'conference', 'agenda'],
  ['bike', 'bicycl', 'cycling'],
  ['wood', 'timber', 'larch', 'lumber'],
  ['lamp', 'light', 'lantern'],
  ['famil', 'dad', 'mum', 'birthday', 'postcard'],
  ['house', 'garden', 'energy', 'leak'],
  ['newsletter', 'weekly', 'issue'],
  ['food', 'lunch', 'dinner', 'vegetabl', 'groceries'],
  ['photo', 'pictur', 'image'],
  ['librar', 'reading'],
  ['print', 'plotter'],
  ['job', 'internship', 'applicant', 'applied'],
  ['contract', 'agreement', 'tender', 'proposal', 'offer'],
]

const FILLERS = new Set(
  'a an the of for from to in on at by about and or with my me all any that is are was mail mails email emails message messages'.split(
    ' ',
  ),
)

const INTENT_WORDS: readonly (readonly [SearchIntent, readonly string[]])[] = [
  ['action', ['reply', 'answer', 'pay', 'sign', 'confirm', 'review']],
  ['document', ['invoic', 'bill', 'receipt', 'file', 'pdf', 'attach', 'contract', 'certificat', 'report']],
  ['event', ['meeting', 'appointment', 'trip', 'birthday', 'today', 'tomorrow', 'week', 'month']],
]

export const judgeIntent = (query: string, emails: readonly JudgedEmail[]): Answer<SearchIntent> => {
  const words = meaningOf(query)
  if (/["“”„«»\d]/.test(query)) return { choice: 'literal', confidence: 0.9 }
  const [named] =
    INTENT_WORDS.find(([, beginnings]) => words.some(word => beginsWithOne(word, beginnings))) ?? []
  if (named) return { choice: named, confidence: 0.8 }
  const isSender = emails.some(({ from }) => holdsAll(indexedWords(from), words))
  return isSender ? { choice: 'person', confidence: 0.7 } : { choice: 'topic', confidence: 0.5 }
}

export const judgeRelevance = (query: string, { subject, from, preview }: JudgedEmail): RelevanceAnswer => {
  const wanted = meaningOf(query)
  const subjectWords = indexedWords(subject)
  const words = [...subjectWords, ...indexedWords(from), ...indexedWords(preview)]
  if (wanted.length === 0) return relevance('unrelated', 0.1)
  if (holdsAll(subjectWords, wanted)) return relevance('exact', 0.95)
  if (holdsAll(words, wanted)) return relevance('exact', 0.85)
  if (wanted.every(word => holds(words, word) || holdsRelated(words, word))) return relevance('related', 0.7)
  // The rest of the message, which is not sent, may contain the words. So this is never certain enough to
  // hide a message.
  return relevance('unrelated', wanted.some(word => holds(words, word)) ? 0.4 : 0.1)
}

const relevance = (choice: SearchRelevance, keepProbability: number): RelevanceAnswer => ({
  choice,
  confidence: 0.6,
  probabilities: {
    exact: choice === 'exact' ? keepProbability : 0,
    related: choice === 'exact' ? 0 : keepProbability,
    unrelated: 1 - keepProbability,
  },
})

const meaningOf = (query: string): readonly string[] => {
  const words = indexedWords(query)
  const telling = words.filter(word => !FILLERS.has(word))
  return telling.length > 0 ? telling : words
}

/** Also accepts the beginning of a word, because the user may still be typing the last one. */
const holds = (words: readonly string[], wanted: string): boolean =>
  words.some(word => word.startsWith(wanted))

const holdsAll = (words: readonly string[], wanted: readonly string[]): boolean =>
  wanted.length > 0 && wanted.every(word => holds(words, word))

const holdsRelated = (words: readonly string[], wanted: string): boolean =>
  RELATED_WORDS.some(
    beginnings => beginsWithOne(wanted, beginnings) && words.some(word => beginsWithOne(word, beginnings)),
  )

const beginsWithOne = (word: string, beginnings: readonly string[]): boolean =>
  beginnings.some(beginning => word.startsWith(beginning))
