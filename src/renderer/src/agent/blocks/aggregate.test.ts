/*
 * Checks which blocks a conversation turns into, in what order and with what content. The cases
 * build short conversations with the helpers for example messages, pass them to `aggregateBlocks`
 * and compare the keys, since a key names both the kind of a block and the call, message or turn
 * it belongs to. Where the content matters, `blockOf` picks out a single block. One case also
 * sends the blocks through `stabilizeBlocks`, to see which objects survive while an answer grows.
 */
import { expect, test } from 'vitest'
import {
  answer,
  failedResult,
  toolCall,
  toolResult,
  userMessage,
} from '#tests/support/agent/example-messages.ts'
import type { AgentMessage, RenderResultBlock, TranscriptBlock } from '../session/types.ts'
import { aggregateBlocks } from './aggregate.ts'
import { stabilizeBlocks } from './stabilize.ts'

const keysOf = (blocks: readonly TranscriptBlock[]) => blocks.map(({ key }) => key)
const showKeys = (...messages: readonly AgentMessage[]) => keysOf(aggregateBlocks(messages))

/**
 * Returns the first block of a type, so in a conversation of several turns it looks at the
 * earliest one. The type predicate makes the special fields of that block readable without a cast.
 */
const blockOf = <Type extends TranscriptBlock['type']>(
  blocks: readonly TranscriptBlock[],
  type: Type,
): Extract<TranscriptBlock, { type: Type }> | undefined =>
  blocks.find((block): block is Extract<TranscriptBlock, { type: Type }> => block.type === type)

test('steps share a group until another block follows, and a turn ends with its files and its text', () => {
  // The blank text of `b` makes no prose, so its call joins the group that `a` opened. The
  // injected message closes that group but not the turn, hence `sg-a-1` after `u-2`.
  const blocks = aggregateBlocks([
    userMessage('1'),
    answer('a', 'I look.', toolCall('c1', 'read'), toolCall('c2', 'glob')),
    toolResult('c1'),
    answer('b', ' ', toolCall('c3', 'bash')),
    userMessage('2', { injected: true }),
    answer('c', '', toolCall('c4', 'bash')),
    answer('d', 'Here it is.'),
    toolResult('c4', 'Delivered.', { files: [{ name: 'plan.md', path: 'plan.md', openUrl: '/open' }] }),
    userMessage('3'),
    answer('e', '', toolCall('c5', 'bash')),
  ])
  // Groups, files and actions carry the id of the first answer in their turn, here `a`. The last
  // turn gets no `ta-e`, because the agent has written nothing in it.
  expect(keysOf(blocks)).toEqual([
    'u-1',
    'p-a',
    'sg-a-0',
    'u-2',
    'sg-a-1',
    'p-d',
    'dc-a',
    'ta-a',
    'u-3',
    'sg-e-0',
  ])
  const steps = blockOf(blocks, 'step-group')?.items.map(({ id, resultMessage }) => [id, resultMessage?.id])
  expect(steps).toEqual([
    ['c1', 'rc1'],
    ['c2', undefined],
    ['c3', undefined],
  ])
  // The id is that of the last message with text, not of the first one, which names the key.
  expect(blockOf(blocks, 'turn-actions')).toMatchObject({ text: 'I look.\n\nHere it is.', msgId: 'd' })
})

test('a note for the model neither separates steps nor is copied with the answer', () => {
  const note = '[System: Empty message content sanitised to satisfy protocol]'
  const blocks = aggregateBlocks([
    userMessage('1'),
    answer('a', note, toolCall('c1', 'read')),
    answer('b', `${note}\n`, toolCall('c2', 'read')),
    answer('c', `${note}\n\nHere it is.`),
  ])
  // `a` and `b` hold nothing but the note, so neither makes prose, and `c2` joins the group of
  // `c1`.
  expect(keysOf(blocks)).toEqual(['u-1', 'sg-a-0', 'p-c', 'ta-a'])
  expect(blockOf(blocks, 'turn-actions')?.text).toBe('Here it is.')
})

