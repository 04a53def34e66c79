/*
 * Copies the folder of a store that is closed or still open, then reads the copy where no space is
 * left, expecting both the mail and a warning.
 */
import { cpSync } from 'node:fs'
import { expect, test } from 'vitest'
import { openStore } from '#tests/support/open-mail-store.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { readWithoutSpace } from '../../fixtures/read-without-space.ts'

test.each([
  ['closed', true],
  ['left open by a crash', false],
])('on a full disk the mail of a file that was %s can be read', (_, isClosed) => {
  const { mail, folder } = openStore()
  mail.setEmail({ id: 'm1', accountId: 'a', subject: 'Oil for the lamp' }, ['INBOX'])
  // Without the close, the copy is taken from a database still in use.
  if (isClosed) mail.close()
  const copy = temporaryFolder()
  cpSync(folder, copy, { recursive: true })
  const { subjects, warnings } = readWithoutSpace(copy, 'ada')
  expect(subjects).toEqual(['Oil for the lamp'])
  expect(warnings.join('\n')).toContain('No space')
})
