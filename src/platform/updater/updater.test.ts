/*
 * Runs the updater against real archives, local web servers and temporary installation folders. A
 * test packs an archive, publishes it with a signed feed, and lets an updater check and download
 * it. The results are read from the recorded events, from the `current` link and from the folders
 * below `versions`. Quit steps are collected instead of being tied to a real quit, so each test
 * decides when the application ends. The last test does its updates in child processes that it
 * kills halfway.
 */
import { execFileSync } from 'node:child_process'
import { createHash, generateKeyPairSync } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, readdirSync, readFileSync, readlinkSync, rmSync, symlinkSync } from 'node:fs'
import * as files from 'node:fs/promises'
import type { IncomingHttpHeaders, ServerResponse } from 'node:http'
import { join } from 'node:path'
import { fetch } from 'undici'
import { expect, test, vi } from 'vitest'
import { createVersion, writeFiles } from '#tests/support/small-version.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { startWebServer } from '#tests/support/web-server.ts'
import { isRestartWanted } from '../process/restart-mark.ts'
import { updateUntilKilled } from './fixtures/update-until-killed.ts'
import { isNewer } from './fixtures/versions.ts'
import { signRelease } from './signed-release.ts'
import { openUpdater } from './updater.ts'

// With `spy` the real functions keep working, and a test can replace the result of a single call,
// as is done for `statfs` below.
vi.mock('node:fs/promises', { spy: true })

const CHANNEL = 'linux-x64'
const ARCHIVE = '/archive'
/**
 * Each call makes a new pair, which gives a test a valid key that does not match the updater's.
 */
const keys = () =>
  generateKeyPairSync('ed25519', {
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
    publicKeyEncoding: { type: 'spki', format: 'pem' },
  })
const { privateKey, publicKey } = keys()

/**
 * The list has to include 1.0.0, because `current` points to it. The link is relative to the
 * installation folder, and the tests compare its text.
 */
const createInstallation = (...versions: readonly string[]) => {
  const folder = join(temporaryFolder(), 'vedovud')
  for (const version of versions) createVersion(join(folder, 'versions', version), version)
  symlinkSync('versions/1.0.0', join(folder, 'current'))
  return folder
}

/**
 * Packs one version below a single top folder, the layout that staging expects. `change` may alter
 * the content before it is packed, and `words` are further arguments for tar.
 */
const pack = (
  version: string,
  program?: string,
  change?: (folder: string) => void,
  ...words: readonly string[]
) => {
  const folder = temporaryFolder()
  const top = `vedovud-${version}`
  createVersion(join(folder, top), version, program)
  change?.(join(folder, top))
  // The option P keeps tar from removing a leading `../` from names, which the archive with a way
  // out needs.
  return execFileSync('tar', ['-czP', ...words, top], { cwd: folder })
}

type Publication = Readonly<{
  archive: Buffer
  version?: string
  channel?: string
  key?: string
  url?: string
  /** What the server sends instead of the archive. */
  sent?: Buffer
}>

/**
 * Size and digest describe `archive`, even if the server sends something else, so a wrong download
 * has a valid signature and fails only when its bytes are compared. The channel goes into the
 * signed data but not into the feed's text.
 */
const feedOf = ({
  archive,
  version = '2.0.0',
  channel = CHANNEL,
  key = privateKey,
  url = ARCHIVE,
}: Publication) => {
  const sha512 = createHash('sha512').update(archive).digest('base64')
  const signature = signRelease({ channel, version, size: archive.length, sha512 }, key)
  const file = `  - url: ${url}\n    size: ${archive.length}\n    sha512: ${sha512}`
  return `version: ${version}\nfiles:\n${file}\nsignature: ${signature}\n`
}

type Answer = (response: ServerResponse) => void

