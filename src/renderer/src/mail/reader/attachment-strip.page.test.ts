/*
 * Runs the attachment strip in a real page against a fake bridge, to check its menu of
 * applications. Two files share the test: the list for a.txt is held back until the menu of b.txt
 * is open, and opening b.txt fails while a.txt opens. This covers both a late answer for the wrong
 * file and the notice about a failure.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import ToastHost from '#renderer/components/toast-host.vue'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import type { AttachmentRequest } from '#shared/types/attachment-requests.ts'
import type { EmailAttachment } from '#shared/types/email.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import AttachmentStrip from './attachment-strip.vue'

const file = (filename: string): EmailAttachment => ({
  id: `id of ${filename}`,
  filename,
  mimeType: '',
  size: 10,
  contentId: null,
  isInlineFromApi: false,
})

test('the menu of a file offers the applications for that file, and tells when one did not open it', async () => {
  const opened: AttachmentRequest[] = []
  // Holds back the list for a.txt until the test resolves it, which fixes the order of the two
  // answers.
  const slow = Promise.withResolvers<void>()
  openPageBridge({
    log: { forward: () => ({ success: true, data: true }) },
    mail: {
      async listOpenWithApps({ filename }) {
        if (filename === 'a.txt') await slow.promise
        const apps = [{ path: `/apps/${filename}`, name: `Viewer of ${filename}`, preferred: false }]
        return { success: true, data: { supported: true, apps } }
      },
      openAttachmentWith(request) {
        opened.push(request)
        return request.attachmentId === 'id of b.txt'
          ? { success: false, error: { message: 'no such program' } }
          : { success: true, data: { path: '', app: null } }
      },
    },
  })
  // The fake bridge lives on the global object and would otherwise still be there for later tests.
  onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
  showComponent(ToastHost)
  showComponent(AttachmentStrip, {
    message: { id: 'm1', accountId: 'gmail-a' },
    attachments: [file('a.txt'), file('b.txt')],
    canPreview: true,
    canDownload: true,
  })
  const more = page.getByRole('button', { name: 'More' })
  await more.first().click()
  // Opens the second menu while the list for the first is still pending.
  await more.nth(1).click()
  const viewer = page.getByRole('menuitem', { name: 'Viewer of b.txt' })
  await expect.element(viewer).toBeVisible()
  // The list for a.txt arrives only now. The viewer of b.txt must still be there and take the
  // focus by keyboard.
  slow.resolve()
  await userEvent.keyboard('{ArrowDown}{ArrowDown}')
  await expect.element(viewer).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  const notice = page.getByText('The file could not be opened in another application.')
  await expect.element(notice).toBeVisible()
  expect(opened).toMatchObject([{ messageId: 'm1', attachmentId: 'id of b.txt', appPath: '/apps/b.txt' }])
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()

  // Opening another file shows no error about the first one.
  await more.first().click()
  await page.getByRole('menuitem', { name: 'Viewer of a.txt' }).click()
  // The request reaches the fake bridge some time after the click, so its arrival is polled.
  await expect.poll(() => opened).toHaveLength(2)
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
  // This is still the notice about b.txt. A second one with the same text would make the locator
  // ambiguous and fail here.
  await expect.element(notice).toBeVisible()
})
