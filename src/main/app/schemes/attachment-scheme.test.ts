/*
 * Sends addresses to the installed handler and compares its answers, with a mail API on a test
 * backend and a disk cache in a temporary folder. `openScheme` delivers one message with one part,
 * and returns its two addresses together with the things a test changes or inspects: the accounts,
 * the cache, and the backend's faults and requests. The handler does not wait for its write to the
 * cache, so a test that needs the stored file waits for the entry first.
 */
import { expect, test } from 'vitest'
import { AttachmentDiskCache } from '#main/mail/sync/cache/attachment-cache.ts'
import { ATTACHMENT_SCHEME } from '#shared/bridge/own-schemes.ts'
import { buildInlineAttachmentUrl, buildPreviewAttachmentUrl } from '#shared/mail/attachment-url.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { buildPreviewContentDisposition, installInlineAttachmentHandler } from './attachment-scheme.ts'

const ROUTE = 'GET /api/vu-zodar/outlook/attachment/{message}/{attachment}'
/**
 * The handler answers with a null body, which reads as empty text.
 */
const NOT_FOUND = { status: 404, headers: {}, text: '' }
/**
 * The status is 200 even for a failure, because the page itself reports it to its parent with this
 * message.
 */
const ERROR_PAGE = {
  status: 200,
  headers: { 'Content-Type': 'text/html; charset=utf-8' },
  text: expect.stringContaining('vedovud-attachment-preview-error'),
}

/**
 * The default text is just the five bytes by which a PDF is recognised, hence the content length
 * of 5 below.
 */
const openScheme = async (text = '%PDF-') => {
  const { api, backend, mail } = await openMailApi({ messagesPerMailbox: 0 })
  const outlook = mail.of('outlook')
  const part = { id: 'part', filename: 'a.pdf', mimeType: 'application/pdf', size: text.length, text }
  const ids = [outlook.accountId, outlook.deliver({ attachments: [part] }).id, part.id] as const
  const cache = new AttachmentDiskCache({ baseDir: temporaryFolder() })
  cache.openForUser('ada')
  // The handler looks an account up here for each request, so clearing the map acts as a sign-out.
  const accounts = new Map([[outlook.accountId, 'outlook']])
  const schemes = installInlineAttachmentHandler({
    attachmentCache: cache,
    emailApi: api,
    getAccountPlatform: accountId => accounts.get(accountId) ?? null,
    findGroupPost: async () => null,
  })
  const request = async (url: string) => {
    const asked = { url, method: 'GET', headers: {}, signal: new AbortController().signal }
    const { status, headers, body } = await schemes[ATTACHMENT_SCHEME](asked)
    // A `Response` reads downloaded bytes, a stream from the disk and a null body alike.
    return { status, headers, text: await new Response(body).text() }
  }
  const inline = buildInlineAttachmentUrl(...ids)
  const preview = buildPreviewAttachmentUrl(...ids, 'Plan.pdf')
  return { ...backend, cache, ids, accounts, request, inline, preview }
}

test('a part is downloaded once, and then read from the disk in both forms, until its account is removed', async () => {
  const { request, inline, preview, requests, cache, ids, accounts } = await openScheme()
  const downloaded = await request(preview)
  expect(downloaded).toEqual({
    status: 200,
    headers: {
      'Content-Type': 'application/pdf',
      'Content-Disposition': `inline; filename="Plan.pdf"; filename*=UTF-8''Plan.pdf`,
      'Content-Length': '5',
    },
    text: '%PDF-',
  })
  // Without this wait, the next request could come before the write and download the part again.
  await waitFor('the entry', () => cache.entryPathIfExists(...ids))
  expect(await request(preview)).toEqual(downloaded)
  expect(await request(inline)).toEqual({ status: 200, headers: { 'Content-Length': '5' }, text: '%PDF-' })
  accounts.clear()
  // The account is checked before the cache, so the stored file is no longer served. Of the five
  // requests in this test, only the first reaches the server.
  expect([await request(inline), await request(preview)]).toEqual([NOT_FOUND, ERROR_PAGE])
  expect(requests.to(ROUTE)).toHaveLength(1)
})