const startServer = async () => {
  const answers = new Map<string, Answer>()
  const requests: { path: string; headers: IncomingHttpHeaders }[] = []
  const { origin } = await startWebServer(({ url = '', headers }, response) => {
    requests.push({ path: url, headers })
    const answer = answers.get(url)
    if (answer) answer(response)
    else response.writeHead(404).end()
  })
  return {
    url: `${origin}/`,
    requests,
    // A function controls the response itself and may leave it open, while a buffer or a text is
    // sent whole. A later answer for the same path replaces the earlier one.
    answer: (path: string, answer: Answer | Buffer | string) =>
      void answers.set(path, typeof answer === 'function' ? answer : response => void response.end(answer)),
    // This sets the answer for the archive too, so a test that wants a special one has to set it
    // after publishing.
    publish(publication: Publication) {
      this.answer(`/${CHANNEL}.yml`, feedOf(publication))
      this.answer(ARCHIVE, publication.sent ?? publication.archive)
    },
  }
}

const silence = () => undefined
const log = { debug: silence, info: silence, warn: silence, error: silence }

const startUpdater = (folder: string, url: string, updateKey = publicKey) => {
  const quitSteps: (() => unknown)[] = []
  const events: string[] = []
  const userDataFolder = temporaryFolder()
  const updater = openUpdater({
    channel: CHANNEL,
    version: '1.0.0',
    isVersionNewer: isNewer,
    userDataFolder,
    sendRequest: fetch,
    lifecycle: {
      // The steps are only collected here. The returned `quit` starts them all at once, as often
      // as a test calls it, while the lifecycle's own `quit` runs them one after another.
      beforeQuit: step => void quitSteps.push(step),
      quit: async () => {
        events.push('quit')
        for (const step of quitSteps) await step()
      },
    },
    log,
    findInstallation: () => ({ folder, updateKey }),
  })
  updater.setFeed({ url, resolveFiles: files => files })
  // These two are recorded without details, because the number and size of the progress reports
  // depend on how the data arrives.
  for (const name of ['checkStarted', 'downloadProgress'] as const) updater.on(name, () => events.push(name))
  for (const name of ['updateAvailable', 'updateStaged', 'upToDate', 'downloadCancelled'] as const)
    updater.on(name, of => events.push(`${name} ${of}`))
  updater.on('error', ({ message }) => events.push(message))
  // Does one check and one download and returns the last event, which is the outcome. Rejections
  // can be dropped, since the same error also arrives as an event. Automatic downloads are off, so
  // that the download can be awaited.
  const update = async () => {
    events.length = 0
    updater.downloadsAutomatically = false
    const { version: found } = await updater.check().catch(() => ({ version: undefined }))
    if (found) await updater.download().catch(silence)
    return events.at(-1)
  }
  return { updater, events, update, quit: () => Promise.all(quitSteps.map(step => step())), userDataFolder }
}

const good = pack('2.0.0')

