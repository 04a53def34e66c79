// The recent mail of the Outlook mailbox.

import { DANIEL, ELIF, JONAS, OWEN } from './people.ts'
import type { Script } from './script.ts'

/**
 * Letters without `from` are the user's own, such as the answer signed by Mara in the tender
 * thread. That thread runs from 28.4 over 25.1 to 1.3 hours ago, and its place at the top follows
 * from its last letter, since threads are ordered by their latest one, newest first. The oldest
 * letter is 70.2 hours old, which keeps the list within the four days set aside for hand-written
 * mail. In the counter-proposal the meeting would move from 9 to 15, which the letter calls three
 * o'clock, so text and `hour` have to change together. Attachments are just a name and a number,
 * with no file read for them.
 */
export const OFFICE_MAIL: readonly Script[] = [
  {
    subject: 'Tender for the school hall',
    letters: [
      {
        from: DANIEL,
        hoursAgo: 28.4,
        text: [
          'We are on the short list, with three others. They want a fee proposal and two references within three weeks.',
          'Daniel',
        ],
      },
      {
        hoursAgo: 25.1,
        text: [
          'Wonderful. I will ask the library and [second client] for references. Can you start on the fees?',
          'Mara',
        ],
      },
      {
        from: DANIEL,
        hoursAgo: 1.3,
        text: [
          'A first draft of the fees is attached. I have allowed for two more site visits than last time.',
          'Daniel',
        ],
        files: [['Fee proposal.xlsx', 58]],
        isUnread: true,
      },
    ],
  },
  {
    subject: 'Insurance certificate',
    letters: [
      {
        from: ELIF,
        hoursAgo: 3.2,
        text: ['Renewed for another year, at the same premium. Here is the copy for the tender.', 'Elif'],
        files: [['Certificate.pdf', 212]],
        isUnread: true,
      },
    ],
  },
  {
    subject: 'Invitation: Partners’ meeting',
    meeting: { summary: 'Partners’ meeting', location: 'Studio', workdaysAhead: 2, hour: 10 },
    letters: [
      {
        from: ELIF,
        hoursAgo: 6.7,
        text: ['Next year’s budget, the new plotter, and whether we take an intern.', 'Elif'],
      },
    ],
  },
  {
    subject: 'New time proposed: Fees for the school hall',
    meeting: {
      method: 'COUNTER',
      summary: 'Fees for the school hall',
      location: 'Studio',
      workdaysAhead: 3,
      hour: 15,
      originalHour: 9,
    },
    letters: [
      {
        from: DANIEL,
        hoursAgo: 12.6,
        text: ['I am on the site in the morning. Would three o’clock suit you?', 'Daniel'],
      },
    ],
  },
  {
    subject: 'Soil report for Mill Lane',
    letters: [
      {
        from: JONAS,
        hoursAgo: 23.5,
        text: [
          'Clay down to four metres, then gravel. Short piles will do, which saves the client a good deal.',
          'Jonas',
        ],
        files: [['Soil report.pdf', 1730]],
      },
    ],
  },
  {
    subject: 'Minutes of the site meeting',
    letters: [
      {
        from: OWEN,
        hoursAgo: 47.9,
        text: [
          'The windows come a week late, and the roofer can swap with the glazier. Nothing else moves.',
          'Owen',
        ],
        files: [['Minutes.docx', 41]],
      },
    ],
  },
  {
    subject: 'Time sheets are due',
    kind: 'notice',
    letters: [
      {
        from: { name: 'Kontor Accounts', address: 'reminders@kontor.example' },
        hoursAgo: 70.2,
        text: ['Two of five time sheets for this month are still open.', 'Kontor Accounts'],
      },
    ],
  },
]
