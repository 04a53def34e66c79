/*
 * Checks drags over the real sidebar, which showFolders mounts beside a draggable line that stands
 * for a message. The line starts a mail drag with a payload that each test can adjust. Accepted
 * mail lands in drops, while a new folder order goes to the mocked setSidebarFolderOrder and is
 * also reported as a tracking event. Most tests move the browser's pointer; two dispatch drag
 * events by hand, to control exactly which ones arrive and where.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h } from 'vue'
import { applyConfirmed } from '#renderer/core/preferences/preferences.ts'
import { SIDEBAR_ROOT_SCOPE } from '#shared/mail/folder-ids.ts'
import type { Account } from '#shared/types/account.ts'
import { exampleAccount, exampleFolder as folder } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { type MailDragPayload, useMailDrag } from '../drag/mail-drag.ts'
import { useAccountsStore } from '../store/accounts.ts'
import type { EmailDrop } from './mail-drop.ts'
import MailSidebar from './mail-sidebar.vue'

const PARENT = folder('Parent', { children: ['X', 'Y'].map(id => folder(id, { parentId: 'Parent' })) })

/**
 * The first list is reported as the “top” bucket, the second, with A, B and C, as “more”. Folders
 * can be reordered within a bucket but not across.
 */
const outlook: Account = {
  ...exampleAccount(
    'outlook',
    [
      folder('inbox'),
      folder('drafts'),
      folder('Unsent', { wellKnownName: 'outbox' }),
      folder('archive'),
      PARENT,
    ],
    ['A', 'B', 'C'].map(id => folder(id)),
  ),
  groups: [{ id: 'g', displayName: 'Studio', email: 'studio@mail.test', unreadCount: 0 }],
}
/**
 * The ids are in capitals and differ from the well-known names, so a drop on Trash is reported as
 * TRASH.
 */
const gmail = exampleAccount(
  'gmail',
  ['inbox', 'starred', 'sent', 'trash'].map(key => folder(key.toUpperCase(), { wellKnownName: key })),
)

const section = (account: Account | null) =>
  page.getByRole('group', { name: account?.email ?? 'All mailboxes' })
const row = (account: Account | null, label: string) => section(account).getByTitle(label, { exact: true })
const mail = page.getByText('A message', { exact: true })

const showFolders = async (drag: Partial<MailDragPayload> = {}) => {
  const drops: EmailDrop[] = []
  const setSidebarFolderOrder = vi.fn(() => true)
  const event = vi.fn()
  openPageBridge({ config: { setSidebarFolderOrder }, tracking: { event } })
  // The saved order is emptied, so that the expected orders start from the folders as they are
  // listed above.
  applyConfirmed({ sidebarFolderOrder: {} })
  const payload: MailDragPayload = {
    accountId: outlook.id,
    sourceFolderId: 'inbox',
    emailIds: ['m'],
    thread: null,
    ...drag,
  }
  showComponent({
    setup() {
      const accounts = [outlook, gmail]
      useAccountsStore().$patch(roster => Object.assign(roster, { accounts, accountsInitialized: true }))
      const { beginMailDrag } = useMailDrag()
      const onDragstart = (start: DragEvent) => beginMailDrag(payload, start.dataTransfer)
      return () =>
        h('div', { style: { display: 'flex', blockSize: '800px' } }, [
          h(MailSidebar, {
            style: { inlineSize: '228px' },
            activeAccountId: outlook.id,
            activeFolderId: 'inbox',
            inboxUnreadByAccount: new Map(),
            draftsCountByAccount: new Map(),
            scheduledCountByAccount: new Map([[outlook.id, 1]]),
            snoozedCountByAccount: new Map([[outlook.id, 1]]),
            scheduleSendEnabled: true,
            onEmailDrop: (drop: EmailDrop) => void drops.push(drop),
          }),
          h('div', { draggable: true, onDragstart }, 'A message'),
        ])
    },
  })
  // A, B and C can be reached once More is open, and X and Y once their parent is expanded.
  await section(outlook).getByRole('button', { name: 'More' }).click()
  await section(outlook).getByRole('button', { name: 'Expand' }).click()
  return { drops, setSidebarFolderOrder, event }
}

// Each drag takes some seconds in a busy browser.
test.for([
  ['rows of its account that accept none', outlook, ['Inbox', 'Outbox', 'Scheduled', 'Snoozed', 'Studio']],
  ['rows of all accounts that accept none', null, ['Inbox', 'Sent', 'Snoozed']],
  ['another account', gmail, ['Trash']],
] as const)('dragged mail cannot be dropped on %s', async ([, account, labels]) => {
  const { drops } = await showFolders()
  for (const label of labels) {
    await userEvent.dragAndDrop(mail, row(account, label))
    // Checking after each drop lets a failure name the row that has wrongly accepted the mail.
    expect(drops, label).toEqual([])
  }
})

test('dragged mail can be dropped on another folder of its account', async () => {
  const { drops } = await showFolders()
  await userEvent.dragAndDrop(mail, row(outlook, 'Y'))
  // A row of all accounts stands for a folder in the account of the dragged mail, so this drop is
  // reported with the id of Outlook's own archive.
  await userEvent.dragAndDrop(mail, row(null, 'Archive'))
  expect(drops.map(({ targetFolderId }) => targetFolderId)).toEqual(['Y', 'archive'])
})

