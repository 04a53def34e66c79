/*
 * Records two edits through a stubbed bridge, the first answered with success and the second
 * rejected. It checks what the bridge receives after pictures and signatures have been taken out,
 * and that the rejection ends as one warning instead of an exception.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import { recordAiDraftEditFireAndForget } from './ai-draft-edits.ts'

/**
 * Of the two elements with `data-vdv-sig`, the first goes and the second stays as part of the
 * text.
 */
const DRAFT = {
  aiOriginalHtml:
    '<p>Dear Ben</p><img src="data:image/png;base64,iVBORw0KGgo="><p class="email-signature">A.</p>',
  finalHtml:
    '<p>Hi Ben</p><div id="vedovud-signature">Ada</div><div data-vdv-sig="1">Sent with Vedovud</div><div data-vdv-sig="1">PS</div>',
  mode: 'replyAll',
  subject: 'Lunch',
  toCount: 1,
  ccCount: 0,
  bccCount: 0,
  firstRecipientName: 'Ben',
}

test('the assistant gets only the words of both texts, and a failure is only logged', async () => {
  const recordAiDraftEdit = vi
    .fn()
    .mockResolvedValueOnce({ success: true })
    .mockRejectedValue(new Error('gone'))
  vi.stubGlobal(BRIDGE_GLOBAL, { emailBrain: { recordAiDraftEdit } })
  onTestFinished(() => void vi.unstubAllGlobals())
  const log = { info: vi.fn(), warn: vi.fn() }

  recordAiDraftEditFireAndForget(DRAFT, log, 'Composer')
  // `other` has no counterpart among the wire modes, so the edit goes out as `compose`, as the
  // expected warning shows.
  recordAiDraftEditFireAndForget({ ...DRAFT, mode: 'other' }, log, 'Composer')
  expect(recordAiDraftEdit).toHaveBeenNthCalledWith(1, {
    ...DRAFT,
    aiOriginalHtml: '<p>Dear Ben</p><img src="">',
    finalHtml: '<p>Hi Ben</p><div data-vdv-sig="1">PS</div>',
    mode: 'reply_all',
  })
  await expect
    .poll(() => log.warn.mock.calls)
    .toEqual([['[EmailBrain] recordAiDraftEdit ipc failed source:Composer mode:compose err:gone']])
})
