/*
 * Drives the mounted sidebar with real clicks and keys in a browser and checks what the user sees,
 * what the e-mail store holds and which calls reach the bridge. showSidebar puts fake bridge calls
 * and accounts in place, then renders the component with props read from the store, so a chosen
 * row flows back into the view. The menu is a mock whose return value stands for the user's
 * choice, and openDraft uses it to reach the field for a new folder. Promises held open let a test
 * act while a request is still running.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h } from 'vue'
import { isAnchoredOverlayOpen } from '#renderer/core/anchored-overlays.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { Account } from '#shared/types/account.ts'
import type { FolderMenuAction, FolderMenuRequest } from '#shared/types/menus.ts'
import { exampleAccount, exampleFolder as folder } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { MailIpcError } from '../mail-error.ts'
import { useAccountsStore } from '../store/accounts.ts'
import { useEmailStore } from '../store/email/email-store.ts'
import type { CreateFolder } from './folder-draft.ts'
import MailSidebar from './mail-sidebar.vue'

/**
 * The counts differ on purpose: a number in a row tells which folder it was taken from.
 */
const SYSTEM = [folder('inbox', { unreadCount: 3 }), folder('drafts', { unreadCount: 2 })]
/**
 * Three levels deep, with Railing at the third, where the limit on new subfolders applies to
 * accounts other than IMAP.
 */
const PROJECTS = folder('Projects', { children: [folder('Harbour', { children: [folder('Railing')] })] })

const gmail = exampleAccount('gmail', [...SYSTEM, folder('Travel')])
/**
 * The third argument lists folders that appear under More. Projects is there for IMAP but among
 * the primary folders for Outlook, so the same folder is reached in two ways.
 */
const imap = exampleAccount('imap', SYSTEM, [PROJECTS])
const outlook: Account = {
  ...exampleAccount('outlook', [...SYSTEM, PROJECTS], [folder('Conversation History')]),
  groups: [{ id: 'g', displayName: 'Studio', email: 'studio@mail.test', unreadCount: 0 }],
}

/**
 * Labels such as Inbox occur once per account, so a row is looked up inside the group of its
 * account. Null stands for the section of all accounts.
 */
const section = (account: Account | null) =>
  page.getByRole('group', { name: account?.email ?? 'All mailboxes' })
const row = (account: Account | null, label: string) => section(account).getByTitle(label, { exact: true })
/**
 * A locator is resolved when it is used, so it can be defined before the field exists and still
 * finds the field of a later draft.
 */
const field = page.getByRole('textbox', { name: 'Folder name' })
const rightClick = (target: ReturnType<typeof row>) => target.click({ button: 'right' })

/**
 * The menu picks nothing unless a test sets a return value. Without createFolder the sidebar
 * offers no new folders.
 */
const showSidebar = (accounts: readonly Account[], createFolder?: CreateFolder, shown?: Account) => {
  const menu = vi.fn<(request: FolderMenuRequest) => FolderMenuAction | null>(() => null)
  // Keeps the refresh running until the test resolves it.
  const refreshed = Promise.withResolvers<boolean>()
  const refreshAccounts = vi.fn(
    async () => ({ success: true, data: { refreshed: await refreshed.promise } }) as const,
  )
  // Fails by design, so that the test for marking as read can look for the error message.
  const markFolderRead = vi.fn(() => ({ success: false, error: { message: 'Queue not started' } }) as const)
  openPageBridge({ mail: { popupFolderMenu: menu, refreshAccounts, markFolderRead } })
  showComponent({
    setup() {
      const store = useEmailStore()
      useAccountsStore().$patch(roster => Object.assign(roster, { accounts, accountsInitialized: true }))
      // Set before the first render, so the sidebar already starts with this account as the active
      // one.
      if (shown) store.setAccountScope(shown.id)
      // Reads the store inside the render function, so a click that changes the view also changes
      // the props. The fixed height makes long folder lists scroll.
      return () =>
        h('div', { style: { display: 'flex', inlineSize: '228px', blockSize: '600px' } }, [
          h(MailSidebar, {
            activeAccountId: store.activeAccountId,
            activeFolderId: store.activeFolderId,
            inboxUnreadByAccount: new Map(),
            draftsCountByAccount: new Map(),
            createFolder,
          }),
        ])
    },
  })
  return { store: useEmailStore(), menu, refreshAccounts, refreshed, markFolderRead }
}

