/*
 * Mounts the step group in a browser page and checks what a user can read, open and copy in it.
 * `step` builds one item and `showGroup` mounts the component and hands back its reactive
 * `inputs`, so a test plays the part of the agent by changing `inputs` and then waiting for the
 * page to follow. Rows exist only while the group is expanded, so tests that look at rows press
 * `summary()` first. Where time matters, just the timer functions in question are faked, so that
 * Vue's own updates go on as usual.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Locator, page, userEvent } from 'vitest/browser'
import { h, nextTick, reactive } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import type { StepItem } from '../session/types.ts'
import StepGroup from './step-group.vue'

/**
 * A string in `args` is passed on as it is, so a test can hand over broken JSON; other values are
 * serialised. Without `result` the step has no result message yet, while an empty string makes a
 * real but empty result.
 */
const step = (id: string, name: string, args: unknown, result?: string): StepItem => ({
  id,
  toolCall: { id, function: { name, arguments: typeof args === 'string' ? args : JSON.stringify(args) } },
  resultMessage:
    result === undefined ? null : { id: `${id}-result`, role: 'tool', content: result, toolCalls: [] },
})

const showGroup = (first: {
  items: readonly StepItem[]
  isAsking?: boolean
  autoCollapseOnDone?: boolean
}) => {
  // The defaults come first, so that `first` overrides them. The render function below spreads
  // this reactive object and so reads all its properties, which is why setting one of them later
  // renders the group again.
  const inputs = reactive({ isAsking: false, autoCollapseOnDone: false, ...first })
  const onOpenFile = vi.fn()
  showComponent({ render: () => h(StepGroup, { ...inputs, onOpenFile }) })
  return { inputs, onOpenFile }
}

/**
 * Relies on the line of the group being the first button on the page. The locator looks the button
 * up again at each use, so it survives a new rendering.
 */
const summary = () => page.getByRole('button').first()
const button = (name: string) => page.getByRole('button', { name, exact: true })
/** Clicks directly, because the locator's own waiting needs real timers. */
const clickAtOnce = (locator: Locator) => (locator.element() as HTMLElement).click()
/**
 * Text of neighbouring elements is joined without a space, which is why the patterns in the tests
 * have an optional space between such parts. The result is undefined when no group is on the page.
 */
const group = () => document.querySelector('.step-group')?.textContent.replace(/\s+/g, ' ').trim()

test('rows expand by click and key, and keep their state while the group is collapsed and results arrive', async () => {
  const { inputs } = showGroup({
    items: [
      step('a', 'bash', { command: 'echo "<b>" && ls' }),
      step('b', 'glob', { pattern: '*.md' }, 'a.md'),
    ],
    isAsking: true,
  })
  await summary().click()
  await button('Ran a command').click()
  button('*.md').element().focus()
  await userEvent.keyboard(' ')
  // `<b>` can be found in the text content only if it was shown as characters; as markup it would
  // have become an element and vanished from the text.
  expect(group()).toContain('echo "<b>" && ls')
  expect(group()).toMatch(/1 file ?Copy ?a\.md/)

  // Collapsing takes the rows off the page, so a row cannot keep its open state in its own
  // elements.
  await summary().click()
  await expect.element(button('script')).not.toBeInTheDocument()
  // The first item is replaced by a new object with the same id, another command and a result. The
  // row must still be open afterwards, so its state may not depend on the identity of the item.
  inputs.items = [step('a', 'bash', { command: 'ls' }, 'a.md b.md'), ...inputs.items.slice(1)]
  await summary().click()
  await expect.element(button('script')).toHaveAttribute('aria-expanded', 'true')
  expect(group()).toContain('a.md b.md')
  expect(group()).toMatch(/Done$/)
})

test('a group of hundreds of steps shows all of them, including those that are added while it is expanded', async () => {
  const steps = (count: number) =>
    Array.from({ length: count }, (_, index) => step(`${index}`, 'read', { filePath: `${index}.md` }, 'x'))
  const { inputs } = showGroup({ items: steps(200) })
  await summary().click()
  await expect.element(button('199.md')).toBeVisible()
  // The ids are indexes, so the first 200 items have the same ids as before although they are new
  // objects, and 100 more follow them.
  inputs.items = steps(300)
  await expect.element(button('299.md')).toBeVisible()
})

test('the line shows the running steps one after the other, and then a summary', async () => {
  // Only intervals are faked: the test moves the line on by hand, and `nextTick` still works
  // because it rests on promises.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const running = ['one', 'two', 'three'].map(name => step(name, 'read', { filePath: `/a/${name}` }))
  const { inputs } = showGroup({ items: running, isAsking: true })
  const line = () => summary().element().textContent.trim()
  const lines = [line()]
  for (let ticks = 0; ticks < 3; ticks++) {
    vi.advanceTimersByTime(1500)
    await nextTick()
    lines.push(line())
  }
  expect(lines).toEqual(['one', 'two', 'three', 'one'])

  // Two more turns of 1500 ms lead from "one" to "three". That step then finishes, even though its
  // result is empty, so the line has to leave it and return to a step that is still running.
  vi.advanceTimersByTime(3000)
  inputs.items = [...running.slice(0, 2), step('three', 'read', { filePath: '/a/three' }, '')]
  await nextTick()
  expect(line()).toBe('one')

  inputs.isAsking = false
  await nextTick()
  // Two of the steps never got a result, but the summary counts calls by the name of the tool, so
  // all three are in it.
  expect(line()).toBe('Read 3 sources')
  expect(vi.getTimerCount()).toBe(0)
})