test('a forged, damaged or broken release never replaces the running version', async () => {
  const folder = createInstallation('1.0.0')
  const server = await startServer()
  const { update, quit, updater } = startUpdater(folder, server.url)
  const flipped = Buffer.from(good)
  // Flips the lowest bit of the middle byte. The length stays the same, so the size check passes
  // and only the digest can tell the difference.
  flipped[good.length >> 1] = (good[good.length >> 1] ?? 0) ^ 1
  const linked = pack('2.0.0', '', top => symlinkSync('/etc/passwd', join(top, 'app/link')))
  // Renames the packed file `vedovud` to a path that climbs out of the folder it is unpacked into.
  // The strict extraction turns tar's warning about it into an error.
  const escaping = pack('2.0.0', '', silence, '--transform=s,.*/vedovud$,../../../1.0.0/vedovud,')
  const unsigned = 'The update is not signed by the maker of this application'
  const cases: readonly (readonly [name: string, Publication, outcome: string])[] = [
    ['wrong key', { archive: good, key: keys().privateKey }, unsigned],
    ['another channel', { archive: good, channel: 'mac-arm64' }, unsigned],
    ['changed byte', { archive: good, sent: flipped }, 'The download is damaged'],
    ['cut file', { archive: good, sent: good.subarray(0, -9) }, 'The download ended too early'],
    [
      'longer file',
      { archive: good, sent: Buffer.concat([good, good]) },
      'The download is larger than announced',
    ],
    ['older version', { archive: good, version: '0.9.0' }, 'upToDate 0.9.0'],
    [
      'other content',
      {
        archive: pack('2.0.0', '', top => writeFiles(top, { 'app/package.json': '{ "version": "1.5.0" }' })),
      },
      'The update holds another version than announced',
    ],
    ['link', { archive: linked }, 'The update holds something else than files and folders'],
    ['way out', { archive: escaping }, 'The update cannot be prepared: TAR_ENTRY_ERROR'],
    ['missing library', { archive: pack('2.0.0', "import 'missing'") }, 'The new version does not start'],
    [
      'open connection',
      { archive: good, url: 'http://viriroro.example/a' },
      'The update lies at an address that is not safe',
    ],
    ['missing file', { archive: good, url: '/nowhere' }, 'The update server answered with HTTP status 404'],
  ]
  // All cases share one updater and one installation, so this also shows that a failure does not
  // disturb the next attempt. The name stands in each comparison to tell which case failed.
  for (const [name, publication, outcome] of cases) {
    server.publish(publication)
    expect([name, await update()]).toEqual([name, outcome])
    expect(() => updater.quitAndInstall({ isSilent: true, startsAgain: true })).toThrow(
      'no update to install',
    )
    // A quit after a failed update must not install anything either.
    await quit()
    expect([name, readlinkSync(join(folder, 'current'))]).toEqual([name, 'versions/1.0.0'])
    // The exact list also shows that no staging folder is left behind.
    expect([name, readdirSync(join(folder, 'versions'))]).toEqual([name, ['1.0.0']])
  }
  expect(execFileSync(join(folder, 'current/vedovud'), { encoding: 'utf8' })).toBe('1.0.0\n')

  // The page of a sign-in form is valid YAML, but a plain text instead of a record, so it has no
  // version. The unclosed bracket is the one case here that the parser itself refuses.
  const feeds = [
    ['<!doctype html><title>Sign in</title>', 'The update feed names no version'],
    ['files: []', 'The update feed names no version'],
    ['version: 2.0.0', 'The update feed names no file'],
    ['version: [', 'The update feed cannot be read'],
  ] as const
  for (const [feed, outcome] of feeds) {
    server.answer(`/${CHANNEL}.yml`, feed)
    expect([feed, await update()]).toEqual([feed, outcome])
  }
  // A status of 204 has no feed to read and is not taken for "nothing new".
  server.answer(`/${CHANNEL}.yml`, response => void response.writeHead(204).end())
  expect(await update()).toBe('The update server answered with HTTP status 204')
})

test('nothing is downloaded to a disk that is nearly full, but to one that does not report its space', async () => {
  const server = await startServer()
  const { update } = startUpdater(createInstallation('1.0.0'), server.url)
  server.publish({ archive: good })
  const downloads = () => server.requests.filter(({ path }) => path === ARCHIVE).length
  // The real values are read before a replacement is queued, because the next call of `statfs`
  // takes it.
  const disk = await files.statfs(temporaryFolder())
  // The blocks are not zero, so the report counts. Free space is twice the archive's size where
  // five times is needed: an archive of 1000 bytes would need 5000 and finds 2000.
  vi.mocked(files.statfs).mockResolvedValueOnce({ ...disk, blocks: 9, bsize: 1, bavail: good.length * 2 })
  expect(await update()).toBe('There is too little space on the disk for the update')
  expect(downloads()).toBe(0)
  // A refused question skips the space check, and the download goes on.
  vi.mocked(files.statfs).mockRejectedValueOnce(new Error('ENOSYS: function not implemented'))
  expect(await update()).toBe('updateStaged 2.0.0')
})

