/*
 * Deletes one of two equally large accounts and checks that the file shrinks only when free space
 * is returned, without harm to the other account's mail.
 */
import { statSync } from 'node:fs'
import { expect, test } from 'vitest'
import { openStore } from '#tests/support/open-mail-store.ts'
import { _returnFreeSpace } from './free-space.ts'

const MEGABYTE = 1024 * 1024

test('the space of a removed account returns to the disk, except for the reserve for new mail', () => {
  const { mail, store, values } = openStore()
  const text = 'x'.repeat(MEGABYTE / 4)
  for (const accountId of ['gone', 'kept'])
    for (let index = 0; index < 40; index++)
      mail.setEmail({ id: `${accountId}${index}`, accountId, date: '2026-03-01', textBody: text }, ['INBOX'])
  const size = () => {
    mail.checkpoint()
    return statSync(store.databasePath).size
  }
  const before = size()
  mail.deleteAccount('gone')
  expect(size()).toBe(before)

  // Each call stops after a short time and returns true while more is left.
  while (_returnFreeSpace(store, 2 * MEGABYTE));
  // Forty texts of 256 KB free about 10 MB. Less the 2 MB reserve, 8 remain, so 6 leaves a margin.
  expect(size()).toBeLessThan(before - 6 * MEGABYTE)
  expect(values('PRAGMA freelist_count')[0]).toBeGreaterThan(0)
  expect(values('PRAGMA integrity_check')).toEqual(['ok'])
  expect(mail.getEmail('kept39')).toMatchObject({ textBody: text })
})
