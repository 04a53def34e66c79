// Finds suggestions for a misspelled word. A rare word takes up to a second, so this runs in a thread of its own.

import { parentPort } from 'node:worker_threads'
import dictionary from 'dictionary-en'
import createSpeller from 'nspell'

export type SpellingRequest = Readonly<{ id: number; word: string }>
export type SpellingAnswer = 'loaded' | Readonly<{ id: number; suggestions: readonly string[] }>

const MOST_SUGGESTIONS = 5

const { aff, dic } = dictionary
const speller = createSpeller(Buffer.from(aff), Buffer.from(dic))
const answer = (message: SpellingAnswer) => parentPort?.postMessage(message)

const sortLetters = (word: string): string =>
  [...word.toLowerCase().replaceAll("'", '')].sort((one, other) => (one < other ? -1 : 1)).join('')

/** Returns the suggestions. "the" for "teh" and "don't" for "dont" come before words with other letters. */
const suggest = (word: string): readonly string[] => {
  if (speller.correct(word)) return []
  const letters = sortLetters(word)
  const { same = [], other = [] } = Object.groupBy(speller.suggest(word), suggestion =>
    sortLetters(suggestion) === letters ? 'same' : 'other',
  )
  return [...same, ...other].slice(0, MOST_SUGGESTIONS)
}

parentPort?.on('message', ({ id, word }: SpellingRequest) => answer({ id, suggestions: suggest(word) }))
answer('loaded')
