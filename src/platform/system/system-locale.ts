// Reads the language of the system's UI, and the region whose formats it uses.

import { execFileSync } from 'node:child_process'

export type SystemLocale = Readonly<{ language: string; region: string }>

export type LocaleSource = Readonly<{
  platform: NodeJS.Platform
  variables: Readonly<Record<string, string | undefined>>
  /** Returns what a program prints, or an empty text when it fails. */
  run(program: string, ...words: readonly string[]): string
}>

const FALLBACK = 'en-US'

const thisSystem: LocaleSource = {
  platform: process.platform,
  variables: process.env,
  run: (program, ...words) => {
    try {
      return execFileSync(program, words, {
        encoding: 'utf8',
        timeout: 1000,
        stdio: ['ignore', 'pipe', 'ignore'],
      })
    } catch {
      return ''
    }
  },
}

export const readSystemLocale = (source: LocaleSource = thisSystem): SystemLocale => {
  const { language, region } = readers[source.platform]?.(source) ?? fromVariables(source)
  const languageTag = toTag(language) ?? FALLBACK
  return { language: languageTag, region: toTag(region) ?? languageTag }
}

type Found = Readonly<{ language: string | undefined; region: string | undefined }>

const fromVariables = ({ variables }: LocaleSource): Found => ({
  language: variables.LANGUAGE?.split(':')[0] || variables.LC_ALL || variables.LC_MESSAGES || variables.LANG,
  region: variables.LC_ALL || variables.LC_TIME || variables.LANG,
})

const readers: Partial<Record<NodeJS.Platform, (source: LocaleSource) => Found>> = {
  darwin: ({ run }) => ({
    language: run('defaults', 'read', '-g', 'AppleLanguages').match(/[\w-]+/)?.[0],
    region: run('defaults', 'read', '-g', 'AppleLocale'),
  }),
  win32: ({ run }) => {
    const read = (key: string, value: string) =>
      run('reg', 'query', `HKCU\\Control Panel\\${key}`, '/v', value).match(
        /REG_(?:MULTI_)?SZ\s+([\w-]+)/,
      )?.[1]
    const region = read('International', 'LocaleName')
    return { language: read('Desktop', 'PreferredUILanguages') ?? region, region }
  },
}

/**
 * Converts the name of a locale to a language tag, also "de_AT.UTF-8" and "en_US@rg=atzzzz", in which the region's
 * formats are not those of the language.
 */
const toTag = (locale: string | undefined): string | undefined => {
  const [, language, ownRegion] =
    locale?.trim().match(/^([a-z]{2,3}(?:[_-][a-z]{4})?)(?:[_-]([a-z]{2}|\d{3}))?\b/i) ?? []
  if (!language) return undefined
  const region = locale?.match(/@rg=([a-z]{2})zzzz/)?.[1] ?? ownRegion
  return Intl.getCanonicalLocales([language, region].filter(Boolean).join('-').replaceAll('_', '-'))[0]
}