test('a release that does not start here is downloaded once, and the next one is tried again', async () => {
  const folder = createInstallation('1.0.0')
  const server = await startServer()
  const { update } = startUpdater(folder, server.url)
  server.publish({ archive: pack('2.0.0', "import 'missing'") })
  // Both checks end with the same message, but the count of requests below shows that the second
  // one did not load the archive again.
  for (let check = 0; check < 2; check += 1) expect(await update()).toBe('The new version does not start')
  expect(server.requests.filter(({ path }) => path === ARCHIVE)).toHaveLength(1)
  // This release has the same version number as the refused one and differs in its content, so the
  // number alone must not rule it out.
  server.publish({ archive: good })
  expect(await update()).toBe('updateStaged 2.0.0')
})

test('a release from another host is installed at a restart, and that host gets no cookie', async () => {
  const folder = createInstallation('0.8.0', '0.9.0', '1.0.0')
  // Without write permission the files in these folders cannot simply be deleted, and the cleanup
  // has to cope with that.
  execFileSync('chmod', ['-R', 'a-w', join(folder, 'versions/0.8.0')])
  const [server, other] = [await startServer(), await startServer()]
  const { updater, events, userDataFolder } = startUpdater(folder, server.url)
  await waitFor('the oldest version to go', () => readdirSync(join(folder, 'versions')).length === 2)

  server.publish({ archive: good })
  // The second server has another port and therefore another origin, which is enough to lose the
  // cookie.
  server.answer(
    ARCHIVE,
    response => void response.writeHead(302, { location: `${other.url}elsewhere` }).end(),
  )
  other.answer('/elsewhere', good)
  updater.requestHeaders = { Cookie: 'session_id=secret', 'VX-Channel': 'beta' }
  // The listener has to be there before the check, because the download starts without a further
  // call and may end at any time after it.
  const staged = new Promise(done => updater.on('updateStaged', done))
  expect((await updater.check()).version).toBe('2.0.0')
  await staged
  expect(events.filter(name => name !== 'downloadProgress')).toEqual([
    'checkStarted',
    'updateAvailable 2.0.0',
    'updateStaged 2.0.0',
  ])
  // The requests appear in the order feed, archive, redirected archive. Only the last one went to
  // the other server.
  const seen = [...server.requests, ...other.requests].map(({ headers }) => [
    headers['vx-channel'],
    headers.cookie,
  ])
  expect(seen).toEqual([
    ['beta', 'session_id=secret'],
    ['beta', 'session_id=secret'],
    ['beta', undefined],
  ])

  // Staging alone leaves the link as it was; the switch comes with the installation.
  expect(readlinkSync(join(folder, 'current'))).toBe('versions/1.0.0')
  updater.quitAndInstall({ isSilent: true, startsAgain: true })
  // No waiting is needed: the link, the restart mark and the begin of the quit are all in place
  // when `quitAndInstall` returns.
  expect(events.at(-1)).toBe('quit')
  expect(isRestartWanted(userDataFolder)).toBe(true)
  expect(execFileSync(join(folder, 'current/vedovud'), { encoding: 'utf8' })).toBe('2.0.0\n')
})

