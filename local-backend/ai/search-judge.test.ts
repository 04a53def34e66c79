import { expect, test } from 'vitest'
import { startBackend } from '#tests/support/local-backend.ts'
import { sessions } from '../sessions.ts'
import type { UserStore } from '../store/user-store.ts'
import { judgeIntent, judgeRelevance } from './search-judge.ts'
import { chooseCategory } from './tidy.ts'

const LETTER = {
  subject: 'Your bicycle is ready',
  from: 'Ada Lumen <ada@x.example>',
  preview: 'Bring the receipt.',
}

test.each([
  ['bicycles', 'related', 'topic'],
  ['bicycle', 'exact', 'topic'],
  ['the bike', 'related', 'topic'],
  ['bike invoice', 'related', 'document'],
  ['mail from ada', 'exact', 'person'],
  ['bicycle meeting', 'unrelated', 'event'],
  ['order 2041', 'unrelated', 'literal'],
  ['...', 'unrelated', 'topic'],
])('"%s" finds the letter as %s and seeks: %s', (query, relevance, intent) => {
  expect(judgeRelevance(query, LETTER).choice).toBe(relevance)
  expect(judgeIntent(query, [LETTER]).choice).toBe(intent)
})

test.each([
  ['Your bill for May', 'invoices'],
  ['Re: Harbour footbridge: the invoice', 'harbour'],
  ['Lunch next week?', undefined],
])('tidying files "%s" under: %s', (subject, folder) => {
  const categories = [
    { id: 'invoices', name: 'Invoices' },
    { id: 'harbour', name: 'Projects/Harbour footbridge' },
  ]
  expect(chooseCategory({ subject, from: 'Ada' }, categories).category_id).toBe(folder)
})

test('the sample user gets marked answers, and "Your own mail" gets none', async () => {
  const { origins, store, users } = await startBackend({ messagesPerMailbox: 0 })
  const ask = async (user: UserStore | undefined) => {
    const response = await fetch(`${origins.default}/api/inbox-brain/zara`, {
      method: 'POST',
      headers: { cookie: `session_id=${user?.of(sessions).open()}` },
      body: JSON.stringify({
        state: { query: 'bike', emails: [LETTER] },
        questions: { rel_0: {}, rel_7: {} },
      }),
    })
    return [response.status, await response.json()]
  }
  expect(await ask(store)).toMatchObject([
    200,
    { model: 'scripted', answers: { rel_0: { choice: 'related' } } },
  ])
  expect(await ask(users.own)).toMatchObject([403, { error: 'no_assistant' }])
})
