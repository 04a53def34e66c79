/*
 * Tests the preview of one rule on one message against the test backend, and the building of the
 * draft that such a preview sends. The preview reads its request from a ref, so a test changes the
 * message or the question by replacing that ref and then looks at what is left of the answer.
 * Planned faults hold back or replace the server's answer to reach the cancelled and failed cases.
 */
import { expect, test } from 'vitest'
import { shallowRef } from 'vue'
import type { SendCheckDraft } from '#shared/send-check/draft.ts'
import { drawing, message, question } from '#tests/support/send-check/example-records.ts'
import { openSendCheck } from '#tests/support/store/open-send-check.ts'
import { buildPreviewDraft, EMPTY_PREVIEW, type PreviewTexts, textsOf } from './preview-draft.ts'
import { useSendCheckRulePreview } from './use-rule-preview.ts'

const PREVIEW = 'POST /api/vu-zodar/send-check/rules/preview'
/**
 * Fixed values keep the built drafts independent of the machine and the clock.
 */
const surroundings = { locale: 'de-DE', now: '2026-03-05T08:00:00.000Z', timeZone: 'UTC' }

const openPreview = async () => {
  const world = await openSendCheck()
  const { threadUpdate: _, ...draft } = message
  // The ref is shallow, so a change must replace the whole object; writing to a nested field would
  // not be noticed. The test backend answers this question with a match for the sample message and
  // without one for the body 'Hello'.
  const request = shallowRef({ question: { ...question, instructions: 'Does it say "drawing"?' }, draft })
  const preview = world.use(() => useSendCheckRulePreview(() => request.value))
  const change = (fields: Partial<SendCheckDraft>) => {
    request.value = { ...request.value, draft: { ...request.value.draft, ...fields } }
  }
  return { ...world, preview, request, change }
}

test('the answer is that of the question and the message as they are, and goes with a change', async () => {
  const { preview, request, change } = await openPreview()
  await preview.run()
  expect(preview.result.value).toMatchObject({ matched: true })
  change({ body: 'Hello' })
  // Nothing is awaited after the change, so the old answer has to be gone synchronously.
  expect(preview.result.value).toBeNull()
  await preview.run()
  expect(preview.result.value).toMatchObject({ matched: false })

  // Blank instructions make the request invalid. Running it then does nothing, which is why there
  // is neither a result nor an error.
  request.value = { ...request.value, question: { ...question, instructions: ' ' } }
  expect(preview.valid.value).toBe(false)
  await preview.run()
  expect([preview.result.value, preview.error.value]).toEqual([null, null])
})

test.for(['a change', 'a sign-out'] as const)('%s ends a running preview on the server too', async cause => {
  const { backend, preview, change, signOut, usageEvents } = await openPreview()
  const held = Promise.withResolvers<void>()
  backend.faults.plan(PREVIEW, { heldUntil: held.promise })
  const running = preview.run()
  // The change must come after the request has reached the server; otherwise there would be no
  // running preview there to end.
  await backend.requests.waitFor(PREVIEW)
  if (cause === 'a change') change({ subject: 'Oak' })
  else signOut()
  expect(preview.busy.value).toBe(false)
  // This ends although the server still holds its answer.
  await running
  // The server answers only now, and this late answer must not bring back a result or an error.
  held.resolve()
  expect([preview.result.value, preview.error.value]).toEqual([null, null])
  // The abandoned preview is reported as failed once, by the cancellation; the run itself then
  // ends without a second event.
  expect(usageEvents).toEqual([
    'compose_send_check_rule_preview_started',
    'compose_send_check_rule_preview_failed',
  ])
})

test('a message that is too large is told from every other failure', async () => {
  const { backend, preview } = await openPreview()
  // This one arrives with status 200 and still has to end as an error.
  const other = { matched: true, model: 'another', durationMs: 1 }
  for (const [answer, error] of [
    [{ status: 413 }, 'tooLarge'],
    [{ status: 500 }, 'error'],
    [{ status: 200, body: JSON.stringify(other) }, 'error'],
  ] as const) {
    backend.faults.plan(PREVIEW, { answer })
    await preview.run()
    expect([preview.error.value, preview.result.value]).toEqual([error, null])
  }
})

test('the open message keeps what the user has not changed in its place', () => {
  const open = { ...message, quotedBody: 'Old', mode: 'reply', attachments: [drawing] }
  const draftWith = (texts: Partial<PreviewTexts>) =>
    buildPreviewDraft({ ...textsOf(open), ...texts }, open, surroundings)
  // Without any edit, the draft is the open message with the given locale and without
  // threadUpdate.
  const { threadUpdate: _, ...unchanged } = { ...open, locale: 'de-DE' }
  expect(draftWith({})).toEqual(unchanged)
  // The facts about the body are dropped as soon as the body or the attachments are edited, since
  // they may no longer fit.
  const { bodyFacts: _facts, ...withoutFacts } = unchanged
  expect(draftWith({ body: 'New' })).toEqual({ ...withoutFacts, body: 'New' })
  // Only a name was typed for this file, so its type is the general one and its size is zero.
  const plan = {
    filename: 'a.txt',
    mimeType: 'application/octet-stream',
    size: 0,
    inline: false,
    status: 'ready',
  }
  // Blank lines and outer spaces are ignored. The typed list replaces the attachment of the open
  // message.
  expect(draftWith({ attachments: '\n a.txt \n' })).toEqual({ ...withoutFacts, attachments: [plan] })

  // Without an open message the draft is a new one, and the locale, time and time zone come from
  // the surroundings.
  const own = buildPreviewDraft({ ...EMPTY_PREVIEW, to: 'a@b.example\n\n c@d.example ' }, null, surroundings)
  expect(own).toMatchObject({
    ...surroundings,
    mode: 'new',
    to: ['a@b.example', 'c@d.example'],
    original: null,
  })
  expect(own).not.toHaveProperty('bodyFacts')
})
