/*
 * Runs the question panel and the card in the transcript through whole conversations with mouse
 * and keyboard. `askingFor` builds the tool call, and `showPanel` mounts the panel for it and
 * collects what it emits in one list, so that the order of events can be checked too. Setting
 * `shown.isShown` removes and restores the panel, while the drafts live on outside it. Each test
 * starts with empty storage, because all calls have the same id and would otherwise find each
 * other's drafts.
 */
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowReactive } from 'vue'
import { toolResult } from '#tests/support/agent/example-messages.ts'
import { holdEnter } from '#tests/support/page/hold-enter.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import QuestionCard from './question-card.vue'
import QuestionPanel from './question-panel.vue'

beforeEach(() => {
  sessionStorage.clear()
  localStorage.clear()
})

const options = (...labels: readonly string[]) => labels.map(label => ({ label, description: `${label}!` }))
const DAY = { header: 'Day', question: 'Which day?', options: options('Friday', 'Saturday') }
const GUESTS = {
  header: 'Guests',
  question: 'Whom?',
  options: options('Neighbours', 'Builders', 'Press'),
  multiple: true,
}
/**
 * Without options, the text field is the only way to answer.
 */
const GREETING = { header: 'Greeting', question: 'Which words?', options: [] }

const askingFor = (...questions: readonly object[]) => ({
  id: 'c1',
  function: { name: 'question', arguments: JSON.stringify({ questions, request_id: 'r1' }) },
})

const showPanel = (...questions: readonly object[]) => {
  const events: unknown[] = []
  const shown = shallowReactive({ isShown: true })
  // Made once, outside the render function, so that the panel keeps the same call when it is shown
  // again.
  const toolCall = askingFor(...questions)
  showComponent(() =>
    shown.isShown
      ? h(QuestionPanel, {
          toolCall,
          // A submission is recorded as a list and an optimistic answer as a plain call id. One
          // sent answer therefore adds two entries: `['r1', answers]` and then `'c1'`.
          onSubmit: (...sent: readonly unknown[]) => events.push(sent),
          onOptimistic: (callId: string) => events.push(callId),
        })
      : null,
  )
  return { events, shown }
}
const panel = page.getByRole('region', { name: 'Question' })
/**
 * The name of an option also contains its description, such as "Friday!", so an exact match would
 * fail.
 */
const radio = (name: string) => panel.getByRole('radio', { name, exact: false })
const button = (name: string) => panel.getByRole('button', { name, exact: true })
const ownDigests = panel.getByRole('textbox', { name: 'In your own words' })

test('three questions can be answered with the keyboard alone, and are sent once', async () => {
  const { events } = showPanel(DAY, GUESTS, GREETING)
  radio('Friday').element().focus()
  // An arrow key only moves the focus. Choosing an option continues with the next question.
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(radio('Saturday')).toHaveFocus()
  await expect.element(radio('Saturday')).not.toBeChecked()
  // The space chooses Saturday, and the focus must then be on the first option of the next
  // question without another key.
  await userEvent.keyboard(' ')
  await expect.element(panel.getByRole('checkbox', { name: 'Neighbours', exact: false })).toHaveFocus()
  // The first space chooses Neighbours, the two arrows pass Builders, and the second space chooses
  // Press.
  await userEvent.keyboard(' {ArrowDown}{ArrowDown} ')
  await expect.element(panel.getByRole('status')).toHaveTextContent('2 chosen')
  // With several choices allowed, choosing does not continue by itself. Enter does.
  await userEvent.keyboard('{Enter}')
  await expect.element(ownDigests).toHaveFocus()
  await userEvent.keyboard('Dear neighbours')
  // An Enter that belongs to an input method only confirms the composed text, so the question must
  // stay.
  const composed = new KeyboardEvent('keydown', { key: 'Enter', isComposing: true, bubbles: true })
  ownDigests.element().dispatchEvent(composed)
  await expect.element(ownDigests).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(button('Send answers')).toHaveFocus()
  await expect.element(button('Guests Neighbours, Press')).toBeVisible()
  // Reaching the summary sends nothing yet. The user can still go back to a question there.
  expect(events).toEqual([])
  // The second Enter comes after the answers were sent, and must not send them again.
  await userEvent.keyboard('{Enter}{Enter}')
  expect(events).toEqual([['r1', [['Saturday'], ['Neighbours', 'Press'], ['Dear neighbours']]], 'c1'])
  await expect.element(panel.getByRole('status')).toMatchTextContent(/Answer sent/)
  // The button that had the focus is gone, so the panel itself takes it and the keyboard user
  // keeps their place.
  await expect.element(panel).toHaveFocus()
})

