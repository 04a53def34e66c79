/*
 * Runs two components in a browser page, one that has the assistant rewrite a category and one
 * that adds a category from a description. `openBrain` stands in for the main process and returns
 * one list in which requests and tracking events land in the order they occur, so a test must call
 * it before it clicks anything. `showPen` and `showAddSlot` play the parent list and record what
 * the components hand back. Tests that need an answer to come late pass a promise and resolve it
 * themselves.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, ref, shallowRef } from 'vue'
import { EMAIL_BRAIN_AGENT_NOT_READY_CODE } from '#shared/agent/skill-errors.ts'
import type { AgentCommand, InboxCategory } from '#shared/types/email-brain.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import BrainCategoryAddPrompt from './category-add-prompt.vue'
import BrainCategoryActions from './category-pen.vue'

/**
 * The exact match keeps "Rewrite" apart from the pen, whose longer label contains the same word.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Matches whatever textbox is on the page, so it is unambiguous just while no row from
 * `showAddSlot` is shown. After that, `newRow` finds the rows by their label.
 */
const field = page.getByRole('textbox')

const WORK: InboxCategory = { id: 'work', name: 'Work', description: 'Clients', collapseView: false }
const INVOICES: AgentCommand = {
  kind: 'add_category',
  name: 'Invoices',
  description: 'What is to be paid',
  collapseView: true,
}

/** Opens a main process that answers with each failure code in turn, then with the data, once `held` lets it. */
const openBrain = (refusals: readonly string[] = [], held?: Promise<void>) => {
  const heard: unknown[] = []
  const left = [...refusals]
  const answer =
    <Data>(data: Data) =>
    async (request: unknown): Promise<IpcResult<Data>> => {
      // Recorded before the wait, so a test can see that a request is out while its answer is
      // still held back.
      heard.push(request)
      await held
      // A code is used up by one request: with `['http_500']` the first request fails and the
      // second gets the data. An empty string counts as no code and gives the data too.
      const code = left.shift()
      return code ? { success: false, error: { message: 'Refused', code } } : { success: true, data }
    }
  openPageBridge({
    emailBrain: {
      fixCategory: answer({ category: { ...WORK, collapseView: true } }),
      addCategoryViaPrompt: answer({ command: INVOICES }),
    },
    tracking: {
      event(name, properties) {
        heard.push([name, properties])
        return { success: true, data: true }
      },
    },
    log: { forward: () => ({ success: true, data: true }) },
  })
  return heard
}

const showPen = (outcome: 'applied' | 'not_ready' | 'not_found' = 'applied') => {
  const applied: unknown[] = []
  // Setting this to null unmounts the component, as when the user removes the row. A later value
  // mounts a new one.
  const row = shallowRef<Readonly<{ category: InboxCategory; canFix: boolean }> | null>({
    category: WORK,
    canFix: true,
  })
  const applyFix = (...fix: unknown[]) => {
    applied.push(fix)
    return outcome
  }
  showComponent({
    render: () => row.value && h(BrainCategoryActions, { ...row.value, position: 2, applyFix }),
  })
  return { applied, row }
}
const PEN = 'Have the assistant rewrite this category'

test('a category is rewritten as the user has asked, and the list gets the text for that row', async () => {
  const server = Promise.withResolvers<void>()
  const heard = openBrain([], server.promise)
  const { applied, row } = showPen()
  await button(PEN).click()
  // Enter adds a line here and sends nothing, unlike in the prompt that adds a category.
  await userEvent.keyboard(' Fold{Enter}it ')
  expect(heard).toEqual([])
  await button('Rewrite').click()
  await expect.element(page.getByRole('status')).toBeVisible()
  // The row changes while the answer is pending. The sender below still says "Work", and the event
  // still reports `renamed: false` and `collapse_changed: true`. Compared with the changed row,
  // both flags would be the other way round.
  row.value = { category: { ...WORK, name: 'Job', collapseView: true }, canFix: true }
  server.resolve()
  await expect.element(button(PEN)).toHaveFocus()
  expect(applied).toEqual([
    [
      { ...WORK, collapseView: true },
      { id: 'work', name: 'Work', position: 2 },
    ],
  ])
  expect(heard).toEqual([
    { itemId: 'work', prompt: ' Fold\nit ' },
    ['emailbrain_category_fixed', { renamed: false, collapse_changed: true }],
  ])
})

// In the last two cases the server succeeds and the parent's `applyFix` turns the result down. Two
// cases share the reason `not_ready` but explain it differently.
test.each([
  ['fix_no_change', 'applied', 'fix_no_change', /says already/],
  [EMAIL_BRAIN_AGENT_NOT_READY_CODE, 'applied', 'not_ready', /not available/],
  ['http_500', 'applied', 'server_error', /could not be rewritten/],
  ['', 'not_ready', 'not_ready', /Open the list again/],
  ['', 'not_found', 'not_found', /“Work” is no longer/],
] as const)('a rewrite that ends with %j and %j says why', async (code, outcome, reason, explanation) => {
  const heard = openBrain([code])
  const { row } = showPen(outcome)
  await button(PEN).click()
  await field.fill('Fold it')
  await button('Rewrite').click()
  await expect.element(page.getByRole('alert')).toMatchTextContent(explanation)
  expect(heard.slice(1)).toEqual([['emailbrain_category_fix_failed', { reason }]])

  // While the row cannot be rewritten, trying again leaves the alert in place. Once it can, the
  // same button brings back an empty field.
  row.value = { category: WORK, canFix: false }
  await button('Try again').click()
  await expect.element(page.getByRole('alert')).toBeVisible()
  row.value = { category: WORK, canFix: true }
  await nextTick()
  await button('Try again').click()
  await expect.element(field).toHaveValue('')
})

