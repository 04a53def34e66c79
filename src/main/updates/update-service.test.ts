import { expect, test } from 'vitest'
import { manualClock } from '#tests/support/manual-clock.ts'
import { openUpdates } from '#tests/support/open-updates.ts'

const MINUTE_MS = 60_000

test('a new version is found, downloaded and staged, and each milestone is reported once', async () => {
  const { service, clock, feed, progress, stage, takeEvents } = openUpdates()
  feed.newest = '1.1.0'
  await clock.advance(30_000)
  expect(service.getStatus()).toMatchObject({ available: true, version: '1.1.0', downloading: true })
  for (const percent of [10, 80, 81, 100, 100]) progress(percent)
  stage()
  expect(service.getStatus()).toMatchObject({ downloading: false, downloaded: true, progress: 100 })
  expect(takeEvents()).toEqual([
    ['update_check_performed', { current_version: '1.0.0' }],
    ['update_available', { version: '1.1.0' }],
    ['update_download_progress', { percent: 75, version: '1.1.0' }],
    ['update_download_progress', { percent: 100, version: '1.1.0' }],
    ['update_downloaded', { version: '1.1.0', cache_bust: 0 }],
  ])
})

test('a newer version that appears meanwhile becomes the staged one, and the offer never disappears', async () => {
  const { service, feed, stage, isDownloading, takeEvents } = openUpdates()
  feed.newest = '1.1.0'
  await service.checkForUpdates()
  const offers: boolean[] = []
  service.onStatus(({ available }) => offers.push(available))

  feed.newest = '1.2.0'
  await service.checkForUpdates('periodic')
  expect(service.getStatus()).toMatchObject({ version: '1.2.0', downloading: true })
  stage()
  expect(service.getStatus()).toMatchObject({ version: '1.2.0', downloaded: true })

  await service.checkForUpdates('periodic')
  expect([isDownloading(), feed.probes]).toEqual([false, 2])
  feed.newest = '1.3.0'
  await service.checkForUpdates('periodic')
  expect(isDownloading()).toBe(true)
  expect(service.getStatus()).toMatchObject({ version: '1.2.0', downloaded: true, progress: 100 })
  stage()
  expect(service.getStatus()).toMatchObject({ version: '1.3.0', downloaded: true })
  expect(new Set(offers)).toEqual(new Set([true]))
  expect(takeEvents().map(([name]) => name)).toEqual(
    expect.arrayContaining(['update_download_switched', 'update_stale_restage_succeeded']),
  )
})

test.for([
  ['fails', ({ fail }) => fail('The update is not signed')],
  [
    'stands still',
    async ({ clock, service, feed }) => {
      await clock.advance(11 * MINUTE_MS)
      feed.newest = '1.1.0'
      await service.checkForUpdates()
    },
  ],
] as const satisfies readonly [string, (updates: ReturnType<typeof openUpdates>) => unknown][])(
  'a newer version whose download %s leaves the staged one ready',
  async ([, happen]) => {
    const updates = openUpdates()
    const { service, feed, stage, isDownloading } = updates
    feed.newest = '1.1.0'
    await service.checkForUpdates()
    stage()
    feed.newest = '1.2.0'
    await service.checkForUpdates()
    await happen(updates)
    expect(isDownloading()).toBe(false)
    expect(service.getStatus()).toMatchObject({ available: true, version: '1.1.0', downloaded: true })
    expect(service.getStatus()).toMatchObject({ progress: 100, error: undefined })
  },
)

test('a download that has stopped is given up at the next check, which starts it again', async () => {
  const { service, clock, feed, requests, takeEvents } = openUpdates()
  feed.newest = '1.1.0'
  await service.checkForUpdates()
  await clock.advance(9 * MINUTE_MS)
  await service.checkForUpdates()
  expect(requests).toHaveLength(1)
  await clock.advance(MINUTE_MS)
  await service.checkForUpdates()
  expect(requests).toHaveLength(2)
  expect(service.getStatus()).toMatchObject({ available: true, downloading: true, error: undefined })
  expect(takeEvents()).toContainEqual(['update_download_stuck', { idle_ms: 10 * MINUTE_MS }])
})

