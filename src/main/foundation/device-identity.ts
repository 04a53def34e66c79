// Keeps two identifiers for the whole life of an installation: one for usage events, and one by which the backend
// recognises this device.

import { randomBytes, randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { arch, cpus, hostname, release, totalmem, type } from 'node:os'
import { join } from 'node:path'
import type { Log } from '#shared/types/log.ts'
import { toJsonText, writeJsonTextSync } from './deferred-json.ts'
import { envProvider } from './env-provider.ts'
import { getLogger } from './logger.ts'
import { toMib } from './to-mib.ts'

export type SystemInfo = Readonly<{
  osType: string
  osVersion: string
  osArch: string
  platform: string
  hostname: string
  cpuCount: number
  totalMemoryMB: number
}>

const gatherSystemInfo = (): SystemInfo => ({
  osType: type(),
  osVersion: release(),
  osArch: arch(),
  platform: process.platform,
  hostname: hostname(),
  cpuCount: cpus().length,
  totalMemoryMB: toMib(totalmem()),
})

export class DeviceConfigService {
  readonly #folder: () => string
  readonly #log: Log
  #ids = { cuid: '', deviceId: '' }
  #systemInfo: SystemInfo | undefined

  constructor(folder: () => string, log: Log = getLogger('main')) {
    this.#folder = folder
    this.#log = log
  }

  initialize(): void {
    this.#log.info('[DeviceConfig] initialize entry')
    if (this.#systemInfo) return
    this.#ids = this.#loadOrCreateIds()
    this.#systemInfo = gatherSystemInfo()
    const { osType, osVersion, osArch } = this.#systemInfo
    const { cuid, deviceId } = this.#ids
    this.#log.info('[DeviceConfig] Initialized', {
      cuid,
      deviceId,
      os: osType,
      version: osVersion,
      arch: osArch,
    })
  }

  getCUID(): string {
    this.#log.info('[DeviceConfig] getCUID', { result: this.#ids.cuid })
    return this.#ids.cuid
  }

  getDeviceId(): string {
    return this.#ids.deviceId
  }

  getSystemInfo(): SystemInfo {
    this.#log.info('[DeviceConfig] getSystemInfo entry', { initialized: this.#systemInfo !== undefined })
    return this.#systemInfo ?? gatherSystemInfo()
  }

  #loadOrCreateIds(): { cuid: string; deviceId: string } {
    const path = join(this.#folder(), 'device-config.json')
    this.#log.info('[DeviceConfig] _loadOrCreateIds entry', { configPath: path })
    const stored = readRecord(path)
    const knownCuid = typeof stored.cuid === 'string' ? stored.cuid : ''
    const knownDeviceId = typeof stored.deviceId === 'string' ? stored.deviceId : ''
    const ids = {
      cuid: knownCuid || randomBytes(16).toString('hex'),
      deviceId: knownDeviceId || `${process.platform}-${randomUUID()}`,
    }
    if (knownCuid && knownDeviceId) {
      this.#log.info('[DeviceConfig] Loaded existing ids')
      return ids
    }
    try {
      writeJsonTextSync(path, toJsonText({ ...stored, ...ids }))
      this.#log.info('[DeviceConfig] Persisted ids', { cuidNew: !knownCuid, deviceIdNew: !knownDeviceId })
    } catch (error) {
      this.#log.error('[DeviceConfig] Failed to persist ids', { error })
    }
    return ids
  }
}

/** A missing or damaged file counts as empty, and gets new identifiers. */
const readRecord = (path: string): Readonly<Record<string, unknown>> => {
  try {
    const stored: unknown = JSON.parse(readFileSync(path, 'utf8'))
    return typeof stored === 'object' && stored !== null && !Array.isArray(stored) ? { ...stored } : {}
  } catch {
    return {}
  }
}

export const deviceConfigService = new DeviceConfigService(() => envProvider.userDataPath)
