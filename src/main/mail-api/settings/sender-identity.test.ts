/*
 * Runs the sender name and preferred From address of one account against the local backend, from
 * storing through refusal to clearing. After each stage the account list is read again, to show
 * that a refused write has left the stored values alone. The last part plans malformed answers,
 * which must raise an error and not pass for a cleared setting.
 */
import { expect, test } from 'vitest'
import { ok } from '#local-backend/answers.ts'
import { SAMPLE_ALIAS } from '#local-backend/sample/identities.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { ACCOUNTS_PATH } from '../accounts/paths.ts'

test('name and From address are returned as they were stored, and only then', async () => {
  const { api, backend, mail } = await openMailApi()
  const mailbox = { platform: 'gmail', accountEmail: mail.of('gmail').owner.address }
  const prefer = (fromAddress: string | null) => api.setPreferredFromAddress({ ...mailbox, fromAddress })
  const listed = async () => (await api.listAccounts())[0]

  expect(await prefer(SAMPLE_ALIAS.address.toUpperCase())).toBe(SAMPLE_ALIAS.address)
  expect(await api.setSenderName({ ...mailbox, senderName: ' Mara E. ' })).toBe('Mara E.')
  await expect(prefer('boss@elsewhere.example')).rejects.toMatchObject({ code: 'invalid_from_address' })
  await expect(api.setSenderName({ ...mailbox, senderName: 'M\r\nBcc: x' })).rejects.toMatchObject({
    code: 'invalid_request',
  })
  expect(await listed()).toMatchObject({ preferredFromAddress: SAMPLE_ALIAS.address, senderName: 'Mara E.' })
  // Leaving out `senderName` clears the name just as null clears the address.
  expect([await prefer(null), await api.setSenderName(mailbox)]).toEqual([null, null])
  expect(await listed()).toMatchObject({ preferredFromAddress: null, senderName: null })

  // Both settings share this endpoint pattern, so the requests below must keep the order of the
  // planned answers.
  for (const answer of [ok(), ok({ preferred_from_address: 5 }), ok()])
    backend.faults.plan(`POST ${ACCOUNTS_PATH}/{setting}`, { answer })
  await expect(prefer(null)).rejects.toThrow('Incomplete preferred From response')
  await expect(prefer(null)).rejects.toThrow('Invalid preferred From response')
  await expect(api.setSenderName(mailbox)).rejects.toThrow('Invalid sender name response')
})
