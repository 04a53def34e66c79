// The recent mail of the office's shared mailbox. Several people answer from its address.

import { GRACE, LUCY, OWEN } from './people.ts'
import type { Script } from './script.ts'

/**
 * Letters without `from` are the office's own answers, which is why they are signed with the
 * firm's name and not by one person. Within a thread the letters run from oldest to newest: the
 * feasibility study goes from 30.6 to 27.2 to 5.4 hours ago. Threads are ordered by their latest
 * letter, newest first. Where a letter is unread, it is the last of its thread, so no answer
 * follows a message that nobody has opened. All times are relative, which lets this be a constant
 * that doesn't age.
 */
export const ENQUIRIES: readonly Script[] = [
  {
    subject: 'An extension to our boathouse',
    letters: [
      {
        from: { name: 'Harriet Colmer', address: 'harriet@colmer-boats.example' },
        hoursAgo: 2.1,
        text: [
          'Our boathouse is too short for the new launch by four metres. Is that something you would look at?',
          'The drawings of 1974 are attached, as far as they have survived.',
          'Harriet Colmer',
        ],
        files: [['Boathouse 1974.pdf', 840]],
        isUnread: true,
      },
    ],
  },
  {
    subject: 'Fee for a feasibility study',
    letters: [
      {
        from: OWEN,
        hoursAgo: 30.6,
        text: ['What would a study for the old cooperage cost, before we buy it?', 'Owen'],
      },
      {
        hoursAgo: 27.2,
        text: ['Two weeks and a fixed fee. We will send the figures on Friday.', 'Ellison & Partner'],
      },
      {
        from: OWEN,
        hoursAgo: 5.4,
        text: ['Friday suits us. Please copy Lucy, who signs it off.', 'Owen'],
        isUnread: true,
      },
    ],
  },
  {
    subject: 'Invitation: Visit to the studio',
    meeting: { summary: 'Visit to the studio', location: 'Studio', workdaysAhead: 4, hour: 14 },
    letters: [
      {
        from: GRACE,
        hoursAgo: 9.3,
        text: ['Six of our apprentices would love to see the models. An hour is plenty.', 'Grace'],
      },
    ],
  },
  {
    subject: 'Plaque for the reading room',
    letters: [
      {
        from: LUCY,
        hoursAgo: 51.8,
        text: ['Which name shall we engrave: the office, or the two partners?', 'Lucy'],
      },
      { hoursAgo: 49.5, text: ['The office, please.', 'Ellison & Partner'] },
    ],
  },
]