test('a double click answers only one question', async () => {
  // Both questions are the same, so after the first click the second one lands on the same option
  // of the next question.
  const { events } = showPanel(DAY, DAY)
  await radio('Friday').dblClick()
  await expect.element(panel.getByText('2 of 2')).toBeVisible()
  await expect.element(radio('Friday')).not.toBeChecked()

  // A question can be passed without an answer. It is then sent as an empty list, which keeps the
  // answers in step with the questions.
  await button('Next question').click()
  await expect.element(button('Day No answer')).toBeVisible()
  await button('Send answers').dblClick()
  expect(events).toEqual([['r1', [['Friday'], []]], 'c1'])
})

test('a double click on an arrow skips two questions', async () => {
  showPanel(DAY, DAY, DAY)
  // Unlike options, the arrows accept both clicks of a double click: from question 1 to 2, and
  // then to 3.
  await button('Next question').dblClick()
  await expect.element(panel.getByText('3 of 3')).toBeVisible()
})

test('a held Enter key answers only one question', async () => {
  const { events } = showPanel(DAY, DAY)
  radio('Friday').element().focus()
  // The second question has the focus while the key is still down, so further key events would
  // choose its option too.
  await holdEnter(async () => {
    await expect.element(panel.getByText('2 of 2')).toBeVisible()
    await expect.element(radio('Friday')).toHaveFocus()
  })
  await expect.element(panel.getByText('2 of 2')).toBeVisible()
  expect(events).toEqual([])
})

test('unfinished answers survive the panel, and own words replace a choice', async () => {
  const { events, shown } = showPanel(DAY)
  // The button is marked with `aria-disabled`.
  await expect.element(button('Send answer')).toHaveAttribute('aria-disabled', 'true')
  await ownDigests.fill('On Monday')
  // Typing is enough to select the user's own words. Nobody has to press the radio button first.
  await expect.element(radio('In your own words')).toBeChecked()
  shown.isShown = false
  await expect.element(panel).not.toBeInTheDocument()
  shown.isShown = true
  await expect.element(ownDigests).toHaveValue('On Monday')
  await button('Send answer').click()
  expect(events).toEqual([['r1', [['On Monday']]], 'c1'])

  // That the answer was sent must also outlive the panel, or the user could answer the same call
  // twice.
  shown.isShown = false
  await expect.element(panel).not.toBeInTheDocument()
  shown.isShown = true
  await expect.element(panel.getByRole('status')).toMatchTextContent(/Answer sent/)
})

test('only the frame around the text field shows its focus', async () => {
  showPanel(GREETING)
  await ownDigests.click()
  const field = ownDigests.element()
  // The fallback to the field itself only satisfies the type, since a mounted field has a parent.
  const frames = [field, field.parentElement ?? field].map(element => getComputedStyle(element).outlineStyle)
  expect(frames).toEqual(['none', 'solid'])
})

test('unfinished answers survive a restart', async () => {
  showPanel(DAY, GREETING)
  await radio('Saturday').click()
  await ownDigests.fill('Dear neigh')
  // After a restart, the stores are new.
  showPanel(DAY, GREETING)
  // The first panel is still there, so the second one's field is `nth(1)`. It shows this text only
  // if the draft also restored the step, because the first question has a field of its own.
  await expect.element(ownDigests.nth(1)).toHaveValue('Dear neigh')
})

test('the card in the transcript refers to the panel, and then shows the answers', async () => {
  const state = shallowReactive<Record<string, unknown>>({ toolCall: askingFor(DAY, GUESTS), isDocked: true })
  showComponent(() => h(QuestionCard, state as never))
  const card = page.getByRole('group', { name: 'Question' })
  // The changes add up: each row keeps the props of the rows before it. So `readOnly` is tested
  // with `isDocked: false`, and the result for another call must leave the sent state as it was.
  for (const [change, text] of [
    [{}, 'Needs your answer Answer 2 questions below'],
    [{ isDocked: false }, 'Not answered The agent has asked something newer'],
    [{ readOnly: true }, 'Needs your answer Waiting for a reply'],
    [{ optimisticAnswered: true }, 'Answer sent The agent goes on in a moment'],
    [{ message: toolResult('other', '{}') }, 'Answer sent The agent goes on in a moment'],
    [
      { message: toolResult('c1', { answers: [['Friday', 'Sunday'], []] }) },
      'DayFriday, SundayGuestsNo answer',
    ],
    [{ message: toolResult('c1', 'Stopped', { messageType: 'opencode_tool_error' }) }, 'Stopped'],
    [{ toolCall: { id: 'c1', function: { name: 'question', arguments: '{' } }, message: null }, ''],
  ] as const) {
    Object.assign(state, change)
    await expect.element(card).toHaveTextContent(text)
  }
  // This header makes the card describe the connection of a mailbox instead of a question, and the
  // stored answer then shows as skipped.
  const setup = { header: 'connector_setup', question: '{"services":["imap"]}' }
  Object.assign(state, { toolCall: askingFor(setup), message: toolResult('c1', '[["skipped:imap_email"]]') })
  await expect.element(card).toHaveTextContent('Connect a mailboxSkipped')
})
