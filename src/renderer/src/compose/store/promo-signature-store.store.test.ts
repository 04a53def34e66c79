/*
 * Runs the settings store of the promotional line and compares what it shows, which requests it
 * sends, and which accounts would get the line. Each test opens its own stores through one helper,
 * then holds a call to play a slow server, or intercepts it to play another device or a refusal.
 * The helper loads the accounts first, because a stored change is written through to them.
 */
import { expect, test } from 'vitest'
import { useEmailStore } from '#renderer/mail/store/email/email-store.ts'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { promoSignatureFailureReason, usePromoSignature } from './promo-signature-store.ts'

/**
 * The store maps the code ENETWORK to the reason `network`, so this answer serves both the undo
 * and the naming of the reason.
 */
const REFUSED = { success: false, error: { message: 'refused', code: 'ENETWORK' } }

const openPromoSignature = async () => {
  const main = openStores(await openQuietMailbox(0))
  const emails = useEmailStore()
  await emails.loadAccounts()
  const [first, second] = emails.accounts.map(({ id }) => id)
  if (!first || !second) throw new Error('The sample user has too few mailboxes')
  return {
    main,
    store: usePromoSignature(),
    first,
    second,
    /** Whether the next message would get the line. */
    getsLine: (accountId: string) =>
      emails.accounts.find(({ id }) => id === accountId)?.promoSignatureEnabled === true,
  }
}

test('quick clicks on a slow server send whole lists, one after the other, and each shows at once', async () => {
  const { main, store, first, second, getsLine } = await openPromoSignature()
  // Nothing is read yet, so `settings` is null and both switches count as on.
  expect([store.enabled, store.isAccountEnabled(first)]).toEqual([true, true])
  await store.refresh()
  const held = main.holdNext('updatePromoSignatureSettings')
  const clicks = [
    store.setAccountEnabled(first, false),
    store.setAccountEnabled(second, false),
    store.setAccountEnabled(first, true),
  ]
  await held.answered
  // The store shows the first change already, but the account follows only after the server's
  // answer, so it still gets the line.
  expect([store.saving, store.isAccountEnabled(first), getsLine(first)]).toEqual([true, false, true])
  held.release()
  await Promise.all(clicks)
  // Each list builds on the one before: [first], then [first, second], and switching first on
  // again leaves [second].
  expect(main.callsOf('updatePromoSignatureSettings')).toEqual(
    [[first], [first, second], [second]].map(disabledAccountIds => ({ disabledAccountIds })),
  )
  expect([getsLine(first), getsLine(second), store.saving]).toEqual([true, false, false])

  await store.setGlobalEnabled(false)
  expect(getsLine(first)).toBe(false)
  await store.setGlobalEnabled(true)
  // The switch for all accounts sends no list, so second, switched off before, is still off at the
  // end.
  expect(main.callsOf('updatePromoSignatureSettings').slice(3)).toEqual([
    { enabled: false },
    { enabled: true },
  ])
  expect([getsLine(first), getsLine(second)]).toEqual([true, false])
})

test('an account that another device has switched off stays off when this one switches off the next', async () => {
  const { main, store, first, second, getsLine } = await openPromoSignature()
  await store.refresh()
  // The store still knows an empty list. The write reads again before it sends, finds [first], and
  // adds second to that.
  main.intercept('getPromoSignatureSettings', () => ({
    success: true,
    data: { enabled: true, disabledAccountIds: [first] },
  }))
  await store.setAccountEnabled(second, false)
  expect(main.callsOf('updatePromoSignatureSettings')).toEqual([{ disabledAccountIds: [first, second] }])
  expect([getsLine(first), getsLine(second)]).toEqual([false, false])
})

test('after a change here the next mail still follows what another device changes later', async () => {
  const { main, store, first, second, getsLine } = await openPromoSignature()
  // Without a change made here, `renew` would read nothing and leave the accounts as they are.
  await store.setAccountEnabled(first, false)
  main.intercept('getPromoSignatureSettings', () => ({
    success: true,
    data: { enabled: true, disabledAccountIds: [second] },
  }))
  await store.renew()
  expect([getsLine(first), getsLine(second)]).toEqual([true, false])
})

test('a refused change is undone and delays no other, and the next mail follows what is stored', async () => {
  const { main, store, first, second, getsLine } = await openPromoSignature()
  const stop = main.intercept('updatePromoSignatureSettings', () => {
    stop()
    return REFUSED
  })
  const [refused, accepted] = await Promise.allSettled([
    store.setAccountEnabled(first, false),
    store.setAccountEnabled(second, false),
  ])
  expect(refused).toMatchObject({ status: 'rejected', reason: { message: 'refused' } })
  expect(refused.status === 'rejected' && promoSignatureFailureReason(refused.reason)).toBe('network')
  expect(accepted.status).toBe('fulfilled')
  // The second write starts from the stored list, which the refused one never reached, so only
  // second is switched off.
  expect([store.isAccountEnabled(first), getsLine(first), getsLine(second)]).toEqual([true, true, false])
})

test('a read keeps what the server leaves out, but not the words of an ended campaign', async () => {
  const { main, store, first } = await openPromoSignature()
  await store.setAccountEnabled(first, false)
  expect(store.campaignLine).not.toBeNull()
  // From an empty answer `fillFromKnown` keeps the switch and the list, but it takes the
  // campaign's words from the answer alone.
  main.intercept('getPromoSignatureSettings', () => ({ success: true, data: {} }))
  await store.refresh()
  expect([store.isAccountEnabled(first), store.campaignLine]).toEqual([false, null])
})

test('a slow read does not undo a change that was made meanwhile', async () => {
  const { main, store } = await openPromoSignature()
  // The settings must be loaded first. Otherwise the change below would wait for the held read,
  // which is released only after it.
  await store.refresh()
  const held = main.holdNext('getPromoSignatureSettings')
  const reading = store.refresh()
  await held.answered
  await store.setGlobalEnabled(false)
  held.release()
  await reading
  expect(store.enabled).toBe(false)
})

test.for(['getPromoSignatureSettings', 'updatePromoSignatureSettings'] as const)(
  'after a sign-out during %s nothing is known and nothing more is sent',
  async operation => {
    const { main, store, first, second } = await openPromoSignature()
    const held = main.holdNext(operation)
    const clicks = [store.setAccountEnabled(first, false), store.setAccountEnabled(second, false)]
    await held.answered
    // This is 0 when the read is held and 1 when the first update is; the second click still waits
    // its turn.
    const sent = main.callsOf('updatePromoSignatureSettings').length
    main.signOut()
    held.release()
    await Promise.all(clicks)
    expect(store).toMatchObject({ settings: null, loaded: false, loading: false, saving: false, error: null })
    expect(main.callsOf('updatePromoSignatureSettings')).toHaveLength(sent)
  },
)
