/*
 * Runs the shared list conditions as real SQL on a small set of messages, so that matching is
 * checked by SQLite itself. The rows are written once, and each check then puts one condition into
 * the same SELECT and compares the ids in the order of insertion.
 */
import { expect, test } from 'vitest'
import { openStore } from '#tests/support/open-mail-store.ts'
import { inTransaction } from '../../transaction.ts'
import { _putEmail } from '../messages/row-write.ts'
import { LIST_SEARCH_COND, listSearchMatch } from '../search/full-text-index.ts'
import { recipientParticipantClause } from './address-matching.ts'
import { UNIFIED_CATEGORY_COND, unifiedFallbackBinds } from './query-conditions.ts'

test('lists filter by category, words and people', () => {
  const { store } = openStore()
  const put = (id: string, email: object) =>
    _putEmail(store, { id, accountId: 'a', subject: `about ${id}`, ...email }, null)
  inTransaction(store.connection, () => {
    put('sorted', { unifiedCategory: 'fyi', to: ['Ada <Ada@post.example>'] })
    put('unsorted', { providerCategory: 'updates', to: ['ada@post.example.org'] })
    put('other', { unifiedCategory: 'cleanup', providerCategory: 'updates' })
    put('none', { providerCategory: '', cc: ['ada@post.example'] })
  })
  // Written with plain SQL because the JSON is cut off. The recipient conditions below scan this
  // row too and must not fail on it.
  store.connection.exec(`INSERT INTO emails (id, account_id, extras_json) VALUES ('damaged', 'a', '{"to":')`)
  const found = (condition: string, values: Readonly<Record<string, string | null>>) =>
    store
      .statement(`SELECT e.id FROM emails e WHERE ${condition} ORDER BY e.rowid`)
      .all(values)
      .map(({ id }) => id)

  const inCategory = (raws?: readonly string[]) =>
    found(UNIFIED_CATEGORY_COND, { category: 'fyi', ...unifiedFallbackBinds(raws) })
  // `unsorted` matches through the second fallback, `updates`. `other` has that provider category
  // too, but its own unified category outweighs it.
  expect([inCategory(['news', 'updates']), inCategory()]).toEqual([['sorted', 'unsorted'], ['sorted']])
  expect(found(LIST_SEARCH_COND, { search: listSearchMatch(' about oth ') })).toEqual(['other'])
  expect(listSearchMatch(' ')).toBeNull()
  const address = 'ada@post.example'
  const namedIn = (path: string) => found(recipientParticipantClause(path, ':address'), { address })
  expect(['$.to', '$.cc'].map(namedIn)).toEqual([['sorted'], ['none']])
})
