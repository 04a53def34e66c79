/*
 * Runs the translation module against the real message files, with file access spied on so that
 * single reads can be made to fail. The module keeps its language, listeners and loaded messages
 * between tests. Starting again in en-US before each test resets the language but not the other
 * two.
 */
import * as files from 'node:fs'
import { beforeEach, expect, test, vi } from 'vitest'
import { flatten, getMainLocale, initMainI18n, onLocaleChange, setMainLocale, t } from './translations.ts'

// Spied functions still do their real work until a test replaces a call.
vi.mock('node:fs', { spy: true })

beforeEach(() => initMainI18n('en-US'))

test.each([
  ['de-AT', 'fr-FR', 'de-DE'],
  ['en', 'fr-FR', 'en-US'],
  ['xx-YY', 'pl-PL', 'pl-PL'],
  [null, 'zh-HK', 'zh-CN'],
  [null, 'sw-KE', 'en-US'],
])('a saved %s on a system in %s starts in %s', (saved, system, expected) => {
  initMainI18n(saved, undefined, system)
  expect(getMainLocale()).toBe(expected)
})

test('messages follow the language, and every listener is called, even after one that has failed', () => {
  const heard: string[] = []
  onLocaleChange(() => {
    throw new Error('This menu is gone')
  })
  onLocaleChange(locale => heard.push(locale))
  expect(t('main.moveToApplications.later')).toBe('Later')
  setMainLocale('de-DE')
  setMainLocale('fr')
  setMainLocale('../de-DE')
  expect([getMainLocale(), t('main.moveToApplications.later'), heard]).toEqual(['de-DE', 'Später', ['de-DE']])
  expect(t('common.appName')).toBe('Vedovud')
  expect(t('main.no.such.key')).toBe('main.no.such.key')
})

test('a temporarily unreadable message file changes neither the language nor later messages', () => {
  const fail = () => {
    throw new Error('EMFILE: too many open files')
  }
  // This needs a language whose messages no earlier test has loaded, since loaded messages are not
  // read again. Starting in pl-PL above has read nothing.
  vi.mocked(files.readFileSync).mockImplementationOnce(fail)
  setMainLocale('pl-PL')
  expect(getMainLocale()).toBe('en-US')

  // Starting switches without reading, so the first text meets the failure and falls back to
  // English. The second reads the file again.
  initMainI18n('it-IT')
  vi.mocked(files.readFileSync).mockImplementationOnce(fail)
  const read = () => t('main.moveToApplications.later')
  expect([read(), read()]).toEqual(['Later', 'Più tardi'])
})

test('values are inserted unchanged, and numbers are written in the digits of the language', () => {
  expect(t('{from}: {subject} {n}', { from: '{subject}', subject: '{from} $& {n}', n: 3 })).toBe(
    '{subject}: {from} $& {n} 3',
  )
  // An inherited property such as constructor does not count as a value.
  expect(t('{constructor}', {})).toBe('{constructor}')
  setMainLocale('ar-EG')
  expect(t('{n}', { n: 12 })).toBe('١٢')
})

test('a message file becomes a flat list of messages', () => {
  expect(flatten({ a: { b: 'x', c: 1, d: null }, e: ['y', 'z'] })).toEqual([
    ['a.b', 'x'],
    ['e', '["y","z"]'],
  ])
})
