/*
 * Starts drags with synthetic events on the lines of an example list and reads what the drag store
 * holds meanwhile. The list mixes a conversation, two plain messages, a draft and a group post, so
 * that lines that can be dragged stand beside ones that cannot. The payload lives in a store
 * shared by all drags of the window, so each helper drag is ended before the next one starts.
 */
import { expect, test } from 'vitest'
import { GROUP_FOLDER_PREFIX } from '#shared/mail/folder-ids.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { exampleFolder } from '#tests/support/page/example-folders.ts'
import { frames, showExampleList } from '#tests/support/page/example-list.ts'
import { useMailDrag } from './mail-drag.ts'

const single = (id: string, fields: Partial<EmailRow> = {}) =>
  exampleEmail(id, Date.UTC(2019, 0, 1), { threadId: id, ...fields })
/**
 * The index is subtracted as milliseconds, so t3 is the newest and t1 is 2 ms older. This gives
 * the order "t3 t2 t1" that the drag must keep.
 */
const conversation = ['t3', 't2', 't1'].map((id, age) =>
  exampleEmail(id, Date.UTC(2020, 0, 1) - age, { threadId: 't' }),
)

const showDraggable = async () => {
  const list = await showExampleList([
    ...conversation,
    single('a'),
    single('b'),
    single('draft', { isDraft: true }),
    single('post', { folders: [`${GROUP_FOLDER_PREFIX}g`] }),
  ])
  const { store } = list
  const folders = { primary: [exampleFolder('INBOX', { wellKnownName: 'inbox' })], more: [] }
  store.accounts = store.accounts.map(account => ({ ...account, folders }))
  store.threadMessagesCache = new Map([['t', conversation]])
  await frames()
  const drag = useMailDrag()
  return {
    ...list,
    drag,
    /** Returns null when the line cannot be dragged. */
    startDrag(key: string) {
      // A busy machine removes the images of earlier drags late.
      const earlierImages = document.querySelectorAll('.drag-image').length
      const dataTransfer = new DataTransfer()
      const start = new DragEvent('dragstart', { dataTransfer, bubbles: true, cancelable: true })
      // `dispatchEvent` returns false when a listener prevented the default, which is how a line
      // refuses to be dragged.
      const isStarted = list.line(key).dispatchEvent(start)
      // Read before the `dragend` below, because the end of the drag clears the payload.
      const { emailIds, sourceFolderId, thread } = drag.mailDrag ?? {}
      // Images are appended, so the index of the former count finds the new one. A single message
      // has none and gives undefined.
      const image = document.querySelectorAll('.drag-image')[earlierImages]?.textContent
      window.dispatchEvent(new DragEvent('dragend'))
      return isStarted ? [emailIds?.join(' '), sourceFolderId, thread?.threadId, image] : null
    },
  }
}

test('a line carries its message, its conversation or the selection around it', async () => {
  const { api, store, startDrag } = await showDraggable()
  expect(startDrag('row:a')).toEqual(['a', 'INBOX', undefined, undefined])
  expect(startDrag('row:t')).toEqual(['t3 t2 t1', 'INBOX', 't', '3 messages'])
  expect(startDrag('row:draft')).toBeNull()
  expect(startDrag('row:post')).toBeNull()

  api.toggleBulkSelectById('a')
  api.toggleBulkSelectById('b')
  await frames()
  const dragged = ['a b', 'INBOX', undefined, '2 messages']
  expect(startDrag('row:b')).toEqual(dragged)
  // With two accounts the selected messages may have no common folder. With one they always have.
  const { accounts, activeAccountId } = store
  store.activeAccountId = null
  expect(startDrag('row:b')).toEqual(dragged)
  // The second account has the same folders under another id, so INBOX no longer names one folder
  // for both.
  store.accounts = accounts.flatMap(account => [account, { ...account, id: 'other' }])
  expect(startDrag('row:b')).toBeNull()
  store.$patch({ accounts, activeAccountId })
  api.toggleBulkSelectById('post')
  await frames()
  expect(startDrag('row:b')).toBeNull()
  // This conversation is outside the selection, so it still carries its own messages although the
  // selection cannot be dragged.
  expect(startDrag('row:t')?.[0]).toBe('t3 t2 t1')

  api.clearSelection()
  api.openThread('t')
  await frames()
  expect(startDrag('member:t2')).toEqual(['t2', 'INBOX', undefined, undefined])
  store.$patch({ activeFolderId: null, activeFolderKey: 'drafts' })
  await frames()
  expect(startDrag('row:a')).toBeNull()
  await expect.poll(() => document.querySelector('.drag-image')).toBeNull()
})

test('a drag whose line has left the list ends with the next move of the pointer', async () => {
  const { drag, line } = await showDraggable()
  // Without a `dataTransfer` the payload must still be stored.
  line('row:a').dispatchEvent(new DragEvent('dragstart', { bubbles: true }))
  window.dispatchEvent(new PointerEvent('pointermove', { buttons: 1 }))
  expect(drag.mailDrag?.emailIds).toEqual(['a'])
  // No button is held any more, so the drag counts as over even though no `dragend` came.
  window.dispatchEvent(new PointerEvent('pointermove', { buttons: 0 }))
  expect(drag.mailDrag).toBeNull()
})
