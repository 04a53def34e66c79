/*
 * Pastes a file into a mounted composer while uploads fail, then reports the network as back and
 * waits until the same attachment is stored and the draft can be sent. The page bridge answers the
 * composer's mail calls and pushes network events to it, and one flag decides how each upload
 * ends.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { h, nextTick, shallowRef } from 'vue'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import InlineComposer from '../inline-composer.vue'

test('a file that was attached without a network goes along once the servers answer', async () => {
  // Read anew on each upload call, so flipping it changes the next answer without another bridge.
  let isOnline = false
  const { push } = openPageBridge({
    mail: {
      searchContacts: () => ({ success: true, data: [] }),
      uploadAttachment: ({ filename }) =>
        isOnline
          ? { success: true, data: { storageUrl: `private://${filename}`, pageUrl: null } }
          : { success: false, error: { message: 'No connection' } },
    },
  })
  const composer = shallowRef<InstanceType<typeof InlineComposer>>()
  const sendable: boolean[] = []
  showComponent(() =>
    h(InlineComposer, {
      ref: composer,
      mode: 'new',
      accounts: [exampleAccount('gmail', [])],
      prefillTo: ['ada@post.example'],
      prefillBody: '<p>See</p>',
      onCanSendChange: (canSend: boolean) => void sendable.push(canSend),
    }),
  )
  const clipboardData = new DataTransfer()
  clipboardData.items.add(new File(['plan'], 'Plan.txt', { type: 'text/plain' }))
  page
    .getByRole('textbox', { name: 'Message', exact: true })
    .element()
    .dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  // The first attempt must have failed before the flag flips, or it could succeed by itself and
  // prove nothing about a second one.
  await expect.element(page.getByText('Upload failed')).toBeVisible()

  push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
  // Vue batches changes within a tick, so without this pause a watcher could miss the offline
  // state between the two events.
  await nextTick()
  isOnline = true
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect
    .poll(() => composer.value?.snapshot().attachments)
    .toMatchObject([{ storageUrl: 'private://Plan.txt', status: 'uploaded' }])
  // Only the latest report counts, since the composer may have reported other states on the way.
  await expect.poll(() => sendable.at(-1)).toBe(true)
})
