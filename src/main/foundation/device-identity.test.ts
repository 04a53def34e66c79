import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { DeviceConfigService } from './device-identity.ts'

let folder: string
beforeEach(() => {
  folder = temporaryFolder()
})

const quiet = { debug() {}, info() {}, warn() {}, error() {} }
const start = () => {
  const service = new DeviceConfigService(() => folder, quiet)
  service.initialize()
  return { cuid: service.getCUID(), deviceId: service.getDeviceId() }
}

test('the identifiers are kept across restarts, and replaced if they are missing or damaged', () => {
  const first = start()
  expect(first.cuid).toMatch(/^[0-9a-f]{32}$/)
  expect(first.deviceId.startsWith(`${process.platform}-`)).toBe(true)
  expect(start()).toEqual(first)

  const path = join(folder, 'device-config.json')
  writeFileSync(path, JSON.stringify({ cuid: first.cuid, deviceId: '', other: 1 }))
  const second = start()
  expect(second.cuid).toBe(first.cuid)
  expect(second.deviceId).not.toBe(first.deviceId)
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({ ...second, other: 1 })

  writeFileSync(path, '[1]')
  const third = start()
  expect(third.cuid).not.toBe(first.cuid)
  expect(start()).toEqual(third)
})
