/*
 * Checks that rule runs can be listed page by page, and that odd parameters and odd answers are
 * brought into a fixed form. Both tests use the same pair of functions: one shapes what is asked,
 * the other what is answered. The first test puts the brain API between them and delivers mail to
 * start runs, so its deliveries, queries and the deletion depend on their order. The second calls
 * the functions directly with literal values.
 */
import { expect, test } from 'vitest'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { createEmailBrainApi } from '../../ai/brain/api.ts'
import { normalizeRuleActivityPage, sanitizeRuleActivityParams } from './rule-activity.ts'

test('the runs of a rule are listed page by page, with the mail that has started them', async () => {
  const { mail, ...opened } = await openMailApi({ messagesPerMailbox: 0 })
  const api = createEmailBrainApi(opened)
  const list = async (asked: object) =>
    normalizeRuleActivityPage(await api.listRuleActivity(sanitizeRuleActivityParams(asked)))
  // Runs may exist already, so the later checks compare with this count plus two and not with a
  // fixed number.
  const before = (await list({ limit: 100 })).runs.length
  // Adding the index makes the second mail one millisecond or more later, which the newest-first
  // order below relies on.
  const [older, newer] = ['Invoice 1', 'Invoice 2'].map((subject, index) =>
    mail.of('gmail').deliver({ subject, date: Date.now() + index }),
  )
  // The text is fixed, because a random one may mention an order.
  mail.of('gmail').deliver({ subject: 'Hello', paragraphs: ['See you soon'] })

  const first = await list({ limit: 1, ruleSlug: ' invoices ' })
  expect(first).toMatchObject({ limit: 1, offset: 0, hasMore: true, retentionDays: 30 })
  expect(first.runs).toMatchObject([
    {
      ruleSlug: 'invoices',
      triggerType: 'email_agent',
      projectId: null,
      emailRef: { accountEmail: mail.of('gmail').owner.address, messageId: newer?.id },
    },
  ])
  // Offset 1 skips the run of the newer mail, so the page holds the older one.
  expect((await list({ limit: 1, offset: 1 })).runs[0]?.emailRef?.messageId).toBe(older?.id)
  expect((await list({ limit: 100 })).runs).toHaveLength(before + 2)
  expect((await list({ statuses: ['CANCELLED'] })).runs).toEqual([])

  // Runs outlive their rule: the two earlier ones stay listed, while the third invoice starts
  // none.
  await api.deleteSkill('invoices')
  mail.of('gmail').deliver({ subject: 'Invoice 3' })
  expect((await list({ ruleSlug: 'invoices', limit: 100 })).runs).toHaveLength(before + 2)
})

test('the parameters of a window are limited, and pages of any form are read', () => {
  const rest = { limit: 20, offset: 0 }
  for (const [asked, params] of [
    [undefined, rest],
    [
      { limit: 0.9, offset: -2, ruleSlug: ' ', statuses: ['done'] },
      { limit: 1, offset: 0 },
    ],
    [
      { limit: 1e9, offset: 3.7, statuses: ['FAILED', 1, 'success'] },
      { limit: 100, offset: 3, statuses: ['FAILED'] },
    ],
    [{ limit: '5', offset: Number.NaN }, rest],
  ] as const)
    expect(sanitizeRuleActivityParams(asked)).toEqual(params)

  // Only the last entry has a usable id. The page names no limit, so it gets 1, the number of runs
  // kept.
  const runs = [{ run_id: '' }, 7, { run_id: 'a', status: 'success', rule: [], email_ref: { thread_id: '' } }]
  expect(
    normalizeRuleActivityPage({ runs, retention_days: 0, capabilities: { dezarud_delegation: true } }),
  ).toMatchObject({
    runs: [{ runId: 'a', status: 'SUCCESS', ruleSlug: null, triggerType: null, emailRef: null }],
    limit: 1,
    hasMore: false,
    retentionDays: null,
    dezarudDelegation: true,
  })
  expect(() => normalizeRuleActivityPage({ runs: {} })).toThrow('rule activity response has no runs array')
})
