/*
 * Checks how a proposal gets from the text of a message to the card: reading the last fenced
 * block, hiding such blocks from the reader, choosing the current proposal of a conversation and
 * finding the block that hosts the card. The helpers build valid rules and proposals, and each
 * test overrides single fields to see what is repaired, dropped or refused. The last test covers
 * the keys by which rules are compared.
 */
import { expect, test } from 'vitest'
import type { TranscriptBlock } from '../session/types.ts'
import {
  hideInboxRulesBlocks,
  inboxRulesAnchor,
  inboxRulesCardHostKey,
  inboxRulesDraftKey,
  latestInboxRulesProposal,
  parseInboxRulesDraft,
} from './proposal.ts'
import { inboxRuleKey } from './rule-key.ts'

/**
 * The sender follows from the id unless it is given, so rules with different ids also get
 * different keys.
 */
const rule = (id: string, from = `${id}@x.test`) => ({
  id,
  conditions: { from: [from] },
  actions: { archive: true },
})
const proposal = (fields: object = {}) => ({
  account: 'ann@x.test',
  provider: 'gmail',
  rules: [rule('a')],
  ...fields,
})
const block = (value: unknown) =>
  `\`\`\`inbox_rules\n${typeof value === 'string' ? value : JSON.stringify(value, undefined, 1)}\n\`\`\``
/**
 * The JSON lacks its closing brace, but the fence is closed. The block is therefore found and
 * refused, which differs from a message without any proposal.
 */
const BROKEN = block('{"account": "ann@x.test"')

const read = (fields: object) => parseInboxRulesDraft(`Look:\n${block(proposal(fields))}\nWell?`)
const readRule = (fields: object) => read({ rules: [{ ...rule('a'), ...fields }] })?.rules[0]

test('only valid rules for a Gmail or Outlook account are proposed', () => {
  // Each case leaves out something required. In the last one the text 'true' is not the boolean
  // and the folder is blank, so no action remains.
  for (const fields of [
    { provider: 'imap' },
    { account: ' ' },
    { rules: {} },
    { rules: [{ ...rule('a'), id: ' ' }] },
    { rules: [{ ...rule('a'), conditions: { from: [' ', 7], subject_contains_any: [] } }] },
    { rules: [{ ...rule('a'), actions: { archive: 'true', move_to: ' ' } }] },
  ])
    expect(read(fields), JSON.stringify(fields)).toBeNull()
  // Single bad entries do not spoil the proposal: `null` is skipped, the second rule with id a
  // loses to the first, and 0 days becomes the default of 30.
  expect(read({ window_days: 0, rules: [null, rule('a'), rule('a', 'later@x.test'), rule('b')] })).toEqual({
    account: 'ann@x.test',
    provider: 'gmail',
    windowDays: 30,
    rules: ['a', 'b'].map(id => ({ ...rule(id), samples: [] })),
  })

  const samples = Array.from({ length: 21 }, (_, index) => ({ from: 'a', subject: `${index}`, id: ' ' }))
  // The emoji takes two UTF-16 units, so 59 letters plus the emoji make 61 and exceed the limit of
  // 60. The cut drops the emoji whole instead of leaving half of it.
  const described = readRule({
    name: `${'n'.repeat(59)}🙂 and more`,
    match_count: 12.7,
    inbox_count: -1,
    samples,
    needs_ack: 1,
  })
  expect(described).toMatchObject({ name: 'n'.repeat(59), matchCount: 12 })
  expect(described).not.toHaveProperty('inboxCount')
  expect(described).not.toHaveProperty('needsAck')
  expect(described?.samples.slice(18)).toEqual([
    { from: 'a', subject: '18' },
    { from: 'a', subject: '19' },
  ])
})

