/*
 * Builds 500 bodies from random pieces, many of them broken markup, and checks that the segments
 * of a snapshot join up to the body and that replacing one leaves the others alone. The seed is
 * part of the failure message, so that a failing body can be built again.
 */
import { expect, test } from 'vitest'
import type { DraftOperation } from '#shared/types/ai-write.ts'
import { seededRandom } from '#tests/support/seeded-random.ts'
import { applyMutation } from './apply-mutation.ts'
import { CONTRACT_VERSION } from './contract.ts'
import { buildEditorSnapshot } from './editor-snapshot.ts'

const PIECES = [
  ...[
    '<p>Hi 👋 &amp; <b>bye</b></p>',
    'text',
    '\n',
    ' ',
    '<br>',
    '<div>',
    '</div>',
    '</b>',
    '<p',
    '<',
    '"',
    '<!-- -->',
  ],
  ...[
    '<div id="vedovud-signature">Ada</div>',
    '<p data-vdv-sig="1">Sent with Vedovud</p>',
    '<style>p{}</style>',
    '<title>',
  ],
  ...['<div class="gmail_quote">', '<blockquote type="cite">Old</blockquote>', '<div id="divRplyFwdMsg">'],
  ...['<div id="vedovud-reference-message-container">', '<hr class="gmail_quote_separator">'],
]

test('the parts of any body add up to it, and a change of one leaves the others as they were', () => {
  for (let seed = 0; seed < 500; seed++) {
    const random = seededRandom(seed)
    const bodyHtml = Array.from({ length: random.below(12) }, () => random.pick(PIECES)).join('')
    const { snapshot } = buildEditorSnapshot({
      ...{ bodyHtml, subject: '', to: [], cc: [], bcc: [], textBeforeCursor: 'Hi 👋' },
    })
    const { segments, revision: base_revision } = snapshot
    expect(segments.map(({ html }) => html).join(''), `seed ${seed}`).toBe(bodyHtml)

    // A protected segment is no valid target of replace_body, so the proposal would be refused.
    const changed = random.pick(segments.filter(segment => !segment.protected))
    const operations: DraftOperation[] = [{ type: 'replace_body', target_id: changed.id, html: 'new' }]
    const mutation = {
      contract_version: CONTRACT_VERSION,
      request_id: '',
      base_revision,
      summary: '',
      operations,
    }
    // The new text is not compared exactly, because a replaced signature goes through
    // keepSignatureMark, which may add to it.
    const after = segments.map(segment =>
      segment.id === changed.id ? { ...segment, html: expect.stringContaining('new') } : segment,
    )
    // Arrays have to match in length too, so a segment that is lost or added also fails.
    expect(applyMutation(mutation, snapshot), `seed ${seed}`).toMatchObject({ state: { segments: after } })
  }
})
