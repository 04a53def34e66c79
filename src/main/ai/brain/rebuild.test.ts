/*
 * Runs rebuilds against a local backend whose answers can be planned, and compares what the brain
 * emits with what a window should hear. `brain.heard` holds the events in their order, and
 * `backend.requests` shows what reached the server. A poll interval of 0 lets a whole rebuild run
 * without waiting, while one of an hour keeps it waiting until the user changes.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { openBrain } from '#tests/support/open-brain.ts'

const REBUILD = 'POST /api/inbox-brain/cold-start/rebuild'
const POLL = 'POST /api/inbox-brain/cold-start'

const answerOf = (state: unknown, ...percents: unknown[]) =>
  json({
    persona: { state },
    backfill: { per_account: percents.map(percent => ({ progress: { percent } })) },
  })

test('a rebuild reports its progress, and ends when the new persona is available', async () => {
  const { backend, start } = await openBrain({ rebuildPollMs: 0 })
  const brain = start()
  // The second call finds the state that the first one has already set and returns at once, so the
  // server gets one request.
  await Promise.all([brain.rebuild(), brain.rebuild()])
  expect(backend.requests.to(REBUILD)).toHaveLength(1)
  const states = brain.heard.map(([name, state]) =>
    name === 'rebuildState' ? [(state as { percent: unknown }).percent] : name,
  )
  // The null comes from `rebuild` itself, before the server has answered; the next four come from
  // the answers. The refresh lies before the final 100, so the new persona is there when the
  // progress ends.
  expect(states).toEqual([[null], [0], [30], [60], [90], 'refreshState', 'updated', 'refreshState', [100]])
  const ended = { rebuilding: false, phase: 'ready', percent: 100, error: null }
  expect(brain.heard.at(-1)).toEqual(['rebuildState', ended])
  expect((await brain.getCached()).rebuild).toEqual(ended)
})

test('a rebuild goes on while the server is unreachable', async () => {
  const { backend, start } = await openBrain({ rebuildPollMs: 0 })
  const brain = start()
  // One poll loses its answer and the next gets a 503. Both are transient, so the previous answer
  // stays in use and polling goes on.
  backend.faults.plan(POLL, { drop: 'after-effect' })
  backend.faults.plan(POLL, { answer: json({}, 503) })
  await brain.rebuild()
  expect(brain.heard.at(-1)).toMatchObject(['rebuildState', { phase: 'ready', error: null }])
})

test('each other result of a rebuild has its own phase and message', async () => {
  const { backend, start } = await openBrain({ rebuildPollMs: 0 })
  const brain = start()
  const endings = [
    [answerOf('failed'), 'failed', 'rebuild failed'],
    [answerOf('insufficient_mail'), 'insufficient_mail', null],
    [answerOf('no_bound_mailbox'), 'no_bound_mailbox', null],
    [json({}, 500), 'failed', 'cold-start/rebuild POST failed: HTTP 500'],
  ] as const
  for (const [answer, phase, error] of endings) {
    backend.faults.plan(REBUILD, { answer })
    await brain.rebuild()
    expect(brain.heard.at(-1)).toEqual(['rebuildState', { rebuilding: false, phase, percent: null, error }])
  }
  // Only numbers count for the average: 40 and 61 give 50.5, which is rounded to 51, and 'x' is
  // left out.
  backend.faults.plan(REBUILD, { answer: answerOf('missing', 40, 61, 'x') })
  // The state 7 is no known ending, so it counts as still rebuilding until all 120 polls are used
  // up. The endings above came with the first answer and needed no poll.
  backend.faults.plan(POLL, { answer: answerOf(7, null) }, 120)
  brain.heard.length = 0
  await brain.rebuild()
  expect(backend.requests.to(POLL)).toHaveLength(120)
  expect(brain.heard.slice(1, 3)).toMatchObject([
    ['rebuildState', { rebuilding: true, percent: 51 }],
    ['rebuildState', { rebuilding: true, percent: null }],
  ])
  expect(brain.heard.at(-1)).toEqual([
    'rebuildState',
    { rebuilding: false, phase: 'failed', percent: null, error: 'rebuild timed out' },
  ])
})

test('a sign-out ends a rebuild between two polls, and the next user can begin one at once', async () => {
  const { backend, start } = await openBrain({ rebuildPollMs: 3_600_000 })
  const brain = start()
  const rebuilding = brain.rebuild()
  // The two events are the initial state and the one from the first answer. After them the rebuild
  // is in its pause of an hour, which only the change of user can end.
  await expect.poll(() => brain.heard).toHaveLength(2)
  brain.startForUser('ben')
  await rebuilding
  expect(brain.heard).toHaveLength(2)
  expect((await brain.getCached()).rebuild).toBeNull()
  backend.faults.plan(REBUILD, { answer: answerOf('ready') })
  await brain.rebuild()
  expect(brain.heard.at(-1)).toMatchObject(['rebuildState', { phase: 'ready' }])
  expect(backend.requests.to(POLL)).toHaveLength(0)
})