const openDraft = async (createFolder: CreateFolder) => {
  // The mock goes on answering with create, so a second right click in the same test opens another
  // draft.
  showSidebar([imap], createFolder).menu.mockReturnValue('create')
  await rightClick(row(imap, imap.email))
  await expect.element(field).toHaveFocus()
}

test('a click shows the folder, and a chevron opens it in its own account only', async () => {
  const { store } = showSidebar([outlook, imap])
  const view = () => [store.activeAccountId, store.activeFolderKey, store.activeFolderId]
  await section(imap).getByRole('button', { name: 'More' }).click()
  await section(outlook).getByRole('button', { name: 'Expand' }).click()
  // Unfolding is not choosing: the view is still the inbox of all accounts.
  expect(view()).toEqual([null, 'inbox', null])
  // Projects has the same id in both accounts. It stays folded here because the fold state is kept
  // per account and folder.
  await expect.element(row(imap, 'Projects')).toHaveAttribute('aria-expanded', 'false')

  // The place is the folder key followed by the folder id. Drafts is found by its key and has no
  // id here, while Harbour and the group are found by id and have no key.
  for (const [account, label, ...place] of [
    [outlook, 'Harbour', null, 'Harbour'],
    [outlook, 'Studio', null, 'group-g'],
    [imap, 'Drafts', 'drafts', null],
    [null, 'Spam', 'spam', null],
  ] as const) {
    // Set again before each click, so that every pass proves that choosing a row clears the
    // search.
    store.listSearchTerm = 'harbour'
    await row(account, label).click()
    expect([...view(), store.listSearchTerm]).toEqual([account?.id ?? null, ...place, ''])
    // Exactly one row may be marked as current, even where another section has a row with the same
    // label.
    expect([...document.querySelectorAll('[aria-current]')]).toEqual([row(account, label).element()])
  }
  // The inbox of all accounts adds up 3 and 3 to 6. Drafts shows no number although its folder has
  // 2 unread, because the map of draft counts is empty.
  expect([row(null, 'Inbox'), row(imap, 'Drafts')].map(one => one.element().textContent)).toEqual([
    'Inbox6',
    'Drafts',
  ])
})

test('two spam folders of one account keep their own names', async () => {
  // Junk is a spam folder by its well-known name and Spam by its label, so a shared translated
  // name would make the two look alike.
  const junk = folder('Junk', { wellKnownName: 'junkemail' })
  const account = exampleAccount('imap', [...SYSTEM, junk], [folder('Spam')])
  showSidebar([account])
  await section(account).getByRole('button', { name: 'More' }).click()
  for (const name of ['Junk', 'Spam']) await expect.element(row(account, name)).toBeVisible()
})

test('Tab enters at the shown folder, the keys move, open and choose, and one more Tab leaves the sidebar', async () => {
  const { store } = showSidebar([imap])
  await userEvent.tab()
  await expect.element(row(imap, 'Inbox')).toHaveFocus()
  // From Inbox two steps down lead past Drafts to More, which the right arrow opens. The next step
  // reaches Projects, the right arrow opens that too, and one more step and Enter choose Harbour.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{ArrowRight}{ArrowDown}{ArrowRight}{ArrowDown}{Enter}')
  expect(store.activeFolderId).toBe('Harbour')
  // Up goes back to Projects and left folds it, which takes Harbour out of the page.
  await userEvent.keyboard('{ArrowUp}{ArrowLeft}')
  await expect.element(row(imap, 'Harbour')).not.toBeInTheDocument()
  // The tree has a single tab stop, so one Tab leaves it however many rows are shown.
  await userEvent.tab()
  await expect.element(page.getByRole('button', { name: 'Refresh folders' })).toHaveFocus()
})

