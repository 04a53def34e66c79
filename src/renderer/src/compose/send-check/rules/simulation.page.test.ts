/*
 * Runs the simulation dialog in a browser against a bridge that answers from this file. The fake
 * evaluation looks at the overrides it is sent to decide which findings to return, so stored and
 * changed rules give different results for the same message. Each request is recorded, which lets
 * the tests check what was sent and that reopening or retrying does not ask for more than it
 * needs.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import type { SendCheckFinding } from '#shared/send-check/result.ts'
import type {
  SendCheckSimulationEvaluation,
  SendCheckSimulationItem,
  SendCheckSimulationRequest,
} from '#shared/send-check/simulation.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { customRule, message, settings } from '#tests/support/send-check/example-records.ts'
import SendCheckSimulation from './simulation.vue'

/**
 * The messages of a simulation carry a draft, which here is the sample message without its
 * threadUpdate.
 */
const { threadUpdate: _, ...draft } = message
/**
 * The stored rules have no overrides. This is how evaluate tells them from the changed rules,
 * whose overrides include 'attachment'.
 */
const baselineSettings = { ...settings, overrides: {} }

/**
 * The detail of the late finding contains tags on purpose: the test expects to read them as text,
 * not to see bold words.
 */
const findings = {
  attachment: { kind: 'reminder', category: 'attachment', severity: 'warning' },
  sender: { kind: 'reminder', category: 'sender', severity: 'warning', detail: 'Mara writes from home.' },
  late: {
    kind: 'custom_reminder',
    category: 'custom',
    severity: 'suggestion',
    ruleId: 'late',
    title: 'Late',
    detail: '<b>It is late</b>',
  },
} as const satisfies Record<string, SendCheckFinding>

/**
 * The position becomes an id of 24 hexadecimal digits, so item(1) ends in 1 after 23 zeros and
 * different positions never share an id.
 */
const item = (position: number, fields: Partial<SendCheckSimulationItem> = {}): SendCheckSimulationItem => ({
  id: position.toString(16).padStart(24, '0'),
  subject: `Subject ${position}`,
  account: 'mara@mail.example',
  sentAt: '2026-03-02T09:00:00.000Z',
  warnings: [],
  draft,
  ...fields,
})

/**
 * Results and feedback start empty, so what the dialog shows of a message has to come from the
 * evaluations below.
 */
const run = {
  runId: 'a'.repeat(32),
  createdAt: '2026-03-02T09:00:00.000Z',
  pageSize: 25,
  nextCursor: 'b'.repeat(32),
  baselineSettings,
  results: {},
  feedback: {},
  accountErrors: [{ account: 'studio@mail.example', reason: 'timeout' }],
}

/** The stored rules find that a file is missing; the changed ones find three other things, all in one line. */
const evaluate = ({
  itemId,
  settings: rules,
}: Extract<SendCheckSimulationRequest, { operation: 'evaluate' }>) => {
  // The presence of the key decides, whatever the override says.
  const isChanged = 'attachment' in rules.overrides
  // The changed rules give two findings but a single group for both. The badge therefore says one
  // reminder, while the comparison, which goes by findings, says two more and one fewer.
  const evaluation: SendCheckSimulationEvaluation = {
    itemId,
    snapshotId: (isChanged ? 'c' : 'd').repeat(24),
    settings: rules,
    status: 'completed',
    model: 'zara-latest',
    durationMs: 1,
    findings: isChanged ? [findings.sender, findings.late] : [findings.attachment],
    ...(isChanged && { reminderGroups: [{ findingIndexes: [0, 1], evidence: 'I will come later.' }] }),
    ruleMatches: [
      { id: 'sender', builtin: true, matched: isChanged },
      { id: 'late', builtin: false, matched: isChanged },
      { id: 'attachment', builtin: true, matched: !isChanged },
    ],
  }
  return evaluation
}

/**
 * Shows the open dialog with these messages. The first failedChecks evaluations fail and later
 * ones succeed; the returned list of requests keeps growing as the dialog asks.
 */
