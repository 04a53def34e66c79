// What the user has written or allowed for an event, and what was fetched for it. The card and the dialog share it, so
// that it is still there when the window shows the event again.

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

/** HTML from strangers, as the server sent it. */
export type FetchedDescription = Readonly<{
  html: string
  contentType: 'text' | 'html' | undefined
  /** What the list said when it was asked for. Once that says something else, the HTML is out of date. */
  plainText: string | undefined
}>

export type AnswerNote = Readonly<{ text: string; isOpen: boolean; answer: InvitationAnswer | null }>

/** Both times such as "2024-05-06T10:00", by the clock of the zone. */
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
    /** These four by `calendarEventKey`. */
    descriptions: createMemory<FetchedDescription>(),
    remoteImageConsents: createMemory<true>(),
    answerNotes: createMemory<AnswerNote>(),
    proposeForms: createMemory<ProposeForm>(),
    /** Whether the user has added a meeting or removed it, by `onlineMeetingKey`. */
    onlineMeetings: createMemory<boolean>(),
    /** Which of them the server is changing, by the same key. */
    onlineMeetingChanges: createMemory<true>(),
    /** By `icalUid`. */
    meetingGroups: createMemory<MeetingGroup>(),
  }
})

/** Ends with the event's next version, which says itself whether there is a meeting. */
export const onlineMeetingKey = (eventKey: string, etag = ''): string => JSON.stringify([eventKey, etag])