test('a stopped download is given up even if the clock was set back since its last progress', async () => {
  const clock = manualClock()
  let setBackMs = 0
  const { service, feed, requests, stage } = openUpdates({
    needs: { clock: { ...clock, now: () => clock.now() - setBackMs } },
  })
  feed.newest = '1.1.0'
  await service.checkForUpdates()
  setBackMs = 60 * MINUTE_MS
  await service.checkForUpdates()
  expect(requests).toHaveLength(2)
  stage()
  feed.newest = '1.2.0'
  await service.checkForUpdates()
  setBackMs *= 2
  await service.checkForUpdates()
  expect(requests).toHaveLength(4)
})

test('an error that a cache repeats is avoided with a new address, until there is another version', async () => {
  const { service, clock, feed, requests, answer, fail, takeEvents } = openUpdates()
  feed.newest = '1.1.0'
  await service.checkForUpdates()
  answer(404, { 'CF-Cache-Status': 'HIT', Server: 'edge' })
  fail('The update server answered with HTTP status 404')
  expect(service.getStatus()).toMatchObject({ available: false, downloading: false })
  expect(service.getStatus().error).toContain('404')
  expect(takeEvents()).toContainEqual([
    'update_download_failed',
    expect.objectContaining({ http_status: 404, streak: 1, cf_cache_status: 'HIT', version: '1.1.0' }),
  ])
  await clock.advance(30_000)
  fail('The update server answered with HTTP status 404')
  // A periodic check does not restart the delays for this version.
  await service.checkForUpdates('periodic')
  fail('The update server answered with HTTP status 404')
  feed.newest = '1.2.0'
  await clock.advance(2 * MINUTE_MS)
  const tokens = requests.map(address => new URL(address).searchParams.get('cb'))
  expect(tokens).toEqual([null, expect.any(String), expect.any(String), null])
  expect(new Set(tokens).size).toBe(3)
})

test('the wait grows after each failure, until only the periodic checks are left', async () => {
  const { service, clock, feed, isDownloading, fail, takeEvents } = openUpdates()
  const takeRetries = () =>
    takeEvents().flatMap(([name, properties]): readonly (string | number)[] => {
      if (name === 'update_retry_exhausted') return ['exhausted']
      return name === 'update_retry_scheduled' ? [Number(properties.delay_ms) / MINUTE_MS] : []
    })
  feed.newest = new Error('The update feed names no version')
  await clock.advance(29 * MINUTE_MS)
  expect(service.getStatus()).toMatchObject({ available: false, error: 'The update feed names no version' })
  expect(takeRetries()).toEqual([0.5, 2, 5, 15, 30])
  // A periodic check restarts the delays.
  feed.newest = '1.1.0'
  await clock.advance(MINUTE_MS)
  for (let minute = 0; minute < 120; minute += 1) {
    if (isDownloading()) fail('The update server answered with HTTP status 403')
    await clock.advance(MINUTE_MS)
  }
  expect(takeRetries().slice(0, 6)).toEqual([0.5, 2, 5, 15, 30, 'exhausted'])
  await service.checkForUpdates()
  fail('The update server answered with HTTP status 403')
  expect(takeRetries()).toEqual([0.5])
})

test('a failed download that the user has started counts once, though it is reported twice', async () => {
  const { service, feed, fail, takeEvents } = openUpdates({
    platform: 'darwin',
    system: { isWritable: () => false, ownerOf: () => undefined },
  })
  feed.newest = '1.1.0'
  await service.checkForUpdates()
  expect(service.getStatus()).toMatchObject({ available: true, downloading: false, authRequired: true })
  const downloading = service.downloadUpdate()
  expect(await service.downloadUpdate()).toEqual({ success: false })
  fail('The update cannot be prepared: ENOSPC')
  expect(await downloading).toEqual({ success: false })
  expect(service.getStatus()).toMatchObject({ available: false, error: expect.stringContaining('ENOSPC') })
  const names = takeEvents().map(([name]) => name)
  expect(names.filter(name => name === 'update_download_failed')).toHaveLength(1)
  expect(names.filter(name => name === 'update_retry_scheduled')).toHaveLength(1)
})