test('blocks keep their keys when older messages are loaded above them', () => {
  const turn = (id: string) => [
    userMessage(id),
    answer(`a${id}`, '', toolCall(`c${id}`, 'read')),
    answer(`b${id}`, 'Here it is.', toolCall(`d${id}`, 'read')),
  ]
  const shown = showKeys(...turn('2'))
  // Only the tail is compared, because the older turn adds its own blocks in front. If groups were
  // counted across the conversation, `sg-a2-0` would become `sg-a2-2` here, since turn 1 already
  // has two groups.
  expect(showKeys(...turn('1'), ...turn('2')).slice(-shown.length)).toEqual(shown)
})

test('a message of the user shows with all of its attachments, under its short label', () => {
  const empty = { content: '' }
  const skill = { slug: 'sum-up', displayName: 'Sum up' }
  const dezarudMention = { agentId: 'z', displayName: 'Zara', pixel: [] }
  // Message 1 has an empty text and two empty lists, whose length of 0 counts as nothing, so it
  // makes no block. A skill, a mention or an image is enough to show a message without text.
  expect(
    showKeys(
      userMessage('1', { ...empty, userImages: [], userFiles: [] }),
      userMessage('2', { ...empty, skill }),
      userMessage('3', { ...empty, dezarudMention }),
      userMessage('4', { ...empty, userImages: ['https://files.example/1'] }),
    ),
  ).toEqual(['u-2', 'u-3', 'u-4'])
  const [block] = aggregateBlocks([userMessage('1', { displayText: 'Sum up' })])
  expect(block).toMatchObject({ content: 'Sum up', msgId: '1' })
})

test('each type of call gets its own block', () => {
  const widget = { widget_code: ' <svg/> ', title: '' }
  const page = { html_url: 'https://files.example/p.html', file_name: 'p.html' }
  // Each entry is the name of a tool and, where it matters, its result. The position gives the
  // ids: `publish` is call `c10` with the result `rc10`.
  const calls = [
    ['question'],
    ['permission'],
    ['task'],
    ['todowrite'],
    ['render_widget', widget],
    ['srv_render_widget', { widget_code: ' ' }],
    ['srv_render_doc', { project_id: 'p', doc: 'Plan' }],
    ['render_timeline', { rows: 1 }],
    ['render_search', { rows: 1 }],
    ['create_html', page],
    ['publish', page],
    ['create_html', { ...page, html_url: 'javascript:alert(1)' }],
  ] as const
  const messages = calls.flatMap(([name, result], index) => [
    answer(`a${index}`, '', toolCall(`c${index}`, name)),
    toolResult(`c${index}`, result),
  ])
  // A call without a block of its own becomes a step, and the next block closes its group. So four
  // steps land in four groups: the blank widget, `render_search`, `publish` and the page with the
  // `javascript:` address. The page of `c9` shows at its call and not again for its result, while
  // that of `c10` shows only at its result.
  expect(showKeys(userMessage('1'), ...messages)).toEqual([
    'u-1',
    // A plan shows at the beginning of its turn.
    'todo-c3',
    'int-c0',
    'int-c1',
    'task-c2',
    'wg-c4',
    'sg-a0-0',
    'rr-c6',
    'rr-c7',
    'sg-a0-1',
    'art-c9',
    'sg-a0-2',
    'art-rc10',
    'sg-a0-3',
  ])
})

test("a turn shows only its newest plan, below the agent's first words", () => {
  const plan = (id: string) => answer(`a${id}`, '', toolCall(id, 'todowrite'))
  // The injected message leaves `c1` and `c3` in one turn, so `c3` replaces `c1` and moves up to
  // the first place that is not prose. `c4` follows a real message of the user and belongs to the
  // next turn.
  expect(
    showKeys(
      userMessage('1'),
      answer('a', 'First a plan.'),
      plan('c1'),
      answer('b', '', toolCall('c2', 'bash')),
      userMessage('2', { injected: true }),
      plan('c3'),
      userMessage('3'),
      plan('c4'),
    ),
  ).toEqual(['u-1', 'p-a', 'todo-c3', 'sg-a-0', 'u-2', 'ta-a', 'u-3', 'todo-c4'])
})

