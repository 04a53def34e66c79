// The mail that arrives while `npm start` runs.

import { english } from '../languages/english.ts'
import { Random } from '../random.ts'
import type { SampleContact, SampleMailbox } from '../records.ts'
import { conversation } from '../threads.ts'
import { BROTHER, DANIEL, GRACE, JONAS, OWEN, TOM } from './people.ts'
import { type Script, threadOf } from './script.ts'

/**
 * The provider decides whose mailbox gets the message: `createArrival` asks `ownerOf` for its
 * owner and hands the provider back with the message.
 */
type Arrival = Readonly<{ provider: SampleMailbox['provider']; script: Script }>

/**
 * The index is the order of arrival: position 0 brings the larch samples to Gmail, position 1 the
 * roof rack to IMAP, and position 5 the lamps. Generated mail starts at position 6, so a new entry
 * moves that start by one. Each script has a single letter from somebody other than the owner,
 * because only one letter of a thread is delivered.
 */
const ARRIVALS: readonly Arrival[] = [
  {
    provider: 'gmail',
    script: {
      subject: 'The larch samples are here',
      letters: [
        {
          from: TOM,
          hoursAgo: 0,
          text: [
            'The courier has just brought them. The charred one is beautiful, and it blackens your fingers.',
            'Tom',
          ],
          isUnread: true,
        },
      ],
    },
  },
  {
    provider: 'imap',
    script: {
      subject: 'Can I borrow the roof rack?',
      letters: [
        {
          from: BROTHER,
          hoursAgo: 0,
          text: ['Only for a weekend, and this time I will bring back the straps.', 'Sam'],
          isUnread: true,
        },
      ],
    },
  },
  {
    provider: 'gmail',
    script: {
      subject: 'One more guest for the review',
      letters: [
        {
          from: GRACE,
          hoursAgo: 0,
          text: [
            'The rowing club would like to send someone. They worry about the headroom at high tide.',
            'Grace',
          ],
          isUnread: true,
        },
      ],
    },
  },
  {
    provider: 'outlook',
    script: {
      subject: 'The plotter works again',
      letters: [
        {
          from: DANIEL,
          hoursAgo: 0,
          text: ['It was a paper clip. Your sheets are on the big table.', 'Daniel'],
          isUnread: true,
        },
      ],
    },
  },
  {
    provider: 'gmail',
    script: {
      subject: 'Headroom at high tide',
      letters: [
        {
          from: JONAS,
          hoursAgo: 0,
          text: [
            'I have checked it: 3.1 m in the middle of span B. An eight gets through with its oars up.',
            'Jonas',
          ],
          isUnread: true,
        },
      ],
    },
  },
  {
    provider: 'gmail',
    script: {
      subject: 'Lamps for the reading room',
      letters: [
        {
          from: OWEN,
          hoursAgo: 0,
          text: ['The green ones can be had again. Shall I reserve twenty before they vanish?', 'Owen'],
          isUnread: true,
        },
      ],
    },
  },
]

/**
 * Creates the next message to arrive. Positions begin at 0, and generated mail follows after the hand-written
 * messages.
 */
export const createArrival = (
  position: number,
  ownerOf: (provider: Arrival['provider']) => SampleContact,
) => {
  // Past the end of the list the lookup gives undefined, and `?? {}` lets the destructuring go on:
  // `provider` falls back to Gmail and `script` stays undefined, which selects generated mail
  // below.
  const { provider = 'gmail', script } = ARRIVALS[position] ?? {}
  const scene = {
    random: new Random(position),
    owner: ownerOf(provider),
    now: Date.now(),
    languages: [english],
    oldestMs: 0,
  }
  // The random numbers are seeded with the position, so the same position starts from the same
  // sequence after a restart, while different positions get different ones.
  const { letters } = script ? threadOf(script, scene) : conversation(scene, 2)
  // A generated conversation can also hold letters by the owner, who should not receive their own
  // mail as new. The first letter by somebody else is taken, compared by address and not by
  // object.
  const letter = letters.find(({ from }) => from.address !== scene.owner.address)
  // `language` and `date` come after the spread and so win over the letter's own values. The
  // message is dated to the moment of the call, whatever time its thread gave it.
  return { provider, message: { ...letter, language: english, date: scene.now } }
}
