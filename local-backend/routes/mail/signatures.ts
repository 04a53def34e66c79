/*
 * Keeps the user's signatures and the default signature of each account, and reads the signatures
 * that a provider holds. Routes that add, change or delete write to the signatures store and then
 * return the full list, so the client never has to merge a change itself. The sync routes, one for
 * each provider, bypass that store and answer from the account's sending addresses.
 */
import { z } from 'zod'
import { ok } from '../../answers.ts'
import { sendAsOf } from '../../mail/account-record.ts'
import { findAccount } from '../../mail/accounts.ts'
import { notConnected } from '../../mail/missing-account.ts'
import { LARGE_BODY } from '../../mail/sending/outgoing.ts'
import { signatures } from '../../mail/signatures.ts'
import { userRoute } from '../../router.ts'
import { providerSignatureOf } from '../../sample/saved-texts.ts'
import type { UserStore } from '../../store/user-store.ts'

const SIGNATURES = '/api/vu-zodar/settings/signatures'
/**
 * Each entry is both an allowed source of a new signature and a sync route of its own.
 */
const PROVIDERS = ['gmail', 'outlook'] as const

/**
 * The name is trimmed before its length is checked, so a name of spaces alone is rejected.
 */
const Content = z.object({
  name: z.string().trim().min(1),
  content: z.string(),
  is_default: z.boolean().optional(),
  applied_accounts: z.array(z.string()).optional(),
})

const NewSignature = Content.extend({ source: z.enum(PROVIDERS).optional() })
/**
 * All fields may be left out of a change, but a name that is given still must not be blank.
 */
const Change = Content.extend({ is_default_for: z.array(z.string()) }).partial()
/**
 * A null passes the schema and reaches the store, which is not the same as leaving the account
 * out.
 */
const AccountDefaults = z.object({ account_defaults: z.record(z.string(), z.string().nullable()) })
const Import = z.object({ account_id: z.string() })

const listAnswer = (store: UserStore) => ok(store.of(signatures).payload())

/** Reads the signatures that are stored at the provider, one for each address. They are not stored here. */
const importRoute = (provider: (typeof PROVIDERS)[number]) =>
  userRoute(`POST ${SIGNATURES}/sync-${provider}`, (request, store) => {
    const account = findAccount(store, request.readBody(Import).account_id)
    // An unknown account and an account of the other provider both end here. A gmail account sent
    // to sync-outlook is answered as not connected.
    if (account?.provider !== provider) return notConnected()
    // An address without a display name, or with an empty one, gets the user's own name in its
    // signature.
    const found = sendAsOf(account).map(({ address, display_name: name, source }) => ({
      name: address,
      content: providerSignatureOf(name || store.user.name, address),
      email: address,
      is_primary: source === 'primary',
    }))
    return ok({ signatures: found, count: found.length })
  })

export default [
  userRoute(`GET ${SIGNATURES}`, (_, store) => listAnswer(store)),

  userRoute(
    `POST ${SIGNATURES}`,
    (request, store) => {
      store.of(signatures).add(request.readBody(NewSignature))
      return listAnswer(store)
    },
    LARGE_BODY,
  ),

  userRoute(`PUT ${SIGNATURES}/account-defaults`, (request, store) => {
    store.of(signatures).changeAccountDefaults(request.readBody(AccountDefaults).account_defaults)
    return listAnswer(store)
  }),

  userRoute(
    `PUT ${SIGNATURES}/{id}`,
    (request, store) => {
      store.of(signatures).change(request.parameters.id, request.readBody(Change))
      return listAnswer(store)
    },
    LARGE_BODY,
  ),

  userRoute(`DELETE ${SIGNATURES}/{id}`, (request, store) => {
    store.of(signatures).delete(request.parameters.id)
    return listAnswer(store)
  }),

  ...PROVIDERS.map(importRoute),
]
