/*
 * Opens the e-mail store on a simulated mailbox and checks what happens to the user's view when
 * users, accounts, preferences or sign-in outcomes change. The tests act through the store and
 * read its state back, while the main process is steered by intercepted answers and by signing
 * users in and out. Chosen scopes and tabs pass through local storage under the user's id, so one
 * user's choices have to survive another user's session. Toasts and preferences live outside the
 * store, so the tests clear or reset them themselves.
 */
import { expect, onTestFinished, test } from 'vitest'
import { nextTick } from 'vue'
import { applyConfirmed } from '#renderer/core/preferences/preferences.ts'
import { useSettingsNavigation } from '#renderer/core/shell-requests.ts'
import { dismissAllToasts, useAppToast } from '#renderer/core/toasts.ts'
import { SNOOZED_FOLDER_ID } from '#shared/mail/folder-ids.ts'
import type { OauthReturn } from '#shared/types/oauth-return.ts'
import { USER } from '#tests/support/mailbox/open-mailbox.ts'
import { FAILURE, openReadingStore } from '#tests/support/store/open-reading-store.ts'

const openChoices = async () => {
  const opened = await openReadingStore()
  const { store, main, world } = opened
  return {
    ...opened,
    outlookId: world.mail.of('outlook').accountId,
    // Returns scope and tab as the new user finds them once the roster has been loaded. The ticks
    // let Vue's pending watchers run before the sign-out and again between the two users.
    async signInAs(userId: string) {
      await nextTick()
      main.signOut()
      await nextTick()
      main.signIn(userId)
      await store.loadAccounts()
      return [store.activeAccountId, store.activeCategory]
    },
  }
}

test('each user gets their own scope and tab back, and the default when the stored value is invalid', async () => {
  const { store, main, accountId, outlookId, signInAs } = await openChoices()
  store.setAccountScope(outlookId)
  store.activeCategory = 'other'
  // This account has no tab "social", so the setter ignores it and "other" remains the stored
  // choice, as the return of the first user shows below.
  store.activeCategory = 'social'
  // With no roster to be had, the new user must see neither the former user's scope nor their
  // accounts.
  const repair = main.intercept('listAccounts', () => FAILURE)
  expect([await signInAs('other'), store.accounts]).toEqual([[null, 'all'], []])
  repair()
  expect(await signInAs('other')).toEqual([accountId, 'all'])
  expect(await signInAs(USER)).toEqual([outlookId, 'other'])
  // Null, the view of all accounts, is a choice of its own. It must come back as null and not be
  // taken for "nothing stored", which would give the default account.
  store.setAccountScope(null)
  expect(await signInAs(USER)).toEqual([null, 'all'])

  // In turn: text that does not parse, an array, a string that names no account of the roster, and
  // a record whose tab does not exist. Each goes under both keys of a fresh user, before the
  // sign-in that reads them.
  for (const [index, nonsense] of ['{', '[1]', '"gmail-gone"', `{"${accountId}":"spam"}`].entries()) {
    for (const choice of ['accountScope', 'inboxCategories'])
      localStorage.setItem(`vedovud.mail.${choice}:user${index}`, nonsense)
    expect(await signInAs(`user${index}`)).toEqual([accountId, 'all'])
  }
})

test('the view leaves a folder, tab or account that it can no longer show', async () => {
  const { store, accountId, outlookId } = await openChoices()
  // Each case names the open folder, the new scope, and the folder id expected afterwards. Null
  // means that the folder is given up for the inbox.
  const cases = [
    ['SENT', outlookId, 'SENT'],
    ['Label_1', outlookId, null],
    ['group-g1', null, null],
    ['group-g1', outlookId, null],
    [SNOOZED_FOLDER_ID, null, SNOOZED_FOLDER_ID],
  ] as const
  for (const [activeFolderId, scope, kept] of cases) {
    // Patching the state directly starts each case in the first account, whatever the case before
    // has left.
    store.$patch({ activeAccountId: accountId, activeFolderKey: null, activeFolderId })
    store.setAccountScope(scope)
    expect([store.activeFolderId, store.activeFolderKey]).toEqual([kept, kept ? null : 'inbox'])
  }

  for (const [activeFolderKey, kept] of [
    ['starred', 'inbox'],
    ['sent', 'sent'],
  ] as const) {
    store.$patch({ activeAccountId: accountId, activeFolderKey, activeFolderId: null })
    store.setAccountScope(outlookId)
    expect(store.activeFolderKey).toBe(kept)
  }

  store.$patch({ activeAccountId: accountId, activeFolderKey: 'trash', activeFolderId: null })
  // The shortened roster is passed in while the store's own stays whole. Losing the active account
  // moves the view to the remaining one and to its inbox, not to its trash.
  store.reconcileActiveSelection(store.accounts.filter(({ id }) => id !== accountId))
  expect([store.activeAccountId, store.activeFolderKey]).toEqual([outlookId, 'inbox'])

  store.activeCategory = 'other'
  applyConfirmed({ unifiedCategoriesEnabled: true })
  // The preference is shared by the whole module. The reset is registered before the expectation,
  // so it also runs when that fails.
  onTestFinished(() => applyConfirmed({ unifiedCategoriesEnabled: false }))
  expect([store.activeCategory, store.categoryTabs]).toEqual([
    'all',
    ['primary', 'social', 'promotion', 'update'],
  ])
})

