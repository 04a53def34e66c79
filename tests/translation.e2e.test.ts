/*
 * Starts translations over the mail bridge and watches the events that come back to the window.
 * One runs to its end, and two are broken off midway, by a cancel and by a sign-out. For these the
 * backend's answer is a stream that stays open, so its closing proves that the request itself was
 * stopped. All events gather in one array in the page, which the last check reads as a whole.
 */
import { PassThrough } from 'node:stream'
import { finished } from 'node:stream/promises'
import { expect, test } from 'vitest'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import type { MailTranslateEvent } from '#shared/types/mail-translate.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { waitFor } from './support/wait-for.ts'

declare const vedovudBridge: VedovudBridge
/** Exists in the window: all events of its translations. */
declare const heard: MailTranslateEvent[]

test('a window gets a translation piece by piece, until it cancels or the user signs out', async () => {
  const { app } = await startMailScreen()
  const page = app.page()
  await page.evaluate(
    'window.heard = []; void vedovudBridge.mail.onTranslateEvent(event => heard.push(event))',
  )
  const nodes = [{ node_id: 'n-0', text: 'Good morning' }]
  const start = (reqId: string) =>
    page.evaluate(request => vedovudBridge.mail.translateStart(request), {
      reqId,
      nodes,
      targetLanguage: 'German',
      emailId: '',
      accountId: '',
    })
  // The page function takes one argument, so both values travel as a tuple. The search repeats
  // until an event matches, and so also finds one that came before the call.
  const hear = (reqId: string, type: MailTranslateEvent['type']) =>
    waitFor(`"${type}" of ${reqId}`, () =>
      page.evaluate(([id, kind]) => heard.find(event => event.reqId === id && event.type === kind), [
        reqId,
        type,
      ] as const),
    )

  expect(await start('whole')).toEqual({ success: true, data: true })
  expect(await hear('whole', 'node')).toMatchObject({ translatedText: '[sample] Good morning' })
  expect(await hear('whole', 'done')).toMatchObject({ failedCount: 0 })

  // The keys serve as request ids. Insertion order matters: signing out comes last, since no
  // translation could be started after it.
  const endings = {
    cancelled: () => page.evaluate(() => vedovudBridge.mail.translateCancel({ reqId: 'cancelled' })),
    'signed out': () => page.evaluate(() => vedovudBridge.auth.logout()),
  }
  for (const [reqId, end] of Object.entries(endings)) {
    const body = new PassThrough()
    // One finished node shows that the stream is being read; only then is it broken off.
    body.write('data: {"node_id":"n-0","status":"success"}\n\n')
    const closed = finished(body).catch(error => error.code)
    app.backend.faults.plan('POST /api/translate/batch', { answer: { status: 200, body } })
    await start(reqId)
    await hear(reqId, 'node')
    await end()
    expect(await closed).toBe('ERR_STREAM_PREMATURE_CLOSE')
  }
  // Broken-off translations end in silence: neither `done` nor `error` may have come for them.
  const last = await page.evaluate(() => heard.filter(({ type }) => type === 'done' || type === 'error'))
  expect(last.map(({ reqId }) => reqId)).toEqual(['whole'])
})
