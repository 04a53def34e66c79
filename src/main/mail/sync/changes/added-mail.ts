import type { ParsedEmail } from '#main/mail-api/wire/message.ts'
import type { WireRecord } from '#shared/read-fields.ts'
import { computeEmailFolders } from '../cache/email-folders.ts'
import type { NewEmailsEvent } from '../sync-types.ts'
import { patchRecord } from './patch-record.ts'

/**
 * Whether a deletion in this feed concerns the message. The feed of one folder does not speak for mail that has arrived
 * in another.
 */
export const isDeletedBy = (feedFolderId: string | undefined, email: ParsedEmail): boolean =>
  !feedFolderId || computeEmailFolders(email).includes(feedFolderId)

/**
 * The mail that the pages of one run have written. Listeners store an announced record again, so it follows the
 * later pages of the run: otherwise the announcement would undo them.
 */
export class AddedMail {
  readonly #emails = new Map<string, ParsedEmail>()
  readonly #newIds = new Set<string>()

  get ids(): readonly string[] {
    return [...this.#emails.keys()]
  }

  get draftIds(): readonly string[] {
    return this.ids.filter(emailId => this.#emails.get(emailId)?.isDraft)
  }

  /** Ids of the mail that is new, and not only written again. */
  get newIds(): readonly string[] {
    return this.ids.filter(emailId => this.#newIds.has(emailId))
  }

  add(emails: readonly ParsedEmail[], newIds: readonly string[]): void {
    for (const email of emails) this.#emails.set(email.id, email)
    for (const emailId of newIds) this.#newIds.add(emailId)
  }

  patch(emailId: string, patch: WireRecord): void {
    const email = this.#emails.get(emailId)
    if (email) this.#emails.set(emailId, patchRecord(email, patch))
  }

  delete(emailId: string, folderId: string | undefined): void {
    const email = this.#emails.get(emailId)
    if (email && isDeletedBy(folderId, email)) this.#emails.delete(emailId)
  }

  /** Builds the announcement. `place` files the mail that the user has moved since it was written. */
  toEvent(accountId: string, place: (email: ParsedEmail) => ParsedEmail): NewEmailsEvent {
    const emails = [...this.#emails.values()].map(email => ({ snippet: '', ...place(email) }))
    const byFolder = new Map<string, string[]>()
    for (const email of emails) {
      for (const folderId of computeEmailFolders(email)) byFolder.getOrInsert(folderId, []).push(email.id)
    }
    return { accountId, emails, byFolder: Object.fromEntries(byFolder), newlyAddedIds: this.newIds }
  }
}
