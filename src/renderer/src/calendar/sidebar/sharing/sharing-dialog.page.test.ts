/*
 * Mounts the sharing dialog in a browser page against a fake bridge and checks what the user sees,
 * what is sent and which usage events are tracked. `openDialog` returns the records of loads and
 * writes together with a `server` object, whose `list` and `answer` a test replaces while the
 * dialog is open. `push` delivers events as if they came from outside the page. A new `list` has
 * to be set before the event that makes the dialog load again. Since the dialog reacts
 * asynchronously, the tests poll the page or the records before they compare exact values.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, shallowReactive } from 'vue'
import ToastHost from '#renderer/components/toast-host.vue'
import type {
  SharingPermission,
  SharingPermissionList,
  SharingRole,
} from '#shared/types/calendar-accounts.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import CalendarSharingDialog from './sharing-dialog.vue'

/**
 * The given fields are spread last and win over the defaults. An empty `allowedRoles` puts no
 * limit on the choices: the entry for everybody further down has an empty list and still offers
 * all five roles.
 */
const entry = (fields: Partial<SharingPermission>): SharingPermission => ({
  id: 'ben',
  role: 'read',
  email: 'ben@example.com',
  name: 'Ben',
  isOrgDefault: false,
  isRemovable: true,
  isInsideOrganization: true,
  allowedRoles: [],
  ...fields,
})

/**
 * `as const` keeps `success` as the literal `false`, so the result fits an `IpcResult` of any data
 * type. The dialog's texts are expected to follow from `code`, not from the message.
 */
const refusal = (code: string) => ({ success: false, error: { message: 'refused', code } }) as const

const listed = (list: Partial<SharingPermissionList>): IpcResult<SharingPermissionList> => ({
  success: true,
  data: {
    accountEmail: 'mara@example.com',
    permissions: [],
    editable: true,
    platform: 'outlook',
    ...list,
  },
})

/**
 * Takes either the fields of a list that loads or a complete result such as
 * `refusal('missing_scope')`. The two are told apart by the key `success`, which a list does not
 * have.
 */
const openDialog = async (list: Partial<SharingPermissionList> | IpcResult<SharingPermissionList>) => {
  const usage = recordCalls<[name: string, properties: object]>()
  const startConnect = vi.fn((): IpcResult<true> => ({ success: true, data: true }))
  const [loads, writes] = [[] as unknown[], [] as string[]]
  // The bridge reads `list` and `answer` from this object at each call, so replacing either of
  // them affects the next request without opening the dialog again.
  const server = {
    list: 'success' in list ? list : listed(list),
    answer: async (): Promise<IpcResult<true>> => ({ success: true, data: true }),
  }
  // The write is recorded before its answer is awaited, so `writes` already shows a request whose
  // answer a test is still holding back. On success, the caller's `data` is returned instead of
  // the plain `true` from `server.answer`.
  const write = async <Data>(what: string, data: Data): Promise<IpcResult<Data>> => {
    writes.push(what)
    const answer = await server.answer()
    return answer.success ? { success: true, data } : answer
  }
  const written = (id: string, role: SharingRole) => ({
    accountEmail: 'mara@example.com',
    permission: entry({ id, role, email: id, name: null }),
  })
  const { push } = openPageBridge({
    tracking: { event: usage.answer },
    calendar: {
      listSharingPermissions(account) {
        loads.push(account)
        return server.list
      },
      shareCalendar: ({ email, role }) => write(`${email} ${role}`, written(email, role)),
      updateSharingPermission: ({ permissionId, role }) =>
        write(`${permissionId} ${role}`, written(permissionId, role)),
      revokeSharingPermission: ({ permissionId }) => write(`without ${permissionId}`, true),
      startConnect,
    },
  })
  // The render function below spreads these props and so reads them on each run. Setting
  // `props.open` in a test is therefore enough to close or reopen the dialog.
  const props = shallowReactive({ open: true, accountEmail: 'mara@example.com' })
  showComponent(() => [
    h(CalendarSharingDialog, {
      ...props,
      // The dialog only asks to be closed, and its parent has to do it. Without this handler,
      // Escape would leave `props.open` true.
      onClose: () => {
        props.open = false
      },
    }),
    h(ToastHost),
  ])
  // The first load is counted here, so a test that reopens the dialog expects a length of 2.
  await expect.poll(() => loads).toHaveLength(1)
  return { props, loads, writes, server, startConnect, usage: usage.calls, push }
}

const address = page.getByRole('textbox', { name: 'Email address' })
const shareButton = page.getByRole('button', { name: 'Share', exact: true })
const roleOf = (who: string) => page.getByRole('combobox', { name: `Access for ${who}` })
/**
 * Hidden options are left out because a select can display a current role that it does not offer
 * as a choice.
 */
