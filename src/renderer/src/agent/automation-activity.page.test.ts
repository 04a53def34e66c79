/*
 * Checks the panel that lists the runs of automations: how runs are worded and counted, what
 * replaces them when the server refuses, and which of several answers counts. `openActivity`
 * provides the server's list and the cached to-dos, both failing until a test sets an answer. That
 * has to happen before the step that makes the panel read, which is `show`, `refresh`, a new rule
 * or a click on the retry button.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { h, shallowReactive } from 'vue'
import type { AgentTodo, TodoFeedSnapshot } from '#shared/types/agent-todo.ts'
import type { RuleActivityPage, RuleRun } from '#shared/types/email-rules.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import AutomationActivity from './automation-activity.vue'

const FAILURE = { success: false, error: { message: 'No' } } as const

/**
 * Formatted times can contain a narrow no-break space before AM or PM. `\s` matches it too, so the
 * page and the expected text compare equal.
 */
const inOneLine = (text: string): string => text.replaceAll(/\s+/g, ' ').trim()

const run = (runId: string, changes: Partial<RuleRun> = {}): RuleRun => ({
  runId,
  status: 'SUCCESS',
  startedAt: null,
  finishedAt: null,
  createdAt: null,
  projectId: null,
  ruleSlug: 'bills',
  ruleOwnerDorovId: null,
  ruleRevision: null,
  triggerType: null,
  emailRef: null,
  ...changes,
})

const pageOf = (runs: readonly RuleRun[], retentionDays: number | null = null) => ({
  success: true as const,
  data: { runs, retentionDays, hasMore: false, limit: 50, offset: 0 },
})

/**
 * The cast allows to-dos with only the fields that matter to a test.
 */
const feedOf = (source: string, ...todos: readonly Partial<AgentTodo>[]) =>
  ({ success: true, data: { source, todos } as unknown as TodoFeedSnapshot }) as const

const openActivity = (ruleSlug?: string) => {
  const listRuleActivity = vi.fn(
    (_page?: object): IpcResult<RuleActivityPage> | Promise<IpcResult<RuleActivityPage>> => FAILURE,
  )
  const homeTodosCached = vi.fn((): IpcResult<TodoFeedSnapshot> => FAILURE)
  const { push } = openPageBridge({ emailBrain: { listRuleActivity }, nativeAgent: { homeTodosCached } })
  const openResult = vi.fn()
  // `show` spreads these props inside its render function, so a later change of `ruleSlug` reaches
  // the mounted panel.
  const props = shallowReactive({ ruleSlug, embedded: false })
  const panel = page.getByRole('region', { name: 'Activity' })
  return {
    listRuleActivity,
    homeTodosCached,
    openResult,
    props,
    panel,
    // An update of the to-dos makes the panel ask the server for the runs again.
    refresh: () => push('nativeAgent', 'onTodosUpdated', null),
    show: () =>
      showComponent(() =>
        h(AutomationActivity, {
          ...props,
          ruleNames: new Map([['bills', 'Bills']]),
          onOpenResult: openResult,
        }),
      ),
    // Gives one list per row, in the order of the page: the name, the line with state, trigger and
    // time, then the button if there is a result.
    rows: () =>
      [...panel.element().querySelectorAll('li')].map(row =>
        [...row.querySelectorAll('b, p, button')].map(({ textContent }) => inOneLine(textContent)),
      ),
  }
}

