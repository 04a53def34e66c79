// Stores each IMAP login encrypted, so that mail still arrives while the backend cannot be reached. Without
// a keychain nothing is written.

import { createHash } from 'node:crypto'
import { mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { replaceFile } from '#main/foundation/replace-file.ts'
import type { Keychain } from '#platform/keychain/keychain.ts'
import { recordOf } from '#shared/outside-values.ts'
import { type MailCredentials, parseMailCredentials } from './mail-credentials.ts'

export type CredentialKeychain = Pick<Keychain, 'ready' | 'isAvailable' | 'encrypt' | 'decrypt'>

const FOLDER = 'mail-credentials'
const CREDENTIAL_FILE_NAME = /^[0-9a-f]{64}\.enc$/

/**
 * Deletes the logins of all users. For a start with nobody signed in, since a sign-out may have been killed
 * before it deleted them. Does nothing without the keychain, because only the keychain can tell whether a
 * user is signed in.
 */
export const deleteAllCredentials = async (
  userDataFolder: string,
  keychain: Pick<CredentialKeychain, 'isAvailable'>,
): Promise<void> => {
  if (keychain.isAvailable()) await rm(join(userDataFolder, FOLDER), { recursive: true, force: true })
}

export class MailCredentialStore {
  readonly #directory: string
  readonly #keychain: CredentialKeychain
  /** The last change of a file. Each waits for the previous one, whether that succeeds or not. */
  #writes: Promise<unknown> = Promise.resolve()
  /**
   * The generations let a deletion win over a save that was requested earlier but has not been written yet.
   */
  #generation = 0
  readonly #accountGenerations = new Map<string, number>()

  constructor(userDataFolder: string, userId: string, keychain: CredentialKeychain) {
    this.#directory = join(userDataFolder, FOLDER, digestOf(userId))
    this.#keychain = keychain
  }

  /** A file that is damaged, or belongs to another key or account, counts as absent. */
  async load(accountId: string): Promise<MailCredentials | null> {
    if (!(await this.#canEncrypt())) return null
    try {
      const text = this.#keychain.decrypt(await readFile(this.#fileOf(accountId)))
      return parseMailCredentials(JSON.parse(text), accountId)
    } catch {
      return null
    }
  }

  async save(credentials: MailCredentials): Promise<void> {
    const accountId = credentials.account_id
    const generation = this.#generation
    const accountGeneration = this.#accountGenerations.get(accountId)
    if (!(await this.#canEncrypt())) return
    const bytes = this.#keychain.encrypt(JSON.stringify(credentials))
    await this.#enqueue(async () => {
      if (generation !== this.#generation) return
      if (accountGeneration !== this.#accountGenerations.get(accountId)) return
      await mkdir(this.#directory, { recursive: true, mode: 0o700 })
      await replaceFile(this.#fileOf(accountId), bytes)
    })
  }

  remove(accountId: string): Promise<void> {
    this.#accountGenerations.set(accountId, (this.#accountGenerations.get(accountId) ?? 0) + 1)
    return this.#enqueue(() => rm(this.#fileOf(accountId), { force: true }))
  }

  clear(): Promise<void> {
    this.#generation++
    return this.#enqueue(async () => {
      const names = (await listFolder(this.#directory)).filter(name => CREDENTIAL_FILE_NAME.test(name))
      await Promise.all(names.map(name => rm(join(this.#directory, name), { force: true })))
    })
  }

  async #canEncrypt(): Promise<boolean> {
    await this.#keychain.ready
    return this.#keychain.isAvailable()
  }

  #enqueue(change: () => Promise<void>): Promise<void> {
    const done = this.#writes.then(change)
    this.#writes = Promise.allSettled([done])
    return done
  }

  #fileOf(accountId: string): string {
    return join(this.#directory, `${digestOf(accountId)}.enc`)
  }
}

const digestOf = (id: string): string => createHash('sha256').update(id).digest('hex')

const listFolder = async (path: string): Promise<string[]> => {
  try {
    return await readdir(path)
  } catch (error) {
    if (recordOf(error).code === 'ENOENT') return []
    throw error
  }
}
