import { copyFileSync, existsSync, linkSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { Log, LogFacts } from '#shared/types/log.ts'
import type { ConfigWriteOutcome, UserConfig } from '#shared/types/user-config.ts'
import { scheduleDeferredJsonWriteSettled, toJsonText, writeJsonTextSync } from '../deferred-json.ts'
import { defaultConfig, repairConfig, unknownFieldsOf } from './record.ts'
import { WRITE_OK } from './write-outcome.ts'

/** The preferences file. It is read once; each change is kept in memory and written in the background. */
export class ConfigFile {
  readonly #folder: () => string
  readonly #log: Log
  #path = ''
  #current: UserConfig | undefined
  /** The last record that is known to be in the file. A failed write returns to it. */
  #onDisk: UserConfig | undefined
  #unknownFields: Readonly<Record<string, unknown>> = {}

  constructor(folder: () => string, log: Log) {
    this.#folder = folder
    this.#log = log
  }

  get current(): UserConfig {
    this.#current ??= this.#load()
    return this.#current
  }

  /** Returns a copy, so that callers outside the store cannot change the record or the defaults. */
  getCopy<Key extends keyof UserConfig>(key: Key): UserConfig[Key] {
    return structuredClone(this.current[key])
  }

  /** Changes the record at once. The returned outcome follows when it is written. */
  commit(change: Partial<UserConfig>, field: keyof UserConfig): Promise<ConfigWriteOutcome> {
    const record = { ...this.current, ...change }
    this.#current = record
    return this.#persist(record, field)
  }

  /** Sets one value, and logs the change. Does nothing when the value is the same. */
  set<Key extends keyof UserConfig>(
    key: Key,
    value: UserConfig[Key],
    line?: string,
    facts: LogFacts = {},
  ): Promise<ConfigWriteOutcome> {
    if (isDeepStrictEqual(this.current[key], value))
      // The same value may still be on its way to the disk, where the write can fail.
      return this.#onDisk === this.current ? Promise.resolve(WRITE_OK) : this.#persist(this.current, key)
    const outcome = this.commit({ [key]: value }, key)
    if (line) this.info(line, facts)
    return outcome
  }

  info(line: string, facts: LogFacts = {}): void {
    this.#log.info(`[UserConfig] ${line}`, facts)
  }

  async #persist(record: UserConfig, field: keyof UserConfig): Promise<ConfigWriteOutcome> {
    try {
      const content = { ...this.#unknownFields, ...record }
      await scheduleDeferredJsonWriteSettled(this.#path, content, 'user-config')
      this.#onDisk = record
      return WRITE_OK
    } catch (error) {
      const errorClass = writeErrorClass(error)
      if (this.#current === record && this.#onDisk) this.#current = this.#onDisk
      this.#log.error('[UserConfig] persist failed', { field, errorClass })
      return { ok: false, errorClass }
    }
  }

  #load(): UserConfig {
    this.#path = join(this.#folder(), 'user-config.json')
    if (!existsSync(this.#path)) {
      const config = { ...defaultConfig(), installPending: true, firstRunPending: true }
      this.#writeSync(config)
      this.info('Created new user-config', { clientId: config.clientId })
      return config
    }
    try {
      // Some editors write a byte order mark at the beginning.
      const stored = JSON.parse(readFileSync(this.#path, 'utf8').replace(/^\uFEFF/, ''))
      const { config, migrations } = repairConfig(stored)
      this.#unknownFields = unknownFieldsOf(stored)
      this.#onDisk = config
      if (migrations) {
        for (const line of migrations) this.info(line)
        this.#writeSync(config)
      }
      return config
    } catch (error) {
      this.#log.error('[UserConfig] Failed to read user-config, resetting', error)
      this.#keepUnreadableFile()
      const config = defaultConfig()
      this.#writeSync(config)
      return config
    }
  }

  /** Copies an unreadable file. The file itself stays, because a start without one counts as a new installation. */
  #keepUnreadableFile(): void {
    const kept = join(this.#folder(), 'user-config.unreadable.json')
    try {
      rmSync(kept, { force: true })
      try {
        linkSync(this.#path, kept)
      } catch {
        // Not every file system has hard links.
        copyFileSync(this.#path, kept)
      }
    } catch (error) {
      this.#log.warn('[UserConfig] The unreadable user-config could not be kept', error)
    }
  }

  #writeSync(config: UserConfig): void {
    try {
      writeJsonTextSync(this.#path, toJsonText({ ...this.#unknownFields, ...config }))
      this.#onDisk = config
    } catch (error) {
      this.#log.error('[UserConfig] persist failed field:version', { errorClass: writeErrorClass(error) })
    }
  }
}

const writeErrorClass = (error: unknown): string => {
  if (!(error instanceof Error)) return 'unknown'
  return (error as NodeJS.ErrnoException).code ?? error.name
}
