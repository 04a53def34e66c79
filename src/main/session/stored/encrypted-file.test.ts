import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { setTracker } from '#main/foundation/tracking/facade.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { testKeychain } from '#tests/support/test-keychain.ts'
import { KeychainStorage } from './encrypted-file.ts'

let path: string
let failures: unknown[]
beforeEach(() => {
  path = join(temporaryFolder(), 'new', 'secret')
  failures = []
  setTracker({ track: (name, properties) => void failures.push([name, properties?.operation]) })
  afterUse(() => setTracker(undefined))
})

test('a secret is stored encrypted on the disk until it is deleted', () => {
  const storage = new KeychainStorage(path, testKeychain)
  expect(storage.load()).toBeUndefined()
  storage.delete()
  expect(storage.save('first')).toBe(true)
  expect(storage.save('zweites Geheimnis ü')).toBe(true)
  expect(readFileSync(path, 'utf8')).not.toContain('Geheimnis')
  expect(new KeychainStorage(path, testKeychain).load()).toBe('zweites Geheimnis ü')
  storage.delete()
  expect(storage.exists()).toBe(false)
  expect(failures).toEqual([])
})

test('without encryption nothing is written, and existing files are not read', () => {
  const locked = new KeychainStorage(path, { ...testKeychain, isAvailable: () => false })
  expect(locked.save('secret')).toBe(false)
  expect(existsSync(join(path, '..'))).toBe(false)
  new KeychainStorage(path, testKeychain).save('secret')
  expect([locked.load(), locked.exists()]).toEqual([undefined, true])
})

test('an unreadable file is kept, and a failed save keeps the earlier secret', () => {
  const storage = new KeychainStorage(path, testKeychain)
  storage.save('earlier')
  mkdirSync(`${path}.tmp`)
  expect(storage.save('later')).toBe(false)
  expect(storage.load()).toBe('earlier')
  writeFileSync(path, 'of another user')
  expect([storage.load(), storage.exists()]).toEqual([undefined, true])
  expect(failures).toEqual([
    ['error_keychain_failed', 'save'],
    ['error_keychain_failed', 'load'],
  ])
})
