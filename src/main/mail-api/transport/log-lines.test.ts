/*
 * Provokes many kinds of log lines for every account, then reads the log file and checks that none
 * contains an account's address. Failed calls are swallowed, since only what they log matters.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { getLogger, initLogger } from '#main/foundation/logger.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'

const LIST = 'POST /api/vu-zodar/mailbox/emails/sync'

test('no log line contains the address of an account', async () => {
  const logsDir = temporaryFolder()
  initLogger({ logsDir, level: 'debug' })
  const { api, mail, backend } = await openMailApi()
  for (const { accountId } of mail.all) {
    await api.listEmails({ accountId, folderId: 'inbox', limit: 1 })
    await api.fetchChanges({ accountId, historyId: 'void' }).catch(() => undefined)
    for (const folderId of ['foreign', 'foreign', 'group-team'])
      await api.listEmails({ accountId, folderId }).catch(() => undefined)
    // Three planned refusals for four calls, so that the lines about the threshold and the short
    // circuit get written.
    backend.faults.plan(LIST, { answer: json({ error_code: 'account_not_connected' }, 403) }, 3)
    for (let time = 0; time < 4; time++) await api.listEmails({ accountId }).catch(() => undefined)
  }
  // Marks the end: once this line is in the file, the earlier ones can be checked.
  getLogger('main').info('[Test] last line')

  const lines = await waitFor('the last line', () => {
    const text = readFileSync(join(logsDir, 'app.log'), 'utf8')
    return text.includes('last line') && text.split('\n')
  })
  // Proves that the interesting lines were really written. Without this, an almost empty log would
  // pass the check for addresses.
  for (const words of [
    'listEmails <-',
    'folder_id_rejected',
    'missing group',
    'threshold reached',
    'short_circuited',
  ])
    expect(
      lines.some(line => line.includes(words)),
      words,
    ).toBe(true)
  const addresses = mail.all.map(({ owner }) => owner.address)
  expect(lines.filter(line => addresses.some(address => line.includes(address)))).toEqual([])
})
