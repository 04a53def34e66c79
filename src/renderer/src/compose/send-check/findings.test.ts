/*
 * Checks how the findings of a review become groups for the dialog, and what the agent receives
 * when the review is handed over. Both functions under test take a translator, and here it returns
 * the key itself, so expected texts are keys and do not depend on a language. The small builders
 * at the top make findings and results, which the tests combine with a draft of two recipients and
 * no files.
 */
import { expect, test } from 'vitest'
import type { SendCheckFinding, SendCheckResult } from '#shared/send-check/result.ts'
import { drawing } from '#tests/support/send-check/example-records.ts'
import { buildSendCheckAgentHandoff } from './agent-handoff.ts'
import { groupFindings, type SendCheckDialogDraft } from './findings.ts'

const keyAsText = (key: string) => key
const DRAFT: SendCheckDialogDraft = { attachments: [], to: ['ada@a.test', 'ben@b.test'], cc: [], bcc: [] }

/**
 * Without a `detail` the property is absent, not undefined; the cases for text from the server and
 * for the translated default depend on that difference.
 */
const reminder = (
  category: Extract<SendCheckFinding, { kind: 'reminder' }>['category'],
  detail?: string,
): SendCheckFinding => ({
  kind: 'reminder',
  category,
  severity: 'warning',
  ...(detail !== undefined && { detail }),
})
const CUSTOM: SendCheckFinding = {
  kind: 'custom_reminder',
  category: 'custom',
  severity: 'suggestion',
  ruleId: 'late',
  title: 'Late',
  detail: 'Too late.',
}
const resultOf = (...findings: readonly SendCheckFinding[]): SendCheckResult => ({
  findings,
  model: 'zara-latest',
  durationMs: 1,
})
/**
 * Passing null reaches `groupFindings` as null, for a message that is not known, while leaving the
 * argument out gives `DRAFT` unchanged.
 */
const primaryOf = (finding: SendCheckFinding, draft: Partial<SendCheckDialogDraft> | null = {}) =>
  groupFindings(resultOf(finding), draft && { ...DRAFT, ...draft }, keyAsText)[0]?.primary

// The rows call `primaryOf` while the table is built, so an exception there stops the file before
// its tests run. An inline picture does not count as an attached file, hence the value '0' in the
// first row.
test.each([
  [
    'no file is attached',
    primaryOf(reminder('attachment'), { attachments: [{ ...drawing, inline: true }] }),
    {
      title: 'sendCheck.actions.missingAttachmentTitle',
      facts: [{ label: 'sendCheck.simulation.attachments', value: '0' }],
      action: 'attachment',
    },
  ],
  [
    'some other file is attached',
    primaryOf(reminder('attachment'), { attachments: [drawing] }),
    { title: 'sendCheck.reminders.attachment.title', facts: [{ value: 'larch.pdf' }] },
  ],
  [
    'the server says more',
    primaryOf(reminder('attachment', 'Where is it?')),
    { title: 'sendCheck.reminders.attachment.title', detail: 'Where is it?', facts: [] },
  ],
  ['the message is not known', primaryOf(reminder('attachment'), null), { facts: [] }],
  [
    'a recipient is missing',
    primaryOf(reminder('missing_recipient')),
    { facts: [{ value: 'ada@a.test, ben@b.test' }, { value: '—' }, { value: '—' }], action: 'recipients' },
  ],
  ['it is a rule of the user', primaryOf(CUSTOM), { title: 'Late', evidence: '', action: 'body' }],
])('a reminder tells what the user needs when %s', (_, primary, expected) => {
  // Properties left out of `expected` are not compared, but arrays must agree in length, so
  // `facts: []` demands that there are no facts.
  expect(primary).toMatchObject(expected)
})

test('findings of one cause stand together, with one way to fix each part of the message', () => {
  // The indexes point into `findings`: 0 sender, 1 custom, 2 placeholder, 3 missing subject. The
  // first group lists them as 2, 1, 0, so its order differs from that of the result.
  const result = {
    ...resultOf(reminder('sender'), CUSTOM, reminder('placeholder'), reminder('subject_missing')),
    reminderGroups: [
      { findingIndexes: [2, 1, 0], evidence: 'Dear [name]' },
      { findingIndexes: [3], evidence: '' },
    ],
  }
  const groups = groupFindings(result, DRAFT, keyAsText)
  // Three members yield two actions, because the placeholder and the custom rule both lead to the
  // body.
  expect(groups.map(({ members, actions, evidence }) => [members.length, actions, evidence])).toEqual([
    [3, ['body', 'sender'], 'Dear [name]'],
    [1, ['subject'], ''],
  ])
  // The first index of the group, 2, decides which finding leads, not the first entry of
  // `findings`.
  expect(groups[0]?.primary.title).toBe('sendCheck.reminders.placeholder.title')
})

test('the agent is led to the saved draft, or to the file that describes one of this device', () => {
  const draft = { fromAccount: 'ada@a.test', messageId: 'm', draftId: null }
  const saved = buildSendCheckAgentHandoff(draft, null, true, keyAsText)
  expect(saved.files).toBeUndefined()
  const [instructions, record] = saved.context.split('\n')
  expect(instructions).toContain('email_read with id=draft_reference.messageId')
  // Compares the text itself, so the order of the keys matters here as well as their values.
  expect(record).toBe(
    JSON.stringify({
      draft_reference: draft,
      stale_check: true,
      check_context_available: false,
      check: null,
    }),
  )

  const localFile = {
    name: 'a.json',
    ext: 'json',
    size: 2,
    privateStorageUrl: 'https://files.test/a',
  } as const
  // The body holds a word that can be searched for in the context afterwards, and `now` comes back
  // as `checkedAt`.
  const reviewContext = {
    draft: { subject: '', body: 'Secret', now: '2026-03-02', timeZone: 'Europe/Vienna' },
    ...{ rulesRevision: '0', rules: {}, probabilities: {}, structuralRules: [], threshold: 0.5 },
  }
  const result = { ...resultOf(reminder('sender')), reviewContext }
  const local = buildSendCheckAgentHandoff({ ...draft, localFile }, result, false, keyAsText)
  expect(local.files).toEqual([localFile])
  expect(local.context).toContain('First read the mounted JSON file')
  // The second line is the JSON record; if it were missing, parsing the empty string would throw
  // and fail the test.
  expect(JSON.parse(local.context.split('\n')[1] ?? '')).toMatchObject({
    check_context_available: true,
    check: {
      findings: [{ category: 'sender', detail: 'sendCheck.reminders.sender.detail' }],
      reviewContext: { checkedAt: '2026-03-02', timeZone: 'Europe/Vienna', threshold: 0.5 },
    },
  })
  expect(local.context).not.toContain('Secret')
})
