/*
 * Tests the cloud drive service against a local backend that holds sample drives for Orvisto,
 * Google Drive and SharePoint. Each test opens its own world through openDrives, lists or resolves
 * files, and compares the entries, the storage links or the requests that reached the backend.
 * Some change the stored drives or links directly, others plan a single odd answer for a route.
 * Resolved files are downloaded through the mail API where the content matters, as a message would
 * do.
 */
import { randomBytes } from 'node:crypto'
import { expect, test } from 'vitest'
import { type Answer, json, ok } from '#local-backend/answers.ts'
import { cloudDrives } from '#local-backend/mail/cloud-drives.ts'
import { storedFiles } from '#local-backend/mail/files.ts'
import { type DriveItem, GOOGLE_ROOT } from '#local-backend/sample/cloud-drives.ts'
import type { CloudFileEntry } from '#shared/types/cloud-files.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { createCloudFilesService } from './cloud-files-service.ts'

const ORVISTO_LIST = 'GET /api/orvisto/ls/files/{...path}'
const GOOGLE_LIST = 'GET /api/google-drive/files'

/**
 * Gives a test the service together with "held", the backend's own drive items, so that it can add
 * files behind the service's back.
 */
const openDrives = async () => {
  const world = await openMailApi()
  return { ...world, drives: createCloudFilesService(world), held: world.backend.store.of(cloudDrives) }
}

/**
 * Finds an entry by its exact name. When there is none it lists the names it did see, which tells
 * more than a later failure on undefined.
 */
const named = <Entry extends Readonly<{ name: string }>>(entries: readonly Entry[], name: string): Entry => {
  const entry = entries.find(one => one.name === name)
  if (!entry) throw new Error(`No "${name}" among ${entries.map(one => one.name).join(', ')}`)
  return entry
}

test('a file of each drive, found through unusual folder names, is stored byte by byte where a message finds it', async () => {
  // Capturing has to begin before the first call, since the log is examined at the end.
  const readLog = captureLog()
  const { api, backend, drives, held } = await openDrives()
  const bytes = randomBytes(5000)
  const uploadId = await backend.store.uploads.add(bytes)
  // The characters "#" and "?" would cut a URL short if a name went into it unescaped; the folder
  // name below adds "%" and "&".
  const [filename, mimeType] = ['Plan #1?.bin', 'application/x-plan']
  const file = { id: 'plan', filename, mimeType, size: bytes.length, uploadId }
  // Adds an oddly named folder under the given parent and the test file inside it. The ids start
  // with the parent's id, so the entries of the three drives stay distinct.
  const add = (items: DriveItem[], parentId: string) => {
    const item = { parentId, modifiedAt: Date.now(), isFolder: false }
    items.push(
      { ...item, id: `${parentId}-odd`, name: '50% & more #2?', isFolder: true },
      { ...item, id: `${parentId}-plan`, parentId: `${parentId}-odd`, name: filename, file },
    )
  }

  add(held.orvisto, 'orvisto')
  const [folder] = await drives.listOrvisto('/')
  // The path of the folder is taken from the listing and given a trailing slash, which the service
  // has to accept.
  const ofOrvisto = named(await drives.listOrvisto(`${folder?.path}/`), filename)
  add(held.google, GOOGLE_ROOT)
  const { entries } = await drives.listGoogleDrive()
  const googleFolder = named(entries, '50% & more #2?')
  const ofGoogle = named(
    (await drives.listGoogleDrive({ folderId: googleFolder.driveFileId })).entries,
    filename,
  )
  // A search of nothing but spaces still has to yield a site.
  const [site] = await drives.listSharePointSites('  ')
  const [drive] = await drives.listSharePointDrives(site?.id ?? '')
  const driveId = drive?.id ?? ''
  add(held.sharePoint, driveId)
  const { itemId } = named(await drives.listSharePointItems({ driveId }), '50% & more #2?')
  const ofSharePoint = named(await drives.listSharePointItems({ driveId, itemId }), filename)

  const picked = { filename, mimeType }
  // Orvisto appears twice because its files can be resolved by path or by file id, and both ways
  // must lead to the same bytes.
  const resolved = [
    await drives.resolveOrvistoFile({ ...picked, path: ofOrvisto.path, size: ofOrvisto.size }),
    await drives.resolveOrvistoFile({ ...picked, fileId: ofOrvisto.fileId, size: ofOrvisto.size }),
    await drives.resolveGoogleDriveFile({ ...picked, fileId: ofGoogle.key }),
    await drives.resolveSharePointFile({ ...picked, driveId, itemId: ofSharePoint.key }),
  ]
  for (const one of resolved) {
    expect(one).toMatchObject({ filename, mimeType, size: bytes.length })
    expect(Buffer.from(await api.downloadAttachmentFromStorageUrl(one.storageUrl)).equals(bytes)).toBe(true)
  }
  const log = await readLog()
  // Shows that the log was really captured; with an empty log the next check would pass without
  // proving anything.
  expect(log).toContain('listSharePointItems ok count:')
  // The last part of a storage link must not appear in the log. If that part were missing, the
  // empty fallback would match any text and fail the test.
  expect(resolved.filter(({ storageUrl }) => log.includes(storageUrl.split('/').at(-1) ?? ''))).toEqual([])
})