const choicesOf = (list: ReturnType<typeof roleOf>) =>
  [...list.element().querySelectorAll('option')]
    .filter(({ hidden }) => !hidden)
    .map(({ textContent }) => textContent?.trim())

test('a refused change is undone with a reason, and only one change runs at a time', async () => {
  const { props, loads, writes, server, usage } = await openDialog({ permissions: [entry({})] })
  await expect.element(roleOf('Ben')).toHaveDisplayValue('All details')
  await expect.element(address).toHaveFocus()

  // Holding the answer back keeps the change running, so that the locked controls and the
  // provisional role can be checked before the refusal arrives.
  const held = Promise.withResolvers<IpcResult<true>>()
  server.answer = () => held.promise
  await userEvent.selectOptions(roleOf('Ben'), 'Busy times only')
  await expect.poll(() => writes).toEqual(['ben freeBusyRead'])
  await expect.element(roleOf('Ben')).toBeDisabled()
  await expect.element(roleOf('Ben')).toHaveDisplayValue('Busy times only')
  await expect.element(page.getByRole('button', { name: 'Stop sharing with Ben' })).toBeDisabled()
  // Ben's change is still running, so Enter must not send a second request. The text stays in the
  // field for the next step.
  await address.fill('nina@example.com')
  await userEvent.keyboard('{Enter}')
  held.resolve(refusal('server_error'))
  await expect.element(page.getByText('That did not work. Try again later.')).toBeVisible()
  await expect.element(roleOf('Ben')).toHaveDisplayValue('All details')
  // This is checked only after the refusal is on the page. By then, a share request started with
  // Enter would have been recorded too.
  expect(writes).toHaveLength(1)

  server.answer = async () => refusal('invalid_email')
  await address.click()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('The calendar cannot be shared with this address.')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => props.open).toBe(false)
  // Reopening loads the list again and keeps the unsent address, but the message about the earlier
  // failure must be gone.
  props.open = true
  await expect.poll(() => loads).toHaveLength(2)
  await expect.element(address).toHaveValue('nina@example.com')
  expect(page.getByRole('alert').elements()).toEqual([])

  server.answer = async () => ({ success: true, data: true })
  await shareButton.click()
  await expect.element(roleOf('nina@example.com')).toHaveDisplayValue('All details')
  await expect.element(address).toHaveValue('')
  // The focused button disappears together with Ben's row. The focus has to move to the address
  // field, or a keyboard user would lose their place.
  page.getByRole('button', { name: 'Stop sharing with Ben' }).element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(roleOf('Ben')).not.toBeInTheDocument()
  await expect.element(address).toHaveFocus()
  expect(writes.slice(2)).toEqual(['nina@example.com read', 'without ben'])
  // There is one event for each of the four answered writes, in order. None of them carries an
  // address or a name.
  expect(usage).toEqual([
    ['calendar_share_role_change_failed', { target: 'calendar', reason: 'server_error' }],
    ['calendar_share_failed', { target: 'calendar', reason: 'invalid_email' }],
    ['calendar_share_granted', { target: 'calendar', role: 'read' }],
    ['calendar_share_revoked', { target: 'calendar' }],
  ])
})

test('a single address is extracted from pasted text, but not one of several', async () => {
  const { writes } = await openDialog({})
  // The first text yields one address, which is also put in lower case. The second holds two, so
  // it is sent unchanged instead of silently picking one.
  for (const pasted of ['Nina <Nina@example.com>', 'ann@x.test ben@x.test']) {
    await address.fill(pasted)
    await shareButton.click()
  }
  await expect.poll(() => writes).toEqual(['nina@example.com read', 'ann@x.test ben@x.test read'])
})

test('a late answer does not change a reopened dialog, and a notice reports it', async () => {
  const { props, loads, writes, server } = await openDialog({ permissions: [entry({})] })
  const held = Promise.withResolvers<IpcResult<true>>()
  server.answer = () => held.promise
  await address.fill('first@example.com')
  await shareButton.click()
  await expect.poll(() => writes).toHaveLength(1)
  // This address is typed while the first one is still being sent. It must survive both the
  // reopening and the late refusal.
  await address.fill('second@example.com')
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => props.open).toBe(false)
  props.open = true
  await expect.poll(() => loads).toHaveLength(2)
  // The request from before the closing is still running, so the reopened dialog must not start
  // another one yet.
  await expect.element(shareButton).toBeDisabled()
  held.resolve(refusal('server_error'))
  await expect.element(shareButton).toBeEnabled()
  await expect.element(page.getByRole('alert')).toMatchTextContent(/Access for first@example\.com/)
  // The alert found above is therefore the notice outside the dialog. It names the first address,
  // because the field now shows a different one.
  expect(page.getByRole('dialog').getByRole('alert').elements()).toEqual([])
  await expect.element(address).toHaveValue('second@example.com')
})