test('a normal quit installs the newest prepared version, but never replaces a newer one that the user has installed', async () => {
  const folder = createInstallation('1.0.0')
  const server = await startServer()
  const { update, quit, updater, userDataFolder } = startUpdater(folder, server.url)
  server.publish({ archive: good })
  expect(await update()).toBe('updateStaged 2.0.0')
  server.publish({ archive: pack('3.0.0'), version: '3.0.0' })
  expect(await update()).toBe('updateStaged 3.0.0')
  // The setting is changed after staging and still counts, so it is read at the quit.
  updater.installsOnQuit = false
  await quit()
  expect(readlinkSync(join(folder, 'current'))).toBe('versions/1.0.0')
  updater.installsOnQuit = true
  await quit()
  expect(readlinkSync(join(folder, 'current'))).toBe('versions/3.0.0')
  // Only a requested restart leaves the mark; after a plain quit the application stays closed.
  expect(isRestartWanted(userDataFolder)).toBe(false)

  // The first instance has staged this version too, and quits last.
  const second = startUpdater(folder, server.url)
  // This updater also runs as 1.0.0, so 2.0.0 is newer for it, although `current` already points
  // to 3.0.0. Its quit must not move the link back.
  server.publish({ archive: good })
  expect(await second.update()).toBe('updateStaged 2.0.0')
  await second.quit()
  expect(readlinkSync(join(folder, 'current'))).toBe('versions/3.0.0')

  const third = startUpdater(folder, server.url)
  server.publish({ archive: pack('4.0.0'), version: '4.0.0' })
  expect(await third.update()).toBe('updateStaged 4.0.0')
  // The staged folder disappears before the installation, which therefore fails with ENOENT.
  rmSync(join(folder, 'versions/4.0.0'), { recursive: true })
  expect(() => third.updater.quitAndInstall({ isSilent: true, startsAgain: true })).toThrow(
    'The update cannot be installed: ENOENT: no such file or directory',
  )
  // The last event is still the staging, so no quit has begun, and the link is unchanged.
  expect([third.events.at(-1), readlinkSync(join(folder, 'current'))]).toEqual([
    'updateStaged 4.0.0',
    'versions/3.0.0',
  ])
})

test('a restart installs the requested version, even if a newer one is ready before the quit ends', async () => {
  const folder = createInstallation('1.0.0')
  const server = await startServer()
  const { events, update, quit, updater, userDataFolder } = startUpdater(folder, server.url)
  server.publish({ archive: good })
  await update()
  const restart = () => updater.quitAndInstall({ isSilent: true, startsAgain: true })
  // A file with the name `launcher` makes the installation fail with EEXIST. Once it is deleted,
  // the same call succeeds, so the failure did not discard the staged version.
  writeFiles(userDataFolder, { launcher: '' })
  expect(restart).toThrow('The update cannot be installed: EEXIST')
  expect(events).not.toContain('quit')
  rmSync(join(userDataFolder, 'launcher'))
  restart()
  // From here on 2.0.0 is already chosen. The version staged now must not take its place when the
  // quit steps run.
  server.publish({ archive: pack('3.0.0'), version: '3.0.0' })
  expect(await update()).toBe('updateStaged 3.0.0')
  await quit()
  expect(readlinkSync(join(folder, 'current'))).toBe('versions/2.0.0')
})

test('a build without a key never updates itself, but removes older versions', async () => {
  const folder = createInstallation('0.8.0', '0.9.0', '1.0.0')
  const server = await startServer()
  server.publish({ archive: good })
  const { update } = startUpdater(folder, server.url, '')
  // The event names the running version, since no feed was read that could name another.
  expect(await update()).toBe('upToDate 1.0.0')
  expect(server.requests).toEqual([])
  await waitFor('the oldest version to go', () => readdirSync(join(folder, 'versions')).length === 2)
})

test('a cancelled download is reported at once and leaves no files', async () => {
  const folder = createInstallation('1.0.0')
  const server = await startServer()
  const { updater, events } = startUpdater(folder, server.url)
  server.publish({ archive: good })
  // Sends 100 bytes and leaves the response open, so the download cannot end before it is
  // cancelled.
  server.answer(ARCHIVE, response => void response.write(good.subarray(0, 100)))
  const { download } = await updater.check()
  await waitFor('the first bytes', () => events.includes('downloadProgress'))
  download?.cancel()
  // Both events are compared without waiting, because they have to be there when `cancel` returns.
  expect(events.slice(-2)).toEqual(['downloadCancelled 2.0.0', 'The download was cancelled'])
  // A second call has no effect; the last event is compared again below, after the files are gone.
  download?.cancel()
  await waitFor('the folder to go', () => readdirSync(join(folder, 'versions')).length === 1)
  expect(events.at(-1)).toBe('The download was cancelled')
  server.answer(ARCHIVE, good)
  // The cancelled version can be downloaded again without another check.
  await updater.download()
  expect(events.at(-1)).toBe('updateStaged 2.0.0')
})

