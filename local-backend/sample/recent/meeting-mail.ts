// Invitations in the Gmail mailbox: to one date of a series, to a meeting that is cancelled, and to one for
// which a guest proposes another time.

import { BEN, GRACE, JONAS, OWEN, PRIYA, TOM } from './people.ts'
import type { Script } from './script.ts'

/**
 * `method` uses the iTIP names of calendar mail: `CANCEL` withdraws a meeting and `COUNTER`
 * proposes another time, while a plain invitation leaves it out. A counter-proposal needs two
 * hours: `hour` is the proposed one and `originalHour` the one it would replace, so the lighting
 * samples would move from 11 to 16. The letter says "four in the afternoon", and has to change
 * along with `hour`. `isOccurrence` marks the weekly meeting as one date of a series.
 */
export const MEETING_MAIL: readonly Script[] = [
  {
    subject: 'Invitation: Harbour weekly',
    meeting: {
      summary: 'Harbour weekly',
      location: 'https://www.viriroro.example/call/harbour-weekly',
      isOccurrence: true,
      workdaysAhead: 2,
      hour: 9,
      guests: [PRIYA, TOM, BEN, JONAS],
    },
    letters: [
      {
        from: OWEN,
        hoursAgo: 30.4,
        text: [
          'What is done, what is next, and what is in the way. Half an hour if nobody tells stories.',
          'Owen',
        ],
      },
    ],
  },
  {
    subject: 'Cancelled: Site walk at the lock',
    meeting: {
      method: 'CANCEL',
      summary: 'Site walk at the lock',
      location: 'Lock keeper’s house',
      workdaysAhead: 1,
      hour: 15,
      guests: [GRACE, BEN],
    },
    letters: [
      {
        from: JONAS,
        hoursAgo: 33.2,
        text: ['The lock is closed for repairs. I look for a day next month.', 'Jonas'],
      },
    ],
  },
  {
    subject: 'New time proposed: Lighting samples',
    meeting: {
      method: 'COUNTER',
      summary: 'Lighting samples',
      location: 'Studio',
      workdaysAhead: 4,
      hour: 16,
      originalHour: 11,
    },
    letters: [
      {
        from: PRIYA,
        hoursAgo: 35.8,
        text: ['Could we look at them after dark? Four in the afternoon would do.', 'Priya'],
      },
    ],
  },
]