test('each provider offers its own roles, and the entry for the organisation cannot be removed', async () => {
  // `isRemovable` stays true and `isInsideOrganization` is false here. The missing remove button
  // and the missing 'Other organization' label must therefore both come from `isOrgDefault`.
  const everybody = entry({ id: 'all', isOrgDefault: true, role: 'none', isInsideOrganization: false })
  await openDialog({ permissions: [everybody, entry({ allowedRoles: ['write', 'read'] })] })
  const organisation = roleOf('Everybody in your organization')
  await expect.element(organisation).toBeVisible()
  expect(choicesOf(organisation)).toEqual([
    'Nothing',
    'Busy times only',
    'Titles and places',
    'All details',
    'Can edit events',
  ])
  // The choices keep the dialog's own order, not that of `allowedRoles`, which lists 'write'
  // first.
  expect(choicesOf(roleOf('Ben'))).toEqual(['All details', 'Can edit events'])
  expect(page.getByRole('button', { name: /Stop sharing/ }).elements()).toHaveLength(1)
  expect(page.getByText('Other organization').elements()).toEqual([])
})

test('Google does not offer "titles only", even if an entry allows it', async () => {
  // The only allowed role is one that Google does not offer. The row must then fall back to
  // Google's three choices instead of showing an empty list.
  const odd = entry({ isOrgDefault: true, role: 'limitedRead', allowedRoles: ['limitedRead'] })
  await openDialog({ platform: 'google', permissions: [odd] })
  await expect.element(roleOf('Ben')).toHaveDisplayValue('Titles and places')
  // The second list belongs to the form for a new address. Its name needs `exact`, since 'Access'
  // is also contained in 'Access for Ben'.
  for (const list of [roleOf('Ben'), page.getByRole('combobox', { name: 'Access', exact: true })])
    expect(choicesOf(list)).toEqual(['Busy times only', 'All details', 'Can edit events'])
})

test('a list that the user may not change is read-only', async () => {
  await openDialog({ editable: false, permissions: [entry({ isInsideOrganization: false })] })
  await expect.element(page.getByText('All details')).toBeVisible()
  await expect.element(page.getByText('Other organization')).toBeVisible()
  // The texts above were awaited first, so a dialog that has not finished loading cannot pass this
  // check.
  for (const role of ['combobox', 'textbox'] as const) expect(page.getByRole(role).elements()).toEqual([])
})

test('an account without permission can be reconnected', async () => {
  const { startConnect, server, push } = await openDialog(refusal('missing_scope'))
  // The double click sends two clicks, but the connection must be started only once.
  await page.getByRole('button', { name: 'Connect again' }).dblClick()
  expect(startConnect).toHaveBeenCalledExactlyOnceWith({
    platform: 'outlook',
    scopes: 'email,calendar',
    missingScopes: ['calendar'],
  })
  expect(page.getByRole('textbox').elements()).toEqual([])

  // The refusal applies to the next call only. The button must work again by now, although it has
  // already been used.
  startConnect.mockReturnValueOnce({ success: false, error: { message: 'No connection' } })
  await page.getByRole('button', { name: 'Connect again' }).click()
  const notice = page.getByText('mara@example.com could not be connected. Try again.')
  await expect.element(notice).toBeVisible()

  // The user returns from the browser.
  server.list = listed({ permissions: [entry({})] })
  push('mail', 'onAccountsChanged', undefined)
  await expect.element(roleOf('Ben')).toBeVisible()
})

test('what could not be loaded or seemed to fail without a network shows its real state once the servers answer', async () => {
  const { server, push } = await openDialog(refusal('sharing_fetch_failed'))
  await expect.element(page.getByText('That did not work. Try again later.')).toBeVisible()
  server.list = listed({ permissions: [entry({})] })
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.element(roleOf('Ben')).toBeVisible()

  // The change has arrived, and only its answer was lost.
  server.answer = async () => refusal('ENETWORK')
  await address.fill('nina@example.com')
  await shareButton.click()
  await expect.element(page.getByRole('alert')).toBeVisible()
  // The state was last 'online', so it has to change before 'online' can count as a return.
  // `nextTick` lets Vue process 'offline' by itself, because two changes within one tick would
  // look like none to a watcher.
  push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
  await nextTick()
  // The reloaded list contains Nina, so the message that sharing with her failed is no longer true
  // and has to disappear.
  server.list = listed({ permissions: [entry({}), entry({ id: 'nina', name: 'Nina' })] })
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.element(roleOf('Nina')).toBeVisible()
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
})