test('the rewrite button is disabled until its row is saved, and an answer for a removed row is ignored', async () => {
  const server = Promise.withResolvers<void>()
  const heard = openBrain([], server.promise)
  const { applied, row } = showPen()
  await button(PEN).click()
  await field.fill('Fold it')
  await button('Rewrite').click()
  // The request has to be out before the row goes, or there would be no late answer to ignore.
  await expect.poll(() => heard).toHaveLength(1)
  row.value = null
  await nextTick()
  server.resolve()
  row.value = { category: { ...WORK, id: '' }, canFix: false }
  await expect
    .element(button('Save the list first. Then the assistant can rewrite this category.'))
    .toBeDisabled()
  // The length of 1 is the request itself, so the late answer has led to no tracking event either.
  expect([applied, heard.length]).toEqual([[], 1])
})

/** Shows the prompt as in the list of categories: it replaces the button, and a new row takes the focus. */
const showAddSlot = () => {
  const events: unknown[] = []
  const prompt = ref<InstanceType<typeof BrainCategoryAddPrompt>>()
  const atLimit = ref(false)
  const rows = ref<string[]>([])
  const addRow = async (name: string) => {
    // The entry is made before the first wait, so `events` keeps the order in which the prompt
    // emits.
    events.push(name || 'manual')
    rows.value.push(name)
    await nextTick()
    document.querySelector<HTMLElement>('input:last-of-type')?.focus()
  }
  showComponent({
    render: () => [
      rows.value.map(value => h('input', { value, 'aria-label': 'Name' })),
      h('button', { hidden: prompt.value?.isOpen, onClick: () => prompt.value?.open() }, 'New'),
      h(BrainCategoryAddPrompt, {
        ref: prompt,
        atLimit: atLimit.value,
        onResolved: ({ name }: AgentCommand) => addRow(name),
        onManual: () => addRow(''),
        onClosed: () => events.push('closed'),
      }),
    ],
  })
  return { events, atLimit, prompt }
}
const newRow = page.getByRole('textbox', { name: 'Name' })

test('a category is proposed from the user’s description, by keyboard alone', async () => {
  const heard = openBrain(['http_500'])
  const { events } = showAddSlot()
  await userEvent.tab()
  await userEvent.keyboard('{Enter}')
  await expect.element(field).toHaveFocus()
  // The first Enter meets a blank text and sends nothing. Shift+Enter adds a line, and the last
  // Enter sends "Bills" without the space and the line break around it.
  await userEvent.keyboard(' {Enter}Bills{Shift>}{Enter}{/Shift}{Enter}')
  await expect.element(page.getByRole('alert')).toMatchTextContent(/could not be added/)
  await userEvent.keyboard('{Enter}')
  // After a failure the text returns as it was typed, not as it was sent.
  await expect.element(field).toHaveValue(' Bills\n')
  await userEvent.keyboard('{Enter}')
  await expect.element(newRow).toHaveFocus()
  // The name comes from the answer, not from the typed "Bills". Here the result precedes `closed`,
  // whereas a request for an empty row comes after it.
  expect(events).toEqual(['Invoices', 'closed'])
  expect(heard).toEqual([
    { prompt: 'Bills' },
    { prompt: 'Bills' },
    ['emailbrain_category_added_via_prompt', { collapse: true }],
  ])
})

test('the user gets an empty row on request, or if the assistant is not ready', async () => {
  const heard = openBrain([EMAIL_BRAIN_AGENT_NOT_READY_CODE])
  const { events } = showAddSlot()
  await button('New').click()
  await field.fill('Bills')
  await userEvent.keyboard('{Enter}')
  await expect.element(newRow).toHaveFocus()
  await button('New').click()
  await button('Write it myself').click()
  await expect.element(newRow.nth(1)).toHaveFocus()
  // The first pair comes from the refusal, without a click on "Write it myself". The second comes
  // from that button.
  expect(events).toEqual(['closed', 'manual', 'closed', 'manual'])
  expect(heard.slice(1)).toEqual([
    ['emailbrain_category_add_llm_not_ready', {}],
    ['emailbrain_category_add_skip', { mode: 'loading', had_prompt: true }],
    ['emailbrain_category_add_skip', { mode: 'prompt', had_prompt: false }],
  ])
})

test('the prompt closes by Escape and when the list is full, and ignores a later answer', async () => {
  const server = Promise.withResolvers<void>()
  const heard = openBrain([], server.promise)
  const { events, atLimit, prompt } = showAddSlot()
  await button('New').click()
  await userEvent.keyboard('{Escape}')
  await expect.element(button('New')).toHaveFocus()
  await button('New').click()
  await userEvent.keyboard('Bills{Enter}')
  await expect.poll(() => heard).toHaveLength(1)
  atLimit.value = true
  await nextTick()
  // With the list full, opening must have no effect, so no third `closed` follows and the field
  // stays away.
  prompt.value?.open()
  server.resolve()
  await expect.element(field).not.toBeInTheDocument()
  expect(events).toEqual(['closed', 'closed'])
  expect(heard).toHaveLength(1)
})