test('a link to an Orvisto file expires, and its id gets a new one', async () => {
  const { api, backend, drives } = await openDrives()
  const { name: filename, fileId } = named(await drives.listOrvisto('/'), 'Letter of engagement.docx')
  const resolve = () => drives.resolveOrvistoFile({ filename, fileId })
  const { storageUrl } = await resolve()
  const files = backend.store.of(storedFiles)
  // Ends the stored links now, so the test need not wait for them to run out.
  for (const file of files.all()) files.set(file.id, { ...file, linkEndsAt: Date.now() })
  await expect(api.downloadAttachmentFromStorageUrl(storageUrl)).rejects.toMatchObject({ status: 403 })
  // Resolving the same file id again must give a link that works, so a caller can recover from the
  // 403 by asking once more.
  const again = await resolve()
  expect((await api.downloadAttachmentFromStorageUrl(again.storageUrl)).length).toBe(41 * 1024)
})

test('a folder of 250 files is read in three pages, with each file once and in order', async () => {
  const { drives } = await openDrives()
  const { driveFileId: folderId } = named((await drives.listGoogleDrive()).entries, 'Site photos')
  const names: string[] = []
  const sizes: number[] = []
  // The check on sizes lets the first round run without a token. After that, the loop goes on only
  // while a page names a next one.
  for (let pageToken: string | undefined; sizes.length === 0 || pageToken; ) {
    const page = await drives.listGoogleDrive({ folderId, pageToken })
    names.push(...page.entries.map(({ name }) => name))
    sizes.push(page.entries.length)
    pageToken = page.nextPageToken
  }
  expect(sizes).toEqual([100, 100, 50])
  // The names run from IMG_2001.jpg to IMG_2250.jpg, so a repeated, lost or misplaced file at a
  // page boundary would show.
  expect(names).toEqual(Array.from({ length: 250 }, (_, index) => `IMG_${2001 + index}.jpg`))
})

test("Google's own documents are exported, and those that cannot be exported are refused without a request", async () => {
  const { backend, drives } = await openDrives()
  const { entries } = await drives.listGoogleDrive()
  const resolve = ({ name: filename, driveFileId: fileId = '', mimeType }: CloudFileEntry) =>
    drives.resolveGoogleDriveFile({ filename, fileId, mimeType })
  // The exported document gets an extension that its name in the drive lacks.
  expect(await resolve(named(entries, 'Meeting notes'))).toMatchObject({ filename: 'Meeting notes.docx' })
  await expect(resolve(named(entries, 'Client survey'))).rejects.toThrow(
    'Cannot attach this Google file type: application/vnd.google-apps.form',
  )
  // The single request belongs to the meeting notes: the form was refused before anything was
  // sent.
  expect(backend.requests.to('POST /api/get_gdrive_uploaded_url')).toHaveLength(1)
})

test('a path that leads out of the drive is never sent', async () => {
  const { backend, drives } = await openDrives()
  // Covers a step up from the root, a climb that first enters a real folder, and a lone dot
  // segment.
  for (const path of ['/..', 'Harbour footbridge/../../../user', '/./'])
    await expect(drives.listOrvisto(path)).rejects.toThrow('out of the drive')
  await expect(drives.resolveOrvistoFile({ path: '../../x', filename: 'x' })).rejects.toThrow(
    'out of the drive',
  )
  await expect(drives.resolveOrvistoFile({ filename: 'x' })).rejects.toThrow('either path or fileId')
  // Covers the whole test, so neither the refused listings nor the refused resolves may have
  // reached the backend.
  expect(backend.requests.all).toEqual([])
})

