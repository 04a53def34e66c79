/*
 * Checks that the number of files is limited for an IMAP sender and not for a Gmail one, and that
 * a picture in the text neither uses up a place nor needs one.
 */
import { expect, test } from 'vitest'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import { createSizeLimit } from './size-limit.ts'

const file = (filename: string, isInline = false): ComposeAttachmentRef => ({
  filename,
  mimeType: 'text/plain',
  size: 1,
  isInline,
})

test.each([
  [
    'imap-ada@mail.test',
    [true, false, false, true],
    ['A message takes up to 20 files. The others were not added.'],
  ],
  ['gmail-ada@mail.test', [true, true, true, true], []],
])(
  'beside 19 files and a picture, %s can add %j of three files and a picture',
  (sender, admitted, refusals) => {
    const held = [...Array.from({ length: 19 }, (_, n) => file(`${n}`)), file('logo', true)]
    const limit = createSizeLimit(held, sender)
    const added = [file('20'), file('21'), file('22'), file('photo', true)]
    // The files are admitted before the refusals are read. Two refused files leave one text,
    // because the refusals are a set.
    expect([added.map(limit.admit), [...limit.refusals]]).toEqual([admitted, refusals])
  },
)