test('after a kill at any moment a version starts, leftovers are removed, and the update succeeds', async () => {
  const folder = createInstallation('0.9.0', '1.0.0')
  const server = await startServer()
  // Starts an update in a child process, kills it once `isReached` holds, and then starts the
  // current version. Either old version may answer, because the kills without a feed happen while
  // the link changes between the two.
  const killWhen = async (feedUrl: string | undefined, isReached: () => unknown) => {
    const updating = updateUntilKilled(folder, publicKey, feedUrl)
    // The exit is listened for before the kill, so that it cannot be missed.
    const ended = once(updating, 'exit')
    await waitFor('the moment of the kill', isReached).finally(() => updating.kill('SIGKILL'))
    // An exit code of null with the signal proves that the child was still at work and had not
    // ended by itself.
    expect(await ended).toEqual([null, 'SIGKILL'])
    expect(execFileSync(join(folder, 'current/vedovud'), { encoding: 'utf8' })).toMatch(/^(0\.9|1\.0)\.0\n$/)
  }
  const stagingFolders = () =>
    readdirSync(join(folder, 'versions'))
      .filter(name => name.startsWith('.staging-'))
      .map(name => join(folder, 'versions', name))

  // Its trial start lasts until the kill, however late that comes.
  const stay = 'process.stdin.resume()'
  const trying = join(temporaryFolder(), 'trying')
  const slow = pack(
    '2.0.0',
    `
    import { writeFileSync } from 'node:fs'
    writeFileSync(${JSON.stringify(trying)}, '')
    ${stay}`,
  )
  server.publish({ archive: slow })
  // The first kill falls into the download, which stops after 100 bytes.
  server.answer(ARCHIVE, response => void response.write(slow.subarray(0, 100)))
  await killWhen(server.url, () => stagingFolders().some(path => existsSync(join(path, 'archive.tar.gz'))))
  // The 500 small files make the unpacking last longer, so that the second kill can fall into it.
  const many = pack('2.0.0', stay, top =>
    writeFiles(top, Object.fromEntries(Array.from({ length: 500 }, (_, index) => [`app/${index}`, 'text']))),
  )
  server.publish({ archive: many })
  await killWhen(server.url, () => stagingFolders().some(path => existsSync(join(path, 'unpacked'))))
  server.publish({ archive: slow })
  // The program writes the file `trying` when its trial start begins, which marks the moment for
  // the third kill.
  await killWhen(server.url, () => existsSync(trying))
  // Three updates were killed but one folder is left, so each new start has removed what the one
  // before it left.
  expect(stagingFolders()).toHaveLength(1)
  // The link is read anew each round, since every kill comes after it has changed.
  for (let kill = 0; kill < 3; kill += 1) {
    const before = readlinkSync(join(folder, 'current'))
    await killWhen(undefined, () => readlinkSync(join(folder, 'current')) !== before)
  }

  const { update, quit } = startUpdater(folder, server.url)
  await waitFor('the leftovers to go', () => stagingFolders().length === 0)
  server.publish({ archive: good })
  expect(await update()).toBe('updateStaged 2.0.0')
  // The version is staged, but its process ended before it could install it. So nothing has to be loaded again.
  server.answer(ARCHIVE, response => void response.writeHead(500).end())
  // The server would now refuse the archive, so this can only succeed with the folder that the
  // first updater has staged.
  const next = startUpdater(folder, server.url)
  expect(await next.update()).toBe('updateStaged 2.0.0')
  await quit()
  expect(readFileSync(join(folder, 'current/app/package.json'), 'utf8')).toContain('2.0.0')
}, 300_000)
