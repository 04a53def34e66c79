/*
 * Tests the panel that shows the agent's plan, from the raw arguments of a tool call to the items
 * on the page. planOf builds valid arguments, while planCall also accepts broken text. The tests
 * replace fields of a reactive props object, so one mounted panel goes through several states.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { h, nextTick, shallowReactive } from 'vue'
import { preferMotion } from '#tests/support/page/prefer-motion.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import PlanPanel from './plan-panel.vue'

const planCall = (args: string) => ({ id: 'call', function: { name: 'todowrite', arguments: args } })
const planOf = (...todos: unknown[]) => planCall(JSON.stringify({ todos }))

test('a plan shows its progress, and becomes less prominent when everything is done', async () => {
  const panel = shallowReactive({ toolCall: planOf() })
  showComponent(() => h(PlanPanel, panel))
  const plan = page.getByRole('group', { name: 'Plan' })
  const show = async (toolCall: typeof panel.toolCall) => {
    panel.toolCall = toolCall
    await nextTick()
    const items = [...plan.element().querySelectorAll('li')].map(item => [item.className, item.textContent])
    const progress = plan.element().querySelector('.number')?.textContent
    // The item texts include the word for the state, so "Ask" with the label "Done" reads
    // "AskDone".
    return [progress, plan.element().matches('.is-all-done'), items]
  }

  // Arguments can be empty, cut off or of the wrong shape. Each of these gives an empty plan,
  // which must not count as all done.
  for (const args of ['', '{', '{}', '{"todos":"all"}', '{"todos":[null]}'])
    expect(await show(planCall(args)), args).toEqual(['0 / 0', false, []])

  // Both items have the id "a", and both must still appear.
  const finished = [
    { id: 'a', content: 'Ask', status: 'completed' },
    { id: 'a', content: 'Read', status: 'done' },
  ]
  const finishedItems = [
    ['is-done', 'AskDone'],
    ['is-done', 'ReadDone'],
  ]
  expect(await show(planOf(...finished))).toEqual(['2 / 2', true, finishedItems])
  // Without ids, the two equal "Write" items get the keys "2-Write" and "3-Write" from their
  // positions.
  const others = [
    { content: 'Write', status: 'in-progress' },
    { content: 'Write', status: 'in_progress' },
    { content: 'Send' },
    { status: '' },
    { content: 'Call', status: 'blocked' },
  ]
  // The cancelled item counts towards the 7 but not towards the 2.
  expect(await show(planOf(...finished, ...others))).toEqual([
    '2 / 7',
    false,
    [
      ...finishedItems,
      ['is-running', 'Write'],
      ['is-running', 'Write'],
      ['is-pending', 'Send'],
      ['is-pending', ''],
      ['is-cancelled', 'CallCancelled'],
    ],
  ])
})

test('a plan shows as running only while the agent is working', async () => {
  // Set explicitly, because a system that prefers reduced motion could stop the animation this
  // test looks for.
  await preferMotion('no-preference')
  const panel = shallowReactive({
    toolCall: planOf({ content: 'Write', status: 'in_progress' }),
    isAsking: true,
  })
  showComponent(() => h(PlanPanel, panel))
  const icon = page.getByRole('listitem').element().querySelector('.icon')
  // A missing icon counts as not moving, so the first expectation also proves that the icon
  // exists.
  const isMoving = () => (icon?.getAnimations().length ?? 0) > 0
  expect(isMoving()).toBe(true)
  panel.isAsking = false
  await nextTick()
  expect(isMoving()).toBe(false)
})
