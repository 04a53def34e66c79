/*
 * Checks the facts for invented machines, each with a manifest written to a temporary folder, and
 * the system's locale for invented sources. Platform, variables and command output are passed in,
 * so the results for macOS and Windows can be checked on another system. The locale is read
 * directly with `readSystemLocale`, because the facts would ask the real machine.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { type LocaleSource, readSystemLocale } from '../system/system-locale.ts'
import { createAppFacts, type Machine } from './app-facts.ts'

/**
 * `machine` comes last and replaces whole fields: a test that passes `variables` gets only those.
 */
const factsOf = (machine: Partial<Machine>, manifest: object = { productName: 'Vedovud' }) => {
  const manifestFile = join(temporaryFolder(), 'package.json')
  writeFileSync(manifestFile, JSON.stringify(manifest))
  return createAppFacts({
    platform: 'linux',
    variables: {},
    homeFolder: '/home/anna',
    manifestFile,
    ...machine,
  })
}

test('each system has its own folders for settings and logs, and both can be changed', () => {
  const foldersOf = (machine: Partial<Machine>) => {
    const { userDataFolder, logsFolder } = factsOf(machine)
    return [userDataFolder, logsFolder]
  }
  const configured = { variables: { XDG_CONFIG_HOME: '/settings' } }
  expect(foldersOf({})).toEqual(['/home/anna/.config/Vedovud', '/home/anna/.config/Vedovud/logs'])
  expect(foldersOf(configured)).toEqual(['/settings/Vedovud', '/settings/Vedovud/logs'])
  expect(foldersOf({ platform: 'darwin' })).toEqual([
    '/home/anna/Library/Application Support/Vedovud',
    '/home/anna/Library/Logs/Vedovud',
  ])
  // `join` follows the system that runs the test, hence the forward slashes in a Windows path.
  expect(foldersOf({ platform: 'win32', variables: { APPDATA: '/roaming' } })[0]).toBe('/roaming/Vedovud')

  const facts = factsOf({})
  // The folders are getters, so the same object returns the new ones.
  facts.moveFolders({ userDataFolder: '/other', logsFolder: '/other/logs' })
  expect([facts.userDataFolder, facts.logsFolder]).toEqual(['/other', '/other/logs'])
})

test('a build for users is recognised by the build time in its manifest', () => {
  // Without `config` the build time becomes NaN, which is not greater than 0.
  expect(factsOf({}).isPackaged).toBe(false)
  expect(factsOf({}, { name: 'vedovud', config: { buildTime: 1_767_000_000_000 } }).isPackaged).toBe(true)
})

test('the browser’s version is that of the last start until the browser runs', () => {
  const settings = temporaryFolder()
  const facts = factsOf({ variables: { XDG_CONFIG_HOME: settings } })
  // An empty version is not kept, so the next read looks for the file again and finds the one
  // written below.
  expect(facts.browserVersion).toBe('')
  mkdirSync(join(settings, 'Vedovud', 'browser'), { recursive: true })
  writeFileSync(join(settings, 'Vedovud', 'browser', 'Last Version'), '155.0.1.2')
  expect(facts.browserVersion).toBe('155.0.1.2')
  // Only what follows the slash is stored, and it takes precedence over the version read from the
  // file.
  facts.noteBrowserVersion('HeadlessChrome/156.0.8078.159')
  expect(facts.browserVersion).toBe('156.0.8078.159')
})

// Each row has a name, the source, the expected language and the expected region. The two can
// differ: with `LANGUAGE` set to `fr_CA:fr:en` the language is its first entry, fr-CA, while the
// formats follow `LANG`, en-GB.
test.each<[string, Partial<LocaleSource>, string, string]>([
  ['one locale for all', { variables: { LANG: 'de_AT.UTF-8' } }, 'de-AT', 'de-AT'],
  [
    'formats of another region',
    { variables: { LANG: 'en_US.UTF-8', LC_TIME: 'de_AT.UTF-8' } },
    'en-US',
    'de-AT',
  ],
  ['a list of languages', { variables: { LANG: 'en_GB.UTF-8', LANGUAGE: 'fr_CA:fr:en' } }, 'fr-CA', 'en-GB'],
  [
    'overruled for one start',
    { variables: { LANG: 'de_AT', LC_TIME: 'de_AT', LC_ALL: 'C' } },
    'en-US',
    'en-US',
  ],
  ['nothing set', { variables: {} }, 'en-US', 'en-US'],
  [
    'macOS',
    {
      platform: 'darwin',
      // Answers by the words of the command: the list of languages, or else the locale. In the
      // latter `rg=atzzzz` overrides the region, so en_US becomes en-AT.
      run: (_, ...words) =>
        words.includes('AppleLanguages') ? '(\n    "zh-Hant-TW",\n    en\n)\n' : 'en_US@rg=atzzzz\n',
    },
    'zh-Hant-TW',
    'en-AT',
  ],
  [
    'Windows',
    {
      platform: 'win32',
      // Any query except that for `LocaleName` gets an empty answer, so both results come from
      // this one value.
      run: (_, ...words) => (words.includes('LocaleName') ? '    LocaleName    REG_SZ    pt-BR\r\n' : ''),
    },
    'pt-BR',
    'pt-BR',
  ],
])('language and region of the system: %s', (_, source, language, region) => {
  // The row's source overrides the defaults. Rows without `run` get empty output and start no
  // program.
  const all: LocaleSource = { platform: 'linux', variables: {}, run: () => '', ...source }
  expect(readSystemLocale(all)).toEqual({ language, region })
})