test('a draft and its delivery are one file, two deliveries to different folders are two', () => {
  const draft = { filePath: '/agents/Reply.vedovud', content: 'Hello', description: 'To Ann' }
  const reports = ['north/report.pdf', 'south/report.pdf']
  const delivered = (path: string) => ({ name: path.split('/').at(-1) ?? '', path, openUrl: `/open/${path}` })
  const messages = [
    userMessage('1'),
    { ...answer('a', '', toolCall('c1', 'deliver_files')), drafts: [draft] },
    toolResult('c1', 'Delivered.', {
      files: ['Reply.vedovud', ...reports, ...reports].map(delivered),
    }),
  ]
  // The first entry takes its text from the draft and its path from the delivery. Each report was
  // delivered twice but is listed once, and the second has its path as its name, since
  // `report.pdf` is already taken.
  expect(blockOf(aggregateBlocks(messages), 'turn-files')?.files).toEqual([
    {
      name: 'Reply.vedovud',
      path: 'Reply.vedovud',
      kind: 'vedovud',
      content: 'Hello',
      description: 'To Ann',
    },
    delivered('north/report.pdf'),
    { ...delivered('south/report.pdf'), name: 'south/report.pdf' },
  ])
})

test('two drafts with the same name are two files, until one replaces the other', () => {
  // `texts` maps the folder of each draft to its content, and `folders` are the places that the
  // result reports.
  const deliver = (id: string, texts: Readonly<Record<string, string>>, folders: readonly string[]) => [
    {
      ...answer(`a${id}`, '', toolCall(id, 'deliver_files')),
      drafts: Object.entries(texts).map(([folder, content]) => ({
        filePath: `/agents/${folder}/Reply.vedovud`,
        content,
        description: '',
      })),
    },
    toolResult(id, 'Delivered.', {
      files: folders.map(folder => ({
        name: 'Reply.vedovud',
        path: `${folder}/Reply.vedovud`,
        openUrl: '/open',
      })),
    }),
  ]
  const both = deliver('c1', { ann: 'Dear Ann', ben: 'Dear Ben' }, ['ann', 'ben'])
  // This draft lies in a folder that no delivery names. Its text must still replace that of
  // `ann/Reply.vedovud`, where it was delivered, and leave Ben's file alone.
  const later = deliver('c2', { again: 'Hello Ann' }, ['ann'])
  const listFiles = (messages: readonly AgentMessage[]) =>
    blockOf(aggregateBlocks(messages), 'turn-files')?.files.map(({ name, path, content }) => [
      name,
      path,
      content,
    ])
  const ofBen = ['ben/Reply.vedovud', 'ben/Reply.vedovud', 'Dear Ben']
  expect(listFiles(both)).toEqual([['Reply.vedovud', 'ann/Reply.vedovud', 'Dear Ann'], ofBen])
  expect(listFiles([...both, ...later])).toEqual([['Reply.vedovud', 'ann/Reply.vedovud', 'Hello Ann'], ofBen])
  // Ann's draft is not delivered here, so it keeps the path at which it was written and must not
  // take the receipt of Ben's.
  const onlyBen = deliver('c3', { ann: 'Dear Ann', ben: 'Dear Ben' }, ['ben'])
  expect(listFiles(onlyBen)).toEqual([['Reply.vedovud', '/agents/ann/Reply.vedovud', 'Dear Ann'], ofBen])
})

