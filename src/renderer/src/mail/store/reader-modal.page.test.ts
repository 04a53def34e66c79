/*
 * Tests the reader modal with reads that the test settles by hand, in any order it likes. Opening
 * and refreshing share one `read` function, so `reads` lists both in the order of their calls, and
 * `answer` picks one by its index. The sign-out arrives as a pushed event through the page bridge.
 */
import { expect, test } from 'vitest'
import type { EmailRow } from '#shared/types/email.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { useEmailReaderModal } from './reader-modal.ts'

const openModal = () => {
  const { push } = openPageBridge({})
  const reads: PromiseWithResolvers<EmailRow>[] = []
  const read = () => {
    const answer = Promise.withResolvers<EmailRow>()
    reads.push(answer)
    return answer.promise
  }
  const marked: string[] = []
  const modal = useEmailReaderModal(read, read, async ({ emailId }) => marked.push(emailId))
  return {
    modal,
    reads,
    marked,
    open: (emailId: string) => modal.open({ emailId, accountId: 'a' }),
    // Messages are unread unless a test says otherwise, so that opening one normally marks it
    // read.
    answer: (index: number, id: string, fields: Partial<EmailRow> = {}) =>
      reads[index]?.resolve({ id, accountId: 'a', folderId: 'INBOX', unread: true, ...fields } as EmailRow),
    signOut: () => push('auth', 'onLoggedOut', { reason: 'user_initiated' }),
  }
}

test('only the latest message shows and is marked read, unless it is a group post', async () => {
  const { modal, reads, marked, open, answer } = openModal()
  const opens = [open('first'), open('second')]
  // The later open is answered first, so the answer to `first` comes when it is already stale and
  // must neither show nor be marked.
  answer(1, 'second')
  answer(0, 'first')
  await Promise.all(opens)
  expect([modal.detail.value?.id, modal.loading.value]).toEqual(['second', false])

  const post = open('post')
  // The folder id makes this a group post, which has no read state, so `marked` still holds only
  // `second`.
  answer(2, 'post', { folderId: 'group-7' })
  await post
  expect(marked).toEqual(['second'])

  const failing = open('gone')
  // Index 3 is the fourth read, after two opens and the post.
  reads[3]?.reject(new Error('email-gone'))
  await failing
  expect([modal.detail.value, modal.error.value]).toEqual([null, 'This message could not be loaded.'])
})

test('a refresh replaces only the message that is still shown, and a sign-out drops running reads', async () => {
  const { modal, reads, marked, open, answer, signOut } = openModal()
  const opening = open('shown')
  answer(0, 'shown', { unread: false })
  await opening
  // Another message is shown, so this call starts no read and the two refreshes below get indexes
  // 1 and 2.
  await modal.refreshFromCache('other', 'a')
  const refreshes = [modal.refreshFromCache('shown', 'a'), modal.refreshFromCache('shown', 'a')]
  answer(1, 'shown', { subject: 'Fresh' })
  await refreshes[0]
  expect([reads.length, modal.detail.value?.subject]).toEqual([3, 'Fresh'])

  // This open is read number 3. Refresh 2 is still waiting too, so the sign-out has to drop both.
  const late = open('late')
  signOut()
  answer(2, 'shown')
  answer(3, 'late')
  await Promise.all([late, ...refreshes])
  expect([modal.isOpen.value, modal.detail.value, marked]).toEqual([false, null, []])
})
