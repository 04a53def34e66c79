// Remembers what the application has confirmed about mail.

import type { Desk, Place } from './desks.ts'
import { type Answer, afterChange, certainly, type Possible } from './possible.ts'

/** The state of a message. `place` is null after it was deleted. */
export type MessageState = Readonly<{ place: Place | null; unread: boolean; starred: boolean }>

export type SortedMessage = Readonly<{ desk: Desk; subject: string }> & { possible: Possible<MessageState> }

export type WrittenMessage = Readonly<{ desk: Desk; subject: string }> & {
  /** The words of the last confirmed save. */
  savedWords: readonly string[]
  /** The ids of the draft in its composer. Both are undefined while no composer is open. */
  emailId: string | undefined
  draftId: string | undefined
  /** "left" means that the result of a send was unknown: the user was told so and still has the draft. */
  state: 'draft' | 'sent' | 'draft or sent' | 'left' | 'discarded' | 'draft or discarded'
}

export class Promises {
  readonly sorted = new Map<string, SortedMessage>()
  readonly written = new Map<string, WrittenMessage>()

  recordDelivery(desk: Desk, subject: string): void {
    const possible = certainly<MessageState>({ place: 'inbox', unread: true, starred: false })
    this.sorted.set(subject, { desk, subject, possible })
  }

  recordChange(subject: string, change: Partial<MessageState>, answer: Answer): void {
    const message = this.sorted.get(subject)
    if (message) message.possible = afterChange(message.possible, change, answer)
  }

  startWriting(desk: Desk, subject: string): WrittenMessage {
    const message: WrittenMessage = {
      desk,
      subject,
      savedWords: [],
      emailId: undefined,
      draftId: undefined,
      state: 'draft',
    }
    this.written.set(subject, message)
    return message
  }

  /** Records that the composers are closed. To continue writing, the draft must be opened from its list. */
  closeComposers(messages: Iterable<WrittenMessage> = this.written.values()): void {
    for (const message of messages) Object.assign(message, { emailId: undefined, draftId: undefined })
  }

  sortedAt(desk: Desk): readonly SortedMessage[] {
    return [...this.sorted.values()].filter(message => message.desk === desk)
  }

  writtenAt(desk: Desk): readonly WrittenMessage[] {
    return [...this.written.values()].filter(message => message.desk === desk)
  }
}
