/*
 * Feeds invented shell commands and their outputs through `aggregateBlocks` and then
 * `attachVedovudSourcesToTurns`, and checks the e-mail card that comes out. Most tests go through
 * `sourcesOf`, which builds the messages with `play` and picks out the first card. Those about the
 * position or identity of blocks call `blocksOf` themselves, since the whole list matters there.
 * No mailbox or shell takes part: what a command has found is told by its text and its output
 * alone.
 */
import { expect, test } from 'vitest'
import {
  answer,
  failedResult,
  toolCall,
  toolResult,
  userMessage,
} from '#tests/support/agent/example-messages.ts'
import type { AgentMessage, TurnEmailSourcesBlock } from '../session/types.ts'
import { aggregateBlocks } from './aggregate.ts'
import { attachVedovudSourcesToTurns } from './turn-sources.ts'

/** A command of the agent, and its output. */
type Run = readonly [command: string, output: unknown]

/**
 * The index ties an output to its call, so two results of `play` in one list would share their
 * ids.
 */
const play = (...runs: readonly Run[]): readonly AgentMessage[] =>
  runs.flatMap(([command, output], index) => [
    answer(`a${index}`, '', toolCall(`c${index}`, 'bash', { command })),
    toolResult(`c${index}`, output),
  ])

const blocksOf = (messages: readonly AgentMessage[], isAnswering = false) =>
  attachVedovudSourcesToTurns(aggregateBlocks(messages), isAnswering)

/**
 * Gives undefined when the turn has no card, which is why callers read it with `?.`.
 */
const sourcesOf = (...runs: readonly Run[]): TurnEmailSourcesBlock | undefined =>
  blocksOf(play(...runs)).find(block => block.type === 'turn-email-sources')

const GMAIL_ID = '18c2f0a1b2c3d4e5'
const LIST = 'zub gmail list --account ann@harbour.example'

// Four rows give two references. The third row has the platform, account and id of the first, so
// it is merged into it and the earlier subject stays; the string is skipped. The first row takes
// its account from the command, the second brings its own. A verdict of "no" leaves no relevance
// behind.
test('reads the fields of a listed e-mail under the names of any provider', () => {
  const rows = [
    {
      provider_id: GMAIL_ID,
      id: 'm1',
      threadId: 't1',
      subject: 'Railing',
      from: 'Mira <mira@harbour.example>',
      is_read: false,
      relevance: { verdict: 'matched', probability: '0.9', confidence: 0.8, reason: ' asks for it ' },
    },
    {
      id: 'imap:7',
      conversationId: 'c7',
      platform: 'IMAP',
      accountEmail: 'bo@harbour.example',
      sender: { emailAddress: { name: 'Bo', address: 'bo@harbour.example' } },
      receivedDateTime: '2026-05-04',
      bodyPreview: 'Hello',
      relevance: { verdict: 'no' },
    },
    { provider_id: GMAIL_ID, id: 'm1', threadId: 't1', subject: 'Once more' },
    'no row',
  ]
  // The log has brackets and braces of its own, so the JSON cannot be found by taking the first of
  // them.
  const log = '[zub] through the gateway [2]\nfound {some}\n'
  expect(sourcesOf([LIST, `${log}${JSON.stringify({ emails: rows })}`])?.references).toEqual([
    {
      message_id: GMAIL_ID,
      thread_id: 't1',
      conversation_id: '',
      group_id: '',
      account_id: '',
      account_email: 'ann@harbour.example',
      platform: 'gmail',
      subject: 'Railing',
      from: 'Mira <mira@harbour.example>',
      date: '',
      snippet: '',
      unread: true,
      agent_handle: 'm1',
      relevance: { verdict: 'matched', confidence: 0.8, reason: 'asks for it' },
    },
    {
      message_id: 'imap:7',
      thread_id: 'c7',
      conversation_id: 'c7',
      group_id: '',
      account_id: '',
      account_email: 'bo@harbour.example',
      platform: 'imap',
      subject: '',
      from: 'Bo <bo@harbour.example>',
      date: '2026-05-04',
      snippet: 'Hello',
    },
  ])
})

