import { join } from 'node:path'
import type { WireRecord } from '#shared/read-fields.ts'
import { type UserJsonFile, userJsonFile } from './user-json-file.ts'

type UserCacheOptions = Readonly<{
  userDataPath: string
  folder: string
  /** To be changed whenever the form of the content changes. */
  schema: number
  /** The beginning of the log lines. */
  tag: string
}>

/**
 * Stores what a screen shows of a user before the server answers. The file is kept after a sign-out. Nothing here
 * fails: without the file, the screen waits for the server.
 */
export class UserCache {
  readonly #options: UserCacheOptions
  #file: UserJsonFile | undefined

  constructor(options: UserCacheOptions) {
    this.#options = options
  }

  openForUser(userId: string): void {
    const { userDataPath, folder, schema, tag } = this.#options
    this.#file = userJsonFile({ folder: join(userDataPath, folder), userId, schema, tag })
  }

  close(): void {
    this.#file = undefined
  }

  /** Empty when nothing is cached. */
  protected async readContent(): Promise<WireRecord> {
    // The file has logged its failure, here and below.
    return (await this.#file?.read().catch(() => undefined)) ?? {}
  }

  protected async writeContent(content: WireRecord): Promise<void> {
    await this.#file?.write(content).catch(() => undefined)
  }
}
