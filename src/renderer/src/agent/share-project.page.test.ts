/*
 * Runs the sharing dialog in a browser against a fake server that keeps the sharing of each
 * conversation. Saves stay open until a test ends them, which lets the tests close dialogs, open
 * others, type or change the stored data in between. The checks then compare what the dialog sent,
 * what it shows and which messages appear. Conversations “a” and “b” are separate, so that an
 * effect on the wrong one can be seen.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { nextTick } from 'vue'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { ProjectShareState, ProjectSharing } from '#shared/types/agent-home.ts'
import type { LogRecord } from '#shared/types/log-record.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useNativeAgentShellStore } from './agent-shell-store.ts'
import ShareProjectModal from './share-project.vue'

const ANN = 'ann@example.com'
const TOM = 'tom@example.com'
const GRACE = 'grace@example.com'

/**
 * By default “ada” is both the owner and the current user, so the dialog can be edited. ANN may
 * edit and TOM may only view, which gives three people in all.
 */
const stateOf = (projectId: string, fields: Partial<ProjectShareState> = {}): ProjectShareState => ({
  projectId,
  ownerDorovId: 'ada',
  isPrivate: true,
  readPermissions: [TOM],
  writePermissions: [ANN],
  shareableUrl: `https://example.com/agents?id=${projectId}`,
  currentUserEmail: 'ada@example.com',
  currentUserDorovId: 'ada',
  ownerDisplayName: null,
  ...fields,
})

/** A server whose saves wait until the test continues them. */
const openSharing = (fields: Partial<ProjectShareState> = {}) => {
  const stored = new Map<string, ProjectShareState>()
  // A conversation that nothing has changed yet gets the defaults, so a test can open any id
  // without preparing it.
  const read = (id: string) => stored.get(id) ?? stateOf(id, fields)
  // Each entry holds what the dialog sent and the function that ends this save: `end()` accepts it
  // and `end(false)` refuses it.
  const saves: (ProjectSharing & { end: (isAccepted?: boolean) => void })[] = []
  let isReachable = true
  const refusal = { success: false, error: { message: 'no' } } as const
  const { push } = openPageBridge({
    log: { forward: recordCalls<[LogRecord]>().answer },
    mail: {
      topContacts: () => ({ success: true, data: [] }),
      searchContacts: () => ({
        success: true,
        data: [{ email: GRACE, displayName: 'Grace Lindholm', photoUrl: null }],
      }),
      searchContactsRemote: () => ({ success: true, data: [] }),
    },
    nativeAgent: {
      getProjectShareState: ({ projectId }) =>
        isReachable ? { success: true, data: read(projectId) } : refusal,
      async updateProjectShareState(next) {
        const { promise, resolve } = Promise.withResolvers<boolean>()
        // Recorded before the wait, so `saves.length` shows that a request has arrived while its
        // answer is still open.
        saves.push({ ...next, end: (isAccepted = true) => resolve(isAccepted) })
        if (!(await promise)) return refusal
        // Merged with what is stored when the save ends, not when it began. Fields that the
        // request does not carry keep a change made elsewhere in the meantime, and a refused save
        // never gets here.
        stored.set(next.projectId, { ...read(next.projectId), ...next })
        return { success: true, data: read(next.projectId) }
      },
    },
  })
  showComponent(ShareProjectModal)
  const shell = useNativeAgentShellStore()
  const open = (id: string) => shell.openShare(id, `Plans ${id}`)
  return {
    shell,
    open,
    saves,
    // Changes the stored data without telling the dialog, as another device would.
    changeElsewhere: (id: string, change: Partial<ProjectShareState>) =>
      stored.set(id, { ...read(id), ...change }),
    setReachable(value: boolean) {
      isReachable = value
    },
    async reconnect() {
      push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
      // Vue groups changes made within one tick, so without this pause a watcher could miss that
      // the connection was ever gone.
      await nextTick()
      push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
    },
  }
}

const dialog = () => page.getByRole('dialog', { name: 'Share conversation' })
const field = () => page.getByRole('combobox', { name: 'Invite people by e-mail address' })
const privacy = () => page.getByRole('button', { name: /^Who else can open it/ })
const shownPrivacy = () => privacy().element().querySelector('.one-line')?.textContent
/**
 * Reads the names in the order shown: the owner, then those who can edit, then those who can only
 * view.
 */