// One read is enough to drop m2 and m3, which were merely listed. The read knows its e-mail as m1;
// the list has that as a handle, and so supplies the provider's id, the platform, the account and
// the subject.
test('e-mails that the agent has read replace the list that it has searched, and keep the details of that list', () => {
  const row = { provider_id: GMAIL_ID, id: 'm1', subject: 'Railing', relevance: { verdict: 'matched' } }
  const sources = sourcesOf(
    [LIST, { emails: [row, { id: 'm2' }], relevance_summary: { scanned: 40 } }],
    [LIST, { session_state: { emails: [{ id: 'm3' }] }, relevanceSummary: { scanned: 120 } }],
    [
      'zub email read --id=m1',
      { email: { id: 'm1', snippet: 'It is loose', relevance: { verdict: 'matched' } } },
    ],
  )
  // The largest total counts, not the sum: 40 and 120 give 120.
  expect(sources?.scanTotal).toBe(120)
  expect(sources?.references).toEqual([
    expect.objectContaining({
      message_id: GMAIL_ID,
      agent_handle: 'm1',
      platform: 'gmail',
      account_email: 'ann@harbour.example',
      subject: 'Railing',
      snippet: 'It is loose',
    }),
  ])
  // `objectContaining` ignores extra fields, so the missing relevance needs a check of its own.
  // Both the list and the read had one.
  expect(sources?.references[0]).not.toHaveProperty('relevance')
})

// For plain text the ids come from the command, so the output must prove that something was shown:
// log lines, errors and fields that are all null or empty do not count. An id that the shell would
// have to work out cannot be known. The last rows keep out commands that do not read mail, and the
// id of a response that is no e-mail.
test.for<readonly [command: string, output: unknown, ids: readonly string[]]>([
  ['zub email read --id m1 | jq -r .body', 'Dear Ann, the railing is loose.', ['m1']],
  [
    `cd /work && ~/.zub/bin/zub outlook read --account='a b' --id "m1"`,
    'Subject: Railing\nFrom: null',
    ['m1'],
  ],
  ['zub email read --id m1', '[zub] through the gateway\n(no output)', []],
  ['zub email read --id m1', '[zub] through the gateway', []],
  ['zub email read --id m1', 'Error: no such message', []],
  ['zub email read --id m1', { data: { status: 'error' } }, []],
  ['zub email read --id m1 | jq', '{\n  "subject": null,\n  "from": null\n}', []],
  ['zub email read --id m1 | jq', '-----\nSubject: null\nFrom: ""\n=====', []],
  ['zub email read --id m1 | jq', '{\n  "from": {\n    "name": null\n  },\n  "Größe": null\n}', []],
  ['zub email read --id "$ID"', 'Dear Ann', []],
  ['zub email read --id `cat id`', 'Dear Ann', []],
  ['zub email archive --id m1', 'Archived.', []],
  ['zub dezarud send --id m1', { emails: [{ id: 'm1' }] }, []],
  ['cat zub-email.json', { emails: [{ id: 'm1' }] }, []],
  [LIST, { status: 'error', emails: [{ id: 'm1' }] }, []],
  [LIST, { id: 'request-1', emails: [] }, []],
])('%s that prints %j has shown the agent %j', ([command, output, ids]) => {
  // No card and a card without references count as the same here.
  expect(sourcesOf([command, output])?.references.map(({ message_id: id }) => id) ?? []).toEqual(ids)
})

// A pattern that starts again at each of the 500,000 spaces would take about 125 billion steps,
// far beyond the timeout.
test("a long line in a stranger's e-mail does not freeze the window", { timeout: 5000 }, () => {
  const sources = sourcesOf(['zub email read --id m1 | jq -r .body', `a${' '.repeat(500_000)}b`])
  expect(sources?.references).toHaveLength(1)
})