test("a group that expands automatically respects the user's choice", async () => {
  const { inputs } = showGroup({ items: [step('a', 'bash', {})], isAsking: true, autoCollapseOnDone: true })
  await expect.element(summary()).toHaveAttribute('aria-expanded', 'true')
  inputs.isAsking = false
  await expect.element(summary()).toHaveAttribute('aria-expanded', 'false')
  // This click is the user's choice. The group must stay open when the next turn ends, although
  // the end of the first turn collapsed it.
  await summary().click()
  inputs.isAsking = true
  // Lets the component see the start of the turn. Without this wait, both changes would fall into
  // one update and `isAsking` would look unchanged.
  await nextTick()
  inputs.isAsking = false
  await nextTick()
  await expect.element(summary()).toHaveAttribute('aria-expanded', 'true')
})

test('invalid arguments break no row, and a file without a name does not open', async () => {
  // "Write" with a capital is not the name of a tool with its own view, so its steps are drawn as
  // plain ones. It occurs once in each of the two lists below, which gives the two matches of
  // "Used “Write”".
  const tools = ['bash', 'read', 'glob', 'webfetch', 'validate_skill', 'package_skill', 'skill', 'Write']
  const argumentNames = ['command', 'filePath', 'pattern', 'url', 'skill_path', 'name']
  // Even `String` throws for these values.
  const noTexts = Object.fromEntries(argumentNames.map(name => [name, { toString: 0 }]))
  const { onOpenFile } = showGroup({
    items: [
      ...tools.map(name => step(name, name, '{"command":', 'Error: no')),
      ...tools.map(name => step(`${name} odd`, name, noTexts, 'Error: no')),
      step('page', 'write', { filePath: '/a/b.html', content: '<p>' }, 'Written'),
    ],
  })
  await summary().click()
  // The first button is left out because pressing it would collapse the group again. The list is
  // taken before the first click, so buttons that appear in opened rows are not pressed.
  for (const row of page.getByRole('button').elements().slice(1)) (row as HTMLElement).click()
  await nextTick()
  expect(group()).toMatch(/Could not read ?\(unknown\)/)
  expect(group()?.match(/Used “Write”/g)).toHaveLength(2)
  // Presses on the title and on the chip.
  const file = { name: '/a/b.html', kind: 'file', content: '<p>' }
  expect(onOpenFile.mock.calls).toEqual([[file], [file]])
})

test('a web page shows its beginning, the button copies all of it, and "Copied" stays for the latest copy', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  onTestFinished(() => {
    vi.useRealTimers()
    write.mockRestore()
  })
  // The only "ab" in this text lies at the border between characters 200 and 201, so its absence
  // shows that the page was cut after 200.
  const text = `${'a'.repeat(200)}b`
  showGroup({ items: [step('a', 'webfetch', { url: 'https://www.example.com/a' }, text)] })
  clickAtOnce(summary())
  await nextTick()
  clickAtOnce(button('example.com'))
  await nextTick()
  expect(group()).toContain('a'.repeat(200))
  expect(group()).not.toContain('ab')
  // The pattern fits both "Copy" and "Copied", so the same locator finds the button before and
  // after a press.
  const copy = page.getByRole('button', { name: /Cop/ }).last()
  const copyText = () => copy.element().textContent.trim()
  const press = async () => {
    clickAtOnce(copy)
    await vi.waitFor(() => expect(copyText()).toBe('Copied'))
  }
  await press()
  vi.advanceTimersByTime(1000)
  await press()
  // The second press came 1000 ms after the first. At this point 2499 ms have passed since the
  // first press and 1499 ms since the second, so a timeout left over from the first would already
  // have changed the label back.
  vi.advanceTimersByTime(1499)
  await nextTick()
  expect(copyText()).toBe('Copied')
  vi.advanceTimersByTime(1)
  await nextTick()
  expect(copyText()).toBe('Copy')
  expect(write.mock.calls).toEqual([[text], [text]])
})

test('an empty page counts as a failure, and of 25 paths, 20 show and all are copied', async () => {
  const paths = Array.from({ length: 25 }, (_, index) => `src/file-${index + 1}.ts`).join('\n')
  // Three edge cases: a page without address and content, more paths than are listed, and a
  // message of no matches with an extra space and a line break that must not be taken for a path.
  showGroup({
    items: [
      step('a', 'webfetch', { url: '' }, ''),
      step('b', 'glob', { pattern: 'src/**' }, paths),
      step('c', 'glob', { pattern: `${'c'.repeat(31)}` }, 'No  files found.\n'),
    ],
  })
  await summary().click()
  // The failure also has a text, because not everyone can see the red colour.
  await expect.poll(group).toMatch(/\(no address\) ?Failed/)
  await button('(no address)').click()
  await button('src/**').click()
  // The button shows 27 of the 31 characters and an ellipsis, while the sentence in the opened row
  // names the whole pattern.
  await button(`${'c'.repeat(27)}…`).click()
  expect(group()).toContain('The page gave no answer.')
  // "and 5 more" has to follow file-20 directly, which shows that the list stops after 20 of the
  // 25 paths.
  expect(group()).toMatch(/25 files.*file-20\.ts ?and 5 more/)
  expect(group()).toContain(`No file matches ${'c'.repeat(31)}.`)
})

test('a packaged skill is downloaded in the browser', async () => {
  const opened = recordCalls<[address: string]>()
  // The bridge has to be in place before the link is pressed, because the press is expected to
  // reach `openExternal` with the address found in the text of the result.
  openPageBridge({ shell: { openExternal: opened.answer } })
  showGroup({ items: [step('a', 'package_skill', {}, '**Download URL:** https://files.example/a.zip')] })
  await summary().click()
  await button('Packaged skill').click()
  await page.getByRole('link', { name: 'Download' }).click()
  expect(opened.calls).toEqual([['https://files.example/a.zip']])
})
