import { expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { sessions } from '#local-backend/sessions.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { startBackend } from '#tests/support/local-backend.ts'
import { manualClock } from '#tests/support/manual-clock.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import type { AgentSessionEvents } from '../agent-session.ts'
import { QevPrewarmService } from './prewarmed-slot.ts'
import { QevError } from './qev-error.ts'

/** Opens a service whose hidden sessions are answered by the test, and listed in their order. */
const openService = () => {
  const hidden: (AgentSessionEvents & {
    boot: PromiseWithResolvers<void>
    closedFor: string[]
    mint(projectId: string): void
  })[] = []
  const deleted: string[] = []
  const user = { id: 'anna' as string | null }
  const clock = manualClock()
  const computer = { sleptMs: 0 }
  const service = new QevPrewarmService({
    auth: { getSessionId: () => user.id },
    environment: { getURL: path => path, httpDomain: '' },
    readClientId: () => 'client',
    deleteProject: id => void deleted.push(id),
    clock: { ...clock, now: () => clock.now() + computer.sleptMs },
    createSession: events => {
      const boot = Promise.withResolvers<void>()
      const closedFor: string[] = []
      const mint = (projectId: string) => events.onFrame({ type: 'sys.project_minted', projectId })
      hidden.push({ ...events, boot, closedFor, mint })
      return { connectAndAttach: () => boot.promise, close: reason => void closedFor.push(reason) }
    },
  })
  /** The newest hidden session. */
  const last = () => hidden.at(-1) as (typeof hidden)[number]
  return { service, hidden, last, deleted, user, clock, computer }
}

test('typing starts one sandbox, which lives ten minutes at most', async () => {
  const { service, hidden, last, deleted, clock } = openService()
  for (let keys = 0; keys < 1000; keys += 1) service.arm()
  expect(hidden).toHaveLength(1)
  last().mint('p1')
  last().mint('p2')
  for (let minutes = 0; minutes < 11; minutes += 1) {
    await clock.advance(60_000)
    service.arm()
  }
  expect(hidden.map(({ closedFor }) => closedFor)).toEqual([['prewarm_expired'], []])
  expect(deleted).toEqual(['p1'])
  await clock.advance(120_000)
  expect(last().closedFor).toEqual(['prewarm_expired'])
})

test('a sandbox that has expired while the computer slept is not used', async () => {
  const { service, last, deleted, computer } = openService()
  service.arm()
  last().mint('p1')
  computer.sleptMs = 180_000
  expect(await service.claim()).toBeUndefined()
  expect(deleted).toEqual(['p1'])
})

test('a claim gets the project as soon as it exists, and only one claim does', async () => {
  const { service, last, deleted, clock } = openService()
  expect(await service.claim()).toBeUndefined()
  service.arm()
  const cancel = new AbortController()
  const claims = [service.claim(undefined, cancel.signal), service.claim(), service.claim()]
  cancel.abort()
  expect(await claims[0]).toBeUndefined()
  await clock.advance(2900)
  last().mint('p1')
  const [, lease, late] = await Promise.all(claims)
  expect([lease?.projectId, late]).toEqual(['p1', undefined])
  expect(last().closedFor).toEqual([])
  lease?.commit()
  lease?.commit()
  service.abort()
  await clock.advance(600_000)
  expect(last().closedFor).toEqual(['prewarm_commit'])
  expect(deleted).toEqual([])
})

test('a project that appears after its claim has given up is deleted, unless the user writes again', async () => {
  const { service, last, deleted, clock } = openService()
  const giveUp = async () => {
    service.arm()
    const claim = service.claim()
    await clock.advance(3000)
    expect(await claim).toBeUndefined()
  }
  await giveUp()
  last().mint('p1')
  expect(deleted).toEqual(['p1'])
  await giveUp()
  service.arm()
  last().mint('p2')
  expect((await service.claim())?.projectId).toBe('p2')
  expect(deleted).toEqual(['p1'])
})

test('nothing is deleted after a change of user, or while another conversation uses it', async () => {
  const { service, hidden, last, deleted, user } = openService()
  service.arm()
  last().mint('p1')
  user.id = 'ben'
  expect(await service.claim()).toBeUndefined()
  service.arm()
  last().mint('p2')
  last().onFrame({ type: 'qev.ack', accepted: true })
  service.abort()
  expect(hidden.map(({ closedFor }) => closedFor)).toEqual([['prewarm_aborted'], ['prewarm_aborted']])
  user.id = null
  service.arm()
  expect(hidden).toHaveLength(2)
  expect(deleted).toEqual([])
})

test.each([
  ['three failures in a row', 'overloaded', 3],
  ['the word of the server', 'prewarm_disabled', 1],
])('%s end the service for good', async (_, message, boots) => {
  const { service, hidden, last, clock } = openService()
  for (let tries = 0; tries < 5; tries += 1) {
    service.arm()
    last().boot.reject(new QevError('server', message))
    await clock.advance(59_000)
    service.arm()
    expect(hidden).toHaveLength(Math.min(tries + 1, boots))
    await clock.advance(1000)
  }
})

test('the sandbox creates a project for the slot, and an unused one is deleted there', async () => {
  const readLog = captureLog()
  const { store, origins } = await startBackend({ messagesPerMailbox: 0 })
  const { projects } = store.of(scriptedAgent)
  const sessionId = store.of(sessions).open()
  const service = new QevPrewarmService({
    auth: { getSessionId: () => sessionId },
    environment: { httpDomain: origins.default, getURL: path => origins.default + path },
    readClientId: () => 'client',
  })
  afterUse(() => service.abort())
  service.arm()
  const lease = await service.claim()
  lease?.commit()
  service.arm()
  // Lines of the tests above can still arrive in this log, but none of their sandboxes becomes ready.
  await waitFor('the next sandbox', async () => (await readLog()).includes('ready generation:2'))
  expect(projects.all()).toHaveLength(2)
  service.abort()
  await waitFor('its deletion', () => projects.all().length === 1)
  expect(projects.all()).toMatchObject([
    { id: lease?.projectId, type: 'vedovud_agent', sessionState: { user_timezone: expect.any(String) } },
  ])
})
