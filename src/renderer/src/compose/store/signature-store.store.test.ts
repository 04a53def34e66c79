/*
 * Checks the signature store by the list it shows and the calls it makes, with a sample user who
 * starts with the signatures Work and Personal. `openSignatures` gives each test its own stores
 * and a Gmail account to import from. The tests then plan faults at the backend, replace or hold
 * single answers, or sign the user out, to see that changes and imports run in order and that a
 * late answer does not overwrite a newer list.
 */
import { expect, test } from 'vitest'
import { flushDeferredJsonWritesSync } from '#main/foundation/deferred-json.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { USER } from '#tests/support/mailbox/open-mailbox.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { NO_SIGNATURE, useSignatures } from './signature-store.ts'

const PATH = '/api/vu-zodar/settings/signatures'
const DOWN = { answer: { status: 400, headers: {}, body: 'down' } }

const openSignatures = async () => {
  const world = await openQuietMailbox(0)
  await waitFor('the listing of the opening', () => world.mailbox.signatureCache.load(USER))
  const main = openStores(world)
  const store = useSignatures()
  const gmail = (await useMail().listAccounts()).find(({ platform }) => platform === 'gmail')
  if (!gmail) throw new Error('The sample user has no Gmail account')
  return {
    ...world,
    main,
    store,
    gmail,
    names: () => store.signatures.map(({ name }) => name),
    idOf: (name: string) => store.signatures.find(one => one.name === name)?.id ?? '',
    importGmail: () => store.importFromAccount(gmail.id, gmail.email, 'gmail'),
  }
}

test("an account has its own default, none, or the user's", async () => {
  const { main, store, idOf } = await openSignatures()
  // The two calls share one load, and the third finds the list loaded, so one request is sent.
  await Promise.all([store.ensureLoaded(), store.refresh()])
  await store.ensureLoaded()
  expect(main.callsOf('listSignatures')).toHaveLength(1)

  await store.setAccountDefaults({ 'own@mail.test': idOf('Personal'), 'none@mail.test': NO_SIGNATURE })
  // No signature has the id `deleted`. It is put into the state directly, as if the chosen
  // signature had gone since.
  store.defaultSignaturePerAccount = { ...store.defaultSignaturePerAccount, 'gone@mail.test': 'deleted' }
  const addresses = ['own@mail.test', 'none@mail.test', 'gone@mail.test', 'other@mail.test', null]
  // Only `none` means no signature. An id that is not found, an address without an entry and a
  // null address fall back to the user's default, Work.
  expect(addresses.map(address => store.getDefaultSignatureForAccount(address)?.name)).toEqual([
    'Personal',
    undefined,
    'Work',
    'Work',
    'Work',
  ])
})

test('without the server the list is the last saved one, and a change fails and leaves it alone', async () => {
  const { backend, main, store, names, idOf } = await openSignatures()
  await store.createSignature({ name: 'Short', content: '<div>M.</div>' })
  await store.updateSignature(idOf('Work'), { name: 'Office' })
  await store.deleteSignature(idOf('Personal'))
  // The saved list is written with a delay; the flush makes sure that the three changes are in it.
  flushDeferredJsonWritesSync()

  for (const verb of ['GET', 'POST'] as const) backend.faults.plan(`${verb} ${PATH}`, DOWN, Infinity)
  // The sign-out empties the store, so the names below can only come from the saved list.
  main.signOut()
  await store.ensureLoaded()
  await expect(store.createSignature({ name: 'Lost', content: '' })).rejects.toThrow()
  expect(names()).toEqual(['Office', 'Short'])
  expect(store.error).not.toBeNull()
})

test('a slow list does not undo a change that was made meanwhile', async () => {
  const { main, store, names } = await openSignatures()
  const held = main.holdNext('listSignatures')
  const loading = store.refresh()
  await held.answered
  // A change does not wait for the load. It puts a new array into the state, by which the load
  // sees that its own answer is out of date.
  await store.createSignature({ name: 'Short', content: 'M.' })
  held.release()
  await loading
  expect(names()).toContain('Short')
})

test('after two quick changes, the answer to the first does not undo the second', async () => {
  const { main, store, idOf } = await openSignatures()
  await store.ensureLoaded()
  const held = main.holdNext('updateSignature')
  const renamed = store.updateSignature(idOf('Work'), { name: 'Office' })
  await held.answered
  const chosen = store.updateSignature(idOf('Personal'), { isDefault: true })
  // If changes did not wait for each other, the second would be answered by now.
  await Promise.race([chosen, new Promise(resolve => setTimeout(resolve, 100))])
  held.release()
  await Promise.all([renamed, chosen])
  // The rename must still be there beside the new default; `idOf` would give an empty string if
  // Office were missing.
  expect([store.globalDefault?.name, idOf('Office')]).toEqual(['Personal', expect.stringMatching(/./)])
})