test.for(['darwin', 'linux'] as const)(
  'after five failed downloads in a row, %s: the download page is offered where it has an installer',
  async platform => {
    const { service, clock, feed, isDownloading, fail, stage } = openUpdates({ platform })
    feed.newest = '1.1.0'
    await service.checkForUpdates()
    for (let failures = 0; failures < 5; failures += 1) {
      expect(isDownloading()).toBe(true)
      fail('The update cannot be prepared: ECONNRESET')
      if (failures < 4) await clock.advance(30 * MINUTE_MS)
      if (failures < 4 && !isDownloading()) await service.checkForUpdates()
    }
    const isOffered = platform === 'darwin'
    const { available, reinstallRequired, error } = service.getStatus()
    expect([available, reinstallRequired, error === undefined]).toEqual([isOffered, isOffered, isOffered])

    await service.checkForUpdates()
    stage()
    expect(service.getStatus()).toMatchObject({ downloaded: true, reinstallRequired: false })
  },
)

test('after a refused administrator prompt there is another one only if the user wants it, or for another version', async () => {
  const { service, clock, feed, isDownloading, fail, takeEvents } = openUpdates({
    platform: 'darwin',
    system: { isWritable: () => true },
  })
  feed.newest = '1.1.0'
  await service.checkForUpdates()
  fail('The command has failed', 'code=-60006')
  const refused = { available: true, downloaded: false, authRequired: true, authDeclined: true }
  expect(service.getStatus()).toMatchObject({ ...refused, error: undefined })
  await clock.advance(60 * MINUTE_MS)
  expect(isDownloading()).toBe(false)

  const downloading = service.downloadUpdate()
  expect(service.getStatus().authDeclined).toBe(false)
  fail('The command has failed: errAuthorizationDenied (-60005)')
  expect(await downloading).toEqual({ success: false })
  expect(service.getStatus()).toMatchObject(refused)
  expect(takeEvents().filter(([name]) => name === 'update_auth_declined')).toEqual([
    ['update_auth_declined', { version: '1.1.0', code: '-60006' }],
    ['update_auth_declined', { version: '1.1.0', code: '-60005' }],
  ])
  feed.newest = '1.2.0'
  await service.checkForUpdates()
  expect(service.getStatus()).toMatchObject({ version: '1.2.0', authRequired: true, authDeclined: false })
})

test('if the application cannot be replaced there is no retry, and the user is told why', async () => {
  const { service, clock, feed, isDownloading, fail } = openUpdates()
  feed.newest = '1.1.0'
  await clock.advance(30_000)
  fail('The update cannot be prepared: EROFS: read-only file system')
  expect(service.getStatus()).toMatchObject({ available: false, error: undefined, readOnlyVolume: true })
  await clock.advance(MINUTE_MS)
  expect(isDownloading()).toBe(false)
})

test('if the application cannot be moved, a read-only disk is an ordinary failure', async () => {
  const location = {
    canMove: false,
    getAppLocationState: () => ({ readOnly: false, family: 'unknown', resolved: true }) as const,
    latchReadOnlyFromUpdaterError: () => expect.fail('Nothing can be offered'),
  }
  const { service, clock, feed, fail } = openUpdates({ needs: { location } })
  feed.newest = '1.1.0'
  await clock.advance(30_000)
  fail('EROFS: read-only file system')
  expect(service.getStatus()).toMatchObject({ error: 'EROFS: read-only file system', readOnlyVolume: false })
})

test('the server gets the session, and the chosen channel only for internal users', async () => {
  let isDogfood = async () => true
  let session: string | null = 'session-1'
  const { service, updater } = openUpdates({
    needs: { isDogfood: () => isDogfood(), auth: { getSessionId: () => session } },
  })
  expect(updater.requestHeaders).toMatchObject({ Cookie: 'session_id=session-1', 'VX-Channel': 'linux-x64' })
  session = null
  service.forgetSession()
  expect(updater.requestHeaders).not.toHaveProperty('Cookie')
  await service.checkForUpdates()
  expect(updater.requestHeaders).toMatchObject({ 'VX-Channel': 'beta', 'VX-Client-Id': 'client' })
  isDogfood = () => Promise.reject(new Error('no answer'))
  expect(await service.resolveEffectiveChannel()).toBe('linux-x64')
})