const people = () =>
  [...document.querySelectorAll('.people li')].map(row => row.querySelector('.one-line')?.textContent.trim())
/**
 * Prefers the label over the text, since a field has no text of its own.
 */
const focused = () => document.activeElement?.ariaLabel ?? document.activeElement?.textContent.trim()

test('the owner can continue to invite people if the answer of a save does not say who they are', async () => {
  const { open, saves, changeElsewhere } = openSharing()
  open('a')
  await field().fill('new@example.com')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => saves.length).toBe(1)
  // Typed while the save is open. Once it is accepted, only the invited address may leave the
  // field, and this unfinished one has to stay.
  await userEvent.keyboard(' next@exa')
  // The answer of the save is read from the stored data, so it will name neither the user nor the
  // owner. The dialog has to go on using what it learned when it loaded.
  changeElsewhere('a', { currentUserDorovId: null, currentUserEmail: null, ownerDorovId: '' })
  saves[0]?.end()
  await expect.poll(people).toContain('new@example.com')
  await expect.element(field()).toHaveValue('next@exa')
})

test('the error of a failed change stays if its dialog closes before it can show the current list', async () => {
  const { shell, open, saves } = openSharing()
  open('a')
  await field().fill('new@example.com')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => saves.length).toBe(1)
  shell.closeShare()
  open('a')
  // The reopened dialog waits for the open save before it shows a list. Closing it here leaves no
  // dialog that could show the failure.
  await expect.element(page.getByRole('status', { name: 'Loading…' })).toBeVisible()
  shell.closeShare()
  saves[0]?.end(false)
  // With no dialog open, the failure can only be told by a toast, which names the conversation
  // because the user may be elsewhere by now.
  const toasts = () => useAppToast().toasts.value.map(({ text }) => text)
  await expect.poll(toasts).toHaveLength(1)
  // The answer of this dialog arrives after that of the closed one.
  open('b')
  await expect.poll(people).toEqual(['ada@example.com', ANN, TOM])
  expect(toasts()).toEqual(['Who has access to “Plans a” could not be changed.'])
})

test('people can be invited, get another role and lose their access with the keyboard alone', async () => {
  const { open, saves } = openSharing()
  open('a')
  await expect.poll(focused).toBe('Invite people by e-mail address')
  expect(people()).toEqual(['ada@example.com', ANN, TOM])

  // A finished address followed by the start of a name: only “lind” is searched for.
  await userEvent.keyboard('new@example.com lind')
  await expect.element(page.getByRole('option', { name: /Grace Lindholm/ })).toBeVisible()
  // The first Escape closes the suggestions alone. The dialog has to stay, and typing one more
  // letter brings the suggestions back.
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('option')).not.toBeInTheDocument()
  await expect.element(dialog()).toBeVisible()
  await userEvent.keyboard('h')
  await expect.element(page.getByRole('option', { name: /Grace Lindholm/ })).toBeVisible()
  await userEvent.keyboard('{Enter}')
  // The chosen address replaces only “lindh”. The address before it is kept, and the separator at
  // the end makes room for the next one.
  await expect.element(field()).toHaveValue(`new@example.com ${GRACE}, `)
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.poll(focused).toBe('Can edit')
  // Picks the role below “Can edit”, returns to the field and sends the invitation from there.
  await userEvent.keyboard('{ArrowDown}{Enter}{Shift>}{Tab}{/Shift}{Enter}')
  await expect.poll(() => saves.length).toBe(1)
  // The new viewers follow TOM in the order in which they were typed, and the lists hold everyone,
  // not just the new people.
  expect(saves[0]).toMatchObject({
    projectId: 'a',
    isPrivate: true,
    readPermissions: [TOM, 'new@example.com', GRACE],
    writePermissions: [ANN],
  })
  saves[0]?.end()
  await expect.element(page.getByText('2 people can view now.')).toBeVisible()
  await expect.element(field()).toHaveValue('')

  await userEvent.keyboard('{Tab}{Tab}')
  await expect.poll(focused).toBe(`Access of ${ANN} Can edit`)
  await userEvent.keyboard('{Enter}')
  await expect.poll(focused).toBe('Can edit')
  // End jumps to the last entry of the menu, which removes the access.
  await userEvent.keyboard('{End}{Enter}')
  await expect.poll(() => saves.length).toBe(2)
  saves[1]?.end()
  await expect.poll(people).toEqual(['ada@example.com', TOM, 'new@example.com', GRACE])
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
  // The button that had the focus disappeared together with ANN's row. Focus has to return to the
  // field, or the Escape below might not reach the dialog.
  await expect.poll(focused).toBe('Invite people by e-mail address')
  await userEvent.keyboard('{Escape}')
  await expect.element(dialog()).not.toBeInTheDocument()
})

