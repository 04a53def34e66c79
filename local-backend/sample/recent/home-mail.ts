// The recent mail of the IMAP mailbox.

import { attachedPicture } from '../picture-files.ts'
import { BROTHER, LUCY, MUM } from './people.ts'
import type { Script } from './script.ts'

/**
 * A function and not a constant, because `attachedPicture` reads the lighthouse picture from disk
 * to learn its size. That way the file is read when the mailbox is created, not on import, and a
 * missing picture throws at that point. The second argument only changes the name that the
 * recipient sees: the content still comes from `lighthouse.jpg`. The letter without `from` in the
 * birthday thread is the user's own answer. Letters run from oldest to newest, here 31.2, 29.6 and
 * 4.4 hours ago, and the threads follow each other by their latest letter, newest first.
 */
export const createHomeMail = (): readonly Script[] => [
  {
    subject: 'A postcard from Skarra',
    letters: [
      {
        from: MUM,
        hoursAgo: 2.1,
        text: [
          'Your father has painted the lighthouse again. He says that this time it is finished.',
          'Love, Mum',
        ],
        files: [attachedPicture('lighthouse.jpg', 'Skarra Point.jpg')],
        isUnread: true,
      },
    ],
  },
  {
    subject: 'Dad’s birthday',
    letters: [
      {
        from: BROTHER,
        hoursAgo: 31.2,
        text: ['Shall we go halves on a proper easel? He is still using the stepladder.', 'Sam'],
      },
      {
        hoursAgo: 29.6,
        text: ['Yes! The beech one that folds. Can you hide it in your garage?'],
      },
      {
        from: BROTHER,
        hoursAgo: 4.4,
        text: ['Ordered. It is behind the canoe, where nobody ever looks.'],
        isUnread: true,
      },
    ],
  },
  {
    subject: 'Invitation: Reading group',
    meeting: { summary: 'Reading group', location: 'At Lucy’s', workdaysAhead: 4, hour: 19 },
    letters: [
      {
        from: LUCY,
        hoursAgo: 21.3,
        text: ['The island novel, up to chapter twelve. I make soup.', 'Lucy'],
      },
    ],
  },
  {
    subject: 'Your bicycle is ready',
    kind: 'notice',
    letters: [
      {
        from: { name: 'Spoke & Chain', address: 'workshop@spokeandchain.example' },
        hoursAgo: 45.7,
        text: [
          'New brake pads, a new chain, and the rattle is gone. We are open until six.',
          'Spoke & Chain',
        ],
      },
    ],
  },
  {
    subject: 'This week’s vegetable box',
    kind: 'receipt',
    letters: [
      {
        from: { name: 'Greenacre Farm', address: 'box@greenacre.example' },
        hoursAgo: 68.5,
        text: [
          'Carrots, onions, a white cabbage and a jar of honey. Please put the empty crate by the door.',
          'Greenacre Farm',
        ],
      },
    ],
  },
]
