/*
 * Checks the order of overlapping calls: the user moves from a.txt to b.pdf while a.txt is still
 * opening, and the list must stay that of b.pdf.
 */
import { expect, test } from 'vitest'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { useAttachmentOpenWith } from './open-with.ts'

test('a file that opens late does not show its applications for the next one', async () => {
  const opening = Promise.withResolvers<void>()
  const viewerOf = (filename: string) => ({ path: '/viewer', name: `Viewer of ${filename}`, preferred: true })
  openPageBridge({
    mail: {
      listOpenWithApps: ({ filename }) => ({
        success: true,
        data: { supported: true, apps: [viewerOf(filename)] },
      }),
      async openAttachmentWith() {
        await opening.promise
        return { success: true, data: { path: '', app: null } }
      },
    },
  })
  const { apps, load, openWith } = useAttachmentOpenWith()
  const file = { accountId: 'gmail-a', messageId: 'm1', attachmentId: '1', filename: 'a.txt' }
  await load(file.filename)
  // Not awaited, so that the next load runs in between. After its success openWith reloads the
  // list only if its file was the last one asked for, and here that is b.pdf.
  const opened = openWith(file, null, false)
  await load('b.pdf')
  opening.resolve()
  expect(await opened).toBe(true)
  expect(apps.value).toEqual([viewerOf('b.pdf')])
})
