// What the application has promised of mail so far.

import type { Desk, Place } from './desks.ts'
import { type Answer, afterChange, certainly, type Possible } from './possible.ts'

/** A deleted message has no place. */
export type MessageState = Readonly<{ place: Place | null; unread: boolean; starred: boolean }>

export type SortedMessage = Readonly<{ desk: Desk; subject: string }> & { possible: Possible<MessageState> }

export type WrittenMessage = Readonly<{ desk: Desk; subject: string }> & {
  /** Those of the last save that was answered. */
  savedWords: readonly string[]
  /** Both undefined while no composer has it. */
  emailId: string | undefined
  draftId: string | undefined
  /** "left": the user knows of a send whose outcome was unknown, and still has its draft. */
  state: 'draft' | 'sent' | 'draft or sent' | 'left' | 'discarded' | 'draft or discarded'
}

export class Promises {
  readonly sorted = new Map<string, SortedMessage>()
  readonly written = new Map<string, WrittenMessage>()

  noteDelivery(desk: Desk, subject: string): void {
    const possible = certainly<MessageState>({ place: 'inbox', unread: true, starred: false })
    this.sorted.set(subject, { desk, subject, possible })
  }

  noteChange(subject: string, change: Partial<MessageState>, answer: Answer): void {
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

  /** The composers have gone. Whoever writes on opens the draft from its list. */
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
