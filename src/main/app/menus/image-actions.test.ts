/*
 * Checks how the address of a picture becomes bytes with an extension, and how those bytes are
 * saved or copied. Attachments come from the fake sources, remote pictures from a local web server
 * that answers from ANSWERS, and data addresses carry their own bytes. The last test follows the
 * fallback to the page: told records clipboard writes and page reads in order, and events records
 * what was tracked.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { setTracker } from '#main/foundation/tracking/facade.ts'
import { buildInlineAttachmentUrl } from '#shared/mail/attachment-url.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { startWebServer } from '#tests/support/web-server.ts'
import { copyBodyImage, type ImageSources, resolveImageBytes, saveBodyImage } from './image-actions.ts'

/**
 * With latin1, \x89 stays one byte. UTF-8 would turn it into two, and sniffImageExt would not find
 * the PNG signature.
 */
const PNG = Buffer.from('\x89PNG\r\n\x1a\n…', 'latin1')
const GROUP = { groupId: 'g', conversationId: 'c', postId: 'p' }
const INLINE = buildInlineAttachmentUrl('outlook:ada', 'mail', 'part', GROUP)

const downloads: unknown[] = []
/**
 * The cache is always empty, so attachment reads reach the fake download. A null path stands for a
 * user who cancels the dialog.
 */
const sources = (path: string | null = null): ImageSources => ({
  attachmentCache: { get: async () => null, put: async () => undefined },
  emailApi: {
    downloadAttachment: async target => {
      downloads.push(target)
      return PNG
    },
    downloadAttachmentFromStorageUrl: async () => PNG,
  },
  getAccountPlatform: accountId => (accountId === 'outlook:ada' ? 'outlook' : null),
  fileDialogs: { chooseSavePath: async ({ fileName }) => path && join(path, fileName) },
})

/**
 * The keys include the query, because they are compared with the whole request URL. A path that is
 * not listed is answered with 500.
 */
const ANSWERS: Readonly<Record<string, readonly [status: number, type: string, body: string]>> = {
  '/typed.gif': [200, 'image/webp; q=1', 'bytes'],
  '/named.JPEG?x=.gif': [200, 'application/octet-stream', 'bytes'],
  '/image.php': [200, 'application/octet-stream', 'GIF89a'],
  '/login.png': [200, 'text/html', '<form>'],
  '/gone.png': [404, 'image/png', 'bytes'],
  '/empty.png': [200, 'image/png', ''],
}
let origin: string

beforeAll(async () => {
  const { port } = await startWebServer((request, response) => {
    const [status, type, body] = ANSWERS[request.url ?? ''] ?? [500, '', '']
    response.writeHead(status, { 'Content-Type': type }).end(body)
  })
  // The capitals check that the scheme is matched without regard to case, and that it is tracked
  // in lower case.
  origin = `HTTP://127.0.0.1:${port}`
})

// An undefined result means that no bytes could be resolved. The type wins over the path, as
// /typed.gif gives .webp; /named.JPEG has no useful type, so its path decides and the .gif in its
// query is ignored; /image.php has neither, so its bytes decide.
test.each([
  [INLINE, '.png attachment'],
  [INLINE.replace('inline/', 'preview/'), undefined],
  [buildInlineAttachmentUrl('other', 'mail', 'part'), undefined],
  ['data:image/jpeg;base64,AAAA', '.jpg data'],
  ['data:;BASE64,R0lGODlh', '.gif data'],
  ['data:image/svg+xml,%3Csvg/%3E', '.svg data'],
  ['data:image/svg+xml,%E0%A4%A', undefined],
  ['data:image/png', undefined],
  ['/typed.gif', '.webp remote'],
  ['/named.JPEG?x=.gif', '.jpeg remote'],
  ['/image.php', '.gif remote'],
  ['/login.png', undefined],
  ['/gone.png', undefined],
  ['/empty.png', undefined],
  ['blob:https://vedovud.localhost/1', undefined],
  ['file:///etc/passwd', undefined],
])('%s gives %s', async (address, expected) => {
  // The server's port is not known yet when the table is built, so the origin is added here.
  const image = await resolveImageBytes(address.startsWith('/') ? origin + address : address, sources())
  expect(image ? `${image.ext} ${image.scheme}` : undefined).toBe(expected)
})

test('a picture of a group is asked for with its group', async () => {
  await resolveImageBytes(INLINE, sources())
  // The list is shared by the tests in this file, so only the latest download is looked at.
  expect(downloads.at(-1)).toMatchObject({
    ...GROUP,
    platform: 'outlook',
    messageId: 'mail',
    filename: 'image',
  })
})

test('a picture is saved completely where the user chooses, and copied from the page if its bytes are not available', async () => {
  const events: unknown[] = []
  setTracker({ track: (...event) => void events.push(event) })
  afterUse(() => setTracker(undefined))
  const { window, told } = createTestWindow()
  const folder = temporaryFolder()
  // These four bytes alone would be taken for .png, so the .webp name below proves that the page's
  // type is used.
  const shown = { picture: Buffer.from('RIFF'), type: 'image/webp' }
  const request = {
    async readPicture() {
      told.push('read from the page')
      return shown
    },
  }
  await saveBodyImage(window, request, INLINE, sources(folder))
  expect(readFileSync(join(folder, 'image.png'))).toEqual(PNG)
  // Writing into a missing folder fails and the next save is cancelled. Neither asks the page for
  // the picture nor leaves an event.
  await saveBodyImage(window, request, INLINE, sources(join(folder, 'missing')))
  await saveBodyImage(window, request, INLINE, sources(null))
  expect(existsSync(join(folder, 'missing'))).toBe(false)
  expect(told).toEqual([])
  // The first address fails to load and the second has a scheme that is not resolved, so both end
  // with the page's picture.
  for (const address of ['http://127.0.0.1:1/without-a-network.png', 'vedovud-agent-file://file/chart']) {
    await saveBodyImage(window, request, address, sources(folder))
    expect(readFileSync(join(folder, 'image.webp'))).toEqual(shown.picture)
    rmSync(join(folder, 'image.webp'))
  }
  told.length = 0

  await copyBodyImage(window, request, INLINE, sources())
  await copyBodyImage(window, request, `${origin}/gone.png`, sources())
  let copies = 0
  // The first write fails, so the picture is read from the page and written again. This
  // replacement does not add to told, which is why the last copy leaves only the page read there.
  const writeClipboard = async () => {
    if (copies++ === 0) throw new Error('No picture')
  }
  await copyBodyImage({ ...window, writeClipboard }, request, INLINE, sources())
  expect(told).toEqual(['copy picture', 'read from the page', 'copy picture', 'read from the page'])
  // A saved picture is tracked by the source of its bytes, a copied one by the scheme of its
  // address, even when the page supplied the picture.
  expect(events).toEqual([
    ['mail_body_image_saved', { scheme: 'attachment' }],
    ['mail_body_image_saved', { scheme: 'page' }],
    ['mail_body_image_saved', { scheme: 'page' }],
    ['mail_body_image_copied', { scheme: 'vedovud-attachment' }],
    ['mail_body_image_copied', { scheme: 'http' }],
    ['mail_body_image_copied', { scheme: 'vedovud-attachment' }],
  ])
})
