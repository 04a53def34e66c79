/*
 * Runs the signature import and the promotional line on opened stores, without a page. Replies of
 * single bridge calls are replaced through intercept, and the results are read from toasts, usage
 * events, recorded calls and the store. The steps within a test build on each other: settings and
 * toasts left by one step are the starting point of the next, so their order matters.
 */
import { expect, test } from 'vitest'
import { usePromoSignature } from '#renderer/compose/store/promo-signature-store.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { useSignatureImport } from './import-signatures.ts'
import { usePromoLine } from './promo-line.ts'

/**
 * A reply that arrives but reports no success. The import, the save and the load must each treat
 * it as a failure.
 */
const REFUSED = { success: false, error: { message: 'refused' } }

const openSettings = async () => {
  const main = openStores(await openQuietMailbox(0))
  const accounts = await useMail().listAccounts()
  return {
    main,
    accounts,
    on: (platform: string) => accounts.filter(account => account.platform === platform),
    // Gives just the properties of the events with this name, in the order in which they were
    // recorded.
    events: (name: string) =>
      main.usageEvents().flatMap(([event, properties]) => (event === name ? [properties] : [])),
  }
}

test('an import reports how many signatures were added or already known, or that there are none', async () => {
  const { main, on } = await openSettings()
  const { importing, importEmpty, importFrom } = useSignatureImport()
  const importAll = async (platform: string) => {
    // The accounts go one after another, because importFrom ignores a call while another import
    // runs.
    for (const account of on(platform)) await importFrom(account)
  }
  await importAll('outlook')
  // The platform check returns before the store is asked, so not even a call is recorded.
  expect(main.callsOf('syncOutlookSignatures')).toEqual([])
  await importAll('gmail')
  await importAll('gmail')
  // The newest toast stands first: the first run added 2 signatures, and the second found the same
  // 2 and added none.
  expect(main.toastTexts()).toEqual([
    'All 2 signatures of this mailbox are here already',
    '2 signatures imported',
  ])

  main.intercept('syncGmailSignatures', () => REFUSED)
  await importAll('gmail')
  expect(main.toastTexts()[0]).toBe('The signatures were not imported. Try again.')
  main.intercept('syncGmailSignatures', () => ({ success: true, data: { signatures: [], count: 0 } }))
  await importAll('gmail')
  // The failure toast made three; the new import removes it and adds none for a total of 0, which
  // leaves two.
  expect([main.toastTexts().length, importEmpty.value, importing.value]).toEqual([2, true, false])
})

test('switching off the promotional line for all accounts, or for the last one, needs a confirmation', async () => {
  const { main, accounts } = await openSettings()
  const line = usePromoLine(() => accounts)
  const store = usePromoSignature()
  await line.open()
  const [last, ...others] = accounts
  if (!last) throw new Error('The sample user has no mailbox')
  // These go off without a question, because the last account is still on each time.
  for (const account of others) await line.onTogglePromoAccount(account, false)
  const denied = others.map(({ id }) => id)

  await line.onTogglePromoAccount(last, false)
  expect(line.promoOffConfirmTrigger.value).toBe('last_account')
  line.keepPromoOn()
  expect([store.enabled, store.isAccountEnabled(last.id)]).toEqual([true, true])
  await line.onTogglePromoAccount(last, false)
  await line.confirmPromoOff()
  // The last account is not among the disabled ones, although the question was about it: only the
  // switch for all mail went off.
  expect(store.settings).toMatchObject({ enabled: false, disabledAccountIds: denied })

  await line.onTogglePromoGlobal(true)
  // Settings without any text for the question: the line then goes off at once, and the trigger
  // stays null.
  main.intercept('getPromoSignatureSettings', () => ({ success: true, data: {} }))
  await store.refresh()
  await line.onTogglePromoGlobal(false)
  expect([line.promoOffConfirmTrigger.value, store.enabled]).toEqual([null, false])
  const stop = main.intercept('updatePromoSignatureSettings', () => REFUSED)
  await line.onTogglePromoGlobal(true)
  expect([store.enabled, main.toastTexts()]).toEqual([false, ['The change was not saved. Try again.']])
  stop()
  await line.onTogglePromoGlobal(true)
  // The successful change also takes away the toast of the refused one.
  expect([store.enabled, main.toastTexts()]).toEqual([true, []])
})

test('settings of the promotional line that could not be loaded can be requested again', async () => {
  const { main, accounts, events } = await openSettings()
  const stop = main.intercept('getPromoSignatureSettings', () => REFUSED)
  const line = usePromoLine(() => accounts)
  await line.open()
  await line.retryPromoLoad()
  expect(line.showPromoLoadError.value).toBe(true)
  stop()
  // The second call finds the first still running and returns, so only one successful retry is
  // recorded below.
  await Promise.all([line.retryPromoLoad(), line.retryPromoLoad()])
  expect(line.showPromoLoadError.value).toBe(false)
  expect(events('settings_promo_signature_load_retried')).toEqual([
    { result: 'failed' },
    { result: 'succeeded' },
  ])
})
