/*
 * Checks how the Markdown results of the skill tools become the title, chip, state and detail of a
 * step. Every test goes through `readSkillStep` with the real messages, so the expected labels are
 * the translated ones. Besides normal results, the tests cover a step without an answer, an answer
 * whose text is unknown, and texts that only resemble a success.
 */
import { expect, test } from 'vitest'
import { i18n } from '#renderer/core/i18n/messages.ts'
import { readSkillStep } from './skill-results.ts'
import { TOOL_DONE_MARKER } from './tool-call.ts'

const { t } = i18n.global

/**
 * Leaving out the content means that the tool has not answered yet, and the step counts as
 * running. An empty string is different: the tool has answered, but with no text.
 */
const read = (name: string, args: object, content?: string) =>
  readSkillStep(
    {
      toolCall: { id: 'call', function: { name, arguments: JSON.stringify(args) } },
      message: content === undefined ? null : { id: 'answer', role: 'tool', content, toolCalls: [] },
      isAsking: content === undefined,
    },
    t,
  )

test('a list names the skills whose lines begin with a bold name', () => {
  // The third line has a word between the bullet and the bold text, so it is no entry. "Minutes"
  // appears twice and counts twice, which makes three.
  const list = 'Skills:\n-**Minutes** of a meeting\n  *   **Travel plan**\n- see **Not this**\n* **Minutes**'
  expect(read('list_example_skills', {}, list)).toMatchObject({
    chip: '3 skills',
    state: 'done',
    detail: { names: ['Minutes', 'Travel plan', 'Minutes'], copyText: list },
  })
  expect(read('list_example_skills', {}, 'None yet')).toMatchObject({ chip: '0 skills', detail: null })
  expect(read('list_example_skills', {}, 'Error: no folder').detail).toMatchObject({
    label: 'Failed',
    isError: true,
  })
})

test('an example shows the beginning of its file, and the button copies all of it', () => {
  // The spaces and the line break after the closing fence are deliberate, because the fence is
  // only recognized at the very end of the trimmed text.
  const answer = (skill: string) => `# Found\n**SKILL.md Content:**\n\n\`\`\`markdown\n${skill}\n\`\`\`  \n`
  // Exactly at the limit of 200 characters, so it is shown whole. One more character causes the
  // cut and the ellipsis.
  const whole = 'a'.repeat(200)
  const example = (content: string) =>
    read('read_example_skill', { skill_name: '', name: 'minutes' }, content)
  expect(example(answer(whole))).toMatchObject({ chip: 'minutes', detail: { text: whole, copyText: whole } })
  expect(example(answer(`${whole}b`)).detail).toMatchObject({ text: `${whole}…`, copyText: `${whole}b` })
  // Without the heading of the tool, the text is taken as it is, including its fences.
  expect(example('```\nonly this\n```').detail?.text).toBe('```\nonly this\n```')
})

test('a new skill shows its path', () => {
  const created = 'Skill initialized successfully at /skills/minutes \nNext: write it'
  // The path ends with its line, and the space before the line break is trimmed.
  expect(read('init_skill', { name: 'minutes' }, created).detail).toMatchObject({ text: '/skills/minutes' })
  expect(read('init_skill', {})).toMatchObject({
    title: 'Created skill',
    chip: '(no name)',
    state: 'running',
  })
  expect(read('init_skill', {}, 'Error: it exists')).toMatchObject({
    title: 'Could not create skill',
    state: 'error',
  })
})

test.for([
  ['**status:  passed**', 'done', 'The skill is complete', '**status:  passed**'],
  ['Status: PASSED', 'error', '0 errors', 'Status: PASSED'],
  ['', 'error', '0 errors', ''],
  [
    '**Status: FAILED**\n- kept\nErrors (must fix):\n- no name\nWarnings:\n  * long',
    'error',
    '2 errors',
    'no name\nlong',
  ],
  ['Errors (must fix):\n- no name', 'error', '1 error', 'no name'],
] as const)('the check %j counts as %s', ([content, state, label, text]) => {
  // A pass needs the bold form of the status, so the plain one and an empty answer count as
  // errors. If no issues are listed, the whole answer is the text. The bullet before the error
  // heading is no issue.
  expect(read('validate_skill', { path: '/skills/minutes/' }, content)).toMatchObject({
    title: state === 'done' ? 'Checked skill' : 'Skill has errors',
    chip: 'minutes',
    chipTitle: '/skills/minutes/',
    state,
    detail: { label, text },
  })
})

test('a validation without a known result has not failed', () => {
  const toolCall = { id: 'call', function: { name: 'validate_skill', arguments: '' } }
  // The marker tells only that the tool has finished, so there is no status to look for and no
  // detail to show.
  const known = readSkillStep({ toolCall, message: TOOL_DONE_MARKER }, t)
  expect(known).toMatchObject({ state: 'done', title: 'Checked skill', chip: '(no path)', detail: null })
  expect(read('validate_skill', {})).toMatchObject({ state: 'running', title: 'Checked skill', detail: null })
})

const packed = (address: string) =>
  `Skill 'Minutes' packaged.\n**Output file:** /out/minutes.zip\n**Download URL:** ${address}`

test.for([
  ['https://files.example/minutes.zip', '/out/minutes.zip', 'https://files.example/minutes.zip'],
  ['javascript:alert(1)', '/out/minutes.zip\njavascript:alert(1)', undefined],
  ['data:text/html,<script>', '/out/minutes.zip\ndata:text/html,<script>', undefined],
  ['/minutes.zip', '/out/minutes.zip\n/minutes.zip', undefined],
] as const)('a packed skill at %s is offered only from the web', ([address, text, downloadUrl]) => {
  // The path alone would give the chip "m", but the name in the result takes precedence.
  const step = read('package_skill', { skill_path: '/skills/m' }, packed(address))
  expect(step).toMatchObject({ chip: 'Minutes', state: 'done', detail: { text } })
  // An address that is no complete web address stays readable in the text but gets no link.
  expect(step.detail?.downloadUrl).toBe(downloadUrl)
})

test('a failed package offers no download', () => {
  // The result names a package and a valid address, yet one later line that begins with "Failed"
  // decides the state.
  const step = read('package_skill', {}, `${packed('https://files.example/a.zip')}\n  Failed to upload`)
  expect(step).toMatchObject({ title: 'Could not package skill', state: 'error' })
  expect(step.detail).not.toHaveProperty('downloadUrl')
})

test('the first name in the call is the name of the skill', () => {
  const chipOf = (args: object) => read('skill', args).chip
  expect([{ slug: 'minutes' }, { name: null, skill_name: 'travel' }].map(chipOf)).toEqual([
    'minutes',
    'travel',
  ])
  // Only a missing or null name lets the next argument count. An empty name or a number ends the
  // search, and the chip shows the placeholder.
  expect([{ name: '', slug: 'minutes' }, { name: 7 }].map(chipOf)).toEqual(['(unknown)', '(unknown)'])
  expect(read('skill', {}, '').detail).toBeNull()
  expect(read('skill', {}, '# Minutes').detail).toMatchObject({ label: 'SKILL.md', text: '# Minutes' })
})