test('each run shows its rule, its state, its time and its result', async () => {
  const activity = openActivity()
  const startedAt = '2026-03-01T09:05:00Z'
  activity.listRuleActivity.mockReturnValue(
    pageOf(
      [
        run('1', { triggerType: 'schedule', startedAt, projectId: 'report' }),
        run('2', { ruleSlug: 'boats', status: 'TIMEOUT', triggerType: 'quick_action', createdAt: 'soon' }),
        run('3', { ruleSlug: null, status: 'NEW' }),
        run('4', { status: 'CANCELLED' }),
      ],
      30,
    ),
  )
  activity.show()
  await expect.element(activity.panel.getByText('Runs of the last 30 days')).toBeVisible()
  // Formatted here in the time zone of the machine, so the test does not depend on where it runs.
  const time = new Intl.DateTimeFormat('en-US', {
    month: 'short',
    day: 'numeric',
    hour: 'numeric',
    minute: '2-digit',
  }).format(new Date(startedAt))
  // The second run has no name in the map, so its slug is shown, and 'soon' is not a date, so no
  // time appears. The third has no slug and gets a dash.
  expect(activity.rows()).toEqual([
    ['Bills', inOneLine(`Done · by schedule · ${time}`), 'Show result'],
    ['boats', 'Failed · by itself'],
    ['—', 'Unclear'],
    ['Bills', 'Failed'],
  ])
  const counts = [...activity.panel.element().querySelectorAll('dl > div')].map(
    ({ textContent }) => textContent,
  )
  // Each run falls under one state: 0 + 1 + 2 + 1 = 4. A timeout and a cancelled run both count as
  // failed, and the unknown state 'NEW' as unclear.
  expect(counts).toEqual(['Runs4', 'Running0', 'Done1', 'Failed2', 'Unclear1'])
  await activity.panel.getByRole('button', { name: 'Show result' }).click()
  expect(activity.openResult).toHaveBeenCalledWith('report')
})

test('without the server, the runs of all automations come from the to-dos, but not those of a single rule', async () => {
  const activity = openActivity()
  // The call succeeds, but a feed with the source 'empty' must lead to the error, not to an empty
  // list.
  activity.homeTodosCached.mockReturnValue(feedOf('empty'))
  activity.show()
  const { panel, rows } = activity
  await expect.element(panel.getByText('The runs could not be loaded.')).toBeVisible()
  // The first to-do is no run and must be left out. The other two qualify, one by its kind and the
  // other by its origin, and the later one has to come first.
  activity.homeTodosCached.mockReturnValue(
    feedOf(
      'llm',
      { id: 'a', kind: 'mail', text: 'Answer Tom', projectOrigin: null },
      {
        id: 'b',
        kind: 'scheduled_skill',
        text: 'Old',
        projectOrigin: null,
        updatedAt: '2026-01-01T00:00:00Z',
      },
      {
        id: 'c',
        kind: 'mail',
        text: 'Report',
        projectOrigin: 'scheduled_run',
        runStatus: 'RUNNING',
        updatedAt: '2026-01-02T00:00:00Z',
      },
    ),
  )
  await panel.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(rows).toEqual([
    ['Report', 'Running · by schedule'],
    ['Old', 'Unclear · by itself'],
  ])
  // The retry button disappears with the error, so the panel itself takes the focus.
  expect(document.activeElement).toBe(panel.element())

  // The to-dos would still answer with runs. The error and the unchanged count together show that
  // they are not asked about a single rule.
  const reads = activity.homeTodosCached.mock.calls.length
  activity.props.ruleSlug = 'bills'
  await expect.element(panel.getByText('The runs of this rule could not be loaded.')).toBeVisible()
  expect(activity.listRuleActivity).toHaveBeenLastCalledWith({ limit: 50, ruleSlug: 'bills' })
  expect(activity.homeTodosCached).toHaveBeenCalledTimes(reads)
})

test('only the newest answer shows, in whatever order answers arrive', async () => {
  const activity = openActivity()
  const first = Promise.withResolvers<IpcResult<RuleActivityPage>>()
  const second = Promise.withResolvers<IpcResult<RuleActivityPage>>()
  // The first request gets the first promise and the refresh the second, so the test decides which
  // is answered earlier.
  activity.listRuleActivity.mockReturnValueOnce(first.promise).mockReturnValueOnce(second.promise)
  activity.show()
  await expect.element(activity.panel.getByText('Loading…')).toBeVisible()
  activity.refresh()
  await expect.poll(() => activity.listRuleActivity.mock.calls.length).toBe(2)
  second.resolve(pageOf([]))
  await expect
    .element(activity.panel.getByText('Nothing has run yet. Each run will appear here.'))
    .toBeVisible()
  // The outdated request fails last. If its answer still counted, the panel would turn to the
  // to-dos, which the last check rules out.
  first.resolve(FAILURE)
  // Pending answers arrive in microtasks, so a request for the to-dos would have been sent by now.
  await new Promise(resolve => setTimeout(resolve))
  expect(activity.homeTodosCached).not.toHaveBeenCalled()
})
