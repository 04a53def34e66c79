/*
 * Runs getIdentity and resolveCalendarEvent against a local backend in which a test plans the next
 * answer of an endpoint. The tests fix the line between an answer about the user and a failed
 * request, and the defaults that replace missing fields.
 */
import { expect, test } from 'vitest'
import { json, ok } from '#local-backend/answers.ts'
import { openAgentHome } from '#tests/support/open-agent-home.ts'

const ME = 'GET /api/inbox-brain/admin/persona/me'
const RUNS = 'GET /api/inbox-brain/admin/persona/runs'
const RESOLVE = 'POST /api/vu-zodar/emails/resolve-calendar-event'

test('a refusal means no access, any other failure says nothing about it', async () => {
  const { backend, start } = await openAgentHome()
  const home = start()
  expect(await home.getIdentity()).toMatchObject({ hasAccess: true, hasPersona: true })
  // Only the second request fails here. That costs the persona but not the access, which the first
  // request has already settled.
  backend.faults.plan(RUNS, { answer: json({}, 403) })
  expect(await home.getIdentity()).toMatchObject({ hasAccess: true, hasPersona: false })
  for (const status of [401, 403]) {
    // The refusal carries an id on purpose: nothing of its body may reach the result.
    backend.faults.plan(ME, { answer: json({ dorov_id: 'x' }, status) })
    const nobody = { dorovId: '', primaryEmail: '', hasAccess: false, hasPersona: false }
    expect(await home.getIdentity()).toEqual(nobody)
  }
  // A 403 with a page instead of JSON does not count as the server's refusal. It surfaces as a
  // network error, so the user is not told that access is missing.
  backend.faults.plan(ME, { answer: { status: 403, headers: {}, body: '<p>Forbidden</p>' } })
  await expect(home.getIdentity()).rejects.toMatchObject({ code: 'ENETWORK' })
  backend.faults.plan(ME, { answer: json({}, 500) })
  await expect(home.getIdentity()).rejects.toMatchObject({ status: 500 })
  backend.faults.plan(ME, { answer: { status: 200, headers: {}, body: '<p>Sign in to this network</p>' } })
  await expect(home.getIdentity()).rejects.toThrow('no JSON object')
})

test('an invitation is found only with the id of its event', async () => {
  const { backend, start } = await openAgentHome()
  const home = start()
  const resolve = (answer: object) => {
    backend.faults.plan(RESOLVE, { answer: ok(answer) })
    return home.resolveCalendarEvent('ada@example.com', 'm1', 't1')
  }
  // An empty id outweighs found: true, and the missing reason becomes an empty text.
  expect(await resolve({ found: true, event_id: '' })).toEqual({ found: false, reason: '' })
  // The reverse case: an id without found: true is no match either.
  const unknown = { found: false, event_id: 'e1', reason: 'no_invitation' }
  expect(await resolve(unknown)).toEqual({ found: false, reason: 'no_invitation' })
  expect(await resolve({ found: true, event_id: 'e1', summary: 'Tea' })).toEqual({
    found: true,
    reason: '',
    eventId: 'e1',
    provider: '',
    account: 'ada@example.com',
    summary: 'Tea',
    startTime: '',
    endTime: '',
  })
  const asked = {
    email: 'ada@example.com',
    account_email: 'ada@example.com',
    message_id: 'm1',
    thread_id: 't1',
  }
  // The address is sent under two keys, and the optional thread id is included because it was
  // given.
  expect(backend.requests.to(RESOLVE).at(-1)?.json()).toEqual(asked)
})
