// Reads the terms of each language from docs/translating.md, for the check of translations.

type Term = Readonly<{ name: string; inEnglish: RegExp; lookedFor: readonly string[] }>

export type Glossary = Readonly<{
  terms: ReadonlyMap<string, readonly Term[]>
  /** Keys whose English message uses a term in another sense. */
  leftOut: ReadonlySet<string>
}>

const NAMES_AND_VALUES = /\{\w+\}|\w+\.\w+/g

export const parseGlossary = (page: string): Glossary => {
  const [introduction = '', ...languages] = page.split(/^## (?=\w+-\w+:)/m)
  return {
    terms: new Map(languages.map(text => [text.slice(0, text.indexOf(':')), readTerms(text)])),
    leftOut: new Set([...introduction.matchAll(/`(\w+(?:\.\w+)+)`/g)].map(([, key = '']) => key)),
  }
}

const readTerms = (language: string): readonly Term[] =>
  language
    .split('\n')
    .filter(line => line.startsWith('|'))
    .slice(2)
    .map(line => line.split('|').map(cell => cell.trim()))
    .flatMap(([, name = '', , lookedFor]) =>
      lookedFor
        ? [
            {
              name,
              inEnglish: new RegExp(`\\b${name}(?:s|es|d)?\\b`, 'i'),
              lookedFor: lookedFor.toLowerCase().split(/,\s*/),
            },
          ]
        : [],
    )

/** Finds the terms of an English message for which the translation uses another word. */
export const findOtherWords = (terms: readonly Term[], english: string, translation: string): Term[] => {
  const words = english.replace(NAMES_AND_VALUES, ' ')
  const translated = translation.toLowerCase()
  return terms.filter(
    ({ inEnglish, lookedFor }) => inEnglish.test(words) && !lookedFor.some(part => translated.includes(part)),
  )
}