test('people whom another device has removed stay removed when someone is invited here', async () => {
  const { open, saves, changeElsewhere } = openSharing()
  open('a')
  await expect.poll(people).toEqual(['ada@example.com', ANN, TOM])
  // The open dialog still lists ANN. An invitation built from that list would give her access
  // back.
  changeElsewhere('a', { writePermissions: [] })
  await field().fill('new@example.com')
  await page.getByRole('button', { name: 'Invite', exact: true }).click()
  await expect.poll(() => saves.length).toBe(1)
  // Both lists are joined because only the people matter here: TOM and the new person, without
  // ANN.
  expect([saves[0]?.readPermissions, saves[0]?.writePermissions].flat()).toEqual([TOM, 'new@example.com'])
  saves[0]?.end()
  // The new person comes before TOM because an invitation gives the right to edit unless another
  // role is chosen.
  await expect.poll(people).toEqual(['ada@example.com', 'new@example.com', TOM])
})

test('a second change has to wait for the first, and a refused one changes nothing', async () => {
  const { open, saves } = openSharing()
  open('a')
  await privacy().click()
  await page.getByRole('menuitemradio', { name: /^Anyone with the link/ }).click()
  // The new choice is shown before the server has answered, since the save is still open here.
  await expect.poll(shownPrivacy).toBe('Anyone with the link')
  await field().fill('new@example.com')
  // Must not start a second save: the last line of this test still finds only one.
  await userEvent.keyboard('{Enter}')
  await expect
    .element(page.getByText('Your last change was still being saved.', { exact: false }))
    .toBeVisible()
  saves[0]?.end(false)
  await expect.element(page.getByText('The change could not be saved.', { exact: false })).toBeVisible()
  // The refusal takes back the choice that was shown early, while the address that was never sent
  // stays in the field for another try.
  await expect.poll(shownPrivacy).toBe('Nobody else')
  await expect.element(field()).toHaveValue('new@example.com')
  expect(saves).toHaveLength(1)
})

test.each([
  ['nobody@, new@example.com', 'Not an e-mail address: nobody@'],
  ['new@example.com ANN@example.com', 'Has access already: ANN@example.com'],
  ['Ada@example.com', 'You have access already.'],
])('"%s" is not invited', async (typed, note) => {
  const { open, saves } = openSharing()
  open('a')
  await field().fill(typed)
  await page.getByRole('button', { name: 'Invite', exact: true }).click()
  await expect.element(page.getByText(note)).toBeVisible()
  await expect.element(field()).toHaveValue(typed)
  expect(saves).toEqual([])
})

test('a column of addresses is pasted as a list', async () => {
  openSharing().open('a')
  await field().fill('x@example.com, ')
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', 'a@example.com\r\nb@example.com\nc@example.com')
  // An event made by a script inserts no text by itself, so the result comes from the dialog's own
  // paste handling. It turns both kinds of line break into commas and keeps what was typed before.
  field()
    .element()
    .dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await expect.element(field()).toHaveValue('x@example.com, a@example.com, b@example.com, c@example.com')
})

// In the first case the owner is “grace” while the user is “ada”. In the second the user is
// unknown, so ownership cannot be confirmed and the dialog allows no changes; the owner then gets
// a general name.
test.each([
  ['a guest', { ownerDorovId: 'grace', ownerDisplayName: 'Grace Lindholm' }, 'Grace Lindholm'],
  ['nobody that is known', { currentUserDorovId: null, currentUserEmail: null }, 'Owner of the conversation'],
] as const)('%s sees who has access, and can only copy the link', async (_, fields, owner) => {
  openSharing(fields).open('a')
  await expect.poll(people).toEqual([owner, ANN, TOM])
  await expect.element(page.getByText('Only the owner can change who has access.')).toBeVisible()
  const buttons = [...document.querySelectorAll('[role="dialog"] button')]
  // The complete list of buttons proves that neither an invitation nor a role menu is offered.
  expect(buttons.map(button => button.ariaLabel ?? button.textContent.trim())).toEqual(['Close', 'Copy link'])
})

