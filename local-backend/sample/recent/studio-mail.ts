// The recent mail of the Gmail mailbox, which `npm start` shows first.

import { attachedPicture } from '../picture-files.ts'
import { attachedFile } from '../sample-files.ts'
import { createConsentMail } from './consent-mail.ts'
import { createNewsletter } from './newsletter.ts'
import { BEN, GRACE, JONAS, LUCY, NIAMH, OWEN, PRIYA, TOM } from './people.ts'
import type { Script } from './script.ts'

/**
 * The list is built once, when this module is loaded. `attachedFile` reads each file from `files/`
 * at that moment to learn its size, so a name without a file there makes the import itself fail.
 * The names must match the files exactly, spaces included. The id comes from the name, with each
 * run of other characters turned into one hyphen: "tide.py" gets "tide-py", and "Drawings as
 * built.pdf" gets "Drawings-as-built-pdf". Two names that differ only in such characters would
 * therefore share an id.
 */
const HANDOVER_FILES = [
  attachedPicture('harbour-houses.jpg', 'View from the deck.jpg'),
  ...[
    'Drawings as built.pdf',
    'Minutes of the handover.docx',
    'Building costs.xlsx',
    'Opening bell.wav',
    'First boat.webm',
    'Care of the bridge.md',
    'Guests of the opening.csv',
    'Key of the gate.txt',
    'lamps.json',
    'Opening hours.xml',
    'Sign at the bridge.html',
    'tide.py',
  ].map(attachedFile),
]

/**
 * `threadOf` turns each script into a conversation, which sets the rules here. Letters go from the
 * oldest to the newest, so `hoursAgo` falls: 26.3, 22.8, 0.2. A letter without `from` is the
 * owner's. The subject has no reply prefix, because later letters get it there. A file given as a
 * pair has its size in kilobytes: 86 becomes 88,064 bytes. The tests expect an unread reply with
 * attachments, such as Priya's, and an unread newsletter among the six newest inbox messages, so
 * keep newer mail scarce.
 */
