/*
 * Runs the turn service with real sessions against a scripted backend, with a relay in between
 * that can cut the connection in the middle of an answer. All events for windows are collected in
 * one list, and the test reads the end of each request from it by its id.
 */
import { expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import type { SendToAllWindows } from '#shared/bridge/tables.ts'
import type { AgentEvent } from '#shared/types/agent-event.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { openRelay } from '#tests/support/relay.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { QevSession } from './sandbox/session.ts'
import { NativeAgentService } from './turns/turn-service.ts'

test('a window is told once that a connection is lost for good, and its next prompt opens another', async () => {
  const { auth, backend, environment } = await openMailApi({ messagesPerMailbox: 0 })
  const relay = await openRelay(backend)
  const { projects, conduct } = backend.store.of(scriptedAgent)
  const { id: projectId } = projects.create({ type: 'vedovud_agent', name: 'Test', sessionState: {} })
  const events: AgentEvent[] = []
  const sendToAllWindows: SendToAllWindows = (_, name, payload) => {
    if (name === 'onEvent') events.push(payload as AgentEvent)
  }
  const access = { auth, environment: { ...environment, httpDomain: relay.origin }, clientId: 'client' }
  const service = new NativeAgentService({
    ...access,
    sendToAllWindows,
    prewarm: { arm() {}, claim: async () => undefined, abort() {} },
    // The single wait of 1 ms keeps the pauses between attempts to reconnect short.
    createSession: told => new QevSession({ ...access, ...told, timings: { reconnectBackoffMs: [1] } }),
  })
  afterUse(() => service.cancelAll())
  const endOf = async (reqId: string) => {
    // A function, because the list must be filtered again while events still arrive.
    const own = () => events.filter(event => event.reqId === reqId)
    await waitFor('the end', () => own().some(({ kind }) => kind === 'done'))
    return own()
      .map(event => (event.kind === 'status' ? event.state : event.kind))
      .filter(word => ['ask-ended', 'error', 'closed', 'done'].includes(word))
  }

  service.start({ reqId: 'goodbye', projectId, prompt: 'goodbye' })
  expect(await endOf('goodbye')).toEqual(['ask-ended', 'closed', 'done'])

  conduct.isLifelike = true
  service.start({ reqId: 'next', projectId, prompt: 'slow' })
  // The relay goes down only after a first message, so that the connection is lost during a
  // running turn.
  await waitFor('an answer', () => events.some(({ reqId, kind }) => reqId === 'next' && kind === 'message'))
  relay.takeDown()
  // The whole list is compared, so a second error would fail the test.
  expect(await endOf('next')).toEqual(['ask-ended', 'error', 'done'])
})
