/*
 * Runs the whole mail workspace in a browser page against a bridge that answers with one inbox and
 * three drafts, and checks which drafts a delete key removes. Two drafts are selected with
 * Control, the key "j" then opens the third, and the tested key is pressed last. The bridge
 * records the ids that reach deleteBatch, so the result is read from the request itself and not
 * from the list on the screen.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h } from 'vue'
import { setDefaultBindings } from '#renderer/core/keymap/bindings.ts'
import { DEFAULT_BINDINGS } from '#renderer/core/keymap/default-bindings.ts'
import { installShortcutDispatcher } from '#renderer/core/keymap/dispatcher.ts'
import { provideShellHost } from '#renderer/core/shell-host.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { exampleAccount, exampleFolder } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useEmailStore } from '../../store/email/email-store.ts'
import MailWorkspace from '../mail-workspace.vue'

test.each<[string, pressKey: () => unknown]>([
  ['a shortcut', () => userEvent.keyboard('#')],
  [
    'the space bar on a button',
    () => {
      // The button gets the focus from code and not by a click, because a click would already run
      // it. Only the space bar may start the deletion here.
      page.getByRole('button', { name: 'Delete', exact: true }).first().element().focus()
      return userEvent.keyboard(' ')
    },
  ],
])('%s is for the selected drafts when a key has opened another one below them', async (_, pressKey) => {
  setDefaultBindings(DEFAULT_BINDINGS)
  onTestFinished(installShortcutDispatcher())
  const account = exampleAccount('gmail', [exampleFolder('INBOX', { wellKnownName: 'inbox' })])
  const drafts = ['plan', 'lunch', 'trip'].map((id, index) =>
    exampleEmail(id, -index, { accountId: account.id, from: account.email, isDraft: true }),
  )
  const listed = {
    emails: drafts,
    total: drafts.length,
    cached: true,
    refreshing: false,
    initialSyncDone: true,
  } as const
  const deletedIds: string[] = []
  openPageBridge({
    mail: {
      listAccounts: () => ({ success: true, data: [account] }),
      listFromCache: () => ({ success: true, data: listed }),
      getPendingDraft: () => ({ success: true, data: null }),
      readEmail: ({ emailId }) => ({
        success: true,
        data: drafts.find(({ id }) => id === emailId) ?? expect.fail(),
      }),
      // Both runs must arrive here with "plan" and "lunch". If the key went to the opened draft,
      // the list would contain "trip".
      deleteBatch({ items }) {
        deletedIds.push(...items.map(({ emailId }) => emailId))
        return { success: true, data: { success: deletedIds, failed: [], opIds: [] } }
      },
    },
  })
  showComponent({
    setup() {
      provideShellHost()
      return () => h('div', { style: 'display: flex; block-size: 90vh' }, h(MailWorkspace))
    },
  })
  const store = useEmailStore()
  await page.getByText('About lunch').click({ modifiers: ['Control'] })
  await page.getByText('About plan').click({ modifiers: ['Control'] })
  await userEvent.keyboard('j')
  // The key may only be pressed once "trip" is open and loaded. Pressed earlier, the test could
  // pass without a draft open beside the selection.
  await expect.poll(() => [store.selectedEmailId, store.detailLoading]).toEqual(['trip', false])
  await pressKey()
  await expect.poll(() => deletedIds.toSorted()).toEqual(['lunch', 'plan'])
})