test("an import brings the provider's signatures once, also when it is started twice at once", async () => {
  const { store, gmail, importGmail } = await openSignatures()
  const [first, second] = await Promise.all([importGmail(), importGmail()])
  const { total } = first
  expect(total).toBeGreaterThan(0)
  expect([first, second]).toEqual([
    { imported: total, skipped: 0, total },
    { imported: 0, skipped: total, total },
  ])
  expect(store.signatures).toHaveLength(2 + total)
  // Index 2 comes right after the two sample signatures, so this is the first imported one, which
  // the import makes the account's default.
  expect(store.getDefaultSignatureForAccount(gmail.email)).toMatchObject({
    id: store.signatures[2]?.id,
    source: 'gmail',
    appliedAccounts: [gmail.email],
  })
})

test('an import names signatures without a name, skips repeated names, and succeeds when the default is refused', async () => {
  const { backend, main, names, importGmail } = await openSignatures()
  // The blank name gets the fallback. `Work` is imported although the user has one, because only
  // names imported from this account count. `WORK ` repeats it once trimmed and in lower case,
  // which makes 2 imported and 1 skipped.
  const signatures = ['', 'Work', 'WORK '].map(name => ({ name, content: 'M.' }))
  main.intercept('syncGmailSignatures', () => ({ success: true, data: { signatures, count: 3 } }))
  backend.faults.plan(`PUT ${PATH}/account-defaults`, DOWN, Infinity)
  expect(await importGmail()).toEqual({ imported: 2, skipped: 1, total: 3 })
  expect(names()).toEqual(['Work', 'Personal', 'Imported signature', 'Work'])
})

test('a second account brings its own signature of the same name, which signs its mail', async () => {
  const { main, store, gmail, importGmail } = await openSignatures()
  let content = 'At work'
  // The answer reads `content` when it is asked, so the later assignment changes what the next
  // import finds.
  main.intercept('syncGmailSignatures', () => ({
    success: true,
    data: { signatures: [{ name: '', content, email: '', isPrimary: true }], count: 1 },
  }))
  await importGmail()
  content = 'At home'
  const importHome = () => store.importFromAccount(gmail.id, 'home@mail.test', 'gmail')
  // Both addresses get the same fallback name. The first import for home is not stopped by the
  // other address's signature, but the second is by its own.
  expect([await importHome(), await importHome()]).toMatchObject([{ imported: 1 }, { imported: 0 }])
  const addresses = [gmail.email, 'home@mail.test']
  expect(addresses.map(address => store.getDefaultSignatureForAccount(address)?.content)).toEqual([
    'At work',
    'At home',
  ])
})

test.for(['listSignatures', 'syncGmailSignatures', 'createSignature'] as const)(
  'a sign-out during %s leaves no signature, and the import stores no more',
  async operation => {
    const { main, store, gmail, importGmail } = await openSignatures()
    // The import lists the signatures only when the store is not loaded, so this load is left out
    // when that call is the one to hold.
    if (operation !== 'listSignatures') await store.ensureLoaded()
    const held = main.holdNext(operation)
    const imports = Promise.all([importGmail(), importGmail()])
    await held.answered
    main.signOut()
    // This is 1 when `createSignature` is held, otherwise 0, and it must not grow after the
    // release.
    const created = main.callsOf('createSignature').length
    held.release()
    await imports
    expect(store).toMatchObject({ signatures: [], loaded: false, loading: false })
    expect(store.getDefaultSignatureForAccount(gmail.email)).toBeNull()
    expect(main.callsOf('createSignature')).toHaveLength(created)
    expect(main.callsOf('setSignatureAccountDefaults')).toEqual([])
  },
)

test('a user who has signed out is not told of later failures', async () => {
  const { main, store, gmail, importGmail } = await openSignatures()
  await store.ensureLoaded()
  // The request is made before the sign-out, but its failure arrives after it.
  const signOutAndFail = async () => {
    await Promise.resolve()
    main.signOut()
    return { success: false, error: { message: 'Session changed' } }
  }
  main.intercept('syncGmailSignatures', signOutAndFail)
  main.intercept('setSignatureAccountDefaults', signOutAndFail)
  expect(await importGmail()).toMatchObject({ total: 0 })
  await store.setAccountDefaults({ [gmail.email]: NO_SIGNATURE })
  expect(store.error).toBeNull()
})

test('the promotional line is switched for one account, and malformed requests are refused', async () => {
  const { gmail } = await openSignatures()
  const mail = useMail()
  await mail.updatePromoSignatureSettings({ disabledAccountIds: [gmail.id] })
  expect(await mail.getPromoSignatureSettings()).toMatchObject({ disabledAccountIds: [gmail.id] })

  // The cast gets the wrong type past the compiler, so that the check at run time is reached.
  await expect(mail.updatePromoSignatureSettings({ enabled: 'no' as never })).rejects.toThrow('invalid_args')
  await expect(mail.deleteSignature('')).rejects.toThrow('invalid_args')
  await expect(mail.syncOutlookSignatures({ accountId: 'outlook-x' })).rejects.toThrow(
    'account_not_registered',
  )
})