test('a draft that the agent has rewritten in the same turn shows its newest text', () => {
  const path = 'out/Reply.vedovud'
  const deliver = (id: string, content: string): readonly AgentMessage[] => [
    {
      ...answer(`a${id}`, '', toolCall(id, 'deliver_files')),
      drafts: [{ filePath: '/agents/Reply.vedovud', content, description: '' }],
    },
    toolResult(id, 'Delivered.', { files: [{ name: 'Reply.vedovud', path, openUrl: '/open' }] }),
  ]
  const messages = [...deliver('c1', 'Hello'), ...deliver('c2', 'Dear Ann')]
  // A count of 3 ends with the second call, before its result.
  const files = (count: number) => blockOf(aggregateBlocks(messages.slice(0, count)), 'turn-files')?.files
  expect(files(4)).toEqual([expect.objectContaining({ content: 'Dear Ann', path })])
  // The file was already delivered, and only its new receipt is missing.
  expect(files(3)).toEqual(files(4))
})

// The newest success wins, then the newest failure, then the newest pending call. Each row lists
// the states of `c0`, `c1` and so on, then the state and index of the call that the card shows:
// after a success at `c0`, a later failure and a pending call still give `success 0`.
test.for<readonly [states: string, shown: string]>([
  ['success error pending', 'success 0'],
  ['error success pending', 'success 1'],
  ['error error pending', 'error 1'],
  ['pending pending', 'pending 1'],
])('if one deck is rendered as %s, the first place shows %s', ([states, shown]) => {
  const messages = states.split(' ').flatMap((state, index) => {
    const id = `c${index}`
    // The ending in the first name and the different tool names must not split the deck into two
    // cards.
    const deck = index === 0 ? 'Opening.slides' : 'Opening'
    const call = answer(
      `a${index}`,
      '',
      toolCall(id, index === 0 ? 'render_slides' : 's_render_slides', { deck }),
    )
    if (state === 'pending') return [call]
    // `rev` repeats the index of the call, so the card reveals whose result it shows.
    const success = toolResult(id, { project_id: 'p', deck: 'Opening', slides: ['1.html'], rev: `${index}` })
    return [call, state === 'error' ? failedResult(id) : success]
  })
  const render = (id: string, deck: string) => answer(`a${id}`, '', toolCall(id, 'render_slides', { deck }))
  const blocks = aggregateBlocks([
    userMessage('1'),
    ...messages,
    render('other', 'Closing'),
    userMessage('2'),
    render('later', 'Opening'),
  ])
  // The card keeps the place and key of the first call even when it shows a later one. Another
  // deck, or the same deck in the next turn, has its own card.
  expect(keysOf(blocks).filter(key => key.startsWith('rr-'))).toEqual(['rr-c0', 'rr-other', 'rr-later'])
  const [state, index] = shown.split(' ')
  expect(blockOf(blocks, 'render-result')).toMatchObject({
    state,
    toolName: index === '0' ? 'render_slides' : 's_render_slides',
    data: state === 'success' ? { rev: index } : null,
  })
})

test('only the first of several similar failures in a row shows', () => {
  const render = (id: string, kind: string, text = '') => [
    answer(`a${id}`, text, toolCall(id, `render_${kind}`)),
    failedResult(id),
  ]
  const blocks = aggregateBlocks([
    ...render('1', 'doc'),
    ...render('2', 'doc'),
    ...render('3', 'slides'),
    ...render('4', 'generated_image'),
    ...render('5', 'unheard'),
    ...render('6', 'unheard'),
    ...render('7', 'map'),
    ...render('8', 'map', 'Once more.'),
  ]).filter((block): block is RenderResultBlock => block.type === 'render-result')
  // `rr-3` differs in kind from the failure before it, and the words `Once more.` stand between
  // the last two, so neither counts as a repetition. The two `unheard` calls get no mark either.
  expect(blocks.filter(({ repeatFailure }) => repeatFailure).map(({ key }) => key)).toEqual(['rr-2'])
  expect(blocks.filter(({ quietFailure }) => quietFailure).map(({ key }) => key)).toEqual(['rr-4'])
})

