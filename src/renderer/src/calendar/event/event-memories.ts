// Keeps what the user has typed or allowed for an event, and what was loaded for it, so that it is still there when
// the event is opened again. The event's card and dialog share it.

import { defineStore } from 'pinia'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { InvitationAnswer } from '#shared/types/calendar-event.ts'
import type { MeetingGroup } from '#shared/types/meeting-group.ts'

const MEMORY_MAX = 50

export type EventMemory<Value> = Readonly<{
  get(key: string): Value | undefined
  set(key: string, value: Value): void
  delete(key: string): void
}>

/** An HTML description as the server sent it. It comes from strangers and is not sanitised yet. */
export type FetchedDescription = Readonly<{
  html: string
  contentType: 'text' | 'html' | undefined
  /** The plain description at the time of the request. When the event's list has another one, the HTML is outdated. */
  plainText: string | undefined
}>

export type AnswerNote = Readonly<{ text: string; isOpen: boolean; answer: InvitationAnswer | null }>

/** Both times are local to `zone`, such as "2024-05-06T10:00". */
export type ProposeForm = Readonly<{ startLocal: string; endLocal: string; zone: string; message: string }>

export const useEventMemories = defineStore('eventMemories', () => {
  const user = useUserScope()

  const createMemory = <Value>(): EventMemory<Value> => {
    const memory = user.state(() => ({ entries: new Map<string, Value>() as ReadonlyMap<string, Value> }))
    return {
      get: key => memory.entries.get(key),
      set(key, value) {
        const entries = new Map(memory.entries)
        const [oldest] = entries.keys()
        if (oldest !== undefined && !entries.has(key) && entries.size >= MEMORY_MAX) entries.delete(oldest)
        memory.entries = entries.set(key, value)
      },
      delete(key) {
        const entries = new Map(memory.entries)
        if (entries.delete(key)) memory.entries = entries
      },
    }
  }

  return {
    /** The first four are kept by `calendarEventKey`. */
    descriptions: createMemory<FetchedDescription>(),
    remoteImageConsents: createMemory<true>(),
    answerNotes: createMemory<AnswerNote>(),
    proposeForms: createMemory<ProposeForm>(),
    /** Whether the user has added or removed an online meeting, by `onlineMeetingKey`. */
    onlineMeetings: createMemory<boolean>(),
    /** Meetings that are being added or removed on the server, by `onlineMeetingKey`. */
    onlineMeetingChanges: createMemory<true>(),
    /** Keyed by `icalUid`. */
    meetingGroups: createMemory<MeetingGroup>(),
  }
})

/** The key changes with the event's next version, which itself says whether there is a meeting. */
export const onlineMeetingKey = (eventKey: string, etag = ''): string => JSON.stringify([eventKey, etag])
