import { PassThrough } from 'node:stream'
import { finished } from 'node:stream/promises'
import { expect, test } from 'vitest'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import type { AiDraftWriteEvent, AiWriteRequest } from '#shared/types/ai-write.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { waitFor } from './support/wait-for.ts'

declare const vedovudBridge: VedovudBridge
/** In the window: what it was told of the assistant's texts. */
declare const heard: AiDraftWriteEvent[]

test('a window hears a text as it is written, until it stops it or the user signs out', async () => {
  const { app } = await startMailScreen()
  const page = app.page()
  await page.evaluate(
    'window.heard = []; void vedovudBridge.aiDraftWrite.onEvent(event => heard.push(event))',
  )
  const body: AiWriteRequest = {
    user_prompt: 'Decline politely',
    user_selection_text: '',
    mode: 'reply',
    language: 'en-US',
    chat_history: [],
    supports_tool_status: true,
  }
  const start = (reqId: string) =>
    page.evaluate(request => vedovudBridge.aiDraftWrite.start(request), { reqId, body })
  const hear = (reqId: string, type: AiDraftWriteEvent['type']) =>
    waitFor(`"${type}" of ${reqId}`, () =>
      page.evaluate(([id, kind]) => heard.some(event => event.reqId === id && event.type === kind), [
        reqId,
        type,
      ] as const),
    )

  expect(await start('whole')).toEqual({ success: true, data: true })
  await hear('whole', 'done')
  const text = await page.evaluate(() =>
    heard.map(event => (event.type === 'chunk' ? event.data : '')).join(''),
  )
  expect(text).toContain('Unfortunately')

  const endings = {
    stopped: () => page.evaluate(() => vedovudBridge.aiDraftWrite.cancel({ reqId: 'stopped' })),
    'signed out': () => page.evaluate(() => vedovudBridge.auth.logout()),
  }
  for (const [reqId, end] of Object.entries(endings)) {
    const answer = new PassThrough()
    answer.write('<p>Dear')
    const closed = finished(answer).catch(error => error.code)
    app.backend.faults.plan('POST /api/gmail/draft', { answer: { status: 200, body: answer } })
    await start(reqId)
    await hear(reqId, 'chunk')
    await end()
    expect(await closed).toBe('ERR_STREAM_PREMATURE_CLOSE')
  }
  const endsHeard = await page.evaluate(() => heard.filter(({ type }) => type !== 'chunk'))
  expect(endsHeard.map(({ reqId }) => reqId)).toEqual(['whole'])
})