test('the menu offers what the provider and the folder allow, and does not open without items', async () => {
  const { store, menu } = showSidebar([gmail, outlook, imap], vi.fn())
  // Opens the parents of Railing in both accounts without clicking through them.
  for (const { id } of [outlook, imap]) {
    store.pendingFolderReveal = { accountId: id, folderId: 'Railing' }
    // The sidebar sets the request to null when it takes it. Waiting for that keeps the second
    // request from replacing the first.
    await expect.poll(() => store.pendingFolderReveal).toBeNull()
  }
  await section(outlook).getByRole('button', { name: 'More' }).click()

  // Harbour has depth 1, and 1 + 2 is within the limit of 3, so Outlook offers a subfolder.
  // Railing has depth 2, which gives 4 and no offer, while IMAP skips this limit.
  for (const [account, label, offer] of [
    [gmail, gmail.email, null],
    [gmail, 'Inbox', 'folder read'],
    [outlook, outlook.email, 'account create'],
    [outlook, 'Drafts', 'folder create'],
    [outlook, 'Harbour', 'folder create read'],
    [outlook, 'Railing', 'folder read'],
    [outlook, 'Conversation History', null],
    [outlook, 'Studio', null],
    [imap, 'Railing', 'folder create read'],
    [null, 'Drafts', null],
    [null, 'Trash', null],
    [null, 'Inbox', 'folder read'],
  ] as const) {
    // Forgets the calls for the previous row, so the list below holds those of this click alone.
    menu.mockClear()
    await rightClick(row(account, label))
    const offers = () =>
      menu.mock.calls.map(([{ kind, canCreate, canMarkAllRead }]) =>
        [kind, canCreate && 'create', canMarkAllRead && 'read'].filter(Boolean).join(' '),
      )
    // A row without an offer must cause no call at all, since an empty menu is not sent to the
    // main process.
    await expect.poll(offers, { message: label }).toEqual(offer ? [offer] : [])
  }
})