test('mail can be dropped on a folder that the pointer has reached in one jump', async () => {
  const { drops } = await showFolders()
  // dispatchEvent returns false once a handler has called preventDefault, which is how a page
  // accepts a drag. Each event gets a new DataTransfer, so the payload must be remembered from
  // dragstart by other means.
  const send = (target: Element, type: string) =>
    target.dispatchEvent(
      new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer: new DataTransfer() }),
    )
  // False means that the drop is accepted.
  const isRefused = (target: Element) => [send(target, 'dragenter'), send(target, 'dragover')]
  expect(isRefused(mail.element())).toEqual([true, true])
  send(mail.element(), 'dragstart')
  // The line lies outside the folders, where the window listener accepts any dragged mail. Over
  // the folders that listener holds back, so Scheduled can still refuse.
  expect(isRefused(mail.element())).toEqual([false, false])
  expect(isRefused(row(outlook, 'Scheduled').element())).toEqual([true, true])
  // The dragenter alone has to be accepted, because no dragover comes before the drop here.
  expect(send(row(outlook, 'Y').element(), 'dragenter')).toBe(false)
  send(row(outlook, 'Y').element(), 'drop')
  expect(drops.map(({ targetFolderId }) => targetFolderId)).toEqual(['Y'])
})

test('mail cannot be dropped on labels that Gmail fills itself', async () => {
  const { drops } = await showFolders({ accountId: gmail.id, sourceFolderId: 'INBOX' })
  await userEvent.dragAndDrop(mail, row(gmail, 'Starred'))
  await userEvent.dragAndDrop(mail, row(null, 'Sent'))
  // The accepted drop on Trash shows that the two before it were refused by their rows and not
  // lost by a broken drag.
  await userEvent.dragAndDrop(mail, row(gmail, 'Trash'))
  expect(drops.map(({ targetFolderId }) => targetFolderId)).toEqual(['TRASH'])
})

/**
 * A height of 4 lies in the upper part of the row and 24 in the lower part, which decides on which
 * side the folder lands.
 */
const dragFolder = (moved: string, target: string, edge: 'before' | 'after') =>
  userEvent.dragAndDrop(row(outlook, moved), row(outlook, target), {
    targetPosition: { x: 60, y: edge === 'before' ? 4 : 24 },
  })

test('a folder cannot be dragged to its own place, nor away from its siblings', async () => {
  const { setSidebarFolderOrder } = await showFolders()
  // B already stands before C. X and Drafts have different parents, A and Drafts are in different
  // buckets, and Scheduled is no folder of the account.
  for (const [moved, target] of [
    ['B', 'C'],
    ['B', 'B'],
    ['X', 'Drafts'],
    ['Drafts', 'X'],
    ['A', 'Drafts'],
    ['Drafts', 'Scheduled'],
  ] as const)
    await dragFolder(moved, target, 'before')
  await userEvent.dragAndDrop(row(outlook, 'Drafts'), row(gmail, 'Trash'))
  expect(setSidebarFolderOrder).not.toHaveBeenCalled()
})

test('a folder can be dragged to a new place among its siblings, also after a refused drag of mail', async () => {
  const { setSidebarFolderOrder, event } = await showFolders()
  // If this refused drag left its payload behind, the rows would take the folder drags below for
  // mail.
  await userEvent.dragAndDrop(mail, row(outlook, 'Inbox'))
  event.mockClear()

  const top = ['inbox', 'drafts', 'Unsent', 'archive', 'Parent']
  await dragFolder('C', 'A', 'before')
  await dragFolder('X', 'Y', 'after')
  await dragFolder('Drafts', 'Archive', 'after')
  // Both root orders hold the two buckets in one list. The third call still has C before A and B,
  // so it builds on the first. Its indexes count within the bucket: Drafts goes from 1 to 3.
  expect(setSidebarFolderOrder.mock.calls).toEqual([
    [outlook.id, SIDEBAR_ROOT_SCOPE, [...top, 'C', 'A', 'B']],
    [outlook.id, 'Parent', ['Y', 'X']],
    [outlook.id, SIDEBAR_ROOT_SCOPE, ['inbox', 'Unsent', 'archive', 'drafts', 'Parent', 'C', 'A', 'B']],
  ])
  const reorder = { provider: 'outlook', scope: 'root' }
  await expect
    .poll(() => event.mock.calls)
    .toEqual([
      ['mail_folder_reorder', { ...reorder, bucket: 'more', from_index: 2, to_index: 0 }],
      ['mail_folder_reorder', { ...reorder, scope: 'child', bucket: 'top', from_index: 0, to_index: 1 }],
      ['mail_folder_reorder', { ...reorder, bucket: 'top', from_index: 1, to_index: 3 }],
    ])
})

test('the folders scroll while something is dragged along their edge', async () => {
  await showFolders()
  const tree = page.getByRole('navigation').element()
  tree.setAttribute('style', 'block-size: 200px')
  const { top } = tree.getBoundingClientRect()
  // In a tree of 200 px, 190 px lies within the lower 52 px edge. A single event is enough, as a
  // timer keeps scrolling until the pointer leaves the edge or the drag ends.
  tree.dispatchEvent(new DragEvent('dragover', { clientY: top + 190, bubbles: true }))
  await expect.poll(() => tree.scrollTop + tree.clientHeight).toBe(tree.scrollHeight)
  tree.dispatchEvent(new DragEvent('dragover', { clientY: top + 10, bubbles: true }))
  await expect.poll(() => tree.scrollTop).toBe(0)
})