export const createStudioMail = (): readonly Script[] => [
  {
    subject: 'Harbour footbridge: the railing',
    letters: [
      {
        from: JONAS,
        hoursAgo: 26.3,
        text: [
          'The load tables for span B are done, and the slimmer railing holds with room to spare. If we leave out the lower rail, the posts have to stand 1.2 m apart instead of 1.5 m.',
          'Does that spoil your rhythm?',
          'Jonas',
        ],
        files: [['Load tables, span B.xlsx', 86]],
      },
      {
        hoursAgo: 22.8,
        text: [
          'Not at all: 1.2 m lines up with the deck boards. Priya, would the city look at both versions side by side? I will send you the new sheet as soon as possible.',
          'Mara',
        ],
      },
      {
        from: PRIYA,
        hoursAgo: 0.2,
        text: [
          'Good news: the panel would like to see both, and they loved the evening view. I have put it on the first page.',
          'The drawings are attached; only sheet 7 has changed since last week. Could you bring the larch samples to the review? People decide with their hands.',
          'Thank you both,',
          'Priya',
        ],
        files: [['Footbridge, sheets 1–9.pdf', 2380], attachedPicture('footbridge.jpg', 'Evening view.jpg')],
        isUnread: true,
      },
    ],
  },
  {
    subject: 'Invitation: Design review',
    meeting: { summary: 'Design review', location: 'Pier 4, first floor', workdaysAhead: 3, hour: 14 },
    letters: [
      {
        from: GRACE,
        hoursAgo: 0.85,
        text: [
          'Railing, lighting and the ramp on the town side, in that order. The harbour master joins us for the second half.',
          'There is parking behind the old customs house.',
          'Grace',
        ],
        isUnread: true,
      },
    ],
  },
  createNewsletter(1.6),
  {
    subject: 'Lunch next week?',
    letters: [
      {
        from: LUCY,
        hoursAgo: 2.45,
        text: [
          'The place by the lock has opened again, with the same cook. Any day suits me, and it is my turn to pay.',
          'Lucy',
        ],
        isUnread: true,
      },
    ],
  },
  {
    subject: 'Your invoice 2041 has been paid',
    kind: 'receipt',
    letters: [
      {
        from: { name: 'Kontor Accounts', address: 'billing@kontor.example' },
        hoursAgo: 3.9,
        text: [
          'Lumen & Sons has paid €4,860.00. The money should reach your account within two working days; the statement is attached.',
          'Kontor Accounts',
        ],
        files: [['Statement 2041.pdf', 64]],
      },
    ],
  },
  {
    subject: 'Photos of the model',
    letters: [
      {
        from: TOM,
        hoursAgo: 5.3,
        text: [
          'The glue is dry and the little trees are in. I took these before anyone could lean on it.',
          'Tom',
        ],
        files: [
          attachedPicture('harbour-houses.jpg', 'Quay side.jpg'),
          attachedPicture('lighthouse.jpg', 'Backdrop.jpg'),
        ],
        isStarred: true,
      },
    ],
  },
  {
    subject: 'Library extension: daylight study',
    letters: [
      {
        hoursAgo: 49.2,
        text: [
          'Could you run the reading room once more with the deeper roof lights? I am worried about the desks by the north wall and have marked them in the attached plan.',
          'Mara',
        ],
      },
      {
        from: OWEN,
        hoursAgo: 20.6,
        text: [
          'You were right about the north wall. With the deeper lights those desks get a third more daylight, and there is no glare before four.',
          'Owen',
        ],
        files: [['Daylight study.pdf', 912]],
      },
    ],
  },
  {
    subject: 'Your ferry to Skarra is booked',
    kind: 'receipt',
    letters: [
      {
        from: { name: 'Tidewater Ferries', address: 'booking@tidewater.example' },
        hoursAgo: 24.1,
        text: [
          'Two adults and two bicycles, booking TW-48213. Please be at the pier 30 minutes before departure.',
          'Tidewater Ferries',
        ],
        files: [['Tickets.pdf', 148]],
      },
    ],
  },
  {
    subject: 'Would you speak at our spring evening?',
    letters: [
      {
        from: NIAMH,
        hoursAgo: 27.7,
        text: [
          'Twenty minutes on building by the water, for about sixty curious people. We pay the train, and the dinner afterwards is very good.',
          'No hurry: the programme goes to print six weeks before.',
          'Niamh',
        ],
        isStarred: true,
      },
    ],
  },
  {
    subject: 'Larch samples are on their way',
    kind: 'receipt',
    letters: [
      {
        from: { name: 'Fenwick Timber', address: 'orders@fenwick-timber.example' },
        hoursAgo: 30.4,
        text: [
          'Three boards left our yard today: one oiled, one charred and one left to go grey by itself.',
          'Fenwick Timber',
        ],
      },
    ],
  },
  {
    subject: 'Studio keys',
    letters: [
      {
        from: BEN,
        hoursAgo: 53.5,
        text: ['I have locked myself out again. Is the spare still with the bakery?', 'Ben'],
      },
      {
        hoursAgo: 53.2,
        text: ['It is. Ask for Marta, and buy something.'],
      },
      {
        from: BEN,
        hoursAgo: 52.6,
        text: ['I am in, and there are six cinnamon buns on your desk.'],
      },
    ],
  },
  {
    subject: 'The book you reserved has arrived',
    kind: 'notice',
    letters: [
      {
        from: { name: 'Parkrow Library', address: 'no-reply@parkrow-library.example' },
        hoursAgo: 57.8,
        text: [
          '“A Field Guide to Harbours” waits for you at the front desk for the next seven days.',
          'Parkrow Library',
        ],
      },
    ],
  },
  {
    subject: 'The canal footbridge is finished',
    letters: [
      {
        from: OWEN,
        hoursAgo: 60.1,
        text: [
          'Everything for your archive is attached: drawings, costs and minutes, and the first boat that went under it.',
          'We rang the bell, and it can be heard as far as the lock.',
          'Owen',
        ],
        files: HANDOVER_FILES,
      },
    ],
  },
  createConsentMail(),
  {
    subject: 'Internship in the summer',
    letters: [
      {
        from: { name: 'Amara Nwosu', address: 'amara.nwosu@northcoast-college.example' },
        hoursAgo: 79.1,
        text: [
          'I am in my third year of architecture and cross your bridge at Halden every morning. Would you have room for an intern? My portfolio is attached.',
          'Kind regards,',
          'Amara Nwosu',
        ],
        files: [['Portfolio.pdf', 5240]],
      },
    ],
  },
]
