/*
 * Checks the notes that a row carries about a recipient, and the search over the rows. Both tests
 * build their rows through `rowsOf`, with a fixed set of senders and fixed languages, so that a
 * case needs to name just the fields of the person that matter to it.
 */
import { expect, test } from 'vitest'
import type { ReferralRecipient } from '#shared/types/referral.ts'
import { exampleOverview } from '#tests/support/example-campaign.ts'
import { createRecipientRows, filterRecipients } from './recipient-rows.ts'

const person = (fields: Partial<ReferralRecipient>): ReferralRecipient => ({
  recipient_id: 'a',
  name: 'Ada Byron',
  email: 'ada@post.example',
  selectable: true,
  ...fields,
})

/**
 * The first two ids are equal once trimmed, and the later address wins. The last two senders give
 * no note: one can't send, the other has a blank address.
 */
const SENDERS = [
  { sender_identity_id: ' s ', from_address: 'old@mail.test', can_send: true },
  { sender_identity_id: 's', from_address: ' me@mail.test ', can_send: true },
  { sender_identity_id: 'closed', from_address: 'closed@mail.test', can_send: false },
  { sender_identity_id: 'empty', from_address: ' ', can_send: true },
]

/**
 * The invitation is in `en-US` and the interface in German, hence no note for ` EN-us ` but
 * "Schwedisch" for `sv`.
 */
const rowsOf = (recipients: readonly ReferralRecipient[]) => {
  const { content, roster } = exampleOverview()
  return createRecipientRows(
    { content: { ...content, locale: 'en-US' }, roster: { ...roster, recipients }, senders: SENDERS },
    'de-DE',
  )
}

test('a row shows only details that differ from the invitation beside it', () => {
  const cases = [
    [{}, []],
    [{ sender_identity_id: 's ', salutation: ' Ada ', locale: ' EN-us ' }, ['me@mail.test', 'Ada']],
    [{ sender_identity_id: 'closed', salutation: 'Ada Byron ' }, []],
    [{ sender_identity_id: 'empty', salutation: ' ', locale: 'pt-br' }, ['Português (Brasil)']],
    [{ sender_identity_id: 'unknown', salutation: 'ada byron', locale: 'sv' }, ['ada byron', 'Schwedisch']],
    [{ locale: 'no language' }, ['no language']],
  ] as const
  for (const [fields, notes] of cases) {
    const shown = rowsOf([person(fields)]).flatMap(row => [
      row.senderAddress,
      row.salutation,
      row.invitationLanguage,
    ])
    // Empty notes are dropped, so the expected ones stand in the order address, salutation,
    // language.
    expect(shown.filter(Boolean)).toEqual(notes)
  }
})

test('a search matches the name, the address, or both together', () => {
  const rows = rowsOf([person({}), person({ name: '', email: 'Öl@post.example' })])
  const cases = [
    ['  ', 2],
    [' BYRON ada@ ', 1],
    ['öL', 1],
    ['ol@', 1],
    ['POST', 2],
    ['adabyron', 0],
  ] as const
  for (const [query, count] of cases) expect(filterRecipients(rows, query), query).toHaveLength(count)
})
