/*
 * Checks what happens to a proposal while it is still unknown whether the user may have one. The
 * test holds the gate's answer and the session in one object that it changes between calls, and
 * records the service's events and the paths it looks up. A path in `asked` means that a proposal
 * was really started.
 */
import { expect, test } from 'vitest'
import { AiDraftWriteService } from '#main/ai/writing/draft-write.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { AiDraftWriteEvent, AiWriteRequest } from '#shared/types/ai-write.ts'
import { configureAiWriteV2Gate } from '../gates.ts'
import { aiDraftWriteHandlers } from './draft-write-handlers.ts'

test('a proposal is refused to users who may not have one, and not requested when it is no longer wanted', async () => {
  const gate = { sessionId: 'ada', answer: Promise.resolve(false) }
  const asked: string[] = []
  const events: AiDraftWriteEvent[] = []
  // Reads `gate.answer` at the time of the call, so the promise assigned later takes effect
  // without configuring the gate again.
  configureAiWriteV2Gate({ readSetting: () => true, isDogfood: () => gate.answer })
  const auth = { getSessionId: () => gate.sessionId }
  const environment = {
    getURL: (path: string) => {
      asked.push(path)
      return 'http://127.0.0.1:1/'
    },
  }
  const aiDraftWrite = new AiDraftWriteService(event => void events.push(event), { auth, environment })
  const handlers = aiDraftWriteHandlers({ aiDraftWrite, auth })
  const window = {} as PlatformWindow
  const body = {
    user_prompt: '',
    chat_history: [],
    client_capabilities: { operations: ['no_change'] },
  } as Partial<AiWriteRequest> as AiWriteRequest
  const start = (reqId: string) => handlers.start(window, { reqId, body, variant: 'v2' })

  // A refusal is still a successful call. The composer learns of it from the events, which name v1
  // as the fallback and end with `done`.
  expect(await start('refused')).toEqual({ success: true, data: true })
  expect(events).toEqual([
    { reqId: 'refused', type: 'v2-error', message: 'v2_not_enabled', fallback: 'v1' },
    { reqId: 'refused', type: 'done' },
  ])

  gate.answer = Promise.resolve(true)
  // Not awaited, so the cancellation arrives while the request still waits for the gate.
  const cancelled = start('cancelled')
  await handlers.cancel(window, { reqId: 'cancelled' })
  await cancelled
  const signedOut = start('signed out')
  // The user changes before the waiting request can go on, since nothing is awaited in between.
  gate.sessionId = 'ben'
  await signedOut
  expect(asked).toEqual([])
  await start('wanted')
  expect(asked).toEqual(['/api/gmail/draft/proposal'])
})
