// What the application has promised so far. A call that it has answered is a promise; one that a kill has cut off may or
// may not have had its effect, so both outcomes are right.

import type { Desk, Place } from './desks.ts'

/** A deleted message has no place. */
export type MessageState = Readonly<{ place: Place | null; unread: boolean; starred: boolean }>

type PossibleStates = { [Field in keyof MessageState]: ReadonlySet<MessageState[Field]> }

export type SortedMessage = Readonly<{ desk: Desk; subject: string; possible: PossibleStates }>

export type WrittenMessage = Readonly<{ desk: Desk; subject: string }> & {
  /** Those of the last save that was answered. */
  savedWords: readonly string[]
  /** Both undefined while no composer has it. */
  emailId: string | undefined
  draftId: string | undefined
  /** "left": the user knows of a send whose outcome was unknown, and still has its draft. */
  state: 'draft' | 'sent' | 'draft or sent' | 'left' | 'discarded' | 'draft or discarded'
}

export type Answer = 'given' | 'cut off'

export class Promises {
  readonly sorted = new Map<string, SortedMessage>()
  readonly written = new Map<string, WrittenMessage>()
  answeredCalls = 0

  noteDelivery(desk: Desk, subject: string): void {
    const possible = {
      place: new Set(['inbox'] as const),
      unread: new Set([true]),
      starred: new Set([false]),
    }
    this.sorted.set(subject, { desk, subject, possible })
  }

  noteChange(subject: string, change: Partial<MessageState>, answer: Answer): void {
    const message = this.sorted.get(subject)
    if (!message) return
    const merge = <Value>(before: ReadonlySet<Value>, value: Value | undefined): ReadonlySet<Value> => {
      if (value === undefined) return before
      return new Set(answer === 'given' ? [value] : [...before, value])
    }
    const { place, unread, starred } = message.possible
    Object.assign(message.possible, {
      place: merge(place, change.place),
      unread: merge(unread, change.unread),
      starred: merge(starred, change.starred),
    })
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
