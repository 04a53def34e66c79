import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { appFacts } from '#platform/process/app-facts.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import {
  clearInstallMarkerSync,
  persistPendingUpdateEventSync,
  recordInstallMarkerSync,
  settlePersistedUpdateTelemetry,
} from './update-marker.ts'
import { isVersionNewer } from './versions.ts'

const NOW = Date.UTC(2026, 5, 10)
const HOUR_MS = 3_600_000
let folder: string

beforeEach(() => {
  folder = temporaryFolder()
  appFacts.moveFolders({ userDataFolder: folder, logsFolder: folder })
})

const settle = (runningVersion = '1.2.3') => {
  const events: unknown[] = []
  settlePersistedUpdateTelemetry({
    runningVersion,
    isVersionNewer,
    emit: (name, properties) => void events.push([name, properties]),
    nowMs: NOW,
  })
  return events
}

test.for([
  ['1.2.3', 36, 'succeeded', undefined],
  ['1.2.4', 1, 'failed', 'not_applied'],
  ['1.2.4', 7 * 24 + 1, 'failed', 'expired'],
  ['1.2.2', 7 * 24 + 1, 'failed', 'superseded'],
  ['next', 1, 'failed', 'superseded'],
] as const)(
  'the record for an installation of %s %i hours ago leads to this report in 1.2.3: %s %s',
  ([target, hours, outcome, reason]) => {
    expect(recordInstallMarkerSync(target, NOW - hours * HOUR_MS, 'forced')).toBe(true)
    expect(settle()).toEqual([
      [
        `update_install_${outcome}`,
        {
          target_version: target,
          age_days: Math.round((hours / 24) * 100) / 100,
          source: 'forced',
          ...(reason && { running_version: '1.2.3', reason }),
        },
      ],
    ])
    expect(settle()).toEqual([])
  },
)

test('reports nothing for an installation without a version, for one that was cancelled, or for a damaged record', () => {
  expect([recordInstallMarkerSync(''), recordInstallMarkerSync('unknown')]).toEqual([false, false])
  recordInstallMarkerSync('1.2.4')
  clearInstallMarkerSync()
  expect(readdirSync(folder)).toEqual([])
  for (const damaged of ['{"targetVersion":"1.2.4"}', '{"targetVersion":"1.2', '[]']) {
    writeFileSync(join(folder, 'update-install.json'), damaged)
    expect(settle()).toEqual([])
    expect(existsSync(join(folder, 'update-install.json'))).toBe(false)
  }
})

test('sends the newest fifty stored events in order, with how long each has waited', () => {
  writeFileSync(join(folder, 'update-events.json'), 'damaged')
  for (let number = 1; number <= 52; number += 1)
    persistPendingUpdateEventSync('update_boot_deferred', { number }, NOW - number)
  const expected = Array.from({ length: 50 }, (_, place) => place + 3).map(number => [
    'update_boot_deferred',
    { number, deferred_ms: number },
  ])
  expect(settle()).toEqual(expected)
  expect(settle()).toEqual([])
})

test('a failing tracker loses no event, and no installation is reported twice', () => {
  recordInstallMarkerSync('1.2.3', NOW)
  persistPendingUpdateEventSync('update_boot_deferred', {}, NOW)
  const emit = () => {
    throw new Error('No tracker')
  }
  settlePersistedUpdateTelemetry({ runningVersion: '1.2.3', isVersionNewer, emit, nowMs: NOW })
  expect(settle()).toEqual([['update_boot_deferred', { deferred_ms: 0 }]])
})

test('an application continues even if its folder cannot be written', () => {
  writeFileSync(join(folder, 'file'), '')
  appFacts.moveFolders({ userDataFolder: join(folder, 'file'), logsFolder: folder })
  expect(recordInstallMarkerSync('1.2.4')).toBe(false)
  const printed = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  persistPendingUpdateEventSync('update_boot_deferred', {})
  expect(printed.mock.calls.join()).toContain(
    'Pending-event persist failed event:update_boot_deferred reason:',
  )
  printed.mockRestore()
  expect(settle()).toEqual([])
  expect(readFileSync(join(folder, 'file'), 'utf8')).toBe('')
})