test('in the view of all accounts an open message closes when its account is removed', async () => {
  const { store, accountId, deliverThread, select } = await openReadingStore()
  const [email] = await deliverThread(1)
  store.setAccountScope(null)
  await select(email)
  // The control: with the full roster the message stays open. The scope is null throughout, so the
  // closing below has to follow from the message's own account.
  store.reconcileActiveSelection(store.accounts)
  expect(store.detail?.id).toBe(email?.id)
  store.reconcileActiveSelection(store.accounts.filter(({ id }) => id !== accountId))
  expect([store.selectedEmailId, store.detail]).toEqual([null, null])
})

test('a failed sign-in for an account says why, and offers what can help', async () => {
  const { store, main } = await openReadingStore()
  const { toasts } = useAppToast()
  // Clearing first makes the first toast the one for this outcome, or undefined when none is
  // shown.
  const notify = (outcome: Partial<OauthReturn>) => {
    dismissAllToasts()
    store.notifyMailBindFailed({ ok: false, cancelled: false, provider: 'outlook', ...outcome })
    return toasts.value[0]
  }
  const domains = 'mailbox_domain_not_allowed'
  // An omitted reason or action means that the toast must have none. The code "constructor" is a
  // property that every plain object inherits, so a careless lookup in a table of messages would
  // find a function instead of nothing. The escapes around the domains are Unicode isolates, which
  // keep the list's direction apart from that of the sentence.
  const cases: readonly [Partial<OauthReturn>, reason?: string, action?: string][] = [
    [{ cancelled: true, errorCode: 'access_denied' }],
    [{ cancelled: true, errorCode: 'constructor' }, '(constructor)', 'Try again'],
    [{ retryAllowed: false }, '(unknown)'],
    [{ errorCode: domains }, 'not approved any'],
    [{ errorCode: domains, allowedDomains: 'a.test,b.test' }, '\u2068a.test, b.test\u2069'],
    [{ errorCode: 'mailbox_sovereign_cloud_mismatch', sovereignCloud: 'china' }, 'China', 'Try again'],
    [
      { errorCode: 'mailbox_hosted_elsewhere', mailProvider: 'google' },
      'at Google',
      'Add that mailbox instead',
    ],
  ]
  for (const [outcome, reason, action] of cases) {
    const toast = notify(outcome)
    expect([toast?.subtext, toast?.action?.label]).toEqual([
      reason && expect.stringContaining(reason),
      action,
    ])
  }
  // Uses the toast that the last case has left, so the case with the Google mailbox must stay at
  // the end.
  await toasts.value[0]?.action?.onClick()
  expect(useSettingsNavigation().request.value).toEqual({
    tab: 'accounts',
    addMailbox: { mailProvider: 'google' },
  })

  dismissAllToasts()
  store.notifyAliasMerged({ ok: true, cancelled: false, mergedInto: 'a@mail.test', requestedEmail: ' ' })
  store.notifyAliasMerged({
    ok: true,
    cancelled: false,
    mergedInto: 'a@mail.test',
    requestedEmail: 'b@mail.test',
  })
  // Matching an array also compares its length: the blank address has left no toast beside this
  // one.
  expect(toasts.value).toMatchObject([
    { duration: 0, text: expect.stringMatching(/^b@mail.test .* a@mail.test/) },
  ])
  main.signOut()
  expect(toasts.value).toEqual([])
})
