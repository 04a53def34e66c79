/*
 * Checks how the problems of booking links are read again in the background: how many requests run
 * at once, and which answer wins when several exist. The first test counts real calls to the test
 * backend. The second answers each read by hand, which fixes the order of events.
 */
import { expect, test } from 'vitest'
import type { Endpoint } from '#local-backend/router.ts'
import { callMain } from '#renderer/core/bridge.ts'
import type { SchedulingEventType } from '#shared/types/scheduling.ts'
import { openBookingLinks } from '#tests/support/store/open-booking-links.ts'
import { useCardProblems } from './use-card-problems.ts'

const ONE_LINK: Endpoint = 'GET /api/ai-calendar/scheduling/event-types/{id}'

test('many links are read again by three requests at a time, even if the list changes meanwhile', async () => {
  const { api, backend, scheduling } = await openBookingLinks()
  // Gives 200 active links and a last one that is inactive and must not be read.
  for (let n = 0; n < 201; n++)
    scheduling.createLink({ name: `Call ${n}`, status: n === 200 ? 'inactive' : 'active' })
  const links = await api.listSchedulingEventTypes()
  let running = 0
  let most = 0
  const answered = new Set<string>()
  const problems = useCardProblems({
    async fetch(id) {
      most = Math.max(most, ++running)
      const answer = await callMain(main => main.calendar?.getSchedulingEventType(id))
      running--
      // A set, since links that were in flight at the second `probe` are read twice but must count
      // once.
      answered.add(id)
      return answer.success ? answer.data : null
    },
  })
  problems.probe(links)
  await backend.requests.waitFor(ONE_LINK, 3)
  // The second list arrives while three reads are running. Starting three more workers for it
  // would raise `most` to 6.
  problems.probe(links)
  await expect.poll(() => answered.size === 200 && running === 0).toBe(true)
  expect(most).toBe(3)
  expect(answered).not.toContain(links[200]?.id)
})

test('a link that was saved meanwhile keeps its newer version', async () => {
  const linkWith = (id: string, code: string): SchedulingEventType => {
    const link: Partial<SchedulingEventType> = { id, status: 'active', problems: [{ code }] }
    return link as SchedulingEventType
  }
  const reads = new Map<string, PromiseWithResolvers<SchedulingEventType | null>>()
  const problems = useCardProblems({
    fetch(id) {
      const read = Promise.withResolvers<SchedulingEventType | null>()
      reads.set(id, read)
      return read.promise
    },
  })
  // Four links for three workers, so 'last' has to wait until another read ends.
  const listed = ['saved', 'failing', 'read', 'last'].map(id => linkWith(id, 'listed'))
  const shown = () => listed.map(item => problems.reasonsFor(item)?.[0]?.code)

  problems.probe(listed)
  // Recorded after the read of 'saved' began, so the answer "old" that follows is ignored.
  problems.record(linkWith('saved', 'fresher'))
  reads.get('saved')?.resolve(linkWith('saved', 'old'))
  // A failed read must neither stop its worker nor remove the problems known from the list.
  reads.get('failing')?.reject(new Error('No network'))
  reads.get('read')?.resolve(linkWith('read', 'new'))
  // It is read once one of the other requests has ended.
  await expect.poll(() => reads.has('last')).toBe(true)
  reads.get('last')?.resolve(linkWith('last', 'new'))
  await expect.poll(shown).toEqual(['fresher', 'listed', 'new', 'new'])
  // Without the stored answers, the problems from the list show again.
  problems.reset()
  expect(shown()).toEqual(['listed', 'listed', 'listed', 'listed'])
})