// The turn has no prose, so the card stands where the command was, before the steps. Once a later
// command finds e-mails, the key `unavailableReason` is absent rather than undefined. A call that
// failed outright adds no card, so a single block is left.
test('a refused command shows its reason, unless the turn has found e-mails after all', () => {
  const refusal = [LIST, { data: { status: 'error', reason: ' No access to this mailbox ' } }] as const
  const blocks = blocksOf(play(refusal))
  expect(blocks.map(({ type }) => type)).toEqual(['turn-email-sources', 'step-group'])
  expect(blocks[0]).toMatchObject({ references: [], unavailableReason: 'No access to this mailbox' })
  expect(sourcesOf(refusal, [LIST, { emails: [{ id: 'm1' }] }])).not.toHaveProperty('unavailableReason')
  expect(
    blocksOf([answer('a', '', toolCall('c', 'bash', { command: LIST })), failedResult('c')]),
  ).toHaveLength(1)
})

// The injected message splits the list into two segments with a card each. The first card follows
// the prose; the second segment has no prose, so its card takes the place of its first mail
// command. That is c4, which also names the card, although c5 found the same e-mail. While the
// turn runs, just the card of the last segment is held back.
test('the sources show below the answer, but not while the turn is running', () => {
  const found = (id: string): readonly AgentMessage[] => [
    answer(`a${id}`, '', toolCall(id, 'bash', { command: LIST })),
    toolResult(id, { emails: [{ id: 'm1' }] }),
  ]
  const messages = [
    userMessage('1'),
    ...found('c1'),
    answer('b', 'Two letters.'),
    answer('d', '', toolCall('c2', 'read')),
    userMessage('2', { injected: true }),
    answer('e', '', toolCall('c3', 'read')),
    ...found('c4'),
    ...found('c5'),
  ]
  const keysOf = (isAnswering: boolean) => blocksOf(messages, isAnswering).map(({ key }) => key)
  const first = ['u-1', 'p-b', 'turn-email-sources-email-refs-c1', 'sg-ac1-0', 'u-2', 'sg-ac1-1']
  expect(keysOf(true)).toEqual([...first, 'ta-ac1'])
  expect(keysOf(false)).toEqual([...first, 'turn-email-sources-email-refs-c4', 'ta-ac1'])
})

// `toBe` compares identity: the card must be the same object although the blocks are built anew
// for the longer text. This works because both rounds share the message objects in `messages`. The
// check of the type keeps two missing cards from passing as equal.
test('the card of a turn keeps its objects while the next turn is being written', () => {
  const messages = [...play([LIST, { emails: [{ id: 'm1' }] }]), userMessage('1')]
  const [before, after] = ['It', 'It is'].map(text => blocksOf([...messages, answer('z', text)], true)[0])
  expect(before?.type).toBe('turn-email-sources')
  expect(after).toBe(before)
})

test('e-mails without an account get the one of their turn if there is only one', () => {
  const list = (name: string): Run => {
    const address = `${name}@harbour.example`
    const row = { id: `of-${name}`, account_id: `gmail-${address}`, account_email: address }
    // The command names its account by a shell variable, which cannot be read.
    return ['zub gmail list --account "$ACCOUNT"', { emails: [row, { id: `other-of-${name}` }] }]
  }
  const accountsOf = (...runs: readonly Run[]) =>
    sourcesOf(...runs)?.references.map(({ account_id: id, account_email: address }) => [id, address])
  const ann = ['gmail-ann@harbour.example', 'ann@harbour.example']
  expect(accountsOf(list('ann'))).toEqual([ann, ann])
  // No list contains m9, so its account can come from nothing but the other e-mails of the turn.
  const read = ['zub gmail read --id m9', 'Dear Ann'] as const
  expect(accountsOf(list('ann'), read)).toEqual([ann])
  // With two accounts on the platform a choice would be a guess, so both fields stay empty.
  expect(accountsOf(list('ann'), list('bo'), read)).toEqual([['', '']])
})