test('an answer that is no list is an error, with the text of the server if there is one', async () => {
  const { backend, drives } = await openDrives()
  const label = 'GET /api/google-drive/files failed'
  // The folder id is passed along on purpose: a listing of shared files has to leave it out, which
  // the last line of the test confirms.
  const listShared = () => drives.listGoogleDrive({ sharedWithMe: true, folderId: 'ignored' })
  // The texts of a detail list are joined with "; " and empty ones skipped. Without a text, the
  // message names the status in the body, or else the HTTP status, even when that is 200. The last
  // row is a well-formed list that is refused all the same for a request for shared files.
  const cases: [Answer, string][] = [
    [
      json({ detail: [{ msg: 'no such order' }, { msg: '' }, { msg: 'no such page' }] }, 422),
      'no such order; no such page',
    ],
    [json({ status: 3, message: 'Not connected' }), 'Not connected'],
    [json({ status: '3', action: 'reauth_required' }), `${label} (status 3)`],
    [json({ status_code: 500, files: [] }), `${label} (status 500)`],
    [json({}, 502), `${label} (http 502)`],
    [
      { status: 200, headers: { 'content-type': 'text/html' }, body: '<p>Sign in to this network' },
      `${label} (http 200)`,
    ],
    [ok({ files: [{ id: '1', name: 'My own.pdf' }] }), 'did not scope the listing'],
  ]
  for (const [answer, message] of cases) {
    backend.faults.plan(GOOGLE_LIST, { answer })
    await expect(listShared()).rejects.toThrow(message)
  }
  // With the planned answers used up, the backend replies by itself, which shows that the same
  // request can succeed.
  expect((await listShared()).entries.map(({ name }) => name)).toContain('Ferry terminal, brief.pdf')
  expect(backend.requests.to(GOOGLE_LIST).some(({ query }) => query.has('folder_id'))).toBe(false)
})

test('lists of other servers are understood', async () => {
  const { backend, drives } = await openDrives()
  // The first entry has no path, so its name becomes the key, and its size arrives as text. The
  // second has no name and the third is no object, so both are dropped. The blank size of the last
  // one becomes 0.
  const items = [
    { name: 'Notes', size: '12', type: 'directory' },
    { id: '1' },
    'text',
    { name: 'a', path: '/a', size: ' ' },
  ]
  backend.faults.plan(ORVISTO_LIST, { answer: ok({ items }) })
  expect(await drives.listOrvisto('')).toEqual([
    { source: 'orvisto', key: 'Notes', name: 'Notes', isDir: true, size: 12 },
    { source: 'orvisto', key: '/a', name: 'a', isDir: false, size: 0, path: '/a' },
  ])
  backend.faults.plan('POST /api/microsoft/sharepoint/get_file_url', {
    answer: ok({ private_storage_url: 'private://files/1' }),
  })
  // The empty MIME type is replaced by application/octet-stream, and the size is 0 because neither
  // the request nor the answer gives one.
  const asked = { driveId: 'd', itemId: 'i', filename: 'a.pdf', mimeType: '' }
  expect(await drives.resolveSharePointFile(asked)).toEqual({
    filename: 'a.pdf',
    mimeType: 'application/octet-stream',
    size: 0,
    storageUrl: 'private://files/1',
  })
})

test('only connected drives are offered, or both while this is unknown', async () => {
  const { asOwnUser, backend, drives } = await openDrives()
  // A second service for a user without connected drives, on the same backend as the first.
  const own = createCloudFilesService(asOwnUser())
  expect(await drives.getConnectedSources()).toEqual({ gdrive: true, sharepoint: true })
  expect(await own.getConnectedSources()).toEqual({ gdrive: false, sharepoint: false })
  // For this user an Orvisto listing is merely empty, while Google Drive reports an error that
  // says what is missing.
  expect(await own.listOrvisto('/')).toEqual([])
  await expect(own.listGoogleDrive()).rejects.toThrow('Google Drive is not connected')
  // A failed lookup does not show that a drive is missing, so both are offered, even to the user
  // who has none.
  backend.faults.plan('GET /api/personalization/get_installed_custom_tools', { answer: json({}, 500) })
  expect(await own.getConnectedSources()).toEqual({ gdrive: true, sharepoint: true })
})