test('a damaged address and a failing server give a bare 404, or the error page for a preview', async () => {
  const { request, inline, preview, faults } = await openScheme()
  // The last address names a preview but still gets the bare 404: the error page is only for
  // addresses that can be parsed as a preview.
  for (const damaged of [
    `${inline}/`,
    inline.replace('inline/', 'inline/*'),
    inline.replace('inline', 'preview'),
  ])
    expect(await request(damaged)).toEqual(NOT_FOUND)
  faults.plan(ROUTE, { answer: { status: 500, headers: {}, body: 'broken' } }, Infinity)
  expect([await request(inline), await request(preview)]).toEqual([NOT_FOUND, ERROR_PAGE])
})

test('a file that is not really a PDF leads to the error page, downloaded or from the disk', async () => {
  const { request, preview, inline, cache, ids } = await openScheme('<script>top.bridge</script>')
  expect(await request(preview)).toEqual(ERROR_PAGE)
  // The bytes are stored before they are checked for a PDF, so the refused file is in the cache,
  // and the next request tests the path that reads from the disk.
  await waitFor('the entry', () => cache.entryPathIfExists(...ids))
  expect(await request(preview)).toEqual(ERROR_PAGE)
  // The inline form does not ask for a PDF.
  expect(await request(inline)).toMatchObject({ status: 200 })
})

test("the picture of a group post is requested from the group's mailbox", async () => {
  const { request, requests, ids } = await openScheme()
  // The ids of the group come from the address itself, and the file name is always "inline" in
  // this form.
  await request(buildInlineAttachmentUrl(...ids, { groupId: 'g', conversationId: 'c', postId: 'p' }))
  const query = Object.fromEntries(new URLSearchParams(requests.to(ROUTE)[0]?.query))
  expect(query).toMatchObject({ filename: 'inline', group_id: 'g', conversation_id: 'c', post_id: 'p' })
})

test("a download that ends after the sign-out is not stored in the next user's cache", async () => {
  const { request, requests, faults, inline, cache, ids, accounts } = await openScheme()
  const release = Promise.withResolvers<void>()
  faults.plan(ROUTE, { heldUntil: release.promise })
  const answer = request(inline)
  // The order matters: the download must have begun while the account was known, and may end only
  // after the next user's cache is open.
  await requests.waitFor(ROUTE)
  accounts.clear()
  cache.openForUser('ben')
  release.resolve()
  await answer
  // A write that the download has started would be finished before these two.
  for (const id of ['one', 'two']) await cache.put(id, id, id, new Uint8Array())
  expect(await cache.get(...ids)).toBeNull()
})

// Each row holds a name, its ASCII form and its encoded form. The limit of 255 counts an emoji as
// one character, but the ASCII form replaces both of its halves: 254 letters, an emoji and a `b`
// lose only the `b`, and the emoji becomes `__`. Half an emoji has to become `_` first, because
// `encodeURIComponent` throws on it.
test.each([
  ['Prüfung (final)*.pdf', 'Pr_fung (final)*.pdf', 'Pr%C3%BCfung%20%28final%29%2A.pdf'],
  ['a"b\\c\r\nSet-Cookie: x', 'a_b_c__Set-Cookie: x', 'a_b_c__Set-Cookie%3A%20x'],
  ["😀\ud83d\0'", "____'", '%F0%9F%98%80_%00%27'],
  [`${'a'.repeat(254)}😀b`, `${'a'.repeat(254)}__`, `${'a'.repeat(254)}%F0%9F%98%80`],
  ['', 'attachment', 'attachment'],
])('the file name %j is safe in its header', (name, fallback, whole) => {
  expect(buildPreviewContentDisposition(name)).toBe(
    `inline; filename="${fallback}"; filename*=UTF-8''${whole}`,
  )
})