test('a name with a slash, with 256 characters or with only spaces sends no request', async () => {
  const createFolder = vi.fn<CreateFolder>()
  await openDraft(createFolder)
  await userEvent.keyboard('a/b{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('A folder name cannot contain “/”.')

  // Typing stops at 255; an input method can go past that.
  Object.assign(field.element(), { value: 'x'.repeat(256) }).dispatchEvent(new Event('input'))
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('This name is too long.')

  await field.fill('   ')
  await userEvent.keyboard('{Enter}')
  // A name of spaces counts as a cancel: the row closes without an error, and the focus returns to
  // the account whose menu opened it.
  await expect.element(row(imap, imap.email)).toHaveFocus()
  expect(createFolder).not.toHaveBeenCalled()
})

test("a refusal shows the server's text and keeps the name for another try", async () => {
  const refusal = new MailIpcError({ code: 'DUPLICATE_NAME', message: 'There is a Bills already.' })
  // The rejections are used up in this order, one for each Enter. The sixth call falls back to the
  // plain mock, which returns undefined and so counts as a success.
  const createFolder = vi
    .fn<CreateFolder>()
    .mockRejectedValueOnce(new MailIpcError({ code: 'provider_unavailable', message: 'Command failed' }))
    .mockRejectedValueOnce(refusal)
    .mockRejectedValueOnce(new MailIpcError({ code: 'needs_reauth', message: 'awaiting user action' }))
    .mockRejectedValueOnce(new MailIpcError({ code: 'ENETWORK', message: 'Network error: POST /create' }))
    .mockRejectedValueOnce(new Error('EPIPE'))
  await openDraft(createFolder)
  await userEvent.keyboard(' Bills {Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('The folder could not be created.')
  await userEvent.keyboard('{Enter}')
  // The text of the server is shown for this code. The refusals before and after it get the
  // general text, because their messages are not meant for the user.
  await expect.element(page.getByRole('alert')).toHaveTextContent(refusal.message)
  // The field keeps the spaces as typed, although the request carries the trimmed name.
  await expect.element(field).toHaveValue(' Bills ')

  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('The folder could not be created.')
  await userEvent.keyboard('{Enter}')
  // A network failure has a text of its own, and the technical message with the request path stays
  // hidden.
  const noConnection = 'No connection. Check your network and try again.'
  await expect.element(page.getByRole('alert')).toHaveTextContent(noConnection)
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('The folder could not be created.')
  await userEvent.keyboard('{Enter}')
  await expect.element(field).not.toBeInTheDocument()
  expect(createFolder).toHaveBeenLastCalledWith({
    accountId: imap.id,
    folderName: 'Bills',
    parentFolderId: null,
  })
})

test('a late answer for one new folder does not close the row for the next one', async () => {
  // Left open, so the first request is still running when the second row appears.
  const answer = Promise.withResolvers<void>()
  await openDraft(() => answer.promise)
  await userEvent.keyboard('Bills{Enter}')
  await expect.element(field).toBeDisabled()
  // Opens a second draft below Inbox, which replaces the pending one and is not disabled itself.
  await rightClick(row(imap, 'Inbox'))
  await expect.element(field).toHaveFocus()
  expect(row(imap, 'Inbox').element().parentElement?.nextElementSibling?.contains(field.element())).toBe(true)

  // The first request succeeds now. Its draft id no longer matches, so the second row must stay
  // open and take the typing.
  answer.resolve()
  await userEvent.keyboard('Tax')
  await expect.element(field).toHaveValue('Tax')
  await userEvent.keyboard('{Escape}')
  await expect.element(row(imap, 'Inbox')).toHaveFocus()
})

test('the field for a new folder keeps the shortcuts and Escape only while it has the focus', async () => {
  await openDraft(vi.fn())
  // While it has the focus, the field counts as an open overlay.
  await expect.poll(isAnchoredOverlayOpen).toBe(true)
  await row(imap, 'Drafts').click()
  await expect.poll(isAnchoredOverlayOpen).toBe(false)
  // The focus is on the Drafts row now, so Escape must not reach the draft.
  await userEvent.keyboard('{Escape}')
  await expect.element(field).toBeVisible()
  await field.click()
  await expect.poll(isAnchoredOverlayOpen).toBe(true)
  await userEvent.keyboard('{Escape}')
  await expect.element(field).not.toBeInTheDocument()
})

test('a folder that asks to be revealed comes into view from under its account, More and its parents', async () => {
  // Sixty folders are taller than the sidebar, so Railing, which comes after them, needs scrolling
  // as well as unfolding.
  const others = Array.from({ length: 60 }, (_, index) => folder(`Folder ${index}`))
  const { store } = showSidebar([exampleAccount('imap', SYSTEM, [...others, PROJECTS])])
  await row(imap, imap.email).click()
  store.pendingFolderReveal = { accountId: imap.id, folderId: 'Railing' }
  await expect.element(row(imap, 'Railing')).toBeInViewport()
})

test('the folder that is shown at the start is in view, however many accounts there are', async () => {
  const others = Array.from({ length: 20 }, (_, index) => ({
    ...gmail,
    id: `g${index}`,
    email: `${index}@mail.test`,
  }))
  // The active account comes last, below twenty others, so its inbox would be out of view without
  // scrolling at the start.
  showSidebar([...others, imap], undefined, imap)
  await expect.element(row(imap, 'Inbox')).toBeInViewport()
})

test('a folder is marked as read only after a confirmation, and a failure is reported', async () => {
  const { menu, markFolderRead } = showSidebar([imap])
  menu.mockReturnValue('markAllRead')
  await rightClick(row(imap, 'Inbox'))
  // The first round is cancelled. The list of calls at the end holds one entry, which proves that
  // the cancel sent nothing.
  await page.getByRole('button', { name: 'Cancel' }).click()
  await rightClick(row(imap, 'Inbox'))
  await page.getByRole('button', { name: 'Mark as read' }).click()
  await expect.poll(() => useAppToast().toasts.value).toMatchObject([{ tone: 'error' }])
  expect(markFolderRead.mock.calls).toEqual([[{ accountId: imap.id, folderId: 'inbox' }]])
})

test('a refresh runs once at a time, and says when the server has not answered', async () => {
  const { refreshAccounts, refreshed } = showSidebar([imap])
  await page.getByRole('button', { name: 'Refresh folders' }).click()
  // The button has changed its name while the refresh runs, and this second click must not start
  // another one.
  await page.getByRole('button', { name: 'Refreshing…' }).click()
  // The call itself succeeds but reports that nothing was refreshed, which the button has to show
  // as a failure.
  refreshed.resolve(false)
  await expect.element(page.getByRole('button', { name: 'Could not refresh' })).toBeVisible()
  expect(refreshAccounts).toHaveBeenCalledOnce()
})
