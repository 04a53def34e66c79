/*
 * Drives a mounted draft card through two losses of connection, with a fake bridge in place of the
 * mail servers. Each round lets a save fail, then announces the connection and watches which
 * uploads follow. The rounds share one list of uploads, so its length depends on the steps before.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { VedovudDraftParams } from '#shared/types/agent-mail.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import DraftCard from './draft-card.vue'

const ok = <Data>(data: Data): IpcResult<Data> => ({ success: true, data })

test('unsaved text reaches the mailbox once the servers answer, replaces no text from another device, and is dropped at sign-out', async () => {
  const account = exampleAccount('gmail', [])
  const content = `<vedovud-to>bo@mail.test</vedovud-to>
<vedovud-account>${account.email}</vedovud-account>
<vedovud-subject>Samples</vedovud-subject>
<vedovud-html><p>They are ready.</p></vedovud-html>
`
  const path = 'out/Samples.vedovud'
  const saved: VedovudDraftParams[] = []
  let isOnline = true
  // A mock of its own, so that the test can change the stored text between rounds and later hold
  // back the answer.
  const readStored = vi.fn(async () => '<p>They are ready.</p>')
  const { push } = openPageBridge({
    mail: {
      listAccounts: () => ok([account]),
      listSignatures: () => ok({ signatures: [], defaultSignatureId: null, defaultSignaturePerAccount: {} }),
      getPendingDraft: () => ok(null),
      readEmail: async ({ emailId }) =>
        ok(
          exampleEmail(emailId, '2026-03-12T10:24:00Z', {
            accountId: account.id,
            draftId: 'd1',
            isDraft: true,
            htmlBody: await readStored(),
          }),
        ),
    },
    nativeAgent: {
      vedovudDraftUpsert(draft) {
        // Recorded before the refusal, so failed attempts count as well, and ids follow the
        // attempts: the third one returns d3.
        saved.push(draft)
        if (!isOnline) return { success: false, error: { message: 'offline' } }
        return ok({ draftId: `d${saved.length}`, messageId: `m${saved.length}` })
      },
      projectFileSave: () => ok({}),
      homeProjectFiles: () => ok([{ name: path, path, kind: 'txt', downloadUrl: 'file' }]),
      homeFetchFileText: () => ok(content),
    },
  })
  showComponent(DraftCard, { content, projectId: 'p1', path })
  await page.getByRole('button', { name: 'Save draft' }).click()
  await expect.element(page.getByText('Draft saved')).toBeVisible()

  const writeOffline = async (words: string) => {
    isOnline = false
    push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
    await page.getByRole('textbox', { name: 'Message', exact: true }).fill(words)
    await expect.poll(() => document.querySelector('.save-status.has-failed')).toBeTruthy()
    isOnline = true
  }
  await writeOffline('On the train.')
  readStored.mockResolvedValue('<p>Written on the phone.</p>')
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(() => saved.length).toBe(3)
  // The offline attempt still aims at d1. Once the phone's text has turned up there, the card's
  // text goes out without an id and gets a draft of its own.
  expect(saved.map(({ draftId }) => draftId ?? null)).toEqual([null, 'd1', null])
  expect(saved.at(-1)?.body).toContain('On the train.')
  // The old marker must be gone first, or the next writeOffline would take it for its own failure.
  await expect.poll(() => document.querySelector('.save-status.has-failed')).toBeNull()
  await writeOffline('On the plane.')
  const stored = Promise.withResolvers<string>()
  readStored.mockClear().mockReturnValue(stored.promise)
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(() => readStored.mock.calls).toHaveLength(1)
  // The read has begun but not ended, so the sign-out falls in the middle of the check.
  push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  stored.resolve('')
  // Everything that the event has caused has happened by then.
  await new Promise(resolve => setTimeout(resolve))
  // One first save, two refused attempts and one save after the first reconnection. A fifth would
  // mean that text went out after sign-out.
  expect(saved).toHaveLength(4)
})