test('a new word or result changes only the block that shows it', () => {
  const files = [{ name: 'plan.md', path: 'plan.md', openUrl: '/open' }]
  const draft = { filePath: '/agents/Reply.vedovud', content: 'Hello', description: '' }
  const answerSoFar = answer('b', 'It', toolCall('c5', 'bash'), toolCall('c6', 'question'))
  // The first turn holds blocks made from several messages: two renders of one document, and a
  // draft with its delivery. Their objects must survive too when only the second turn changes.
  const messages: readonly AgentMessage[] = [
    userMessage('1', { userImages: ['https://files.example/1'] }),
    answer('a', 'I look.', toolCall('c1', 'render_doc', { doc: 'Plan' }), toolCall('c2', 'read')),
    toolResult('c1', { project_id: 'p', doc: 'Plan' }),
    answer('a2', '', toolCall('c3', 'render_doc', { doc: 'Plan' })),
    toolResult('c3', { project_id: 'p', doc: 'Plan' }),
    { ...answer('a3', '', toolCall('c4', 'deliver_files')), drafts: [draft] },
    toolResult('c4', '', {
      files: [...files, { name: 'Reply.vedovud', path: 'Reply.vedovud', openUrl: '/r' }],
    }),
    userMessage('2'),
    answerSoFar,
  ]
  let drawn = aggregateBlocks(messages)
  // Compares objects, not contents, at the same position. That works because no step below adds or
  // removes a block. `drawn` moves on with each call, so each expectation covers only what changed
  // since the previous one.
  const changedAfter = (...next: readonly AgentMessage[]) => {
    const before = drawn
    drawn = stabilizeBlocks(before, aggregateBlocks(next))
    return keysOf(drawn.filter((block, index) => block !== before[index]))
  }
  const first = drawn
  expect(changedAfter(...messages)).toEqual([])
  // With nothing changed, even the array is the same object.
  expect(drawn).toBe(first)
  // The copy of the last message keeps its list of calls, so the step group and the question stay
  // as they are. The text shows in the prose and is copied by the actions, so both of these
  // change.
  const longer = [...messages.slice(0, -1), { ...answerSoFar, content: 'It is' }]
  expect(changedAfter(...longer)).toEqual(['p-b', 'ta-b'])
  longer.push(toolResult('c5'))
  expect(changedAfter(...longer)).toEqual(['sg-b-0'])
  longer.push(toolResult('c6'))
  expect(changedAfter(...longer)).toEqual(['int-c6'])
})

test('an invalid result of a tool does not affect the rest of the conversation', () => {
  // Serves both as the input of the calls and as the content of the results: an empty text, JSON
  // that is cut off, valid JSON that is no record, and a record with fields of the wrong type.
  const broken = ['', '{"deck":', '[]', 'null', '7', '{"command":7,"todos":"x"}']
  const tools = [
    'bash',
    'question',
    'task',
    'todowrite',
    'render_slides',
    'render_widget',
    'create_html',
    'render_',
  ]
  // The six rounds repeat the same eight ids, which `createCallNames` sets apart as `bash`,
  // `bash-2` and so on up to `bash-6`. The loop over the messages has no case for the role
  // `system`, so those messages show nothing.
  const messages = broken.flatMap((text, index) => [
    // A call without an id gets the name of its tool.
    answer(`a${index}`, '', ...tools.map(name => toolCall(name, name, text))),
    ...tools.map(name => ({ ...toolResult(name, text), id: `r${name}${index}` })),
    { ...answer(`x${index}`, ''), role: 'system' },
  ])
  const keys = showKeys(...messages, answer('b', 'The end'))
  expect(keys).toContain('p-b')
  // Keys have to be unique: `coalesceRenderResults`, for one, finds the block to replace by its
  // key alone.
  expect(new Set(keys).size).toBe(keys.length)
})