test('a change continues after its dialog has closed, does not affect other dialogs, and is not undone by the next one', async () => {
  const { shell, open, saves } = openSharing()
  const remove = async (email: string) => {
    await page.getByRole('button', { name: new RegExp(`^Access of ${email}`) }).click()
    await page.getByRole('menuitem', { name: 'Remove access' }).click()
  }
  open('a')
  await remove(ANN)
  shell.closeShare()
  open('b')
  // The removal of ANN is still open for “a”, and “b” must not show it.
  await expect.poll(people).toEqual(['ada@example.com', ANN, TOM])
  shell.closeShare()
  open('a')
  // Reading at once would return the stored list that still contains ANN, so the reopened dialog
  // waits for the save to end.
  await expect.element(page.getByRole('status', { name: 'Loading…' })).toBeVisible()
  saves[0]?.end()
  await expect.poll(people).toEqual(['ada@example.com', TOM])

  await remove(TOM)
  shell.closeShare()
  open('b')
  await expect.poll(people).toEqual(['ada@example.com', ANN, TOM])
  saves[1]?.end(false)
  const toasts = () => useAppToast().toasts.value.map(({ text }) => text)
  await expect.poll(toasts).toEqual(['Who has access to “Plans a” could not be changed.'])
  // The failure belongs to “a”, so it appears as a toast, and the open dialog of “b” shows no
  // `.flash`.
  expect(document.querySelector('.flash')).toBeNull()
})

test('sharing that could not be loaded can be requested again', async () => {
  const { open, setReachable } = openSharing()
  setReachable(false)
  open('a')
  await expect.element(page.getByText('Who has access could not be loaded.')).toBeVisible()
  setReachable(true)
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(people).toHaveLength(3)
})

test('in a low window, the privacy menu opens above its button', async () => {
  // So low that the menu does not fit below its button.
  await page.viewport(800, 360)
  openSharing().open('a')
  await privacy().click()
  const menu = page.getByRole('menu').element()
  // Measured again on each attempt, because the menu may not have reached its final place when it
  // is first found.
  const place = () => {
    const { bottom, width, left } = menu.getBoundingClientRect()
    const button = privacy().element().getBoundingClientRect()
    return { isAbove: bottom < button.top, width, indent: left - button.left }
  }
  await expect.poll(place).toEqual({ isAbove: true, width: 198, indent: 44 })
})

test('a person whose invitation seemed to fail offline appears once the servers answer', async () => {
  const { open, saves, changeElsewhere, reconnect } = openSharing()
  open('a')
  await field().fill('new@example.com')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => saves.length).toBe(1)
  saves[0]?.end(false)
  const failure = page.getByText('The change could not be saved.', { exact: false })
  await expect.element(failure).toBeVisible()
  // A change that does not contain the invited person. The list has to follow it, but the error
  // stays, since the invitation is still missing.
  changeElsewhere('a', { writePermissions: [] })
  await reconnect()
  await expect.poll(people).toEqual(['ada@example.com', TOM])
  await expect.element(failure).toBeVisible()
  // The change has arrived, and only its answer was lost.
  changeElsewhere('a', { writePermissions: ['new@example.com'] })
  await reconnect()
  await expect.poll(people).toContain('new@example.com')
  await expect.element(failure).not.toBeInTheDocument()

  // The identity of the owner also appears.
  changeElsewhere('b', { currentUserDorovId: null, currentUserEmail: null })
  open('b')
  await expect.element(page.getByText('Only the owner can change who has access.')).toBeVisible()
  // The id alone is enough to recognise the owner, as the e-mail address is still null. The field
  // for invitations then appears without reopening the dialog.
  changeElsewhere('b', { currentUserDorovId: 'ada' })
  await reconnect()
  await expect.element(field()).toBeVisible()
})