const showSimulation = (items: readonly SendCheckSimulationItem[], { failedChecks = 0 } = {}) => {
  const asked: SendCheckSimulationRequest[] = []
  let checks = 0
  openPageBridge({
    tracking: { event: async () => ({ success: true, data: true }) as never },
    sendCheck: {
      cancel: () => ({ success: true, data: true }),
      simulation(_id, request) {
        asked.push(request)
        // With failedChecks at 1, the first check compares 1 > 1 and fails, and the second
        // compares 2 > 1 and succeeds.
        if (request.operation === 'evaluate')
          return ++checks > failedChecks
            ? { success: true, data: evaluate(request) }
            : { success: false, error: { message: 'No connection' } }
        // Apart from evaluations and feedback, every operation is answered with the same run.
        const data = request.operation === 'feedback' ? ({ saved: true } as const) : { ...run, items }
        return { success: true, data }
      },
    },
  })
  // The test closes and reopens the dialog through this ref without mounting the component again,
  // so state kept inside it can survive.
  const isOpen = ref(true)
  const rules = [{ ...customRule, builtin: false as const }]
  showComponent({
    setup: () => () =>
      h(SendCheckSimulation, { open: isOpen.value, settings, rules, onClose: () => (isOpen.value = false) }),
  })
  return { asked, isOpen }
}

const button = (name: string | RegExp) => page.getByRole('button', { name })

test('each message shows what the changed rules would find in it, beside the stored ones', async () => {
  const { asked, isOpen } = showSimulation([item(1), item(2, { subject: '' }), item(3, { error: 'gone' })])
  await button('Start a new run').click()
  await expect.element(button('Close')).toHaveFocus()
  await expect
    .element(button('1. Subject 1 mara@mail.example · 2026-03-02T09:00:00.000Z Reminders 1 · Rules 2'))
    .toBeVisible()
  await expect.element(button(/^2\. No subject .* Rules 2$/)).toBeVisible()
  await expect.element(button(/^3\. Subject 3 .* Not checked$/)).toBeVisible()
  // Sender and late are new, and attachment is gone.
  await expect.element(page.getByText(/2 more, 1 fewer$/)).toBeVisible()
  await expect.element(page.getByText('Is this the right sender? · Late')).toBeVisible()
  await page.getByText('Is this the right sender? · Late').click()
  // The tags are part of the visible text, so the detail was not inserted as markup.
  await expect.element(page.getByText('<b>It is late</b>')).toBeVisible()
  await page.getByText('With the saved rules', { exact: true }).click()
  await expect.element(page.getByRole('heading', { name: 'Is a file missing?' })).toBeVisible()

  await page.getByRole('textbox', { name: /^Note/ }).fill('He was late')
  await button('Needless').click()
  await expect.element(button('Needless')).toHaveAttribute('aria-pressed', 'true')
  // The verdict takes along the note as it was typed and the id of the selected message.
  expect(asked.at(-1)).toMatchObject({ verdict: 'false_positive', note: 'He was late', itemId: item(1).id })
  // A note belongs to one message, so the next one starts with an empty field.
  await button(/^2\. No subject/).click()
  await expect.element(page.getByRole('textbox', { name: /^Note/ })).toHaveValue('')

  // Taken before closing, to show below that reopening keeps both the selection and the results
  // without a new request.
  const count = asked.length
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  isOpen.value = true
  await expect.element(button(/^2\. No subject/)).toHaveAttribute('aria-pressed', 'true')
  expect(asked).toHaveLength(count)
})

test('what could not be checked can be checked again, and nothing else with it', async () => {
  const { asked } = showSimulation([item(1), item(2)], { failedChecks: 1 })
  await button('Start a new run').click()
  const failure = page.getByRole('alert')
  await expect.element(failure).toBeVisible()
  const count = asked.length
  await button('Check again').click()
  await expect.element(failure).not.toBeInTheDocument()
  await expect.element(button('Check again')).not.toBeInTheDocument()
  // Exactly one more request: the check that failed is repeated, and the ones that succeeded are
  // kept.
  expect(asked).toHaveLength(count + 1)
})
