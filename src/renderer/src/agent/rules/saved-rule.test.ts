/*
 * Checks that the record of a saved rule survives the way through localStorage, and that damaged
 * records or a failing storage lead to null instead of an exception. Each test gets its own
 * storage in memory, so no record leaks into the next.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { createMemoryStorage } from '#tests/support/memory-storage.ts'
import { forgetSavedRule, readSavedRule, rememberSavedRule, type SavedRuleRecord } from './saved-rule.ts'

const RECORD: SavedRuleRecord = { slug: 'boats', revision: '', runMode: 'on_demand', draftKey: '' }
/**
 * Written out in full, because records already stored would no longer be found under another key.
 */
const KEY = 'vedovud.rule.saved:project'

beforeEach(() => {
  vi.stubGlobal('localStorage', createMemoryStorage())
  // Vitest runs a function returned by `beforeEach` after the test.
  return () => vi.unstubAllGlobals()
})

test('the rule of a conversation is remembered until it is removed', () => {
  const unconfirmed = { ...RECORD, unconfirmed: true }
  rememberSavedRule('project', unconfirmed)
  expect(localStorage.getItem(KEY)).toBe(JSON.stringify(unconfirmed))
  expect(readSavedRule('project')).toEqual(unconfirmed)
  expect(readSavedRule('other')).toBeNull()
  forgetSavedRule('project')
  expect(readSavedRule('project')).toBeNull()
  // Without a project, nothing must be stored, or the next conversation would find this rule.
  rememberSavedRule('', RECORD)
  expect(readSavedRule('')).toBeNull()
})

// Texts are stored as they are; an object spoils one field of an otherwise valid record.
test.each(['{', 'null', '[]', ...[{ slug: '' }, { revision: 1 }, { runMode: 'x' }, { draftKey: null }]])(
  'a record in another form is none: %j',
  stored => {
    const text = typeof stored === 'string' ? stored : JSON.stringify({ ...RECORD, ...stored })
    localStorage.setItem(KEY, text)
    expect(readSavedRule('project')).toBeNull()
  },
)

test('a full or blocked storage causes no error', () => {
  const refuse = () => {
    throw new Error('QuotaExceededError')
  }
  vi.stubGlobal('localStorage', { getItem: refuse, setItem: refuse, removeItem: refuse })
  // These two calls need no expectation: an exception would fail the test.
  rememberSavedRule('project', RECORD)
  forgetSavedRule('project')
  expect(readSavedRule('project')).toBeNull()
})