test('the last block of a message counts, and no block ever shows', () => {
  const [first, last] = [block(proposal()), block(proposal({ account: 'bob@x.test' }))]
  expect(parseInboxRulesDraft(`${first}\n${last}`)?.account).toBe('bob@x.test')
  expect(parseInboxRulesDraft(`${first}\n${BROKEN}`)).toBeNull()

  const message = `One.\n\n\`\`\`js\ncode\n\`\`\`\n\n${first}\n\nTwo.\n${last.replaceAll('\n', '\r\n')}`
  // Every prefix stands for a moment while the message is being streamed. Even a fence that is
  // only partly written must not flash up, and the second block has Windows line endings.
  for (let end = 1; end <= message.length; end++)
    expect(hideInboxRulesBlocks(message.slice(0, end))).not.toMatch(/inb|account|@x\.test/)
  expect(hideInboxRulesBlocks(message).split(/\s+/)).toEqual(['One.', '```js', 'code', '```', 'Two.', ''])
  // A subject can contain a character that some programs treat as a line break.
  const subject = '\u2028```\u2028'
  // `JSON.stringify` leaves U+2028 unescaped, so the backticks seem to stand on a line of their
  // own. Taking them for the closing fence would cut the JSON short.
  expect(readRule({ samples: [{ from: 'a', subject }] })?.samples).toEqual([{ from: 'a', subject }])
})

test('the newest proposal is current, unless a newer one cannot be read', () => {
  const say = (content: string, role = 'assistant') => ({ role, content })
  const [older, newer] = [block(proposal()), block(proposal({ rules: [rule('a'), rule('b')] }))]
  // The broken block comes from the user and must be ignored, because only messages of the
  // assistant can carry a proposal.
  const chat = [say(older), say('More!', 'user'), say(newer), say(BROKEN, 'user'), say('Done.')]
  const keyOfB = inboxRuleKey({ account: 'ANN@x.test', provider: 'gmail' }, rule('b') as never)
  const found = latestInboxRulesProposal(chat)
  expect(found).toMatchObject({
    draft: { rules: [{ id: 'a' }, { id: 'b' }] },
    stale: false,
    changes: [keyOfB],
  })
  // With only one proposal there is nothing to compare with, so no rule counts as changed.
  expect(latestInboxRulesProposal(chat.slice(0, 2))).toMatchObject({ stale: false, changes: [] })

  expect(latestInboxRulesProposal([...chat, say(BROKEN)])).toBeNull()
  // While streaming, an unreadable block at the very end is taken as unfinished and the previous
  // proposal stays, marked as stale. Once another message follows, as below, the result is null.
  expect(latestInboxRulesProposal([...chat, say(BROKEN)], true)).toEqual({ ...found, stale: true })
  expect(latestInboxRulesProposal([...chat, say(BROKEN), say('Next?', 'user')], true)).toBeNull()

  const blocks = [older, newer, newer, BROKEN, 'Done.'].map(
    (content, index): TranscriptBlock => ({ type: 'prose', key: `p${index}`, content, msgId: `${index}` }),
  )
  // The same proposal appears in p1 and p2, and the card belongs below the later one.
  expect(inboxRulesCardHostKey(blocks, found?.draft)).toBe('p2')
  expect(inboxRulesCardHostKey(blocks, null)).toBeNull()
  expect(inboxRulesAnchor(newer)).toBe(inboxRulesDraftKey(found?.draft))
})

test('rules with the same effect have the same key', () => {
  const keyIn = (provider: 'gmail' | 'outlook', actions: object, from: readonly string[] = ['a', 'b']) =>
    inboxRuleKey({ account: 'Ann@x.test', provider }, { conditions: { from }, actions })
  const labelled = { add_label: 'Receipts', archive: true } as const
  // For Gmail, a label with `archive` equals a move and the case of the name is ignored; neither
  // holds for Outlook. Order, case, spaces and repetition of senders do not matter.
  for (const [isSame, one, other] of [
    [true, keyIn('gmail', labelled), keyIn('gmail', { move_to: 'receipts' })],
    [true, keyIn('gmail', labelled), keyIn('gmail', labelled, [' B', 'a', 'b'])],
    [false, keyIn('gmail', labelled), keyIn('gmail', { add_label: 'Receipts' })],
    [false, keyIn('outlook', labelled), keyIn('outlook', { move_to: 'Receipts' })],
    [false, keyIn('outlook', { move_to: 'receipts' }), keyIn('outlook', { move_to: 'Receipts' })],
  ] as const)
    expect(one === other, `${one} ${other}`).toBe(isSame)
  expect(keyIn('gmail', labelled)).toBe('["ann@x.test","gmail",["a","b"],[],"receipts","",false,false]')
})
