/*
 * Runs the attachment handlers against a test backend, real temporary folders and a real disk
 * cache, and then compares the files on disk with the bytes that were sent. `openFiles` builds a
 * fresh machine and returns what a test can turn or read. `user` decides how the dialogs answer,
 * `opened` collects what would have been started, in order, and `backend.faults` plans bad
 * answers. The platform is only a parameter, so the Windows and macOS cases do not need those
 * systems.
 */
import {
  chmodSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { refusal } from '#local-backend/answers.ts'
import { StagedFiles } from '#main/app/files/staged-files.ts'
import { createCalendarApiService } from '#main/calendar/api/calendar-api.ts'
import { AttachmentDiskCache } from '#main/mail/sync/cache/attachment-cache.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { cutOffBackend, OUTAGES } from '#tests/support/cut-off-backend.ts'
import { openReading } from '#tests/support/mailbox/open-reading.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { attachmentHandlers } from './attachment-handlers.ts'

/**
 * Names the download route, both for planning faults and for counting requests.
 */
const DOWNLOAD = 'GET /api/vu-zodar/gmail/attachment/{message}/{attachment}'
/**
 * Mixes line endings, a zero character and a dash outside ASCII, so that a step that treats the
 * bytes as text and changes them would show in the comparison.
 */
const TEXT = 'Dear Grace,\r\n\0 the plan – as agreed\n'

/** Opens a machine on which programs only record what they should open. The user saves under the suggested name. */
const openFiles = async (platform: NodeJS.Platform = 'linux') => {
  const reading = await openReading()
  const { server, service, api, config, accountId } = reading
  service.markSessionRestoreComplete()
  const part = { id: 'part', filename: 'x', mimeType: 'text/plain', size: TEXT.length, text: TEXT }
  const { id: messageId } = server.deliver({ attachments: [part] })
  const folder = temporaryFolder()
  const downloads = join(folder, 'downloads')
  const temporary = join(folder, 'temporary')
  for (const path of [downloads, temporary]) mkdirSync(path)
  const opened: string[] = []
  // A null stands for a dialog that the user cancels. Tests change both fields while they run, and
  // the handlers see the change because the dialogs read them at each call.
  const user: { savesTo(path: string): string | null; picks: string | null } = {
    savesTo: path => path,
    picks: null,
  }
  const attachmentCache = new AttachmentDiskCache({ baseDir: folder })
  // The cache belongs to one user at a time. A later test opens it for another one to show that
  // the copies are kept apart.
  attachmentCache.openForUser('ada')
  const handlers = attachmentHandlers({
    emailApi: api,
    calendarApi: createCalendarApiService(reading),
    mailService: service,
    attachmentCache,
    imageConverter: { convert: async () => null },
    stagedFiles: new StagedFiles(temporary, platform),
    launching: {
      platform,
      config,
      shell: { openFile: async path => void opened.push(path) },
      programs: {
        // Plays the programs that are run to their end. For `osascript` it imitates the file
        // chooser of macOS, which fails with -128 when the user cancels and otherwise prints the
        // path of a folder with a slash and a line break at the end. Every other program is only
        // recorded with its arguments.
        run: async (program, words) => {
          if (program === 'osascript' && user.picks === null) throw new Error('User canceled. (-128)')
          if (program === 'osascript') return `${user.picks}/\n`
          opened.push(`${program} ${words.join(' ')}`)
          return ''
        },
        // Records only the name of the program and its first argument, as in "Editor.exe" followed
        // by the path of the file.
        start: async (program, [file]) => void opened.push(`${basename(program)} ${file}`),
      },
    },
    fileDialogs: {
      // The answer is built from the suggested name, so the path of the saved file shows how the
      // handler has cleaned that name.
      chooseSavePath: async ({ fileName }) => user.savesTo(join(downloads, fileName)),
      chooseFile: async () => user.picks,
      downloadsFolder: () => downloads,
    },
  })
  const { window } = createTestWindow()
  // The delivered part is called "x", but the handlers get the name from here. One delivered mail
  // is thus enough to try any file name.
  const fileNamed = (filename: string) => ({ accountId, messageId, attachmentId: part.id, filename })
  return {
    ...reading,
    attachmentCache,
    handlers,
    window,
    fileNamed,
    folder,
    downloads,
    temporary,
    opened,
    user,
  }
}

test('Windows is told that a file was downloaded, so that it asks before running it', async () => {
  const { handlers, window, fileNamed, opened } = await openFiles('win32')
  await handlers.downloadAttachment(window, fileNamed('offer.docm'))
  await handlers.openAttachmentExternally(window, fileNamed('offer.exe'))
  expect(opened).toHaveLength(2)
  // The mark belongs in an alternate stream of the file. On a file system without streams the same
  // path is an ordinary file beside it, which can be read here. Zone 3 is the internet zone of
  // Windows.
  for (const path of opened) expect(readFileSync(`${path}:Zone.Identifier`, 'utf8')).toContain('ZoneId=3')
})

test('macOS is told too', async () => {
  const programs = temporaryFolder()
  const marked = join(programs, 'marked')
  // Stands in for the system's `xattr` and writes its arguments to a file, one line for each call.
  // It must be executable, hence the mode.
  writeFileSync(join(programs, 'xattr'), `#!/bin/sh\necho "$*" >> '${marked}'\n`, { mode: 0o700 })
  // The folder comes first in the path, so that this script is found before a real `xattr`.
  vi.stubEnv('PATH', `${programs}:${process.env.PATH}`)
  afterUse(() => vi.unstubAllEnvs())
  const { handlers, window, fileNamed, opened } = await openFiles('darwin')
  await handlers.downloadAttachment(window, fileNamed('offer.command'))
  await handlers.openAttachmentExternally(window, fileNamed('offer.docm'))
  const lines = readFileSync(marked, 'utf8').split('\n')
  expect(lines[0]).toMatch(/^-w com\.apple\.quarantine 0081;[0-9a-f]{8};Vedovud; .*offer\.command$/)
  // The text after "; " in the second line is the marked path. It must be the very file that was
  // opened, because a mark on another copy would not make macOS ask.
  expect(opened.at(-1)).toBe(lines[1]?.split('; ')[1])
})

// Each row gives the name asked for and the name on disk. The long one is cut to 200 characters
// with its ending kept, 196 and the 4 of ".txt". "CON" is a device name on Windows. The two line
// break characters and the mark that reverses the writing direction become one underscore each,
// which makes three. Where nothing usable remains, the name is "attachment".
test.each([
  ['../../x', 'x'],
  ['CON.txt', '_CON.txt'],
  [`${'x'.repeat(300)}.txt`, `${'x'.repeat(196)}.txt`],
  ['plan\r\n\u202etxt.pdf', 'plan___txt.pdf'],
  ['..', 'attachment'],
])('a file named %j is saved and opened inside its folder, equal to the byte', async (filename, stored) => {
  const { handlers, window, fileNamed, downloads, temporary, opened } = await openFiles()
  const saved = await handlers.downloadAttachment(window, fileNamed(filename))
  expect(saved).toEqual({ success: true, data: { path: join(downloads, stored) } })
  expect(await handlers.openAttachmentExternally(window, fileNamed(filename))).toEqual({
    success: true,
    data: true,
  })
  // Saving opens the saved file itself, and opening externally opens a staged copy, so there are
  // two entries in this order.
  const [first, staged = ''] = opened
  expect(first).toBe(join(downloads, stored))
  // Each staged file lies in a subfolder of its own, two levels below the temporary folder, so
  // files of the same name need not collide.
  expect([dirname(dirname(staged)), basename(staged)]).toEqual([
    join(temporary, 'vedovud-attachments'),
    stored,
  ])
  for (const path of opened) expect(readFileSync(path, 'utf8')).toBe(TEXT)
  // The copy is read-only: changes that another program saved there would be lost when the file is opened again.
  expect(statSync(staged).mode & 0o777).toBe(0o400)
})

test('saving a file never starts a program, whatever its name pretends', async () => {
  const { handlers, window, fileNamed, downloads, opened, user } = await openFiles()
  // The endings include one in capitals that is followed by a dot and spaces, one behind a
  // harmless ending, and a name that is nothing but an ending.
  for (const filename of ['run.sh', 'a.pdf.exe', 'x.desktop', 'Setup.MSI . ', 'link.lnk', '.bat'])
    expect(await handlers.downloadAttachment(window, fileNamed(filename))).toMatchObject({ success: true })
  // The user can change the ending in the dialog. The decision must therefore rest on the path
  // that was chosen and not on the name that was suggested.
  user.savesTo = path => path.replace('.txt', '.bat')
  await handlers.downloadAttachment(window, fileNamed('harmless.txt'))
  user.savesTo = path => path
  // A PDF is no program, so here it is `openAfter` that keeps it closed.
  await handlers.downloadAttachment(window, { ...fileNamed('a.pdf'), openAfter: false })
  expect(opened).toEqual([])
  // Six names from the loop, "harmless.bat" and "a.pdf" make eight. Nothing was refused, only not
  // opened.
  expect(readdirSync(downloads)).toHaveLength(8)
  // A user who opens a program explicitly wants to run it.
  await handlers.openAttachmentExternally(window, fileNamed('run.sh'))
  expect(opened).toEqual([expect.stringMatching(/run\.sh$/)])
})

test('a file that is still being downloaded is saved once, however often the user asks for it', async () => {
  const { handlers, window, fileNamed, downloads, opened } = await openFiles()
  const save = () => handlers.downloadAttachment(window, fileNamed('a.txt'))
  // Both calls start before either has finished, so the second meets a running download and is
  // answered as cancelled.
  expect(await Promise.all([save(), save()])).toEqual([
    { success: true, data: { path: join(downloads, 'a.txt') } },
    { success: false, error: { message: 'cancelled' } },
  ])
  expect(opened).toHaveLength(1)
  // The block ends with the download, so asking again later works.
  expect(await save()).toMatchObject({ success: true })
})

test.each([
  ['downloadAttachment', 'agent.qev.downloadFailed'],
  ['openAttachmentExternally', 'mail.preview.openExternalFailed'],
  ['openAttachmentWith', 'mail.preview.openExternalFailed'],
] as const)(
  'when %s fails, the main window reports it if the other window was closed',
  async (operation, logKey) => {
    const { handlers, window, fileNamed, backend, pushes } = await openFiles()
    const lateFailures = () => pushes.filter(({ name }) => name === 'onLateFailure')
    const ask = () => handlers[operation](window, fileNamed('a.txt'))
    // Two faults are planned, one for the request with the window open and one for the request
    // after it has closed.
    backend.faults.plan(DOWNLOAD, { answer: refusal(500, 'broken') }, 2)
    await ask()
    // As long as the window is open, the answer itself carries the failure, and a push would
    // report it twice.
    expect(lateFailures()).toEqual([])
    await window.close()
    await ask()
    expect(lateFailures()).toMatchObject([{ payload: { logKey } }])
  },
)

test('a file that is opened again is not replaced while a program has it open, unless it has changed', async () => {
  const { handlers, window, fileNamed, opened } = await openFiles()
  const open = () => handlers.openAttachmentExternally(window, fileNamed('a.txt'))
  await open()
  const [path = ''] = opened
  const { ino } = statSync(path)
  await open()
  // A replaced file would have a new inode. The same number shows that the copy was left in place,
  // with any program that still reads it undisturbed.
  expect(statSync(path).ino).toBe(ino)

  // The staged copy is read-only, so it must be made writable before the test can spoil it.
  chmodSync(path, 0o600)
  writeFileSync(path, 'changed')
  await open()
  expect(readFileSync(path, 'utf8')).toBe(TEXT)
  // The content is restored under the same path, so a changed copy does not lead to a second one.
  expect(opened).toEqual([path, path, path])
})

test('no other user can prepare or read the folder of opened files', async () => {
  const { handlers, window, fileNamed, folder, temporary, opened } = await openFiles()
  const [usual, trap] = [join(temporary, 'vedovud-attachments'), join(folder, 'trap')]
  const open = () => handlers.openAttachmentExternally(window, fileNamed('a.txt'))
  mkdirSync(trap, { mode: 0o700 })
  // The trap has the right mode, so only the link itself can give it away.
  symlinkSync(trap, usual)
  await open()
  await open()
  expect(readdirSync(trap)).toEqual([])
  // The second call must find the folder that the first one chose instead, and not make another.
  expect(new Set(opened).size).toBe(1)
  expect(statSync(dirname(dirname(opened[0] ?? ''))).mode & 0o777).toBe(0o700)

  const second = await openFiles()
  const shared = join(second.temporary, 'vedovud-attachments')
  mkdirSync(shared)
  // The mode is set separately because `mkdir` reduces the one it is given by the umask. In such a
  // folder every user could put or swap files, so it must stay empty.
  chmodSync(shared, 0o777)
  await second.handlers.openAttachmentExternally(second.window, second.fileNamed('a.txt'))
  expect(readdirSync(shared)).toEqual([])
})

test('a failure is reported, opens nothing and leaves no incomplete file', async () => {
  const { handlers, window, fileNamed, backend, downloads, opened, user } = await openFiles()
  const save = (file = fileNamed('a.txt')) => handlers.downloadAttachment(window, file)
  const failure = (message: string) => ({ success: false, error: { message } })

  // Fails the test if a dialog is reached: an unknown account must be refused before the user is
  // asked for a path.
  user.savesTo = () => expect.unreachable('no dialog opens')
  expect(await save({ ...fileNamed('a.txt'), accountId: 'gmail-nobody' })).toEqual(
    failure('downloadAttachment: account not found or platform unsupported (gmail-nobody)'),
  )
  // One fault is for saving and one for opening, as both have to load the bytes and neither may
  // find them in the cache.
  backend.faults.plan(DOWNLOAD, { answer: refusal(500, 'broken') }, 2)
  expect(await save()).toMatchObject({
    success: false,
    error: { code: 'attachment-http-error', status: 500 },
  })
  expect(await handlers.openAttachmentExternally(window, fileNamed('a.txt'))).toMatchObject({
    success: false,
  })

  user.savesTo = () => null
  expect(await save()).toEqual(failure('cancelled'))

  // A folder with this name cannot be replaced by a file, which becomes clear only after the bytes are written.
  user.savesTo = path => path
  mkdirSync(join(downloads, 'a.txt'))
  // The file inside keeps the folder from being replaced as an empty one could be.
  writeFileSync(join(downloads, 'a.txt', 'inner'), '')
  expect(await save()).toMatchObject({ success: false })
  // The recursive listing would also show a partly written file under a temporary name.
  expect(readdirSync(downloads, { recursive: true })).toEqual(['a.txt', 'a.txt/inner'])
  expect(opened).toEqual([])
})

test('a file of a group post is loaded from the group', async () => {
  const { handlers, window, fileNamed, backend, cache } = await openFiles()
  // The id of the delivered message serves as the id of the post. It is taken out of the request,
  // which names the cached row instead.
  const { messageId: postId, ...file } = fileNamed('a.txt')
  const attachments = [{ id: file.attachmentId, filename: 'a.txt', postId }]
  // The row holds what the download needs: the conversation, the post of the attachment and the
  // label "group-g1", from which the group id "g1" comes.
  await cache({ id: 'row', threadId: 'c1' }, { conversationId: 'c1', attachments }, ['group-g1'])
  const answer = await handlers.fetchAttachmentBytes(window, { ...file, messageId: 'row' })
  expect(answer).toEqual({ success: true, data: { bytes: Buffer.from(TEXT) } })
  const query = Object.fromEntries(new URLSearchParams(backend.requests.to(DOWNLOAD)[0]?.query))
  // The request must name the post of the attachment and not "row", which is only the id in the
  // cache.
  expect(query).toMatchObject({ group_id: 'g1', conversation_id: 'c1', post_id: postId })
})

test('a file of a message is downloaded once, and a stored file is read by its address', async () => {
  const { handlers, window, fileNamed, api, accountId, backend, attachmentCache, opened } = await openFiles()
  const file = { filename: 'a.txt', mimeType: 'text/plain', fileBytes: Buffer.from('stored') }
  const { storageUrl } = await api.uploadAttachment(file)
  // All ids are empty, so the address is the only way to the bytes.
  const stored = { accountId: '', messageId: '', attachmentId: '', filename: 'a.txt', storageUrl }
  const read = await handlers.fetchAttachmentBytesFromStorageUrl(window, { storageUrl, filename: 'a.txt' })
  expect(read.success && Buffer.from(read.data.bytes).toString()).toBe('stored')
  await handlers.openAttachmentExternally(window, stored)
  expect(readFileSync(opened[0] ?? '', 'utf8')).toBe('stored')

  const { messageId, attachmentId } = fileNamed('a.txt')
  for (let time = 0; time < 2; time++) {
    const inMail = await handlers.fetchAttachmentBytes(window, fileNamed('a.txt'))
    expect(inMail.success && Buffer.from(inMail.data.bytes).toString()).toBe(TEXT)
    // The copy can arrive in the cache after the answer. Without this wait the second round might
    // download again, and the count below would be wrong.
    await waitFor('the cached copy', () => attachmentCache.get(accountId, messageId, attachmentId))
  }
  expect(backend.requests.to(DOWNLOAD)).toHaveLength(1)
  // With neither ids nor an address there is nothing to load, and the request is refused.
  expect(await handlers.fetchAttachmentBytes(window, { ...stored, storageUrl: '' })).toMatchObject({
    error: { message: 'invalid_args' },
  })
})

test.each(OUTAGES)(
  'a picture that was read by its address is available %s, but only for its own user',
  async outage => {
    const { handlers, window, api, attachmentCache, backend, opened } = await openFiles()
    const file = { filename: 'logo.png', mimeType: 'image/png', fileBytes: Buffer.from('logo') }
    const { storageUrl } = await api.uploadAttachment(file)
    const read = () =>
      handlers.fetchAttachmentBytesFromStorageUrl(window, { storageUrl, filename: file.filename })
    await read()
    // A file that was read by its address is kept under that address, with empty ids for account
    // and message.
    await waitFor('the copy', () => attachmentCache.get('', '', storageUrl))
    cutOffBackend(backend, outage)
    const kept = await read()
    expect(kept.success && Buffer.from(kept.data.bytes).toString()).toBe('logo')
    const stored = { accountId: '', messageId: '', attachmentId: '', filename: file.filename, storageUrl }
    await handlers.openAttachmentExternally(window, stored)
    expect(opened.map(path => readFileSync(path, 'utf8'))).toEqual(['logo'])
    // The backend is still cut off, so the read can only succeed from the cache, and Grace has no
    // copy there.
    attachmentCache.openForUser('grace')
    expect(await read()).toMatchObject({ success: false })
  },
)

test('a file of an event is read from its calendar, whatever other ids are given', async () => {
  const { handlers, window, fileNamed, backend, opened } = await openFiles()
  const FILE = 'GET /api/ai-calendar/events/{id}/attachments/{attachment}/download'
  // The id holds a slash, a plus and an equals sign. Unescaped, the slash would split the path, so
  // the request must carry "AAMk%2F1%2B%3D".
  const calendarEvent = { accountEmail: 'ada@mailmoor.example', eventId: 'AAMk/1+=' }
  // An address and an attachment id are given as well, and the event must still win over both.
  const file = {
    ...fileNamed('agenda.txt'),
    accountId: '',
    messageId: '',
    storageUrl: 'https://x',
    calendarEvent,
  }
  const headers = { 'content-type': 'application/json' }
  // The file is itself JSON and is declared so. It must reach the disk byte for byte, and not be
  // parsed as an answer of the backend.
  backend.faults.plan(FILE, { answer: { status: 200, headers, body: '{"agenda":1}' } }, 2)
  expect(await handlers.openAttachmentExternally(window, file)).toEqual({ success: true, data: true })
  expect(await handlers.downloadAttachment(window, file)).toMatchObject({ success: true })
  for (const path of opened) expect(readFileSync(path, 'utf8')).toBe('{"agenda":1}')
  expect(opened.map(path => basename(path))).toEqual(['agenda.txt', 'agenda.txt'])
  const [asked] = backend.requests.to(FILE)
  expect(asked?.path).toContain('/AAMk%2F1%2B%3D/attachments/part/')
  expect(Object.fromEntries(new URLSearchParams(asked?.query))).toEqual({
    platform: 'outlook',
    account_email: calendarEvent.accountEmail,
  })

  // The body of a refusal must not be handed over as the content of the file.
  backend.faults.plan(FILE, { answer: refusal(404, 'not_found') })
  expect(await handlers.fetchAttachmentBytes(window, file)).toEqual({
    success: false,
    error: { message: 'Attachment response did not contain file bytes' },
  })
})

test('a chosen program opens files of this type from then on, until it is removed', async () => {
  const { handlers, window, fileNamed, folder, opened, user, config } = await openFiles('win32')
  const programs = ['Editor.exe', 'Viewer.exe'].map(name => join(folder, name))
  const [editor = '', viewer = ''] = programs
  for (const path of programs) writeFileSync(path, '')
  // The ending is in capitals, while the choice is remembered for "txt". The list for "b.txt"
  // below must show the same program.
  const file = fileNamed('a.TXT')
  // Cuts the folders out of the last entry, from the first space to the last slash, so that
  // "Editor.exe /tmp/a.TXT" becomes "Editor.exe a.TXT".
  const lastOpened = () => opened.at(-1)?.replace(/ .*\//, ' ')

  expect(await handlers.openAttachmentWith(window, { ...file, choose: true })).toEqual({
    success: false,
    error: { message: 'cancelled' },
  })
  user.picks = editor
  expect(await handlers.openAttachmentWith(window, { ...file, choose: true })).toMatchObject({
    data: { app: { path: editor, name: 'Editor', preferred: true } },
  })
  // A name without an ending can be opened with a given program too, and the choice for "txt"
  // stays as it was.
  await handlers.openAttachmentWith(window, { ...fileNamed('README'), appPath: viewer })
  expect(lastOpened()).toBe('Viewer.exe README')
  await handlers.openAttachmentExternally(window, file)
  expect(lastOpened()).toBe('Editor.exe a.TXT')
  expect(await handlers.listOpenWithApps(window, { filename: 'b.txt' })).toEqual({
    success: true,
    data: {
      supported: true,
      apps: [
        { path: viewer, name: 'Viewer', preferred: false },
        { path: editor, name: 'Editor', preferred: true },
      ],
    },
  })

  // This file is never created, so the remembered program looks like one that has been removed.
  const gone = join(folder, 'Gone.exe')
  config.rememberOpenWithApp('txt', { path: gone })
  const readLog = captureLog()
  await handlers.openAttachmentExternally(window, file)
  expect(lastOpened()).toMatch(/a\.TXT$/)
  expect(await readLog()).toContain(`openWith app missing, falling back to OS default ext:txt app:${gone}`)
  // The missing program is also forgotten, so the next opening does not stumble over it again.
  expect(config.getOpenWithAppForExtension('txt')).toBeUndefined()
  // A program that the user names explicitly is not replaced by the default one. The call fails
  // instead.
  expect(await handlers.openAttachmentWith(window, { ...file, appPath: gone })).toMatchObject({
    error: { message: 'openWith: application no longer installed' },
  })
})

test('on macOS the user can choose a program, which is a folder there', async () => {
  const { handlers, window, fileNamed, folder, opened, user } = await openFiles('darwin')
  const choose = () => handlers.openAttachmentWith(window, { ...fileNamed('a.txt'), choose: true })
  expect(await choose()).toMatchObject({ success: false, error: { message: 'cancelled' } })
  user.picks = join(folder, 'Text Editor.app')
  // The chooser printed the path with a slash and a line break at the end, and both must be gone
  // from the answer.
  expect(await choose()).toMatchObject({ data: { app: { path: user.picks, name: 'Text Editor' } } })
  // There is one entry although two calls were made, because the cancelled one started nothing. A
  // program that is a folder is started through `open -a`.
  expect(opened).toEqual([expect.stringMatching(/^open -a .*\/Text Editor\.app .*\/a\.txt$/)])
})
